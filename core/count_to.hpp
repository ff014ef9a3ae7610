// The numbers from 0 on as template arguments, for loops over registers that the compiler must unroll. The standard
// library has the same, but kernels that are compiled for a processor of their own call none of its functions: the
// linker could hand them to an older processor. Types alone are safe.
#pragma once

namespace orvo {

template <int... k>
struct numbers {};
template <int n, int... k>
struct numbers_below : numbers_below<n - 1, n - 1, k...> {};
template <int... k>
struct numbers_below<0, k...> {
  using type = numbers<k...>;
};

/// numbers<0, 1, ..., n - 1>
template <int n>
using count_to = typename numbers_below<n>::type;

}  // namespace orvo
