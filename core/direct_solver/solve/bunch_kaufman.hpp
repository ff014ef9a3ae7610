// The three stages of a solve with one Bunch-Kaufman block of order w, as sytf2 and hetf2 leave it with "L":
//
//   A = (P1 L1 P2 L2 ...) D (P1 L1 P2 L2 ...)^T
//
// Later interchanges have not moved the earlier columns of L, so exchanges and eliminations take turns; a triangular
// solve after all exchanges would be wrong. Between the stages x is in pivoted order.
#pragma once

#include "core/direct_solver/solve/rows.hpp"

namespace orvo::pds {

/// Where D lies: entry k of its diagonal is diagonal[k * stride], the one below that subdiagonal[k * stride].
template <class T>
struct block_diagonal {
  const T* diagonal;
  const T* subdiagonal;  // read only in the first column of a 2 x 2 pivot
  int64_t stride;
};

/// x = (P1 L1 P2 L2 ...)^-1 x
template <class T, class I>
ORVO_CORE_API void orvo_pds_sytrs_bklfw_noscal(int64_t w, const T* a, int64_t lda, const I* pivots, rhs_block<T> x);

/// x = D^-1 x. A negative pivot entry marks a 2 x 2 block; without `pivots` there are none.
template <class T, class I>
ORVO_CORE_API void orvo_pds_sytrs_bkl_scal(bool hermitian, int64_t w, block_diagonal<T> d, const I* pivots,
                                           rhs_block<T> x);

/// x = (P1 L1 P2 L2 ...)^-T x, or ^-H
template <class T, class I>
ORVO_CORE_API void orvo_pds_sytrs_bklbw(bool hermitian, int64_t w, const T* a, int64_t lda, const I* pivots,
                                        rhs_block<T> x);

}  // namespace orvo::pds
