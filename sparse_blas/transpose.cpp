#include "sparse_blas/transpose.hpp"

#include "core/sparse_handle/blocks.hpp"
#include "sparse_blas/counting_sort.hpp"

namespace orvo::spblas {
namespace {

/// Whether a quarter of the entries or more lie in rows that fill half of a thread's share: such rows of several
/// threads go into the same cache lines, all at once.
template <class T, class I>
bool long_rows_prevail(const orvo_spblas_csr_arrays<T, I>& a, int64_t threads) {
  const int64_t samples = 4 * threads, long_row = a.entries() / (2 * threads);
  int64_t in_long_rows = 0;
  for (int64_t k = 1; k < samples; ++k) {
    const int64_t border = balanced_border(a, samples, k);
    const auto is_long = [&](int64_t row) { return row >= 0 && row < a.rows && a.row(row).size() > long_row; };
    if (is_long(border - 1) || is_long(border)) ++in_long_rows;
  }
  return 4 * in_long_rows >= samples;
}

/// Whether a team transposes A sooner than one thread. Its threads write into each other's cache lines, all over the
/// transpose unless A stays near the diagonal: that costs as much as many regions.
template <class T, class I>
bool is_worth_a_team(const orvo_spblas_bsr_arrays<T, I>& a, bool for_a_team) {
  constexpr int near = 4, scattered = 24;  // regions
  constexpr int fetching = 4;              // times as long takes a team to fetch it from one thread
  const double an_entry = 1.4e-3 + 0.4e-3 * static_cast<double>(a.lb * a.lb);  // microseconds on one thread
  const double microseconds = an_entry * static_cast<double>(handles::stored_entries(a)) * (for_a_team ? fetching : 1);
  return worth_a_team(microseconds, scattered) || (worth_a_team(microseconds, near) && near_diagonal(a));
}

}  // namespace

template <class T, class I>
int transpose_into(int64_t threads, const orvo_spblas_bsr_arrays<T, I>& a, bool conjugated, const row_arrays<T, I>& t,
                   bool for_a_team) {
  if (threads > 1 && !is_worth_a_team(a, for_a_team)) threads = 1;
  if (threads > 1 && long_rows_prevail(a, threads)) threads = 1;

  const auto walk = [&](int64_t chunk, int64_t chunks, auto&& visit) {
    const orvo_spblas_bsr_arrays<T, I> source = a;  // a copy, which no store to an index can change
    const range rows = balanced_rows(source, chunks, chunk);
    for (int64_t i = rows.first; i < rows.last; ++i)
      for (int64_t p = source.begin(i), end = source.end(i); p < end; ++p) visit(source.column(p), p, i);
  };
  return handles::with_block_size(a.lb, [&](auto b) {
    const auto place = [t, b, conjugated, from = a.val](int64_t to, int64_t p, int64_t i) {
      t.index[to] = static_cast<I>(i + t.base);
      if (t.values)
        handles::copy_block(b, handles::block_at(from + p * b * b, b, true),
                            handles::block_at(t.values + to * b * b, b, false), conjugated);
    };
    return counting_sort(threads, handles::stored_entries(a), a.cols, t.base, t.start, walk, place);
  });
}

template <class T, class I>
int transposed_copy(int64_t threads, const orvo_spblas_bsr_arrays<T, I>& a, bool conjugated, handles::new_rows<T, I>& t,
                    bool for_a_team) {
  t = handles::new_rows<T, I>({a.cols, a.rows, a.base, a.lb, a.blocks_by_rows});
  if (!t.allocate_starts() || !t.allocate_entries(handles::stored_entries(a))) return ORVO_SPARSE_ALLOCATION_FAILED;
  return transpose_into<T, I>(threads, a, conjugated, {t.base, t.start.data(), t.index.data(), t.values.data()},
                              for_a_team);
}

#define ORVO_INSTANTIATE(T, I)                                                                                    \
  template int transpose_into(int64_t, const orvo_spblas_bsr_arrays<T, I>&, bool, const row_arrays<T, I>&, bool); \
  template int transposed_copy(int64_t, const orvo_spblas_bsr_arrays<T, I>&, bool, handles::new_rows<T, I>&, bool);
ORVO_SPBLAS_FOR_EACH_MATRIX(ORVO_INSTANTIATE)

}  // namespace orvo::spblas
