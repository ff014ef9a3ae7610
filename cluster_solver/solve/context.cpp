/*
 * Prepares a rank's columns for the sweeps and gathers the result after them. Every step walks the
 * rank's pieces level by level and turns supernodes into scalar rows. The rows of others must be
 * cleared after b is broadcast and before the sweeps: a row's value is a sum over the ranks, so b
 * would otherwise count once per rank.
 */
#include "cluster_solver/solve/context.hpp"

namespace orvo::cluster {

template <class T, class I>
work_lengths work_lengths_of(const solve_context<T, I>& context) {
  work_lengths lengths;
  for (int64_t level = 0; level < context.factor.levels; ++level) {
    const range piece = context.factor.pieces[level];
    lengths.update = std::max(lengths.update, most_rows_below(context.factor.structure, piece));
    // A rank that comes first in its node on every level keeps message at 0.
    if (context.node(level).me() > 0) lengths.message = std::max(lengths.message, context.rows_of(piece).size());
  }
  return lengths;
}

template <class T, class I>
void zero_rows_of_others(const solve_context<T, I>& context, pds::rhs_block<T> columns) {
  const int64_t levels = context.factor.levels;
  range own[rank_pieces::most_levels];
  for (int64_t level = 0; level < levels; ++level) own[level] = context.rows_of(context.factor.pieces[level]);
  // Ordered by end, because an empty piece gives an empty range at the first row. With {0,5} and
  // {0,0}, the empty one must come first; after {0,5} it would set gap back to 0, and rows 0 to 4
  // would be wiped.
  std::ranges::sort(own, own + levels, {}, &range::last);

  int64_t gap = 0;
  const auto zero_gap_until = [&](int64_t row) {
    for (int64_t j = 0; j < columns.nrhs; ++j) std::fill(columns.column(j) + gap, columns.column(j) + row, T(0));
  };
  for (int64_t k = 0; k < levels; ++k) {
    zero_gap_until(own[k].first);
    gap = own[k].last;
  }
  // Own rows {0,4} and {8,10} with ldx 12 leave 4 to 7 and 10 to 11 zeroed.
  zero_gap_until(columns.ldx);
}

template <class T, class I>
void conjugate_own_rows(const solve_context<T, I>& context, pds::rhs_block<T> columns) {
  for (int64_t level = 0; level < context.factor.levels; ++level)
    pds::conjugate_rows(context.form, context.rows_of(context.factor.pieces[level]), columns);
}

template <class T, class I>
void collect_solution(const solve_context<T, I>& context, pds::rhs_block<T> columns) {
  const communicator& comm = context.comm;
  // Sender and receiver both run this loop over the same map, so messages with one tag pair up by
  // their order: level first, then column.
  const auto for_each_run = [&](int rank, auto&& move) {
    for (int64_t level = 0; level < context.factor.levels; ++level) {
      const range rows = context.rows_of(context.map.piece(rank, level));
      for (int64_t j = 0; j < columns.nrhs; ++j) move(columns.column(j) + rows.first, rows.size());
    }
  };
  if (comm.rank() != 0)
    return for_each_run(comm.rank(), [&](const T* rows, int64_t count) { comm.send(rows, count, 0, tag::entries); });
  // Starts at 1, as rank 0's own rows are already in place.
  for (int rank = 1; rank < comm.size(); ++rank)
    for_each_run(rank, [&](T* rows, int64_t count) { comm.recv(rows, count, rank, tag::entries); });
}

#define INSTANTIATE(T, I)                                                           \
  template void collect_solution(const solve_context<T, I>&, pds::rhs_block<T>);    \
  template work_lengths work_lengths_of(const solve_context<T, I>&);                \
  template void zero_rows_of_others(const solve_context<T, I>&, pds::rhs_block<T>); \
  template void conjugate_own_rows(const solve_context<T, I>&, pds::rhs_block<T>);
ORVO_PDS_FOR_EACH_TYPE(INSTANTIATE)

}  // namespace orvo::cluster
