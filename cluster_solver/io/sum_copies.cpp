// The sum of whole copies of a matrix, one on every rank. The rows are cut into one block a rank. In each of P - 1
// stages a rank receives its block of one other copy, and adds it to its running sum:
//
//   stage k      rank k sends to the ranks above it, rank k + 1 to those below it
#include <algorithm>
#include <limits>

#include "cluster_solver/io/assemble.hpp"
#include "cluster_solver/io/sparse_blas.hpp"
#include "core/direct_solver/factor.hpp"

namespace orvo::cluster {
namespace {

/// bounds[0 .. ranks]: blocks of about equal entries, each of one row at least.     10 rows of 1 over 4 -> 0 3 6 9 10
template <class I>
void cut_rows(const I* starts, int64_t n, int64_t ranks, int64_t* bounds) {
  const int64_t target = (starts[n] - starts[0]) / ranks;
  std::fill_n(bounds, ranks + 1, n);
  bounds[0] = 0;
  for (int64_t row = 1, block = 1; row <= n && block < ranks; ++row)
    if (starts[row] - starts[bounds[block - 1]] > target) bounds[block++] = row;
  for (int64_t block = ranks - 1; block >= 1; --block) bounds[block] = std::min(bounds[block], bounds[block + 1] - 1);
}

/// Makes both the row starts and the columns of a part count from 1.
template <class T, class I>
void count_from_one(const row_storage<T, I>& part, int64_t rows, int64_t column_base) {
  const I before = part.starts[0] - 1;
  for (int64_t i = 0; i <= rows; ++i) part.starts[i] -= before;
  if (column_base == 0)
    for (int64_t k = 0; k < part.starts[rows] - 1; ++k) ++part.columns[k];
}

/// c = a + b
template <class T, class I>
bool add(I rows, I n, const row_storage<T, I>& a, const row_storage<T, I>& b, const row_storage<T, I>& c, I room) {
  const I whole_sum = 0, sort = 0;
  const T one = 1;
  I info = 0;
  sparse_blas<T, I>::csradd("N", &whole_sum, &sort, &rows, &n, a.values.data(), a.columns.data(), a.starts.data(), &one,
                            b.values.data(), b.columns.data(), b.starts.data(), c.values.data(), c.columns.data(),
                            c.starts.data(), &room, &info);
  return info == 0;
}

}  // namespace

template <class T, class I>
bool sum_copies(assembly<T, I>& call) {
  const communicator& comm = call.comm;
  const int ranks = comm.size(), me = comm.rank();
  const row_block<T, I>& copy = call.mine;
  work_buffer<int64_t> bounds(ranks + 1), outgoing(ranks), incoming(ranks);
  if (!all_have_memory(comm, bounds && outgoing && incoming, call.error)) return false;

  // The largest copy decides the blocks.
  comm.allgather(copy.entries_of(copy.rows).size(), incoming.data());
  const int largest = static_cast<int>(std::max_element(&incoming[0], &incoming[ranks]) - &incoming[0]);
  if (me == largest) cut_rows(copy.starts, call.n, ranks, bounds.data());
  comm.bcast(bounds.data(), ranks + 1, largest);
  const auto block_of = [&](int rank) { return range{bounds[rank], bounds[rank + 1]}; };
  for (int r = 0; r < ranks; ++r) outgoing[r] = copy.entries_of(block_of(r)).size();
  comm.alltoall(outgoing.data(), incoming.data());

  // The copies may have no entry in common.
  const int64_t rows = block_of(me).size();
  int64_t room = 0;
  for (int r = 0; r < ranks; ++r) room += incoming[r];
  room = std::min<int64_t>(room, std::numeric_limits<I>::max() - 1);
  row_storage<T, I> part(rows, *std::max_element(&incoming[0], &incoming[ranks]), 1);
  row_storage<T, I> sum(rows, room, 1), next(rows, room, 1);
  if (!all_have_memory(comm, part && sum && next, call.error)) return false;

  const range own = copy.entries_of(block_of(me));
  std::copy_n(copy.starts + bounds[me], rows + 1, sum.starts.data());
  std::copy_n(copy.columns + own.first, own.size(), sum.columns.data());
  std::copy_n(copy.values + own.first, own.size(), sum.values.data());
  count_from_one(sum, rows, copy.column_base);

  const auto send_blocks = [&](range targets) {
    for (int target = static_cast<int>(targets.first); target < targets.last; ++target) {
      const range entries = copy.entries_of(block_of(target));
      comm.send(copy.starts + bounds[target], block_of(target).size() + 1, target, tag::counts);
      comm.send(copy.columns + entries.first, entries.size(), target, tag::entries);
      comm.send(copy.values + entries.first, entries.size(), target, tag::entries);
    }
  };
  bool added = true;  // after a failure the stages go on, for the others' sake
  for (int stage = 0; stage < ranks - 1; ++stage) {
    const int source = me > stage ? stage : stage + 1;
    if (me == stage) send_blocks({stage + 1, ranks});
    comm.recv(part.starts.data(), rows + 1, source, tag::counts);
    comm.recv(part.columns.data(), incoming[source], source, tag::entries);
    comm.recv(part.values.data(), incoming[source], source, tag::entries);
    if (me == stage + 1) send_blocks({0, stage + 1});

    count_from_one(part, rows, copy.column_base);
    added = added && add(static_cast<I>(rows), static_cast<I>(call.n), sum, part, next, static_cast<I>(room));
    std::swap(sum, next);
  }
  call.sum = std::move(sum);
  call.mine = {block_of(me), 1, 1, call.sum.starts.data(), call.sum.columns.data(), call.sum.values.data()};
  return all_have_memory(comm, added, call.error);
}

#define INSTANTIATE(T, I) template bool sum_copies(assembly<T, I>&);
ORVO_PDS_FOR_EACH_TYPE(INSTANTIATE)

}  // namespace orvo::cluster
