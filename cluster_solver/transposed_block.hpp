// A rank's block of rows, turned into columns and sent to the ranks that hold the rows of those numbers. The graph's
// indices go this way once, and the values of a symmetric matrix before every factorization.
#pragma once

#include <numeric>

#include "cluster_solver/steps.hpp"

namespace orvo::cluster {

/// by_columns = entry(row, place in ja) for all entries of the block, column after column as t_colptr has them, rows
/// ascending. Every thread reads all entries and writes those of its own columns, so none needs a lock.
template <class T, class I, class Entry>
void transpose_block(const structure<I>& s, int64_t threads, T* by_columns, Entry&& entry) {
  I* const next = s.counters;
  run_team(threads, [&](int64_t t, int64_t team) {
    const range mine = split_even(s.n, team, t);
    std::copy(s.t_colptr + mine.first, s.t_colptr + mine.last, next + mine.first);
    for (I i = 0; i < s.nloc; ++i)
      for (I k = s.ia[i]; k < s.ia[i + 1]; ++k)
        if (mine.holds(s.ja[k])) by_columns[next[s.ja[k]]++] = entry(s.first + i, k);
  });
}

template <class I>
range rows_of_rank(const structure<I>& s, int rank) {
  return {s.ranges[2 * rank], int64_t{s.ranges[2 * rank + 1]} + 1};
}

/// Calls send(target) for the other ranks that may get entries from this one, and receive(source) for the ranks that it
/// may get some from, itself included, ascending. An upper triangle has none for lower ranks. All ranks go through the
/// pairs (target, source) in one order, so a send may wait for its receive.
template <class I, class Send, class Receive>
void in_ordered_passes(const structure<I>& s, const communicator& comm, Send&& send, Receive&& receive) {
  for (int target = s.full_rows ? 0 : comm.rank(); target < comm.size(); ++target) {
    if (target != comm.rank()) {
      send(target);
      continue;
    }
    for (int source = 0; source < (s.full_rows ? comm.size() : target + 1); ++source) receive(source);
  }
}

/// Calls append(i, first, last, own) with the entries of column first + i, for each row i of the block: with those of
/// rank 0, then those of rank 1, and so on; `own` says whether they are this rank's. Threads share the rows of these.
/// `buffer` has room for all that one rank sends.
template <class T, class I, class Append>
void collect_columns(const structure<I>& s, const communicator& comm, int64_t threads, const T* by_columns, T* buffer,
                     Append&& append) {
  const auto send = [&](int target) {
    const range columns = rows_of_rank(s, target);
    const I first = s.t_colptr[columns.first];
    comm.send(by_columns + first, s.t_colptr[columns.last] - first, target, tag::entries);
  };
  const auto receive = [&](int source) {
    if (source == comm.rank()) {
      const I* starts = s.t_colptr + s.first;
      share_loop(threads, {0, s.nloc},
                 [&](int64_t i) { append(i, by_columns + starts[i], by_columns + starts[i + 1], true); });
      return;
    }
    const I* counts = s.srccount + int64_t{source} * s.nloc;
    comm.recv(buffer, std::accumulate(counts, counts + s.nloc, int64_t{0}), source, tag::entries);
    const T* next = buffer;
    for (int64_t i = 0; i < s.nloc; ++i) {
      append(i, next, next + counts[i], false);
      next += counts[i];
    }
  };
  in_ordered_passes(s, comm, send, receive);
}

}  // namespace orvo::cluster
