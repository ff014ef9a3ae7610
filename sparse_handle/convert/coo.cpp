// Coordinates to compressed rows: sorted by row, each row by column, and repeated entries added in their old order.
#include "core/sparse_handle/handle.hpp"
#include "core/sparse_handle/sort.hpp"
#include "sparse_blas/counting_sort.hpp"
#include "sparse_blas/team.hpp"
#include "sparse_handle/team.hpp"

namespace orvo::handles {
namespace {

/// Closes the gaps behind rows that have kept only their first kept[i] entries.
template <class T, class I>
void close_gaps(const new_rows<T, I>& c, const I* kept) {
  // Works in place and on one thread. The write position next never passes the read position p, so
  // no entry is overwritten before it has moved. With base 0, starts 0, 3, 5 and kept 2, 1, the
  // entry at 3 moves to 2 and the starts become 0, 2, 3.
  int64_t next = 0;
  for (int64_t i = 0; i < c.rows; ++i) {
    // Read before the next line overwrites start[i]. The old start[i + 1] stays intact until its
    // own turn.
    const int64_t first = c.begin(i);
    c.start[i] = static_cast<I>(next + c.base);
    for (int64_t p = first; p < first + kept[i]; ++p, ++next) {
      c.index[next] = c.index[p];
      c.values[next] = c.values[p];
    }
  }
  c.start[c.rows] = static_cast<I>(next + c.base);
}

// The outputs stay null until hand_over at the end, so every earlier return leaves the caller
// without arrays. The result keeps the base of A, which is why column indices can be copied as
// they are.
template <class T, class I>
int coo_to_csr(const orvo_spblas_coo_arrays<T, I>& a, I** start, I** index, T** values) {
  *start = *index = nullptr;
  *values = nullptr;
  new_rows<T, I> c({a.rows, a.cols, a.base});
  const work_buffer<I> kept(a.rows);
  if (!c.allocate_starts() || !c.allocate_entries(a.nnz) || !kept) return ORVO_SPARSE_ALLOCATION_FAILED;

  constexpr double an_entry = 3.4e-3;  // microseconds on one thread
  const int64_t threads = library_team(an_entry * static_cast<double>(a.nnz), 4);
  // The first function names the zero-based row of each entry, the second stores the entry at the
  // place found for it. The row number that the sort passes along is not needed here, hence the 0.
  const int status = spblas::counting_sort(
      threads, a.nnz, a.rows, a.base, c.start.data(),
      [&](int64_t chunk, int64_t chunks, auto&& visit) {
        const range some = split_even(a.nnz, chunks, chunk);
        for (int64_t p = some.first; p < some.last; ++p) visit(int64_t{a.rowind[p]} - a.base, p, 0);
      },
      [&](int64_t to, int64_t p, int64_t) {
        c.index[to] = a.colind[p];
        c.values[to] = a.val[p];
      });
  if (status != ORVO_SPARSE_OK) return status;

  // Several threads may set this flag. Each gathers its own answer in any and writes the shared
  // flag at most once.
  std::atomic<bool> merged{false};
  run_team(std::min(threads, a.rows), [&](int64_t t, int64_t team) {
    const range rows = spblas::balanced_rows(c.view(), team, t);
    bool any = false;
    for (int64_t i = rows.first; i < rows.last; ++i) {
      // Needs the starts as the sort left them, also that of the next row, which may belong to
      // another thread. So the gaps can only be closed after the team is done.
      const int64_t first = c.begin(i), n = c.begin(i + 1) - first;
      sort_row(&c.index[first], &c.values[first], n, 1);
      // Merging relies on the sort just before it, which brings equal columns side by side.
      kept[i] = static_cast<I>(merge_repeats(&c.index[first], &c.values[first], n));
      any = any || kept[i] < n;
    }
    if (any) merged = true;
  });
  // If no row shrank, the arrays are already without gaps and the serial pass is skipped.
  if (merged) close_gaps(c, kept.data());
  c.hand_over(start, index, values);
  return ORVO_SPARSE_OK;
}

}  // namespace

#define ORVO_EXPORT(p, T, w, I)                                                                                \
  extern "C" ORVO_API int orvo_sparse_##p##_convert_coo_to_csr_##w(const orvo_sparse* a, I** start, I** index, \
                                                                   T** values) {                               \
    return coo_to_csr(coordinates_of<T>(*record_of<I>(a)), start, index, values);                              \
  }
ORVO_SPARSE_FOR_EACH_TYPE(ORVO_EXPORT)

}  // namespace orvo::handles
