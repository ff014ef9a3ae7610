// Kernels of the partial L D L^T factorization, without pivoting, of a symmetric front whose lower triangle is packed
// by columns. Complex fronts are symmetric too: nothing is conjugated. A zero pivot has the reciprocal 0.
//
// In both forms of the result, eliminating column k adds a(i, k) W(k, j) to a(i, j), with W(k, j) = -a(k, k) a(j, k).
#pragma once

#include "core/lapack/basics.hpp"
#include "core/lapack/cholesky/packed.hpp"

namespace orvo {

/// What an eliminated column j holds
enum class front_form {
  scaled,  // 1 / d(j) on the diagonal, l(i, j) d(j) below it
  unit,    // d(j) on the diagonal, l(i, j) below it
};

/// Some columns of a front in panel form: in the storage that they have in the packed front lies first their diagonal
/// block, packed, then the rectangle below it, which the matrix-matrix kernels can address. Two columns of five rows:
///
///     packed  0        panel form  0
///             1 5                  1 2
///             2 6                  3 6
///             3 7                  4 7
///             4 8                  5 8
template <class T>
struct front_panel {
  range columns;
  int64_t height;  // of the rectangle, and its leading dimension
  packed_matrix<T> block;

  front_panel(T* front, int64_t n, range c)
      : columns(c), height(n - c.last), block{false, c.size(), &packed_matrix<T>{false, n, front}(c.first, c.first)} {}

  int64_t width() const { return block.n; }
  /// The rectangle, from row i of the front on
  T* from_row(int64_t i) const { return block.ap + width() * (width() + 1) / 2 + (i - columns.last); }
  T* rectangle() const { return from_row(columns.last); }
};

}  // namespace orvo

// `w` is a square of order ldw, which is at least the width of every panel.

/// Packed columns into panel form, and back; w is scratch.
template <class T>
ORVO_CORE_API void orvo_lapack_sppiunp(const orvo::front_panel<T>& panel, T* w);
template <class T>
ORVO_CORE_API void orvo_lapack_sppip(const orvo::front_panel<T>& panel, T* w);

/// Applies the factored panel `source` to a panel on its right, diagonal block and rectangle; w is scratch.
template <class T>
ORVO_CORE_API void orvo_lapack_spffrk2(const orvo::front_panel<T>& target, const orvo::front_panel<T>& source, T* w,
                                       int64_t ldw);
/// The same for the first `depth` columns of the source, and for some rows of the front: they hold all of the target's
/// diagonal block or none of it.
template <class T>
ORVO_CORE_API void orvo_lapack_spffrk2(const orvo::front_panel<T>& target, orvo::range rows,
                                       const orvo::front_panel<T>& source, int64_t depth, T* w, int64_t ldw);

/// The strict upper triangle of W for a panel whose diagonal block is factored
template <class T>
ORVO_CORE_API void orvo_lapack_spffrw(const orvo::front_panel<T>& panel, T* w, int64_t ldw);

/// Brings some rows of the rectangle, counted from its top, to their final values, with the W of orvo_lapack_spffrw.
template <class T>
ORVO_CORE_API void orvo_lapack_sppffrk(orvo::front_form form, const orvo::front_panel<T>& panel, orvo::range rows,
                                       const T* w, int64_t ldw);
/// The same for a rectangle that lies apart from the factored block
template <class T>
ORVO_CORE_API void orvo_lapack_sppffrk(orvo::front_form form, orvo::packed_matrix<T> block,
                                       orvo::matrix_view<T> rectangle, const T* w, int64_t ldw);

/// Factors a panel that has received all panels on its left; w is scratch.
template <class T>
ORVO_CORE_API void orvo_lapack_spffrp(orvo::front_form form, const orvo::front_panel<T>& panel, T* w, int64_t ldw);

/// Eliminates the first ncolm columns of a front of order n and leaves the Schur complement in the others. It needs no
/// memory but the stack.
template <class T>
ORVO_CORE_API void orvo_lapack_xspffrt(orvo::front_form form, T* a, int64_t n, int64_t ncolm);
