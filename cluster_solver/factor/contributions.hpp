// The exchange: a shared separator gets its updates from the levels below. Every rank of the node has some of their
// sources, so each computes its part for one piece after the other, and the parts are summed on the piece's owner.
#pragma once

#include "cluster_solver/factor/rank_worker.hpp"

namespace orvo::cluster {

/// Sets `supernodes`, which lie as `piece` says, to minus the updates by this rank's supernodes below `level`. The
/// owner adds the matrix's entries. Each is cleared by the thread that updates it, and so is in that one's cache.
template <class T, class I>
void orvo_pds_upd_czovuvod(rank_worker<T, I>& me, int64_t level, range supernodes, const pds::panel_layout<T, I>& piece,
                           bool own) {
  const rank_factor<T, I>& factor = me.call.factor;
  const auto view_of = [&](int64_t source) { return factor.view_of(source); };
  const auto rule_for = [&](int64_t source) {
    return range{0, level}.holds(factor.level_of(source)) ? pds::source_rule::take : pds::source_rule::skip;
  };
  me.draw(supernodes, [&](int64_t s) {
    const pds::panel_view<T, I> target = piece(s);
    if (own) {
      me.load(target);
    } else {
      std::fill_n(target.l, target.height * target.width, T(0));
      if (target.u) std::fill_n(target.u, target.below() * target.width, T(0));
    }
    me.step.update(s, target, view_of, rule_for, me.state.status);
  });
}

/// The whole team of every rank of the node calls it. `node` is used by thread 0 alone.
template <class T, class I>
void exchange(rank_worker<T, I>& me, int64_t level, const level_plan& plan, const communicator& node) {
  const rank_call<T, I>& call = me.call;
  for (int64_t owner = plan.ranks.first; owner < plan.ranks.last; ++owner) {
    const range supernodes = call.map.piece(owner, level);
    if (supernodes.empty()) continue;
    const bool own = owner == call.comm.rank();
    T* const l = own ? call.factor.l_of(level) : call.l_buffer;
    T* const u = own ? call.factor.u_of(level) : call.u_buffer;
    orvo_pds_upd_czovuvod(me, level, supernodes, call.factor.layout_at(supernodes, l, u), own);
    me.lead([&] {
      const value_counts values = values_in(call.factor.structure, call.form.has_u(), supernodes);
      const int root = static_cast<int>(owner - plan.ranks.first);
      node.reduce(l, l, values.l, root);
      node.reduce(u, u, values.u, root);
      return true;
    });
  }
}

}  // namespace orvo::cluster
