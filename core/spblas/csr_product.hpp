// The loops behind orvo_spblas_csr_mmout_par. What a stored entry does is fixed at compile time (a `shape`), and so is
// the panel of dense columns that one pass over the rows serves; everything else costs nothing at run time.
#pragma once

#include <utility>

#include "core/spblas/csr.hpp"

namespace orvo::spblas {

// Packs into five bits what a stored entry does, so that it can be a template argument: `bits()`
// and the constructor from `unsigned` must keep the same order. Scatter, conj_scatter and
// triangular give 4 + 8 + 16 = 28.
struct shape {
  bool gather, conj_gather, scatter, conj_scatter;
  bool triangular;  // entries count by their side of the diagonal

  constexpr shape(entry_rule rule, bool triangular)
      : gather(rule.gather),
        conj_gather(rule.conj_gather),
        scatter(rule.scatter),
        conj_scatter(rule.conj_scatter),
        triangular(triangular) {}
  explicit constexpr shape(unsigned bits)
      : gather(bits & 1), conj_gather(bits & 2), scatter(bits & 4), conj_scatter(bits & 8), triangular(bits & 16) {}
  constexpr unsigned bits() const {
    return gather | conj_gather << 1 | scatter << 2 | conj_scatter << 3 | triangular << 4;
  }
  template <class T>
  constexpr bool exists() const {
    // A conjugation needs its own direction and a complex T. Without a triangle an entry goes
    // exactly one way; with one it may go both ways, or neither when only the diagonal counts.
    if ((conj_gather && !gather) || (conj_scatter && !scatter)) return false;
    if ((conj_gather || conj_scatter) && !is_complex<T>) return false;
    return triangular || gather != scatter;
  }
};

/// Dense columns that one pass serves: neighbours in memory, or a leading dimension apart
struct panel {
  int width;
  bool neighbours;
};
/// Neighbouring columns fill up to four vector registers of sums; columns that lie apart are read element by element.
template <class T>
constexpr panel panels[] = {{1, false}, {4, false}, {1, true}, {32 / sizeof(T), true}, {128 / sizeof(T), true}};

template <class T, class I>
using csr_panel_kernel = void(orvo_spblas_kernel_code code, const orvo_spblas_csr_arrays<T, I>& a, range rows, T alpha,
                              const T* b, ptrdiff_t ldb, T beta, T* c, ptrdiff_t ldc);

// Gathering rows write only their own row of C and apply beta there. Scattering rows also add to
// row j, which may lie outside `rows`, and never read beta: C must be scaled beforehand, and calls
// that run at once need a C each. B and C must not overlap.
template <class T, class I, unsigned shape_bits, int panel_index>
void csr_panel(orvo_spblas_kernel_code code, const orvo_spblas_csr_arrays<T, I>& a, range rows, T alpha,
               const T* __restrict b, ptrdiff_t ldb, T beta, T* __restrict c, ptrdiff_t ldc) {
  constexpr shape s(shape_bits);
  constexpr int width = panels<T>[panel_index].width;
  // `ld` is the step between rows when columns are neighbours, else the step between columns. In
  // the second case the rows must lie one element apart, as i is added unscaled.
  const auto at = [](int64_t i, int q, ptrdiff_t ld) {
    return panels<T>[panel_index].neighbours ? i * ld + q : i + q * ld;
  };

  const int64_t order = std::min(a.rows, a.cols);
  // j - i < 0 in the lower triangle; for the upper one ~(j - i) < 0, as the diagonal is out by then
  const int64_t side = code.tri == triangle::u ? -1 : 0;
  // Alpha goes into the scattered row of B once per row, not once per entry.
  const T mirrored = rule_of(code).negate_scatter ? -alpha : alpha;

  for (int64_t i = rows.first; i < rows.last; ++i) {
    T sum[width] = {}, scattered[width] = {}, on_diagonal = T(0);
    if constexpr (s.scatter)
      for (int q = 0; q < width; ++q) scattered[q] = mirrored * b[at(i, q, ldb)];

    // With neither direction, entries matter only for the diagonal, so the row pointers aren't
    // even read if `diag` isn't n or the row lies below the square part.
    const bool reads_entries = s.gather || s.scatter || (code.diag == diagonal::n && i < order);
    const range entries = reads_entries ? range{a.begin(i), a.end(i)} : range{0, 0};
    for (int64_t p = entries.first; p < entries.last; ++p) {
      const int64_t j = int64_t{a.indx[p]} - a.base;
      const T value = a.val[p];
      if constexpr (s.triangular) {
        const int64_t distance = j - i;
        // Duplicates of the diagonal entry are summed; if none is stored the sum stays zero.
        if (distance == 0) on_diagonal += value;
        // Upper with distance -2: ~(-2) = 1, skipped. With distance 3: ~3 = -4, kept.
        if (distance == 0 || (distance ^ side) >= 0) continue;
      }
      if constexpr (s.gather)
        for (int q = 0; q < width; ++q) sum[q] += (s.conj_gather ? conjugate(value) : value) * b[at(j, q, ldb)];
      if constexpr (s.scatter)
        for (int q = 0; q < width; ++q) c[at(j, q, ldc)] += (s.conj_scatter ? conjugate(value) : value) * scattered[q];
    }
    if constexpr (s.triangular)
      if (i < order) {
        const T d = diagonal_of(code, on_diagonal);
        for (int q = 0; q < width; ++q) sum[q] += d * b[at(i, q, ldb)];
      }

    if constexpr (!s.scatter) {
      for (int q = 0; q < width; ++q) {
        T& out = c[at(i, q, ldc)];
        // With beta zero the old value isn't read, so a NaN or uninitialised element can't spread.
        out = beta == T(0) ? alpha * sum[q] : alpha * sum[q] + beta * out;
      }
    } else if constexpr (s.triangular) {
      // Other rows may have scattered into this one already, so its sum is added rather than
      // stored.
      if (i < order)
        for (int q = 0; q < width; ++q) c[at(i, q, ldc)] += alpha * sum[q];
    }
  }
}

// Null for a shape that `exists()` rejects. The caller doesn't check, so the rule for a real T
// must not ask for conjugation.
template <class T, class I, int panel_index>
csr_panel_kernel<T, I>* find_csr_panel(shape wanted) {
  // One slot for each value of the five bits; a further flag would need twice as many.
  static constexpr auto table = []<size_t... bits>(std::index_sequence<bits...>) {
    const auto kernel = []<size_t b>() -> csr_panel_kernel<T, I>* {
      if constexpr (shape(b).exists<T>()) return csr_panel<T, I, b, panel_index>;
      return nullptr;
    };
    return std::array{kernel.template operator()<bits>()...};
  }
  (std::make_index_sequence<32>());
  return table[wanted.bits()];
}

}  // namespace orvo::spblas

template <class T, class I>
void orvo_spblas_csr_mmout_par(orvo_spblas_kernel_code code, const orvo_spblas_csr_arrays<T, I>& a, orvo::range rows,
                               T alpha, orvo::spblas::dense<const T> b, T beta, orvo::spblas::dense<T> c, int64_t n) {
  using namespace orvo::spblas;
  const shape s(rule_of(code), code.type != matrix_type::g);
  const auto run = [&]<int index>(orvo::range some, int64_t column) {
    constexpr panel p = panels<T>[index];
    find_csr_panel<T, I, index>(s)(code, a, some, alpha, b.at(0, column), p.neighbours ? b.row_step : b.column_step,
                                   beta, c.at(0, column), p.neighbours ? c.row_step : c.column_step);
    return p.width;
  };
  if (n == 1) {
    const bool contiguous = b.row_step == 1 && c.row_step == 1;
    // For one column, panel 0 uses i itself as the index, while panel 2 multiplies it by the row
    // step.
    contiguous ? run.template operator()<0>(rows, 0) : run.template operator()<2>(rows, 0);
    return;
  }

  // The entries of a few rows stay in the cache while all panels pass over them.
  constexpr int64_t cached_entries = 2048;
  const bool neighbours = b.column_step == 1 && c.column_step == 1;
  for (orvo::range some{rows.first, rows.first}; some.first < rows.last; some.first = some.last) {
    // The 1 per row lets empty rows fill a block too. Rows of 9 entries count 10 each, so a block
    // ends after 205 of them, at 2050. It always takes at least one row, so the outer loop
    // advances.
    for (int64_t entries = 0; some.last < rows.last && entries < cached_entries; ++some.last)
      entries += code.type == matrix_type::d ? 2 : 1 + a.end(some.last) - a.begin(some.last);
    for (int64_t column = 0; column < n;) {
      const int64_t left = n - column;
      // The widest panel that fits goes first: 21 neighbouring columns of double are served as 16,
      // 4 and 1.
      if (neighbours)
        column += left >= panels<T>[4].width   ? run.template operator()<4>(some, column)
                  : left >= panels<T>[3].width ? run.template operator()<3>(some, column)
                                               : run.template operator()<2>(some, column);
      else
        column += left >= panels<T>[1].width ? run.template operator()<1>(some, column)
                                             : run.template operator()<0>(some, column);
    }
  }
}

// Each use compiles five panels for every shape that exists: 30 kernels for a real T, 65 for a
// complex one.
#define ORVO_INSTANTIATE_CSR_PRODUCT(T, I)                                                                           \
  template void orvo_spblas_csr_mmout_par(orvo_spblas_kernel_code, const orvo_spblas_csr_arrays<T, I>&, orvo::range, \
                                          T, orvo::spblas::dense<const T>, T, orvo::spblas::dense<T>, int64_t);
