#include "core/spblas/coo.hpp"

#include <algorithm>
#include <numeric>

#include "core/spblas/panels.hpp"

namespace orvo::spblas {
namespace {

/// One way in which entries add to C:   row target of C += alpha value * row source of B
template <class T, class I>
struct direction {
  const I *target, *source;
  T alpha;
  bool conj;
  range distances;  // from the diagonal into the triangle that is read, of the entries that take part
};

template <int panel_index, class T, class I>
void add_entries(const direction<T, I>& d, const T* val, I base, const int32_t* chosen, int64_t count,
                 const T* __restrict b, ptrdiff_t ldb, T* __restrict c, ptrdiff_t ldc) {
  constexpr panel cols = panels<T>[panel_index];
  for (int64_t k = 0; k < count; ++k) {
    const int64_t p = chosen[k], i = int64_t{d.target[p]} - base, j = int64_t{d.source[p]} - base;
    const T value = d.alpha * (d.conj ? conjugate(val[p]) : val[p]);
    for (int q = 0; q < cols.width; ++q) c[cols.at(i, q, ldc)] += value * b[cols.at(j, q, ldb)];
  }
}

}  // namespace
}  // namespace orvo::spblas

using namespace orvo::spblas;
using orvo::range;

template <class T, class I>
void orvo_spblas_coo_mmout_par(orvo_spblas_kernel_code code, const orvo_spblas_coo_arrays<T, I>& a, range entries,
                               range rows, T alpha, dense<const T> b, dense<T> c, int64_t n) {
  const entry_rule rule = rule_of(code);
  const bool neighbours = b.column_step == 1 && c.column_step == 1, lower = code.tri == triangle::l;
  const ptrdiff_t ldb = neighbours ? b.row_step : b.column_step, ldc = neighbours ? c.row_step : c.column_step;
  const I *high = lower ? a.rowind : a.colind, *low = lower ? a.colind : a.rowind;

  // First the entries that count are picked out without a branch, then they are added.
  const auto add = [&](const direction<T, I>& d) {
    constexpr int64_t most = 2048;
    int32_t chosen[most];
    for (int64_t first = entries.first; first < entries.last; first += most) {
      const int64_t length = std::min(most, entries.last - first);
      int64_t count = 0;
      for (int64_t p = 0; p < length; ++p) {
        chosen[count] = static_cast<int32_t>(p);
        count += rows.holds(int64_t{d.target[first + p]} - a.base) &
                 d.distances.holds(int64_t{high[first + p]} - low[first + p]);
      }
      const direction<T, I> here{d.target + first, d.source + first, d.alpha, d.conj, {}};
      for_each_panel<T>(
          {0, count}, false, n, neighbours, [](int64_t) { return 0; },
          [&]<int index>(range some, int64_t column) {
            add_entries<index>(here, a.val + first, a.base, chosen + some.first, some.size(), b.at(0, column), ldb,
                               c.at(0, column), ldc);
          });
    }
  };
  constexpr int64_t far = int64_t{1} << 62;
  if (code.type == matrix_type::g) {
    const range all{-far, far};
    rule.gather ? add({a.rowind, a.colind, alpha, rule.conj_gather, all})
                : add({a.colind, a.rowind, alpha, rule.conj_scatter, all});
    return;
  }
  // the diagonal goes with the triangle that is conjugated like it
  const bool conj = conjugates_diagonal(code), stored = code.diag == diagonal::n;
  if (code.type == matrix_type::d) return add({a.rowind, a.colind, alpha, conj, {0, stored}});
  const bool with_gather = rule.gather && rule.conj_gather == conj;
  if (rule.gather) add({a.rowind, a.colind, alpha, rule.conj_gather, {!(stored && with_gather), far}});
  if (rule.scatter)
    add({a.colind,
         a.rowind,
         rule.negate_scatter ? -alpha : alpha,
         rule.conj_scatter,
         {!(stored && !with_gather), far}});
}

template <class T, class I>
void orvo_spblas_coo_to_csr(const orvo_spblas_coo_arrays<T, I>& a, I* pntr, I* indx, T* val) {
  // Where each row ends; then it is filled from its end on, which leaves pntr at its beginning.
  std::fill_n(pntr, a.rows + 1, I(0));
  for (int64_t p = 0; p < a.nnz; ++p) ++pntr[a.rowind[p] - a.base];
  std::partial_sum(pntr, pntr + a.rows + 1, pntr);
  for (int64_t p = a.nnz - 1; p >= 0; --p) {
    const I place = --pntr[a.rowind[p] - a.base];
    indx[place] = a.colind[p] - a.base;
    val[place] = a.val[p];
  }
}

template <class T, class I>
void orvo_spblas_coo_smout_par(orvo_spblas_kernel_code code, const orvo_spblas_coo_arrays<T, I>& a, dense<T> c,
                               int64_t n) {
  const bool exchanged = transposed(code), conj = conjugates_diagonal(code);
  const I *row = exchanged ? a.colind : a.rowind, *column = exchanged ? a.rowind : a.colind;
  const bool backwards = (code.tri == triangle::u) != exchanged;
  for (int64_t step = 0; step < a.rows; ++step) {
    const int64_t i = backwards ? a.rows - 1 - step : step;
    T on_diagonal(code.diag == diagonal::u);
    for (int64_t p = 0; p < a.nnz; ++p) {
      const int64_t j = int64_t{column[p]} - a.base;
      if (row[p] - a.base != i) continue;
      const T value = conj ? orvo::conjugate(a.val[p]) : a.val[p];
      if (i == j)
        on_diagonal += code.diag == diagonal::n ? value : T(0);
      else if (code.type == matrix_type::t && (i > j) != backwards)
        for (int64_t q = 0; q < n; ++q) c(i, q) -= value * c(j, q);
    }
    for (int64_t q = 0; q < n; ++q) c(i, q) /= on_diagonal;
  }
}

#define ORVO_INSTANTIATE(T, I)                                                                                        \
  template void orvo_spblas_coo_mmout_par(orvo_spblas_kernel_code, const orvo_spblas_coo_arrays<T, I>&, range, range, \
                                          T, dense<const T>, dense<T>, int64_t);                                      \
  template void orvo_spblas_coo_to_csr(const orvo_spblas_coo_arrays<T, I>&, I*, I*, T*);                              \
  template void orvo_spblas_coo_smout_par(orvo_spblas_kernel_code, const orvo_spblas_coo_arrays<T, I>&, dense<T>,     \
                                          int64_t);
ORVO_SPBLAS_FOR_EACH_MATRIX(ORVO_INSTANTIATE)
