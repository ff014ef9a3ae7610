// The sum of pieces that overlap in any way. The rows are cut into one block a rank, every entry goes to the owner of
// its row, and the owner merges what the ranks gave it row by row.
#include <algorithm>
#include <limits>

#include "cluster_solver/io/assemble.hpp"
#include "core/direct_solver/factor.hpp"
#include "services/split.hpp"

namespace orvo::cluster {
namespace {

/// Entries of one row, each of `width` values
template <class T, class I>
struct sparse_row {
  I* columns;
  T* values;
  int64_t length, width;

  bool ascends() const {
    return std::adjacent_find(columns, columns + length, std::greater_equal<I>()) == columns + length;
  }
  void put(int64_t place, const sparse_row& from, int64_t k) const {
    columns[place] = from.columns[k];
    for (int64_t v = 0; v < width; ++v) values[place * width + v] = from.values[k * width + v];
  }
  void add(int64_t place, const sparse_row& from, int64_t k) const {
    for (int64_t v = 0; v < width; ++v) values[place * width + v] += from.values[k * width + v];
  }
};

/// row += part, for ascending ones: from the end, so that nothing is overwritten before it has moved
template <class T, class I>
void merge_ascending(sparse_row<T, I>& row, const sparse_row<T, I>& part) {
  int64_t common = 0;
  for (int64_t i = 0, k = 0; k < part.length; ++k) {
    while (i < row.length && row.columns[i] < part.columns[k]) ++i;
    if (i < row.length && row.columns[i] == part.columns[k]) ++common;
  }
  int64_t i = row.length - 1;
  row.length += part.length - common;
  for (int64_t k = part.length - 1, place = row.length - 1; k >= 0; --k, --place) {
    while (i >= 0 && row.columns[i] > part.columns[k]) row.put(place--, row, i--);
    if (i >= 0 && row.columns[i] == part.columns[k]) {
      row.put(place, row, i--);
      row.add(place, part, k);
    } else {
      row.put(place, part, k);
    }
  }
}

/// row += part, in any order: an entry is added to the last one of its column, or goes behind the last smaller one.
template <class T, class I>
void merge_by_insertion(sparse_row<T, I>& row, const sparse_row<T, I>& part) {
  for (int64_t k = 0; k < part.length; ++k) {
    int64_t match = -1, place = 0;
    for (int64_t i = 0; i < row.length; ++i) {
      if (row.columns[i] == part.columns[k]) match = i;
      if (row.columns[i] < part.columns[k]) place = i + 1;
    }
    if (match >= 0) {
      row.add(match, part, k);
      continue;
    }
    for (int64_t i = row.length++; i > place; --i) row.put(i, row, i - 1);
    row.put(place, part, k);
  }
}

/// Rank 0's part opens a row as it stands; the others are merged into it. The row has room for all their entries.
template <class T, class I>
void orvo_pds_assemble_csr_merge_row(sparse_row<T, I>& row, const sparse_row<T, I>& part, int source) {
  if (source == 0) {
    for (; row.length < part.length; ++row.length) row.put(row.length, part, row.length);
  } else if (row.ascends() && part.ascends()) {
    merge_ascending(row, part);
  } else {
    merge_by_insertion(row, part);
  }
}

}  // namespace

template <class T, class I>
bool merge_overlap(assembly<T, I>& call) {
  const communicator& comm = call.comm;
  const int ranks = comm.size();
  const int64_t width = call.width;
  const row_block<T, I>& mine = call.mine;
  const range block = split_tail(call.n, ranks, comm.rank());
  part_table rows_out(ranks), rows_in(ranks), entries_out(ranks), entries_in(ranks);
  work_buffer<int64_t> first_rows(ranks);  // of what each rank has of the block, within the block
  if (!all_have_memory(comm, rows_out && rows_in && entries_out && entries_in && first_rows, call.error)) return false;

  for (int r = 0; r < ranks; ++r) {
    const range there = split_tail(call.n, ranks, r), shared = overlap(mine.rows, there);
    rows_out.set(r, {shared.first - mine.rows.first, shared.last - mine.rows.first});
    entries_out.set(r, mine.entries_of(shared));
    rows_in.starts()[r] = shared.first - there.first;
  }
  comm.alltoall(rows_in.starts(), first_rows.data());
  comm.alltoall(rows_out.counts(), rows_in.counts());
  comm.alltoall(entries_out.counts(), entries_in.counts());
  const int64_t total = entries_in.pack();

  work_buffer<I> own_lengths(mine.rows.size()), lengths(rows_in.pack());
  const row_storage<T, I> received(0, total, width);
  call.sum = row_storage<T, I>(block.size(), total, width);
  if (!all_have_memory(comm, own_lengths && lengths && received && call.sum, call.error)) return false;

  for (int64_t i = 0; i < mine.rows.size(); ++i) own_lengths[i] = mine.starts[i + 1] - mine.starts[i];
  comm.alltoallv(own_lengths.data(), rows_out, lengths.data(), rows_in);
  comm.alltoallv(mine.columns, entries_out, received.columns.data(), entries_in);
  int64_t* const next = rows_out.starts();  // the first entry of each rank that is not yet merged
  std::copy_n(entries_in.starts(), ranks, next);
  if (width > 0) {
    entries_out.scale(width);
    entries_in.scale(width);
    comm.alltoallv(mine.values, entries_out, received.values.data(), entries_in);
  }

  int64_t end = 0;
  call.sum.starts[0] = 0;
  for (int64_t j = 0; j < block.size(); ++j) {
    sparse_row<T, I> row{&call.sum.columns[end], &call.sum.values[end * width], 0, width};
    for (int r = 0; r < ranks; ++r) {
      const int64_t k = j - first_rows[r];
      if (k < 0 || k >= rows_in.counts()[r]) continue;
      const int64_t length = lengths[rows_in.starts()[r] + k];
      orvo_pds_assemble_csr_merge_row(
          row, {&received.columns[next[r]], &received.values[next[r] * width], length, width}, r);
      next[r] += length;
    }
    end += row.length;
    call.sum.starts[j + 1] = static_cast<I>(end);
  }
  call.mine = {block, 0, mine.column_base, call.sum.starts.data(), call.sum.columns.data(), call.sum.values.data()};
  return all_have_memory(comm, end < std::numeric_limits<I>::max(), call.error);
}

#define INSTANTIATE(T, I) template bool merge_overlap(assembly<T, I>&);
ORVO_PDS_FOR_EACH_TYPE(INSTANTIATE)

}  // namespace orvo::cluster
