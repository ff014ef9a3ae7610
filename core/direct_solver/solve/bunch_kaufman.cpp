/*
 * Takes the right sides in x through a Bunch-Kaufman solve, in place. Forward elimination comes
 * first, then the division by D, then backward elimination, which undoes the interchanges in
 * reverse order. The stages share `pivots`: a negative sign marks a column as half of a 2 x 2
 * pivot, and the absolute value is the row to exchange, counted from 1. The factor is only read.
 */
#include "core/direct_solver/solve/bunch_kaufman.hpp"

#include <utility>

#include "core/direct_solver/solve/dense.hpp"

namespace orvo::pds {
namespace {

// With w = 4 and pivots 2 -4 -4 4, column 0 swaps x[0] with x[1] and clears rows 1 to 3; columns 1
// and 2 swap x[2] with x[3] and together clear row 3; column 3 has nothing left to clear.
template <class T, class I>
void eliminate_down(int64_t w, const T* __restrict a, int64_t lda, const I* pivots, T* __restrict x) {
  for (int64_t k = 0; k < w; ++k) {
    const T* column = a + k * lda;
    if (pivots[k] > 0) {
      std::swap(x[k], x[pivots[k] - 1]);
      const T solved = x[k];
      for (int64_t i = k + 1; i < w; ++i) x[i] -= column[i] * solved;
    } else {
      // Entry (k + 1, k) belongs to D.
      std::swap(x[k + 1], x[-pivots[k] - 1]);
      const T first = x[k], second = x[k + 1];
      for (int64_t i = k + 2; i < w; ++i) x[i] -= column[i] * first + column[lda + i] * second;
      // The second column is done too; visited by itself, its negative entry would be taken for
      // the start of another pair.
      ++k;
    }
  }
}

template <bool Conjugate, class T, class I>
void eliminate_up(int64_t w, const T* a, int64_t lda, const I* pivots, T* x) {
  // Going up, a pair is met at its second column, so its first one is k - 1.
  for (int64_t k = w - 1; k >= 0; --k) {
    const T* below = a + k * lda + k + 1;
    const bool pair = pivots[k] < 0;
    x[k] -= column_product<Conjugate>(w - k - 1, below, x + k + 1);
    // This product also starts at row k + 1: entry (k, k - 1) is part of D, not of L.
    if (pair) x[k - 1] -= column_product<Conjugate>(w - k - 1, below - lda, x + k + 1);
    // The exchange follows the products here, because going down it preceded the elimination.
    std::swap(x[k], x[std::abs(pivots[k]) - 1]);
    if (pair) --k;
  }
}

/// Solves with [a b*; b c], which is to divide a row from the right by the transposed block.
template <class T>
void divide_by_pair(bool hermitian, T a, T b, T c, rhs_block<T> x) {
  const pair_inverse<T> inverse(hermitian, a, mirrored(hermitian, b), c);
  for (int64_t j = 0; j < x.nrhs; ++j) {
    T* pair = x.column(j);
    const T first = pair[0], second = pair[1];
    pair[0] = inverse.first(first, second);
    pair[1] = inverse.second(first, second);
  }
}

template <class T, class Pivot>
void divide_row(Pivot pivot, rhs_block<T> x) {
  for (int64_t j = 0; j < x.nrhs; ++j) *x.column(j) /= pivot;
}

}  // namespace

template <class T, class I>
void orvo_pds_sytrs_bklfw_noscal(int64_t w, const T* a, int64_t lda, const I* pivots, rhs_block<T> x) {
  for (int64_t j = 0; j < x.nrhs; ++j) eliminate_down(w, a, lda, pivots, x.column(j));
}

template <class T, class I>
void orvo_pds_sytrs_bkl_scal(bool hermitian, int64_t w, block_diagonal<T> d, const I* pivots, rhs_block<T> x) {
  for (int64_t k = 0; k < w; ++k) {
    const T pivot = d.diagonal[k * d.stride];
    if (pivots && pivots[k] < 0) {
      divide_by_pair(hermitian, pivot, d.subdiagonal[k * d.stride], d.diagonal[(k + 1) * d.stride], x.from_row(k));
      ++k;
    } else if (hermitian) {
      // The diagonal of a Hermitian D is real, so an imaginary part stored there is ignored.
      divide_row(std::real(pivot), x.from_row(k));
    } else {
      divide_row(pivot, x.from_row(k));
    }
  }
}

template <class T, class I>
void orvo_pds_sytrs_bklbw(bool hermitian, int64_t w, const T* a, int64_t lda, const I* pivots, rhs_block<T> x) {
  for (int64_t j = 0; j < x.nrhs; ++j) {
    if (hermitian)
      eliminate_up<is_complex<T>>(w, a, lda, pivots, x.column(j));
    else
      eliminate_up<false>(w, a, lda, pivots, x.column(j));
  }
}

#define INSTANTIATE(T, I)                                                                          \
  template void orvo_pds_sytrs_bklfw_noscal(int64_t, const T*, int64_t, const I*, rhs_block<T>);   \
  template void orvo_pds_sytrs_bkl_scal(bool, int64_t, block_diagonal<T>, const I*, rhs_block<T>); \
  template void orvo_pds_sytrs_bklbw(bool, int64_t, const T*, int64_t, const I*, rhs_block<T>);
ORVO_PDS_FOR_EACH_TYPE(INSTANTIATE)

}  // namespace orvo::pds
