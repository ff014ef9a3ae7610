// The large index arrays, of which a rank gets only what its own pieces need:
//
//   entries   | of L: level 0 | level 1 | ... | of U: level 0 | level 1 | ... |
//   rows      | the lists of its leaves | those of all separators |
//
// Its copy of the columns' starts is then made to point into that share, so that the single machine's scatter can read
// it. The entries' targets stay positions in the whole factor.
#include "cluster_solver/store/call.hpp"

namespace orvo::cluster {
namespace {

/// Where the share of one rank lies in the whole arrays, from 0
template <class T, class I>
class share {
 public:
  share(const store_call<T, I>& call, const rank_map<I>& map, int64_t rank) : call_(call), map_(map), rank_(rank) {
    range leaves{0, 0};
    const range mine = map.leaves_of(rank);
    for (int64_t leaf = mine.first; leaf < mine.last; ++leaf) leaves = hull(leaves, pds::load_pair(call.tree, leaf));
    leaf_rows = rows_in(leaves);
    top_rows = rows_in(pds::load_pair(call.tree, map.leaves));
  }

  /// Calls visit(entries) for each piece, by the starts of L or of U.
  template <class Visit>
  void for_each_piece(const I* starts, Visit&& visit) const {
    for (int64_t level = 0; level < map_.levels(); ++level) {
      const range columns = columns_in(call_.job.structure, map_.piece(rank_, level));
      visit(range{starts[columns.first] - 1, starts[columns.last] - 1});
    }
  }
  int64_t entries(const I* starts) const {
    int64_t count = 0;
    for_each_piece(starts, [&](range some) { count += some.size(); });
    return count;
  }

  range leaf_rows, top_rows;

 private:
  range rows_in(range supernodes) const {
    if (supernodes.empty()) return {0, 0};
    const int64_t* starts = call_.job.structure.super_rows_start;
    return {starts[supernodes.first - 1] - 1, starts[supernodes.last - 1] - 1};
  }

  const store_call<T, I>& call_;
  const rank_map<I>& map_;
  int64_t rank_;
};

template <class T, class I>
bool make_room(const share<T, I>& mine, store_call<T, I>& call) {
  rank_store<T, I>& store = *call.store;
  const bool has_u = call.job.form.has_u();
  const int64_t of_l = mine.entries(store.entry_col_start);
  const int64_t of_u = has_u ? mine.entries(store.u_entry_col_start) : 0;
  const int64_t rows = mine.leaf_rows.size() + mine.top_rows.size();
  return renew(store.entry_target, of_l) && (!has_u || renew(store.u_entry_target, of_u)) &&
         renew(store.entry_value_pos, of_l + of_u) && (!call.scaled || renew(store.entry_scale_row, of_l + of_u)) &&
         renew(store.super_rows, rows) && (!call.variable_blocks || renew(store.vbsr->row_offset, rows));
}

/// Rank 0 and rank `target` call it. `into` are the arrays of the target's store, which rank 0 doesn't read.
template <class T, class I>
void pass_share(const communicator& comm, int target, const share<T, I>& its, const store_call<T, I>& call,
                rank_store<T, I> into, int64_t* row_offset) {
  const auto pass = [&]<class E>(const E* whole, range some, E*& next) {
    if (comm.rank() == 0) return comm.send(whole + some.first, some.size(), target, tag::entries);
    comm.recv(next, some.size(), 0, tag::entries);
    next += some.size();
  };
  const pds::matrix_entries<T, I>& all = call.job.entries;
  const auto pass_entries = [&](const I* starts, const int64_t* targets, int64_t*& next_target, int64_t before) {
    its.for_each_piece(starts, [&](range some) {
      const range of_both = some.moved_by(before);
      pass(targets, some, next_target);
      pass(all.entry_value_pos, of_both, into.entry_value_pos);
      if (call.scaled) pass(all.entry_scale_row, of_both, into.entry_scale_row);
    });
  };
  pass_entries(all.entry_col_start, all.entry_target, into.entry_target, 0);
  if (call.job.form.has_u())
    pass_entries(all.u_entry_col_start, all.u_entry_target, into.u_entry_target,
                 all.entry_col_start[call.job.structure.n] - 1);
  for (const range rows : {its.leaf_rows, its.top_rows}) {
    pass(call.job.structure.super_rows, rows, into.super_rows);
    if (call.variable_blocks) pass(call.job.structure.row_offset, rows, row_offset);
  }
}

/// Empties the columns of other ranks. The rank's pieces ascend with their levels, so its share is in column order.
template <class I>
void point_into_share(I* starts, const pds::factor_structure<I>& f, const rank_pieces& mine) {
  I whole = starts[0];
  for (int64_t c = 0; c < f.n; ++c) {
    const I count = starts[c + 1] - whole;
    whole = starts[c + 1];
    starts[c + 1] = starts[c] + (mine.holds(f.col_super[c]) ? count : 0);
  }
}

template <class T, class I>
void describe_share(const share<T, I>& mine, range leaves, store_call<T, I>& call) {
  const pds::factor_structure<I>& f = call.job.structure;
  orvo_pds_share_info& info = *call.store->share_info;
  info.leaf_row_start = mine.leaf_rows.first + 1;
  info.leaf_row_count = mine.leaf_rows.size();

  const range columns = columns_in(f, leaves);
  const int64_t* l_start = call.variable_blocks ? f.col_value_start : f.l_col_start;
  info.l_origin = l_start[columns.first];
  info.level0_l_values = l_start[columns.last] - info.l_origin;
  if (!call.job.form.has_u()) return;
  info.u_origin = f.u_col_start[columns.first];
  info.level0_u_values = f.u_col_start[columns.last] - info.u_origin;
}

}  // namespace

template <class T, class I>
bool send_shares(const communicator& comm, const rank_map<I>& map, store_call<T, I>& call) {
  const share<T, I> mine(call, map, comm.rank());
  if (comm.agree(comm.rank() != 0 && !make_room(mine, call))) return false;
  if (comm.rank() == 0) {
    for (int r = 1; r < comm.size(); ++r) pass_share<T, I>(comm, r, {call, map, r}, call, {}, nullptr);
    return true;
  }

  rank_store<T, I>& store = *call.store;
  pass_share(comm, comm.rank(), mine, call, store, call.variable_blocks ? store.vbsr->row_offset : nullptr);
  const bool has_u = call.job.form.has_u();
  const rank_pieces pieces = rank_pieces::of(call.job.structure, has_u, map.panel_bounds, map.levels(), comm.rank());
  point_into_share(store.entry_col_start, call.job.structure, pieces);
  if (has_u) point_into_share(store.u_entry_col_start, call.job.structure, pieces);
  describe_share(mine, pieces.pieces[0], call);
  return true;
}

#define INSTANTIATE(T, I) template bool send_shares(const communicator&, const rank_map<I>&, store_call<T, I>&);
ORVO_PDS_FOR_EACH_TYPE(INSTANTIATE)

}  // namespace orvo::cluster
