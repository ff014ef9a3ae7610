/*
 * Collects a matrix that the ranks hold as blocks of rows into new arrays on rank 0, with indices
 * from 1. The ranks check and exchange their row ranges first, so all have the same table of
 * pieces and take the same branch. Pieces that share rows are replaced by disjoint blocks, and the
 * table is exchanged again before the gathering. The steps are collective, so a rank leaves early
 * only after a failure that all have agreed on.
 */
#include "cluster_solver/io/assemble.hpp"

#include <algorithm>
#include <limits>
#include <numeric>

#include "orvo/cpds.h"

namespace orvo::cluster {
namespace {

/// The rows of every rank, and the ranks in the order of their first rows
class piece_table {
 public:
  explicit piece_table(int64_t ranks) : rows(ranks), order_(ranks), ranks_(ranks) {}
  explicit operator bool() const { return rows && order_; }

  // All ranks call it together, and again once their pieces have changed, because the order is
  // sorted only here.
  void exchange(const communicator& comm, range mine) {
    comm.allgather(mine.first, rows.starts());
    comm.allgather(mine.size(), rows.counts());
    std::iota(order_.data(), order_.data() + ranks_, 0);
    std::sort(order_.data(), order_.data() + ranks_, [&](int a, int b) { return of(a).first < of(b).first; });
  }
  range of(int64_t rank) const { return {rows.starts()[rank], rows.starts()[rank] + rows.counts()[rank]}; }

  /// Calls visit(rank) for the pieces that have rows, from the top of the matrix down.
  template <class Visit>
  void in_order(Visit&& visit) const {
    for (int64_t k = 0; k < ranks_; ++k)
      if (!of(order_[k]).empty()) visit(order_[k]);
  }

  // As the pieces are sorted by first row, an overlap shows as a piece that starts before the end
  // of the one above: [0, 5) and [3, 8) give 3 < 5. Pieces that merely touch don't count.
  bool overlapping() const {
    bool found = false;
    int64_t covered = 0;
    in_order([&](int rank) {
      found = found || of(rank).first < covered;
      covered = of(rank).last;
    });
    return found;
  }
  bool all_whole(int64_t n) const {
    return std::all_of(rows.counts(), rows.counts() + ranks_, [&](int64_t count) { return count == n; });
  }

  part_table rows;

 private:
  work_buffer<int> order_;
  int64_t ranks_;
};

/// Where rank 0 stores the addresses of its arrays
template <class I>
struct assembled {
  I **starts, **columns;
  void** values;
};

/// The row starts of all pieces, each counted on its own, become those of one matrix from 1. A gap is empty rows.
template <class I>
void join_row_starts(I* starts, int64_t n, const piece_table& pieces, const part_table& entries, int64_t base) {
  // An example with base 1 and n = 4: rows 0 and 1 of one rank start at 1 and 3 and have 4
  // entries, row 3 of another starts at 1 and has 2. The result is 1, 3, 5, 5, 7, with row 2 as
  // the gap.
  int64_t row = 0, end = 1;
  pieces.in_order([&](int rank) {
    for (; row < pieces.of(rank).first; ++row) starts[row] = static_cast<I>(end);
    for (; row < pieces.of(rank).last; ++row) starts[row] = static_cast<I>(starts[row] - base + end);
    end += entries.counts()[rank];
  });
  for (; row <= n; ++row) starts[row] = static_cast<I>(end);
}

/// Pieces that don't overlap travel straight to their place. Returns the number of entries on rank 0 after a success.
template <class T, class I>
int64_t gather(const assembly<T, I>& call, const piece_table& pieces, part_table& entries, const assembled<I>& out) {
  const communicator& comm = call.comm;
  const row_block<T, I>& mine = call.mine;
  const bool root = comm.rank() == 0;
  const int64_t count = mine.entries_of(mine.rows).size();
  comm.allgather(count, entries.counts());
  int64_t total = 0;
  // Entries are placed in the order of the rows, not of the ranks, so that they line up with the
  // joined row starts.
  pieces.in_order([&](int rank) { entries.starts()[rank] = std::exchange(total, total + entries.counts()[rank]); });

  I *starts = nullptr, *columns = nullptr;
  T* values = nullptr;
  if (root) {
    // The closing row start is total + 1 and has to fit into I. A total too large for that is
    // reported like missing memory, through the null pointer.
    const bool countable = total < std::numeric_limits<I>::max();
    *out.starts = starts = work_buffer<I>(call.n + 1).release();
    *out.columns = columns = countable ? work_buffer<I>(total).release() : nullptr;
    if (call.width > 0) *out.values = values = countable ? work_buffer<T>(total * call.width).release() : nullptr;
  }
  if (!all_have_memory(comm, !root || (starts && columns && (values || call.width == 0)), call.error)) return 0;

  comm.gatherv(mine.starts, mine.rows.size(), starts, pieces.rows);
  comm.gatherv(mine.columns, count, columns, entries);
  if (root) {
    join_row_starts(starts, call.n, pieces, entries, mine.start_base);
    if (mine.column_base == 0) std::for_each(columns, columns + total, [](I& column) { ++column; });
  }
  // From here on counts and starts are in values, not entries. The columns and the row starts need
  // them unscaled, so this comes after both.
  entries.scale(call.width);
  if (call.width > 0) comm.gatherv(mine.values, count * call.width, values, entries);
  return root ? total : 0;
}

// Swaps rows and columns within each block, in place: for size 2, the values 1 2 3 4 become 1 3 2
// 4.
template <class T>
void transpose_blocks(T* values, int64_t count, int64_t size) {
  for (T* block = values; block < values + count * size * size; block += size * size)
    for (int64_t j = 1; j < size; ++j)
      for (int64_t i = 0; i < j; ++i) std::swap(block[i + j * size], block[j + i * size]);
}

template <class T, class I>
void orvo_pds_assemble_csr_full(const communicator& comm, int64_t n, const piece& given, const I* ia, const I* ja,
                                const T* a, const assembled<I>& out, int64_t phase, I* error) {
  constexpr int64_t first_phase_with_values = 12;
  piece_table pieces(comm.size());
  part_table entries(comm.size());
  if (!all_in_range(comm, given, n, error) || !all_have_memory(comm, pieces && entries, error)) return;
  pieces.exchange(comm, given.rows);

  assembly<T, I> call{comm, n,    given.block_size * given.block_size, {given.rows, given.base, given.base, ia, ja, a},
                      {},   error};
  if (pieces.overlapping()) {
    // sum_copies is taken only if every rank has all rows, there is at least one row for each
    // rank, and an entry is a single value.
    const bool copies = pieces.all_whole(n) && n >= comm.size() && given.block_size == 1;
    if (!copies && phase < first_phase_with_values) call.width = 0;
    if (!(copies ? sum_copies(call) : merge_overlap(call))) return;
    pieces.exchange(comm, call.mine.rows);
  }
  const int64_t count = gather(call, pieces, entries, out);
  // The count is positive only on rank 0 after a success, so no other rank reads out.values.
  if (count > 0 && call.width > 1 && given.base == 0)
    transpose_blocks(static_cast<T*>(*out.values), count, given.block_size);
}

}  // namespace

// The lambda's argument serves only for its type, which is R or its complex counterpart, depending
// on mtype.
#define EXPORT(infix, R, C, I)                                                                                     \
  extern "C" ORVO_API void orvo_pds_##infix##assemble_csr_full(                                                    \
      const void*, const I* n, const I* mtype, const I* iparm, const I* ia_local, const I* ja_local,               \
      const void* a_local, I** ia_full, I** ja_full, void** a_full, const void*, const void*, const void*,         \
      const I* phase, const int32_t* comm, I* error) {                                                             \
    with_value_type<R>(*mtype, [&]<class T>(T) {                                                                   \
      orvo_pds_assemble_csr_full<T, I>(communicator::from_number(*comm), *n, piece::of(iparm), ia_local, ja_local, \
                                       static_cast<const T*>(a_local), {ia_full, ja_full, a_full}, *phase, error); \
    });                                                                                                            \
  }
ORVO_PDS_FOR_EACH_COPY(EXPORT)

}  // namespace orvo::cluster
