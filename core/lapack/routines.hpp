// The LAPACK routines of the OpenBLAS archive, which is hidden inside the core library. A source file of the core
// declares those that it calls, at file scope, with scalars by value and T for the element type:
//
//   ORVO_LAPACK_ROUTINE(geqr2, void(int64_t m, int64_t n, T* a, int64_t lda, T* tau, T* work, int64_t* info))
//   ORVO_LAPACK_TWINS(org2r, ung2r, void(...))          real and complex names differ: it goes by the first
//   ...
//   orvo::archive::geqr2<T>(m, n, a, lda, tau, work, &info);
//
// The call passes every scalar by address and, as Fortran expects, the hidden length of every letter. All routines but
// ?lacon may run on several threads at once.
#pragma once

#include <tuple>
#include <type_traits>
#include <utility>

#include "core/types.hpp"

namespace orvo::archive {

template <class Argument>
using by_address = std::conditional_t<std::is_pointer_v<Argument>, Argument, const Argument*>;

template <class Argument>
by_address<Argument> address(const Argument& argument) {
  if constexpr (std::is_pointer_v<Argument>)
    return argument;
  else
    return &argument;
}

/// One index for every letter among the arguments
template <class Signature>
struct letters;
template <class Result, class... Arguments>
struct letters<Result(Arguments...)> {
  using indices = std::make_index_sequence<(size_t{std::is_same_v<Arguments, char>} + ... + 0)>;
};

template <size_t>
inline constexpr size_t letter_length = 1;

/// A Fortran routine behind a signature with scalars by value
template <class Signature, class Letters = typename letters<Signature>::indices>
struct routine;
template <class Result, class... Arguments, size_t... Letters>
struct routine<Result(Arguments...), std::index_sequence<Letters...>> {
  using symbol = Result(by_address<Arguments>..., decltype(Letters)...);
  symbol* entry;
  Result operator()(Arguments... arguments) const { return entry(address(arguments)..., letter_length<Letters>...); }
};

template <class T>
inline constexpr size_t precision_index = (is_complex<T> ? 2 : 0) + (std::is_same_v<real_of<T>, double> ? 1 : 0);

}  // namespace orvo::archive

#define ORVO_LAPACK_SYMBOL(name, T, symbol_name) extern "C" routine<name##_signature<T>>::symbol symbol_name;

#define ORVO_LAPACK_NAME(name, s, d, c, z) \
  template <class T>                       \
  static constexpr routine<name##_signature<T>> name{std::get<precision_index<T>>(std::tuple{s, d, c, z})};

/// A routine whose complex forms have another name, or the same
#define ORVO_LAPACK_TWINS(name, complex_name, ...)                                           \
  namespace orvo::archive {                                                                  \
  template <class T>                                                                         \
  using name##_signature = __VA_ARGS__;                                                      \
  ORVO_LAPACK_SYMBOL(name, float, s##name##_)                                                \
  ORVO_LAPACK_SYMBOL(name, double, d##name##_)                                               \
  ORVO_LAPACK_SYMBOL(name, orvo_complex8, c##complex_name##_)                                \
  ORVO_LAPACK_SYMBOL(name, orvo_complex16, z##complex_name##_)                               \
  ORVO_LAPACK_NAME(name, &s##name##_, &d##name##_, &c##complex_name##_, &z##complex_name##_) \
  }

/// A routine with one name in all four precisions
#define ORVO_LAPACK_ROUTINE(name, ...) ORVO_LAPACK_TWINS(name, name, __VA_ARGS__)

/// A routine of the real precisions only
#define ORVO_LAPACK_REAL_ROUTINE(name, ...)                          \
  namespace orvo::archive {                                          \
  template <class T>                                                 \
  using name##_signature = __VA_ARGS__;                              \
  ORVO_LAPACK_SYMBOL(name, float, s##name##_)                        \
  ORVO_LAPACK_SYMBOL(name, double, d##name##_)                       \
  ORVO_LAPACK_NAME(name, &s##name##_, &d##name##_, nullptr, nullptr) \
  }

/// A routine of the complex precisions only
#define ORVO_LAPACK_COMPLEX_ROUTINE(name, ...)                       \
  namespace orvo::archive {                                          \
  template <class T>                                                 \
  using name##_signature = __VA_ARGS__;                              \
  ORVO_LAPACK_SYMBOL(name, orvo_complex8, c##name##_)                \
  ORVO_LAPACK_SYMBOL(name, orvo_complex16, z##name##_)               \
  ORVO_LAPACK_NAME(name, nullptr, nullptr, &c##name##_, &z##name##_) \
  }

/// The complex forms of a routine whose real forms have other arguments; they go by complex_name
#define ORVO_LAPACK_COMPLEX_VARIANT(name, ...)                                 \
  namespace orvo::archive {                                                    \
  template <class T>                                                           \
  using complex_##name##_signature = __VA_ARGS__;                              \
  ORVO_LAPACK_SYMBOL(complex_##name, orvo_complex8, c##name##_)                \
  ORVO_LAPACK_SYMBOL(complex_##name, orvo_complex16, z##name##_)               \
  ORVO_LAPACK_NAME(complex_##name, nullptr, nullptr, &c##name##_, &z##name##_) \
  }
