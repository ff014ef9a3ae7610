/*
 * Eliminates the leading columns of a packed symmetric front from left to right; a column or panel
 * first receives what the eliminated ones on its left contribute. Small fronts are worked on in
 * packed storage. Larger ones are cut into panels, each rearranged so that matrix products can
 * address its rectangle, updated, and then factored or, beyond the eliminated columns, packed
 * again. Factoring a panel has a fixed order: the diagonal block, the multipliers W made from it,
 * then the rectangle, which needs both. The scratch array w is reused by all these steps, so
 * nothing in it outlives the step that needs it.
 */
#include "core/lapack/cholesky/packed_front.hpp"

#include <algorithm>
#include <cstring>

#include "core/blas/level3.hpp"
#include "core/registers.hpp"

using namespace orvo;

namespace {

/// A front below this order is eliminated column by column.
constexpr int64_t small_front = 20;

// With 0 for a zero pivot, a column of finite elements adds nothing to later ones: the stored
// diagonal, a factor of every update, is 0 in both forms. A NaN doesn't compare equal to 0 and
// spreads.
template <class T>
T reciprocal(T pivot) {
  return pivot == T(0) ? T(0) : T(1) / pivot;
}

/// memmove, for columns that overlap their new place
template <class T>
void move_column(const T* from, int64_t count, T* to) {
  memmove(static_cast<void*>(to), from, count * sizeof(T));
}

/// Column j of the panel below its diagonal block, where the packed front has it
template <class T>
T* packed_tail(const front_panel<T>& panel, int64_t j) {
  // From the panel's first column on, the front is itself a packed triangle of order width +
  // height. The first width - j elements of column j belong to the diagonal block. With width 2
  // and height 3 the tails begin at offsets 2 and 6.
  return &packed_matrix<T>{false, panel.width() + panel.height, panel.block.ap}(j, j) + (panel.width() - j);
}

// One update serves both forms. Take the front with 4 and 2 in column 0 and 3 in the corner, and
// eliminate one column: scaled, the corner becomes 3 - 0.25 * 2 * 2 = 2; in the unit form, 3 - 4 *
// 0.5 * 0.5 = 2.
template <class T>
void eliminate_by_columns(front_form form, packed_matrix<T> a, int64_t ncolm) {
  for (int64_t j = 0; j < a.n; ++j) {
    T* column = &a(j, j);
    const int64_t length = a.n - j;
    for (int64_t k = 0; k < std::min(j, ncolm); ++k) {
      const T* source = &a(j, k);
      const T factor = -a(k, k) * source[0];
      for (int64_t i = 0; i < length; ++i) column[i] += factor * source[i];
    }
    // From ncolm on, columns are only updated: they form the Schur complement.
    if (j >= ncolm) continue;
    const T inverse = reciprocal(column[0]);
    if (form == front_form::scaled)
      column[0] = inverse;
    else
      for (int64_t i = 1; i < length; ++i) column[i] *= inverse;
  }
}

/// B(:, j) += B(:, :j) W(:j, j) for one column after the other, in the unit form followed by B(:, j) /= d(j)
template <class T>
struct rectangle_solve {
  static constexpr int64_t leaf = 8;
  front_form form;
  packed_matrix<T> block;
  int64_t m;
  T* b;
  int64_t ldb;
  const T* w;
  int64_t ldw;

  void by_columns(range columns) const {
    for (int64_t j = columns.first; j < columns.last; ++j) {
      const bool divide = form == front_form::unit;
      const T inverse = divide ? reciprocal(block(j, j)) : T(1);
      const T* factor = w + j * ldw;
      T* column = b + j * ldb;
      int64_t i = 0;
      for (; i + pack<T>::size <= m; i += pack<T>::size) {
        auto sum = pack<T>::load(column + i);
        // The sum starts at columns.first because by_halves has already added the columns before
        // it. Columns k must be final here, in the unit form divided too.
        for (int64_t k = columns.first; k < j; ++k) sum = multiply_add(factor[k], pack<T>::load(b + i + k * ldb), sum);
        (divide ? inverse * sum : sum).store(column + i);
      }
      for (; i < m; ++i) {
        for (int64_t k = columns.first; k < j; ++k) column[i] += factor[k] * b[i + k * ldb];
        if (divide) column[i] *= inverse;
      }
    }
  }

  void by_halves(range columns) const {
    if (columns.size() <= leaf) return by_columns(columns);
    const int64_t middle = columns.first + round_up(columns.size() / 2, leaf);
    by_halves({columns.first, middle});
    // The left half must be final before this product. It uses only elements of W above the
    // diagonal, with rows from the left half and columns from the right.
    orvo_blas_xgemm('N', 'N', m, columns.last - middle, middle - columns.first, T(1), b + columns.first * ldb, ldb,
                    w + columns.first + middle * ldw, ldw, T(1), b + middle * ldb, ldb);
    by_halves({middle, columns.last});
  }
};

/// The lower triangle of C += A W^T for a packed C, through tiles on the stack
template <class T>
void add_to_block(packed_matrix<T> c, int64_t depth, const T* a, int64_t lda, const T* w, int64_t ldw) {
  constexpr int64_t tile_rows = 96;
  constexpr int64_t tile_columns = 24;
  // Declared as real numbers, since an array of complex ones would be set to zero first. The
  // product has beta 0 and overwrites the tile, so it needs no clearing.
  alignas(64) real_of<T> space[tile_rows * tile_columns * sizeof(T) / sizeof(real_of<T>)];
  T* tile = reinterpret_cast<T*>(space);
  in_blocks({0, c.n}, tile_columns, [&](range columns) {
    in_blocks({columns.first, c.n}, tile_rows, [&](range rows) {
      orvo_blas_xgemm('N', 'T', rows.size(), columns.size(), depth, T(1), a + rows.first, lda, w + columns.first, ldw,
                      T(0), tile, tile_rows);
      // A tile that meets the diagonal also holds elements above it, for which the packed block
      // has no place; i starts at j or later to skip them.
      for (int64_t j = columns.first; j < columns.last; ++j)
        for (int64_t i = std::max(j, rows.first); i < rows.last; ++i)
          c(i, j) += tile[(i - rows.first) + (j - columns.first) * tile_rows];
    });
  });
}

/// Each panel receives all eliminated panels on its left, and is then factored or packed again.
template <int64_t nb, class T>
[[gnu::noinline]] void eliminate_by_panels(front_form form, T* a, int64_t n, int64_t ncolm) {
  alignas(64) T w[nb * nb];
  const auto updated_panel = [&](range columns) {
    const front_panel<T> target(a, n, columns);
    orvo_lapack_sppiunp(target, w);
    // The sources are cut from column 0 anew and must come out as the very panels that were
    // factored, because the place of a panel's rectangle depends on its range of columns.
    in_blocks({0, std::min(columns.first, ncolm)}, nb,
              [&](range source) { orvo_lapack_spffrk2(target, front_panel<T>(a, n, source), w, nb); });
    return target;
  };
  in_blocks({0, ncolm}, nb, [&](range columns) { orvo_lapack_spffrp(form, updated_panel(columns), w, nb); });
  in_blocks({ncolm, n}, nb, [&](range columns) { orvo_lapack_sppip(updated_panel(columns), w); });
  // Factored panels go back to packed form only now, since the two loops above read them as
  // sources in panel form.
  in_blocks({0, ncolm}, nb, [&](range columns) { orvo_lapack_sppip(front_panel<T>(a, n, columns), w); });
}

}  // namespace

// Column j moves by (width - j - 1)(width - j) / 2 places. With width 2 and height 3, column 0
// goes from offset 2 to 3 and column 1 stays at 6. Column 0 then covers offset 5, the last element
// of the diagonal block, which is why the block is saved in w first.
template <class T>
void orvo_lapack_sppiunp(const front_panel<T>& panel, T* w) {
  const int64_t width = panel.width();
  const packed_matrix<T> saved{false, width, w};
  for (int64_t j = 0; j < width; ++j) std::copy_n(packed_tail(panel, j) - (width - j), width - j, &saved(j, j));
  // The columns move towards the end: the last one first
  for (int64_t j = width - 1; j >= 0; --j)
    move_column(packed_tail(panel, j), panel.height, panel.rectangle() + j * panel.height);
  std::copy_n(w, width * (width + 1) / 2, panel.block.ap);
}

// Here the columns move towards the front, so the first one goes first; otherwise a column could
// overwrite the end of the one before it. The block is saved beforehand because column 0 lands on
// it when the width is above 1.
template <class T>
void orvo_lapack_sppip(const front_panel<T>& panel, T* w) {
  const int64_t width = panel.width();
  const packed_matrix<T> saved{false, width, w};
  std::copy_n(panel.block.ap, width * (width + 1) / 2, w);
  for (int64_t j = 0; j < width; ++j) {
    move_column(panel.rectangle() + j * panel.height, panel.height, packed_tail(panel, j));
    std::copy_n(&saved(j, j), width - j, packed_tail(panel, j) - (width - j));
  }
}

template <class T>
void orvo_lapack_spffrk2(const front_panel<T>& target, range rows, const front_panel<T>& source, int64_t depth, T* w,
                         int64_t ldw) {
  // w = W^T: row j of the target's columns, times -a(k, k)
  const T* beside = source.from_row(target.columns.first);
  // This is the transpose of the layout that orvo_lapack_spffrw writes, hence the 'T' in the
  // products. The source must be factored and end before the target begins, as its rectangle is
  // read from the target's first row on.
  for (int64_t k = 0; k < depth; ++k) {
    const T factor = -source.block(k, k);
    for (int64_t j = 0; j < target.width(); ++j) w[j + k * ldw] = factor * beside[j + k * source.height];
  }
  if (rows.holds(target.columns)) add_to_block(target.block, depth, beside, source.height, w, ldw);
  const range below{std::max(rows.first, target.columns.last), rows.last};
  if (below.empty()) return;
  orvo_blas_xgemm('N', 'T', below.size(), target.width(), depth, T(1), source.from_row(below.first), source.height, w,
                  ldw, T(1), target.from_row(below.first), target.height);
}

template <class T>
void orvo_lapack_spffrk2(const front_panel<T>& target, const front_panel<T>& source, T* w, int64_t ldw) {
  orvo_lapack_spffrk2(target, {target.columns.first, target.columns.last + target.height}, source, source.width(), w,
                      ldw);
}

// Reads the factored diagonal block, so it can't come earlier. The diagonal of w and what lies
// below keep their old contents, which the rectangle solve doesn't read.
template <class T>
void orvo_lapack_spffrw(const front_panel<T>& panel, T* w, int64_t ldw) {
  for (int64_t k = 0; k < panel.width(); ++k)
    for (int64_t j = k + 1; j < panel.width(); ++j) w[k + j * ldw] = -panel.block(k, k) * panel.block(j, k);
}

template <class T>
void orvo_lapack_sppffrk(front_form form, packed_matrix<T> block, matrix_view<T> rectangle, const T* w, int64_t ldw) {
  // A row of the rectangle depends on no other row, so strips can be solved one by one. The limit
  // gives 256 rows of double or 128 of complex double.
  constexpr int64_t strip = 2048 / sizeof(T);  // rows, which stay in the cache through all columns
  in_blocks({0, rectangle.rows}, strip, [&](range r) {
    const rectangle_solve<T> solve{form, block, r.size(), rectangle.at(r.first, 0), rectangle.ld, w, ldw};
    solve.by_halves({0, rectangle.cols});
  });
}

template <class T>
void orvo_lapack_sppffrk(front_form form, const front_panel<T>& panel, range rows, const T* w, int64_t ldw) {
  const matrix_view<T> part{panel.rectangle() + rows.first, rows.size(), panel.width(), panel.height};
  orvo_lapack_sppffrk(form, panel.block, part, w, ldw);
}

template <class T>
void orvo_lapack_spffrp(front_form form, const front_panel<T>& panel, T* w, int64_t ldw) {
  // The diagonal block is a front of its own with all columns eliminated. The recursion ends: a
  // block of order 48 is cut into panels of 16, whose blocks are below small_front and go column
  // by column.
  orvo_lapack_xspffrt(form, panel.block.ap, panel.width(), panel.width());
  orvo_lapack_spffrw(panel, w, ldw);
  orvo_lapack_sppffrk(form, panel, {0, panel.height}, w, ldw);
}

template <class T>
void orvo_lapack_xspffrt(front_form form, T* a, int64_t n, int64_t ncolm) {
  if (n < small_front)
    eliminate_by_columns(form, packed_matrix<T>{false, n, a}, ncolm);
  else if (n <= 200)
    eliminate_by_panels<16>(form, a, n, ncolm);
  else
    eliminate_by_panels<48>(form, a, n, ncolm);
}

// The templates are defined in this source file, so a new kernel needs its line here to be linked
// from elsewhere.
#define INSTANTIATE(p, T)                                                                                       \
  template void orvo_lapack_sppiunp(const front_panel<T>&, T*);                                                 \
  template void orvo_lapack_sppip(const front_panel<T>&, T*);                                                   \
  template void orvo_lapack_spffrk2(const front_panel<T>&, const front_panel<T>&, T*, int64_t);                 \
  template void orvo_lapack_spffrk2(const front_panel<T>&, range, const front_panel<T>&, int64_t, T*, int64_t); \
  template void orvo_lapack_spffrw(const front_panel<T>&, T*, int64_t);                                         \
  template void orvo_lapack_sppffrk(front_form, const front_panel<T>&, range, const T*, int64_t);               \
  template void orvo_lapack_sppffrk(front_form, packed_matrix<T>, matrix_view<T>, const T*, int64_t);           \
  template void orvo_lapack_spffrp(front_form, const front_panel<T>&, T*, int64_t);                             \
  template void orvo_lapack_xspffrt(front_form, T*, int64_t, int64_t);
ORVO_FOR_EACH_PRECISION(INSTANTIATE)
