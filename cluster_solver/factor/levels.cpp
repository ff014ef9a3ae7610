// The loop over the levels, and what the ranks tell each other after it.
//
//   for each level, in my node:
//     one rank   LOCAL      left-looking (local_panel.hpp)
//     several    agree whether any of them has failed; if none has:
//                EXCHANGE   the updates from below are summed on each piece's owner (contributions.hpp)
//                PIPELINE   the owners factor in turn, and broadcast (shared_panel.hpp)
//
// Why nothing hangs. Only thread 0 calls MPI. Every rank makes its calls in the order (level, owner, supernode), and
// the nodes of a level are disjoint. Whether a call is made, and its count, depend only on tables that all hold alike,
// or on a word that was just agreed or broadcast. So the earliest open call is reached by all its members. A failure
// stops arithmetic, but no barrier and no message until all whom it concerns have been told.
#include "cluster_solver/factor/contributions.hpp"
#include "cluster_solver/factor/local_panel.hpp"
#include "cluster_solver/factor/shared_panel.hpp"

namespace orvo::cluster {
namespace {

constexpr std::string_view stage = "Zovuvod for Clusters: factorization phase";

/// Of this rank's own supernodes, as progress_report counts it
template <class T, class I>
int64_t own_work(const rank_factor<T, I>& factor) {
  const pds::factor_structure<I>& f = factor.structure;
  int64_t work = 0;
  for (int64_t level = 0; level < factor.levels; ++level) {
    for (int64_t s = factor.pieces[level].first; s < factor.pieces[level].last; ++s) {
      const range columns = pds::columns_of(f, s);
      const int64_t width = pds::first_scalar_of(f, columns.last) - pds::first_scalar_of(f, columns.first);
      work += width * (f.super_rows_start[s] - f.super_rows_start[s - 1]);
    }
  }
  return work;
}

template <class T, class I>
void factor_alone(rank_worker<T, I>& me, int64_t level, const level_plan& plan) {
  const rank_call<T, I>& call = me.call;
  const I* const order = me.team > 1 ? call.queue_space : nullptr;
  const bool quartered = level == 0 && call.quartered_tree && in_quarters(call.map, call.comm.rank(), me.team);
  const auto leaf_of = [&](int64_t quarter) {
    return pds::load_pair(call.quartered_tree, call.map.leaves_of(call.comm.rank()).last - 1 - quarter);
  };
  const bool all_well = me.lead([&] {
    for (int64_t quarter = 0; quartered && quarter < quarters; ++quarter) order_for_team(call, leaf_of(quarter));
    if (!quartered && order) order_for_team(call, plan.piece);
    return !me.state.status.failed();
  });
  if (!all_well) return;
  if (!quartered) return orvo_pds_fct_czovuvod_local(me, level, plan.piece, order, me.state.draws[0]);
  const int64_t quarter = me.thread / (me.team / quarters);
  const bool alone = me.team == quarters;
  orvo_pds_fct_czovuvod_local<T, I>(me, level, leaf_of(quarter), alone ? nullptr : order, me.state.draws[quarter]);
}

template <class T, class I>
void factor_level(rank_worker<T, I>& me, int64_t level) {
  const rank_call<T, I>& call = me.call;
  const level_plan plan = plan_level(call.map, call.comm.rank(), level);
  if (plan.form == level_form::skipped) return;
  if (plan.form == level_form::local) return factor_alone(me, level, plan);

  communicator node;
  const bool all_well = me.lead([&] {
    node = communicator(call.level_comms[level]);
    // A rank that was only told has no column of its own, so that the true one wins at the end.
    if (node.agree(me.state.status.failed())) me.state.status.fail(pds::status_failed);
    return !me.state.status.failed();
  });
  if (!all_well) return;

  if (plan.form == level_form::exchange)
    exchange(me, level, plan, node);
  else
    me.draw(plan.piece, [&](int64_t s) { me.load(call.factor.view_of(s)); });
  orvo_pds_fct_czovuvod(me, level, plan, node);
}

/// The least column where a rank has failed; else status_failed if any has that; else 0
int64_t agreed_status(const communicator& comm, int64_t status) {
  constexpr int64_t fine = INT64_MAX, no_column = fine - 1;
  int64_t report = status;
  if (status <= 0) report = status == 0 ? fine : no_column;
  report = comm.least(report);
  if (report == fine) return 0;
  return report == no_column ? pds::status_failed : report;
}

pds::pivot_counts summed_on_root(const communicator& comm, const pds::pivot_counts& mine) {
  int64_t counts[] = {mine.perturbed, mine.positive, mine.negative};
  comm.reduce(counts, counts, std::ssize(counts));
  if (comm.rank() != 0) return {};
  return {counts[0], counts[1], counts[2]};
}

/// Every rank clears the pivots that aren't its own, and rank 0 gets the sum.
template <class T, class I>
void gather_pivots(const communicator& comm, const rank_factor<T, I>& factor) {
  const pds::factor_structure<I>& f = factor.structure;
  I* const pivots = factor.values.col_factor_data;
  const auto first_scalar = [&](int64_t s) { return pds::first_scalar_of(f, f.super_first_col[s - 1]); };
  for (int64_t s = 1; s <= f.num_supernodes; ++s)
    if (!factor.holds(s)) std::fill(pivots + first_scalar(s), pivots + first_scalar(s + 1), I{0});
  comm.reduce(pivots, pivots, first_scalar(f.num_supernodes + 1));
}

}  // namespace

template <class T, class I>
pds::factor_result factor_by_levels(const rank_call<T, I>& call, bool sum_counts) {
  const communicator& comm = call.comm;
  const bool reports = comm.rank() == 0;
  rank_state<T, I> state{{call.factor.structure, call.form, call.threshold, {}, call.super_done},
                         {reports ? own_work(call.factor) : 0, call.print_percent, stage}};
  state.job.structure.col_global_index = nullptr;  // not all ranks may have it
  std::fill_n(call.super_done, call.factor.structure.num_supernodes, I{0});

  if (reports) state.progress.open();
  run_team(call.threads, [&](int64_t thread, int64_t team) {
    rank_worker<T, I> me(call, state, thread, team);
    for (int64_t level = 0; level < call.map.levels(); ++level) factor_level(me, level);
    pds::merge_counts(me.counts(), state.counts);
  });

  const int64_t status = agreed_status(comm, state.status.get());
  if (reports) state.progress.close();
  if (status == 0 && call.form.has_d()) gather_pivots(comm, call.factor);
  return {status, sum_counts ? summed_on_root(comm, state.counts) : state.counts};
}

#define INSTANTIATE(T, I) template pds::factor_result factor_by_levels(const rank_call<T, I>&, bool);
ORVO_PDS_FOR_EACH_TYPE(INSTANTIATE)

}  // namespace orvo::cluster
