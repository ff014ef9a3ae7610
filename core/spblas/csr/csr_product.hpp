// The loops behind orvo_spblas_csr_mmout_par, but for those of csr_general.cpp. What a stored entry does is fixed at
// compile time (a `shape`), and so is the panel of dense columns that one pass over the rows serves; everything else
// costs nothing at run time.
#pragma once

#include <utility>

#include "core/spblas/csr/csr.hpp"
#include "core/spblas/csr/csr_general.hpp"
#include "core/spblas/panels.hpp"

namespace orvo::spblas {

struct shape {
  bool gather, scatter;  // as in entry_rule
  bool triangular;       // entries count by their side of the diagonal

  explicit constexpr shape(unsigned bits) : gather(bits & 1), scatter(bits & 2), triangular(bits & 4) {}
  explicit constexpr shape(orvo_spblas_kernel_code code)
      : gather(rule_of(code).gather), scatter(rule_of(code).scatter), triangular(code.type != matrix_type::g) {}
  constexpr unsigned bits() const { return gather | scatter << 1 | triangular << 2; }
  constexpr bool exists() const { return triangular || (scatter && !gather); }
};

/// Calls use(p) for every entry, and reads ahead.
template <class T, class I, class Use>
void for_each_entry(const orvo_spblas_csr_arrays<T, I>& a, range entries, Use&& use) {
  int64_t p = entries.first;
  for (; p + 8 <= entries.last; p += 8) {
    prefetch_entries(a, p);
    for (int q = 0; q < 8; ++q) use(p + q);
  }
  prefetch_entries(a, p);
  for (; p < entries.last; ++p) use(p);
}

template <class T, class I>
using csr_panel_kernel = void(orvo_spblas_kernel_code code, const orvo_spblas_csr_arrays<T, I>& a, range rows, T alpha,
                              const T* b, ptrdiff_t ldb, T beta, T* c, ptrdiff_t ldc);

template <class T, class I, unsigned shape_bits, int panel_index>
void csr_panel(orvo_spblas_kernel_code code, const orvo_spblas_csr_arrays<T, I>& a, range rows, T alpha,
               const T* __restrict b, ptrdiff_t ldb, T beta, T* __restrict c, ptrdiff_t ldc) {
  constexpr shape s(shape_bits);
  constexpr panel cols = panels<T>[panel_index];
  constexpr int width = cols.width;

  const int64_t order = std::min(a.rows, a.cols);
  // j - i < 0 in the lower triangle; for the upper one ~(j - i) < 0, as the diagonal is out by then
  const int64_t side = code.tri == triangle::u ? -1 : 0;
  const entry_rule rule = rule_of(code);
  const T mirrored = rule.negate_scatter ? -alpha : alpha;

  for (int64_t i = rows.first; i < rows.last; ++i) {
    T sum[width] = {}, scattered[width] = {}, on_diagonal = T(0);
    if constexpr (s.scatter)
      for (int q = 0; q < width; ++q) scattered[q] = mirrored * b[cols.at(i, q, ldb)];

    const bool reads_entries = s.gather || s.scatter || (code.diag == diagonal::n && i < order);
    const range entries = reads_entries ? range{a.begin(i), a.end(i)} : range{0, 0};
    // inline, so that the sums stay in registers
    const auto use = [&](int64_t p) __attribute__((always_inline)) {
      const int64_t j = int64_t{a.indx[p]} - a.base;
      const T value = a.val[p];
      if constexpr (s.triangular) {
        const int64_t distance = j - i;
        if (distance == 0) on_diagonal += value;
        if (distance == 0 || (distance ^ side) >= 0) return;
      }
      if constexpr (s.gather) {
        // several columns are more streams than the processor follows by itself
        if (!cols.neighbours && width > 1 && j % 8 == 0)
          for (int q = 0; q < width; ++q) prefetch(b + cols.at(j + 64, q, ldb));
        const T factor = rule.conj_gather ? conjugate(value) : value;
        for (int q = 0; q < width; ++q) sum[q] += factor * b[cols.at(j, q, ldb)];
      }
      if constexpr (s.scatter) {
        const T factor = rule.conj_scatter ? conjugate(value) : value;
        for (int q = 0; q < width; ++q) c[cols.at(j, q, ldc)] += factor * scattered[q];
      }
    };
    for_each_entry(a, entries, use);
    if constexpr (s.triangular)
      if (i < order) {
        const T d = diagonal_of(code, on_diagonal);
        // where nothing is stored, an infinity in b must not become a NaN
        for (int q = 0; q < width; ++q) sum[q] += d == T(0) ? T(0) : d * b[cols.at(i, q, ldb)];
      }

    if constexpr (!s.scatter) {
      for (int q = 0; q < width; ++q) {
        T& out = c[cols.at(i, q, ldc)];
        out = beta == T(0) ? alpha * sum[q] : alpha * sum[q] + beta * out;
      }
    } else if constexpr (s.triangular) {
      if (i < order)
        for (int q = 0; q < width; ++q) c[cols.at(i, q, ldc)] += alpha * sum[q];
    }
  }
}

template <class T, class I, int panel_index>
csr_panel_kernel<T, I>* find_csr_panel(shape wanted) {
  static constexpr auto table = []<size_t... bits>(std::index_sequence<bits...>) {
    const auto kernel = []<size_t b>() -> csr_panel_kernel<T, I>* {
      if constexpr (shape(b).exists()) return csr_panel<T, I, b, panel_index>;
      return nullptr;
    };
    return std::array{kernel.template operator()<bits>()...};
  }
  (std::make_index_sequence<8>());
  return table[wanted.bits()];
}

}  // namespace orvo::spblas

template <class T, class I>
void orvo_spblas_csr_mmout_par(orvo_spblas_kernel_code code, const orvo_spblas_csr_arrays<T, I>& a, orvo::range rows,
                               T alpha, orvo::spblas::dense<const T> b, T beta, orvo::spblas::dense<T> c, int64_t n,
                               bool stream) {
  using namespace orvo::spblas;
  if (code.type == matrix_type::g && row_local(code))
    return multiply_general_rows(a, rule_of(code).conj_gather, rows, alpha, b, beta, c, n, stream);
  const bool neighbours = b.column_step == 1 && c.column_step == 1;
  const ptrdiff_t ldb = neighbours ? b.row_step : b.column_step, ldc = neighbours ? c.row_step : c.column_step;
  for_each_panel<T>(
      rows, false, n, neighbours, [&](int64_t i) { return code.type == matrix_type::d ? 1 : a.end(i) - a.begin(i); },
      [&]<int index>(orvo::range some, int64_t column) {
        find_csr_panel<T, I, index>(shape(code))(code, a, some, alpha, b.at(0, column), ldb, beta, c.at(0, column),
                                                 ldc);
      });
}

#define ORVO_INSTANTIATE_CSR_PRODUCT(T, I)                                                                           \
  template void orvo_spblas_csr_mmout_par(orvo_spblas_kernel_code, const orvo_spblas_csr_arrays<T, I>&, orvo::range, \
                                          T, orvo::spblas::dense<const T>, T, orvo::spblas::dense<T>, int64_t, bool);
