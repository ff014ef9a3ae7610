// A symmetric or Hermitian band is made tridiagonal by sweeps. Sweep j annihilates column j with one reflector and
// chases the bulge that this makes down the band. Every step works on three blocks of order kd:
//
//     x . .                x  the column that the reflector is made of, and that becomes (beta, 0, ...)
//     x l l  d             l  the rest of the last bulge, from the left; step 0 has none
//     x l l  d d           d  the diagonal block, from both sides
//            r r r         r  the block below it, from the right: the next bulge
//            r r r
//
// All is told for the lower triangle. The upper one holds the conjugate transpose of every block.
#pragma once

#include "core/lapack/basics.hpp"

namespace orvo {

/// A band in an array with kd - 1 spare rows for the bulge, and the tridiagonal matrix that it becomes
template <class T>
struct symmetric_band {
  bool upper;
  int64_t n, kd;
  T* ab;
  int64_t ldab;
  real_of<T>* d;
  real_of<T>* e;

  /// A reflector of length 1 makes a complex element real; real data has no use for it.
  static constexpr int64_t shortest_reflector = is_complex<T> ? 1 : 2;

  int64_t sweeps() const { return kd < shortest_reflector ? 0 : std::max<int64_t>(n - shortest_reflector, 0); }
  int64_t steps(int64_t sweep) const { return kd == 1 ? 1 : (n - sweep - 1 - shortest_reflector) / kd + 1; }
  /// The rows and columns that the reflector of a step acts on
  range span(int64_t sweep, int64_t step) const {
    const int64_t first = sweep + 1 + step * kd;
    return {first, std::min(first + kd, n)};
  }

  /// Where A(i, j) is stored, i >= j, or its mirror image
  T* at(int64_t i, int64_t j) const {
    return upper ? ab + std::max<int64_t>(2 * kd - 1, 0) + j + i * (ldab - 1) : ab + i + j * (ldab - 1);
  }
};

/// Comes before the first sweep.
template <class T>
ORVO_CORE_API void clear_fill_rows(const symmetric_band<T>& a);
/// One step; returns its tau, and copies its vector to `kept` unless that is null. work has min(kd, n) elements.
template <class T>
ORVO_CORE_API T chase_step(const symmetric_band<T>& a, int64_t sweep, int64_t step, T* work, T* kept);
/// Comes after the last sweep: copies what no sweep has written of d and e.
template <class T>
ORVO_CORE_API void copy_last_elements(const symmetric_band<T>& a);

}  // namespace orvo

/// The whole reduction on one thread, without allocating. Unless q is null it is multiplied by Q from the right, and
/// work has n elements; otherwise kd are enough.
template <class T>
ORVO_CORE_API void orvo_lapack_sbrdb(const orvo::symmetric_band<T>& a, T* q, int64_t ldq, T* work);
