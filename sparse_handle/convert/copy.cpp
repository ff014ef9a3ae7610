// A handle gets arrays of its own.
#include "core/sparse_handle/handle.hpp"
#include "sparse_handle/team.hpp"

namespace orvo::handles {
namespace {

// Each thread copies a range of its own. The team size follows from the bytes: 400,000 of them
// count as 8 microseconds.
template <class T>
void copy_on_team(const T* from, int64_t n, T* to) {
  constexpr double bytes_a_microsecond = 50000;
  share_rows(openmp_team(n * sizeof(T) / bytes_a_microsecond, 1), n,
             [&](range some) { std::copy(from + some.first, from + some.last, to + some.first); });
}

template <class T, class I>
int copy_arrays(T, handle<I>& h) {
  if (!h.plain) return ORVO_SPARSE_INTERNAL_ERROR;
  if ((h.format != ORVO_SPARSE_CSR && h.format != ORVO_SPARSE_BSR) || !h.plain->three_arrays())
    return ORVO_SPARSE_NOT_SUPPORTED;
  const block_rows<T, I> a = plain_view<T>(h);
  // The zero-based begin of the row after the last is the number of entries, as the three-array
  // form keeps the rows one after the other.
  const int64_t entries = a.begin(a.rows);
  new_rows<T, I> c({a.rows, a.cols, a.base, a.lb});
  if (!c.allocate_starts() || !c.allocate_entries(entries)) return ORVO_SPARSE_ALLOCATION_FAILED;
  copy_on_team(a.pntrb, a.rows + 1, c.start.data());
  copy_on_team(a.indx, entries, c.index.data());
  // Every entry has a block of lb x lb values: 10 entries with lb = 3 make 90.
  copy_on_team(a.val, entries * a.lb * a.lb, c.values.data());

  // The handle changes only from here on, after all allocations have succeeded. A failure above
  // leaves it with its former arrays.
  h.plain->start = c.start.release();
  h.plain->end = h.plain->start + 1;
  h.plain->index = c.index.release();
  h.plain->values = c.values.release();
  h.owned = 1;
  return ORVO_SPARSE_OK;
}

template <class I>
int copy_matrix(orvo_sparse* a) {
  if (!a) return ORVO_SPARSE_INTERNAL_ERROR;
  // Checked before record_of reads the handle with indices of type I. The zero passed on below
  // only carries the value type T.
  if (index_bytes_of(a) != sizeof(I)) return ORVO_SPARSE_INVALID_VALUE;
  handle<I>& h = *record_of<I>(a);
  return with_value_type(h.value_type, [&](auto zero) { return copy_arrays(zero, h); });
}

}  // namespace

#define ORVO_EXPORT(w, I) \
  extern "C" ORVO_API int orvo_sparse_copy_sparse_matrix_##w(orvo_sparse* a) { return copy_matrix<I>(a); }
ORVO_SPARSE_FOR_EACH_WIDTH(ORVO_EXPORT)

}  // namespace orvo::handles
