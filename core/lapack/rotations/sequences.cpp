/*
 * Applies sequences of plane rotations to the rows or columns of a matrix, either one by one
 * through lasr or as matrix products. For the products, accumulate gathers the rotations of a
 * piece in U and apply_block multiplies the window by it. The pieces must go in ascending order
 * with the same t, which carries k half-finished lines from one to the next; A is complete only
 * after the last piece.
 */
#include "core/lapack/rotations/sequences.hpp"

#include "core/blas/level1.hpp"
#include "core/lapack/auxiliary.hpp"
#include "core/lapack/blocks.hpp"
#include "core/lapack/routines.hpp"

ORVO_LAPACK_REAL_ROUTINE(lasr, void(char side, char pivot, char direct, int64_t m, int64_t n, const T* c, const T* s,
                                    T* a, int64_t lda))

namespace orvo {
namespace {

/// Sums of lines with coefficients from U. `to` and `from` name lines of the window, new and old.
template <class T>
struct line_products {
  const rotation_grid<T>& grid;
  matrix_view<const T> u;

  matrix_view<T> lines_of(matrix_view<T> x, range r) const {
    return grid.of_rows ? x.block(grid.stored(r, x.rows), {0, x.cols}) : x.columns(grid.stored(r, x.cols));
  }
  matrix_view<const T> coefficients(range to, range from) const {
    return u.block(grid.stored(from, u.rows), grid.stored(to, u.cols));
  }

  /// y = beta y + what the old lines x give to it
  void product(T beta, matrix_view<T> y, range to, matrix_view<T> x, range from) const {
    // A column of U makes one new line, so rows need U^T from the left and columns U from the
    // right.
    const matrix_view<const T> c = coefficients(to, from);
    if (grid.of_rows)
      orvo_blas_xgemm('T', 'N', y.rows, y.cols, c.rows, T(1), c.data, c.ld, x.data, x.ld, beta, y.data, y.ld);
    else
      orvo_blas_xgemm('N', 'N', y.rows, y.cols, c.rows, T(1), x.data, x.ld, c.data, c.ld, beta, y.data, y.ld);
  }
  /// The same in place, where the coefficients are a triangle: no line moves by more than k places.
  void triangular(matrix_view<T> y, range to, range from) const {
    // New line i takes nothing from old lines beyond i + k. With `to` starting at 0 and `from` at
    // k, row r of the block is thus zero in columns before r: an upper triangle. Backward storage
    // reverses both indices, which swaps upper and lower.
    const bool is_upper = (to.first < from.first) != grid.backward;
    multiply_triangle(grid.of_rows ? 'L' : 'R', is_upper ? 'U' : 'L', grid.of_rows ? 'T' : 'N', 'N', T(1),
                      coefficients(to, from), y);
  }
};

template <class T>
void copy(matrix_view<T> to, matrix_view<T> from) {
  orvo_lapack_xlacpy('A', to.rows, to.cols, from.data, from.ld, to.data, to.ld);
}

}  // namespace

template <class T>
void rotation_grid<T>::apply_directly(matrix_view<T> a) const {
  for (int64_t piece = 0; piece < pieces(); ++piece)
    for (int64_t j = 0; j < k; ++j) {
      const range turns = stored(rotations(piece, j), lines - 1), touched{turns.first, turns.last + 1};
      const matrix_view<T> part = of_rows ? a.block(touched, {0, a.cols}) : a.columns(touched);
      orvo_lapack_xlasr3(of_rows ? 'L' : 'R', 'V', backward ? 'B' : 'F', 1, cs + turns.first + 2 * j * ldcs, ldcs,
                         part);
    }
}

template <class T>
void rotation_grid<T>::accumulate(int64_t piece, matrix_view<T> u) const {
  // u must be square, of the order of the window. Its rows and columns are stored in the same
  // direction as the lines of A.
  const int64_t offset = window(piece).first, order = u.cols;
  orvo_lapack_xlaset('A', order, order, T(0), T(1), u.data, u.ld);
  for (int64_t j = 0; j < k; ++j) {
    const range turns = rotations(piece, j);
    for (int64_t i = turns.first; i < turns.last; ++i) {
      const T* cosine = cs + stored({i, i + 1}, lines - 1).first + 2 * j * ldcs;
      const T c = cosine[0], s = cosine[ldcs];
      if (c == 1 && s == 0) continue;
      // Outside these rows both columns are still zero.
      const range rows = stored({turns.first - offset, std::min(i - offset + j + 2, order)}, order);
      const int64_t column = stored({i - offset, i - offset + 2}, order).first;
      orvo_blas_xrot(rows.size(), u.at(rows.first, column), 1, u.at(rows.first, column + 1), 1, c, s);
    }
  }
}

template <class T>
void rotation_grid<T>::apply_block(int64_t piece, matrix_view<const T> u, matrix_view<T> a, matrix_view<T> t) const {
  const line_products<T> by{*this, u};
  const matrix_view<T> all = by.lines_of(a, window(piece));
  const int64_t order = u.cols;
  // Happens only if the whole matrix has at most k lines. No line would be finished ahead of the
  // last k, so the split below has nothing to work on, and t has room for the full product.
  if (order <= k) {
    const matrix_view<T> sum = by.lines_of(t, {0, order});
    by.product(0, sum, {0, order}, all, {0, order});
    return copy(all, sum);
  }

  // The old lines are k shared with the piece before and the fresh ones; the new lines are the finished ones and k
  // shared with the next piece.
  const range shared{0, k}, fresh{k, order}, finished{0, order - k}, passed_on{order - k, order};
  const auto in_a = [&](range r) { return by.lines_of(all, r); };
  const bool first = piece == 0, last = piece == pieces() - 1;
  // The shared lines are still in A. t is computed first because the triangular product then
  // overwrites the fresh lines; the copy comes last because it overwrites the shared ones.
  if (first) {
    by.product(0, t, passed_on, in_a(shared), shared);
    by.product(1, t, passed_on, in_a(fresh), fresh);
    by.triangular(in_a(fresh), finished, fresh);
    by.product(1, in_a(fresh), finished, in_a(shared), shared);
    copy(in_a(finished), in_a(fresh));
    if (last) copy(in_a(passed_on), t);
    return;
  }

  // From here on t holds the shared lines and their places in A are stale, free to take the fresh
  // ones. As a window has at most 2 k lines, the two ranges don't overlap.
  copy(in_a(finished), in_a(fresh));
  // Every sequence of the last piece runs to the end, so an old shared line can reach the last
  // line and its coefficients form no triangle. This must precede the triangular product, which
  // destroys the old fresh lines.
  if (last) {
    by.product(0, in_a(passed_on), passed_on, in_a(finished), fresh);
    by.product(1, in_a(passed_on), passed_on, t, shared);
  }
  by.triangular(in_a(finished), finished, fresh);
  by.product(1, in_a(finished), finished, t, shared);
  // The order is 2 k here, so the original places of the fresh lines still hold their old values
  // for t.
  if (!last) {
    by.triangular(t, passed_on, shared);
    by.product(1, t, passed_on, in_a(fresh), fresh);
  }
}

}  // namespace orvo

template <class T>
void orvo_lapack_xlasr3(char side, char pivot, char direct, int64_t k, const T* cs, int64_t ldcs,
                        orvo::matrix_view<T> a) {
  // Column 2 j of cs has the cosines of sequence j and column 2 j + 1 its sines.
  for (int64_t j = 0; j < k; ++j)
    orvo::archive::lasr<T>(side, pivot, direct, a.rows, a.cols, cs + 2 * j * ldcs, cs + (2 * j + 1) * ldcs, a.data,
                           a.ld);
}

#define INSTANTIATE(p, T)                 \
  template struct orvo::rotation_grid<T>; \
  template void orvo_lapack_xlasr3(char, char, char, int64_t, const T*, int64_t, orvo::matrix_view<T>);
ORVO_FOR_EACH_REAL(INSTANTIATE)
