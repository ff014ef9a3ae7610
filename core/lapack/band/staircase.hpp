// What nb consecutive sweeps of a bulge chase leave behind: a staircase of short reflectors, one column a sweep.
//
//     0 . .      n = 7, nb = 3. Reflector j acts on the indices j .. j + nb - 1, as far as there are any, and stands in
//     0 1 .      those rows of column j mod nb, with its leading element. Nothing else of V is read.
//     0 1 2
//     3 1 2      Block b is B(b) = H(b nb) H(b nb + 1) ... H(b nb + nb - 1), step b of every sweep. The product of all
//     3 4 2      reflectors, sweep by sweep, is B(last) ... B(1) B(0).
//     3 4 5
//     6 4 5      The last reflector, of length 1, exists only for complex data, where it is a phase factor.
#pragma once

#include "core/lapack/basics.hpp"

namespace orvo {

template <class T>
struct staircase {
  int64_t n, nb;
  const T* v;
  int64_t ldv;
  const T* tau;

  int64_t reflectors() const { return is_complex<T> ? n : n - 1; }
  int64_t blocks() const { return ceil_div(reflectors(), nb); }
  /// The indices that reflector j acts on
  range span(int64_t j) const { return {j, std::min(j + nb, n)}; }
  /// The reflectors of a block, and the indices that they act on
  range members(int64_t block) const { return nth_block(reflectors(), nb, block); }
  range block_span(int64_t block) const { return {block * nb, span(members(block).last - 1).last}; }
  /// The elements that a formed block takes
  int64_t slot_size() const { return 4 * nb * nb; }
};

}  // namespace orvo

/// C = C B(last) ... B(1) B(0), one reflector at a time. work has an element for each row of C.
template <class T>
ORVO_CORE_API void orvo_lapack_xlaeh2(const orvo::staircase<T>& stairs, orvo::matrix_view<T> c, T* work);

/// Forms Y and Z with B(block) = I + Z Y^H in `slot`, which need not be set.
template <class T>
ORVO_CORE_API void orvo_lapack_laewyc(const orvo::staircase<T>& stairs, int64_t block, T* slot);
/// C = C B(block), for any number of rows of a matrix with n columns. work has nb elements for each row.
template <class T>
ORVO_CORE_API void orvo_lapack_laewyi(const orvo::staircase<T>& stairs, int64_t block, const T* slot,
                                      orvo::matrix_view<T> c, T* work);
