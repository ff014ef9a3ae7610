// The arithmetic of the reductions to tridiagonal form in full and packed storage. An upper triangle is reduced from
// its last column to its first, a lower one from its first to its last; column_step hides the difference.
#pragma once

#include "core/lapack/basics.hpp"
#include "core/lapack/cholesky/packed.hpp"

namespace orvo {

/// One triangle of a Hermitian matrix of order n, in full storage or packed
template <class T>
struct stored_triangle {
  static constexpr int64_t packed = 0;  // in place of a leading dimension

  bool upper;
  int64_t n;
  T* a;
  int64_t ld;

  char uplo() const { return upper ? 'U' : 'L'; }
  T* at(int64_t i, int64_t j) const { return ld == packed ? &packed_matrix<T>{upper, n, a}(i, j) : a + i + j * ld; }
  /// The rows and columns that are left when `count` are reduced, and the matrix of these
  range unreduced(int64_t count) const { return upper ? range{0, n - count} : range{count, n}; }
  stored_triangle rest(int64_t count) const { return {upper, n - count, upper ? a : at(count, count), ld}; }
};

/// Step k of a matrix of order n. For n = 6 and k = 2:
///
///            column   active   unit   tail   index
///     upper    3      0 1 2     2     0 1      2
///     lower    2      3 4 5     3     4 5      2
struct column_step {
  int64_t column;
  range active;   // the rows of the reflector, and the block that it acts on
  int64_t unit;   // the row of its 1
  range tail;     // its other rows
  int64_t index;  // in e and tau

  constexpr column_step(bool upper, int64_t n, int64_t k)
      : column(upper ? n - 1 - k : k),
        active(upper ? range{0, column} : range{column + 1, n}),
        unit(upper ? column - 1 : column + 1),
        tail(upper ? range{0, unit} : range{unit + 1, n}),
        index(std::min(column, unit)) {}
};

/// Makes the reflector of a step in its column, whose row 0 is at `column`, with the 1 in place. Writes e and tau.
template <class T>
ORVO_CORE_API void generate_reflector(const column_step& step, T* column, real_of<T>* e, T* tau);
/// Turns y = tau A v into w = y - (tau / 2) (y^H v) v, with which H^H A H = A - v w^H - w v^H.
template <class T>
ORVO_CORE_API void complete_w(int64_t n, T tau, const T* v, T* y);

/// The nb columns that are reduced together, and their W. Both views have all rows of the matrix. A stays as it was
/// before the panel: a step subtracts V W^H + W V^H of the earlier steps from what it uses.
template <class T>
struct ORVO_CORE_API tridiagonal_panel {
  bool upper;
  matrix_view<T> v, w;

  column_step step(int64_t k) const { return {upper, v.rows, k}; }
  /// The column of step k in the two views, and those of the steps before it
  int64_t own(int64_t k) const { return upper ? v.cols - 1 - k : k; }
  range earlier(int64_t k) const { return upper ? range{v.cols - k, v.cols} : range{0, k}; }
  /// The k elements of the step's column of W that no update reads
  T* spare(int64_t k) const { return w.at(upper ? v.rows - k : 0, own(k)); }

  /// Brings the column of step k up to date; scratch has k elements.
  void update_column(int64_t k, T* scratch) const;
  /// products = F^H v for the earlier columns F of `factor`, which is v or w
  void project(int64_t k, matrix_view<T> factor, T* products) const;
  /// Makes the step's column of W from A v, which it holds, and the two projections.
  void finish_w(int64_t k, T tau, const T* of_v, const T* of_w) const;
};

}  // namespace orvo

/// What some columns of the triangle add to y = alpha A x + y
template <class T>
ORVO_CORE_API void orvo_lapack_ps_symv_nb(orvo::stored_triangle<T> a, orvo::range columns, T alpha, const T* x, T* y);
/// A -= V W^H + W V^H in some columns of a triangle of order v.rows; c holds just these columns, with all their rows.
template <class T>
ORVO_CORE_API void orvo_lapack_ps_syr2k_nb(bool upper, orvo::range columns, orvo::matrix_view<T> v,
                                           orvo::matrix_view<T> w, T* c, int64_t ldc);

// The published routines on one thread, for legal arguments

template <class T>
ORVO_CORE_API void orvo_lapack_xsytrd(char uplo, int64_t n, T* a, int64_t lda, orvo::real_of<T>* d, orvo::real_of<T>* e,
                                      T* tau, T* work, int64_t lwork);
template <class T>
ORVO_CORE_API void orvo_lapack_xlatrd(char uplo, int64_t n, int64_t nb, T* a, int64_t lda, orvo::real_of<T>* e, T* tau,
                                      T* w, int64_t ldw);
/// The unblocked reduction, sytd2 or sptrd, of what is left of A when `count` rows and columns are reduced
template <class T>
ORVO_CORE_API void orvo_lapack_sytd2(orvo::stored_triangle<T> a, int64_t count, orvo::real_of<T>* d,
                                     orvo::real_of<T>* e, T* tau);
