// A node of one rank: left-looking, as on the single machine, and without messages.
#pragma once

#include "cluster_solver/factor/rank_worker.hpp"

namespace orvo::cluster {

/// The threads that share `counter` draw `supernodes`, which are of the rank's piece on `level`, in ascending order. So
/// each waits only for one that was drawn earlier, and that gets its flag even if it is skipped.
template <class T, class I>
void orvo_pds_fct_czovuvod_local(rank_worker<T, I>& me, int64_t level, range supernodes, pds::panel_counter& counter) {
  const rank_factor<T, I>& factor = me.call.factor;
  const pds::panel_layout<T, I> piece = factor.layout_of(level);
  const auto view_of = [&](int64_t s) { return supernodes.holds(s) ? piece(s) : factor.view_of(s); };
  const auto rule_for = [&](int64_t source) {
    if (supernodes.holds(source)) return me.team > 1 ? pds::source_rule::await : pds::source_rule::take;
    return factor.holds(source) ? pds::source_rule::take : pds::source_rule::skip;
  };

  pds::queue_reader queue(counter, supernodes);
  while (const int64_t s = queue.next()) {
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
