// Numbers of two registers in any order.
#pragma once

namespace orvo {

/// The numbers at the places k..., where those of y are counted on from the last of x:
///   shuffle<0, 4, 1, 5>(abcd, efgh) = aebf
/// Always inlined: kernels for one processor may share no function with others.
template <int... k, class V>
[[gnu::always_inline]] inline auto shuffle(V x, V y) {
#if __has_builtin(__builtin_shufflevector)
  return __builtin_shufflevector(x, y, k...);
#else  // GCC 11, which makes one permutation of the single numbers
  constexpr int lanes = sizeof(V) / sizeof(x[0]);
  using element = decltype(+x[0]);
  typedef element result __attribute__((vector_size(sizeof...(k) * sizeof(element))));
  return result{(k < lanes ? x[k < lanes ? k : 0] : y[k < lanes ? 0 : k - lanes])...};
#endif
}

}  // namespace orvo
