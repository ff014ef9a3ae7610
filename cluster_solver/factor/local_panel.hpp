// A node of one rank: left-looking, as on the single machine, and without messages.
#pragma once

#include "cluster_solver/factor/rank_worker.hpp"
#include "core/direct_solver/ready_queue.hpp"

namespace orvo::cluster {

/// Puts the supernodes of a piece into the single machine's queue order, at their own positions of queue_space. In
/// ascending order most would be the parent of the one before, and a team would do little but wait.
template <class T, class I>
void order_for_team(const rank_call<T, I>& call, range supernodes) {
  const pds::factor_structure<I>& f = call.factor.structure;
  const target_lists<I>& targets = call.targets;
  I* const parents = call.queue_space + f.num_supernodes;
  for (int64_t s = supernodes.first; s < supernodes.last; ++s) {
    const bool is_root = targets.start[s - 1] == targets.start[s];
    parents[s - 1] = is_root ? 0 : f.col_super[targets.row[targets.start[s - 1] - 1] - 1];
  }
  pds::fill_ready_queue(supernodes, parents, call.queue_space, call.work.rel_rows);
}

/// The threads that share `counter` draw `supernodes`, which are of the rank's piece on `level`: in `order`, or
/// ascending if that is null. So each waits only for one that was drawn earlier, and that gets its flag even if it is
/// skipped.
template <class T, class I>
void orvo_pds_fct_czovuvod_local(rank_worker<T, I>& me, int64_t level, range supernodes, const I* order,
                                 pds::panel_counter& counter) {
  const rank_factor<T, I>& factor = me.call.factor;
  const pds::panel_layout<T, I> piece = factor.layout_of(level);
  const auto view_of = [&](int64_t s) { return supernodes.holds(s) ? piece(s) : factor.view_of(s); };
  const auto rule_for = [&](int64_t source) {
    if (supernodes.holds(source)) return me.team > 1 ? pds::source_rule::await : pds::source_rule::take;
    return factor.holds(source) ? pds::source_rule::take : pds::source_rule::skip;
  };

  pds::queue_reader queue(counter, supernodes, me.team);
  while (const int64_t position = queue.next()) {
    const int64_t s = order ? std::abs(order[position - 1]) : position;
    if (!me.state.status.failed()) {
      const pds::panel_view<T, I> panel = piece(s);
      queue.met(panel.height);
      me.load(panel);
      if (me.step.update(s, panel, view_of, rule_for, me.state.status)) me.factor(panel);
    }
    me.step.finish(s);
  }
}

}  // namespace orvo::cluster
