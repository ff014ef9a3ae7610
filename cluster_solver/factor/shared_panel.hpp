// The pipeline: a node of several ranks is factored right-looking. The owner of a supernode factors it and broadcasts
// it to the owners of the later pieces, and all of them update their own piece by it.
//
//   rank 0   factor 1 > update   factor 2 > (leaves)
//   rank 1            < update            < update   factor 3 > update   factor 4 > (leaves)
//   rank 2            < update            < update            < update            < update   factor 5   update ...
//
// Only the owner can fail. It says so in the first word of its broadcast, and all leave at that supernode.
#pragma once

#include "cluster_solver/factor/rank_worker.hpp"

namespace orvo::cluster {

/// Thread 0 of every rank in `owners` calls it; the first of them has supernode s. False after a failure.
template <class T, class I>
bool factor_and_pass_on(rank_worker<T, I>& me, int64_t s, const pds::panel_view<T, I>& panel,
                        const communicator& owners) {
  int32_t failed = 0;
  if (owners.rank() == 0) {
    me.factor(panel);
    me.step.finish(s);
    failed = me.state.status.failed() ? 1 : 0;
  }
  if (owners.size() == 1) return failed == 0;

  owners.bcast(&failed, 1);
  if (failed != 0) {
    me.state.status.fail(pds::status_failed);
    return false;
  }
  owners.bcast(panel.l, panel.height * panel.width);
  if (me.call.form.shape != pds::factor_shape::cholesky) owners.bcast(panel.pivots, panel.width);
  if (me.call.form.has_u()) {
    owners.bcast(panel.col_pivots, panel.width);
    owners.bcast(panel.u, panel.below() * panel.width);
  }
  return true;
}

/// The team updates the supernodes of its piece on `level` by supernode s.
template <class T, class I>
void update_targets(rank_worker<T, I>& me, int64_t level, int64_t s, const pds::panel_view<T, I>& source) {
  const target_lists<I>& lists = me.call.targets;
  const pds::panel_layout<T, I> piece = me.call.factor.layout_of(level);
  const pds::factor_structure<I>& f = me.call.factor.structure;
  const I *const first = lists.row + (lists.start[s - 1] - 1), *const last = lists.row + (lists.start[s] - 1);
  const auto position_of = [&](int64_t target) {
    return std::lower_bound(first, last, f.super_first_col[target - 1]) - lists.row;
  };
  const range mine = me.call.factor.pieces[level];
  me.draw({position_of(mine.first), position_of(mine.last)}, [&](int64_t q) {
    const pds::panel_view<T, I> target = piece(f.col_super[lists.row[q] - 1]);
    me.step.map_rows(target);
    me.step.subtract(pds::last_rows_of(source, lists.len[q]), target);
  });
}

/// The whole team of every rank of the node calls it. `node` is used by thread 0 alone.
template <class T, class I>
void orvo_pds_fct_czovuvod(rank_worker<T, I>& me, int64_t level, const level_plan& plan, const communicator& node) {
  const rank_call<T, I>& call = me.call;
  const int64_t rank = call.comm.rank();
  constexpr int stays = 0, leaves = 1;
  owned_communicator owners;  // of the present piece and the later ones
  if (me.thread == 0) owners = node.split(plan.piece.empty() ? leaves : stays);
  if (plan.piece.empty()) return;

  for (int64_t owner = plan.ranks.first; owner <= rank; ++owner) {
    const range supernodes = call.map.piece(owner, level);
    for (int64_t s = supernodes.first; s < supernodes.last; ++s) {
      const pds::panel_view<T, I> source =
          owner == rank ? call.factor.view_of(s) : call.factor.layout_at({s, s + 1}, call.l_buffer, call.u_buffer)(s);
      if (!me.lead([&] { return factor_and_pass_on(me, s, source, owners); })) return;
      update_targets(me, level, s, source);
    }
    if (me.thread == 0 && !supernodes.empty() && owners.size() > 1)
      owners = owners.split(owner == rank ? leaves : stays);
  }
}

}  // namespace orvo::cluster
