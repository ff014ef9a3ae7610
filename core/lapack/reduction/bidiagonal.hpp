// The arithmetic of a panel of the reduction to bidiagonal form, in pieces that threads can share.
//
// Step i makes a reflector v of column i and one, u, of row i: in this order if m >= n, else in the other. A stays as
// it was before the panel, and a step subtracts V Y^H + X U^H of the reflectors so far from what it uses:
//
//     Y(:, i) = tauq (A - V Y^H - X U^H)^H v          X(:, i) = taup (A - V Y^H - X U^H) u
#pragma once

#include "core/lapack/basics.hpp"

namespace orvo {

template <class T>
struct ORVO_CORE_API bidiagonal_panel {
  matrix_view<T> a, x, y;  // X and Y have nb columns
  real_of<T>* d;
  real_of<T>* e;
  T* tauq;
  T* taup;
  // The working row holds row i conjugated, and then u: element j is row[j row_inc]. It is a copy, or row i itself.
  T* row;
  int64_t row_inc;
  T* scratch;  // scratch_vectors times nb elements

  static constexpr int64_t scratch_vectors = 3;

  bool upper() const { return a.rows >= a.cols; }
  /// The rows of v and the columns of u. The first of each is also the number of reflectors of the other kind so far.
  range v_rows(int64_t i) const { return {upper() ? i : i + 1, a.rows}; }
  range u_columns(int64_t i) const { return {upper() ? i + 1 : i, a.cols}; }

  /// To be called once, on one thread, before the update of that name
  void prepare_column_update(int64_t i) const;
  void prepare_row_update(int64_t i) const;
  /// Bring a part of column i, or of the working row, up to date.
  void update_column(int64_t i, range rows) const;
  void update_row(int64_t i, range columns) const;
  /// Between row i and the working row
  void load_row(int64_t i, range columns) const;
  void store_row(int64_t i, range columns) const;
  /// Make the reflectors, with their 1 in place unless no step follows.
  void reflect_column(int64_t i) const;
  void reflect_row(int64_t i) const;

  // Y and X come from one large product, two small ones (section 0 and 1), and a finish that needs all three.

  /// Y(columns, i) = A(:, columns)^H v
  void multiply_for_y(int64_t i, range columns) const;
  void section_for_y(int64_t i, int64_t section) const;
  void finish_y(int64_t i, range columns) const;
  /// target = A(below i, columns) u(columns) + beta target, with target indexed by the rows of A
  void multiply_for_x(int64_t i, range columns, T beta, T* target) const;
  void section_for_x(int64_t i, int64_t section) const;
  void finish_x(int64_t i, range rows) const;
};

}  // namespace orvo

/// The published routine on one thread
template <class T>
ORVO_CORE_API void orvo_lapack_xlabrd(int64_t m, int64_t n, int64_t nb, T* a, int64_t lda, orvo::real_of<T>* d,
                                      orvo::real_of<T>* e, T* tauq, T* taup, T* x, int64_t ldx, T* y, int64_t ldy);
