/*
 * Products and triangular solves that read coordinate entries as they lie, and their conversion to
 * compressed rows. A product becomes one or two directions, each with a pass over the entries for
 * every column: gathering adds to the row of an entry, scattering to its column. Windows choose
 * the entries by target row and by distance from the diagonal. Row starts need entries sorted by
 * row; the conversion and the solve take them in any order.
 */
#include "core/spblas/coo.hpp"

#include <algorithm>
#include <limits>
#include <type_traits>
#include <utility>

namespace orvo::spblas {
namespace {

/// What a range holds, in one comparison
template <class I>
struct window {
  using U = std::make_unsigned_t<I>;
  // The subtraction wraps around, so an index below first turns huge and fails the same test as
  // one past the end. A size of 0 holds nothing.
  U first, size;

  window(int64_t first, int64_t size) : first(static_cast<U>(first)), size(static_cast<U>(size)) {}
  bool holds(I i) const { return static_cast<U>(static_cast<U>(i) - first) < size; }
};

/// Calls add(p) for the entries that count. They are few perhaps, so they are picked out first, without a branch.
template <class Counts, class Add>
void for_each_chosen(range entries, Counts&& counts, Add&& add) {
  constexpr int64_t most = 2048;
  int32_t chosen[most];
  for (int64_t first = entries.first; first < entries.last; first += most) {
    const int64_t last = std::min(first + most, entries.last);
    int64_t count = 0;
    for (int64_t p = first; p < last; ++p) {
      // Written every time, but count moves on only for an entry that counts, so a rejected offset
      // is overwritten by the next. count never exceeds p - first, which keeps this inside the
      // array.
      chosen[count] = static_cast<int32_t>(p - first);
      count += static_cast<int64_t>(counts(p));
    }
    for (int64_t k = 0; k < count; ++k) add(first + chosen[k]);
  }
}

/// One way in which entries add to C:   row target of C += alpha value * row source of B
template <class T, class I>
struct direction {
  const I *target, *source;
  T alpha;
  bool conj;
  window<I> distances;  // from the diagonal into the triangle that is read, of the entries that take part
};

}  // namespace
}  // namespace orvo::spblas

using namespace orvo::spblas;
using orvo::range;

template <class T, class I>
void orvo_spblas_coo_mmout_par(orvo_spblas_kernel_code code, const orvo_spblas_coo_arrays<T, I>& a, range entries,
                               range rows, T alpha, dense<const T> b, dense<T> c, int64_t n) {
  const entry_rule rule = rule_of(code);
  const bool lower = code.tri == triangle::l;
  const auto add = [&](direction<T, I> d) {
    const I *high = lower ? a.rowind : a.colind, *low = lower ? a.colind : a.rowind;
    if (code.type == matrix_type::g) high = low = d.target;  // wherever they stand
    // The base is added once here instead of being taken off every index. Calls with disjoint rows
    // write disjoint rows of C, even when they scatter the same entries.
    const window<I> targets(rows.first + a.base, rows.size());
    for (int64_t q = 0; q < n; ++q) {
      // B and C must not overlap, as __restrict promises.
      const T* __restrict x = b.at(0, q);
      T* __restrict y = c.at(0, q);
      for_each_chosen(
          entries,
          [&](int64_t p) {
            const bool in_rows = targets.holds(d.target[p]);
            // The base cancels out. The distance is 0 on the diagonal and negative in the other
            // triangle, which the window rejects.
            const bool in_triangle = d.distances.holds(high[p] - low[p]);
            return in_rows & in_triangle;  // no branch
          },
          [&](int64_t p) {
            const T value = d.alpha * (d.conj ? orvo::conjugate(a.val[p]) : a.val[p]);
            y[(int64_t{d.target[p]} - a.base) * c.row_step] += value * x[(int64_t{d.source[p]} - a.base) * b.row_step];
          });
    }
  };
  constexpr I far = std::numeric_limits<I>::max();
  if (code.type == matrix_type::g)
    return rule.gather ? add({a.rowind, a.colind, alpha, rule.conj_gather, {0, far}})
                       : add({a.colind, a.rowind, alpha, rule.conj_scatter, {0, far}});
  // the diagonal goes with the triangle that is conjugated like it
  const bool conj = conjugates_diagonal(code), stored = code.diag == diagonal::n;
  // A window of size 1 holds distance 0 alone.
  if (code.type == matrix_type::d) return add({a.rowind, a.colind, alpha, conj, {0, stored ? 1 : 0}});
  // With both directions, entry (2, 0) adds to row 2 and to row 0, but (2, 2) may add only once,
  // so at most one window begins at 0.
  const bool with_gather = rule.gather && rule.conj_gather == conj;
  // A window of distances that begins at 0 holds the diagonal, one that begins at 1 doesn't.
  const int64_t gather_from = stored && with_gather ? 0 : 1;
  const int64_t scatter_from = stored && !with_gather ? 0 : 1;
  if (rule.gather) add({a.rowind, a.colind, alpha, rule.conj_gather, {gather_from, far}});
  if (rule.scatter)
    add({a.colind, a.rowind, rule.negate_scatter ? -alpha : alpha, rule.conj_scatter, {scatter_from, far}});
}

template <class T, class I>
void orvo_spblas_coo_row_starts(const orvo_spblas_coo_arrays<T, I>& a, range entries, I* pntr) {
  // Starting from the row of the entry before leaves the rows already begun to the range that
  // holds their first entry. Empty rows get the start of the next filled one: rows 0, 0, 2 with
  // base 0 give 0, 2, 2, 3.
  int64_t row = entries.first == 0 ? -1 : int64_t{a.rowind[entries.first - 1]} - a.base;
  for (int64_t p = entries.first; p < entries.last; ++p)
    while (row < int64_t{a.rowind[p]} - a.base) pntr[++row] = static_cast<I>(p + a.base);
  while (entries.last == a.nnz && row < a.rows) pntr[++row] = static_cast<I>(a.nnz + a.base);
}

template <class T, class I>
void orvo_spblas_coo_to_csr(const orvo_spblas_coo_arrays<T, I>& a, range rows, I place, I* pntr, I* indx, T* val) {
  // The entries are counted, then each row's place for the next one moves from its beginning to its end.
  I* next = pntr + 1;
  std::fill_n(next + rows.first, rows.size(), I(0));
  for (int64_t p = 0; p < a.nnz; ++p) ++next[a.rowind[p] - a.base];
  // Each count is swapped for the row's start. Counts 2, 0, 1 with place 5 become 5, 7, 7, and the
  // filling below moves them to 7, 7, 8, the ends of the rows.
  for (int64_t i = rows.first; i < rows.last; ++i) place += std::exchange(next[i], place);
  for (int64_t p = 0; p < a.nnz; ++p) {
    const I to = next[a.rowind[p] - a.base]++;
    indx[to] = a.colind[p] - a.base;
    val[to] = a.val[p];
  }
}

template <class T, class I>
void orvo_spblas_coo_smout_par(orvo_spblas_kernel_code code, const orvo_spblas_coo_arrays<T, I>& a, dense<T> c,
                               int64_t n) {
  const bool exchanged = transposed(code), conj = conjugates_diagonal(code);
  const I *row = exchanged ? a.colind : a.rowind, *column = exchanged ? a.rowind : a.colind;
  // Transposing swaps the triangles, so a transposed lower one is also solved from the last row
  // up.
  const bool backwards = (code.tri == triangle::u) != exchanged;
  for (int64_t step = 0; step < a.rows; ++step) {
    const int64_t i = backwards ? a.rows - 1 - step : step;
    T on_diagonal(code.diag == diagonal::u ? 1 : 0);
    for (int64_t p = 0; p < a.nnz; ++p) {
      const int64_t j = int64_t{column[p]} - a.base;
      if (row[p] - a.base != i) continue;
      const T value = conj ? orvo::conjugate(a.val[p]) : a.val[p];
      // Repeated diagonal entries add up. Other entries count only if row j of C is already
      // solved: j < i going forwards, j > i going backwards.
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
  template void orvo_spblas_coo_row_starts(const orvo_spblas_coo_arrays<T, I>&, range, I*);                           \
  template void orvo_spblas_coo_to_csr(const orvo_spblas_coo_arrays<T, I>&, range, I, I*, I*, T*);                    \
  template void orvo_spblas_coo_smout_par(orvo_spblas_kernel_code, const orvo_spblas_coo_arrays<T, I>&, dense<T>,     \
                                          int64_t);
ORVO_SPBLAS_FOR_EACH_MATRIX(ORVO_INSTANTIATE)
