/*
 * Turns rank 0's matrix into an order of elimination, a plan of the factor and a map of its panels
 * to the ranks. Rank 0 leads arrange(), and the others answer its requests to dissect a large
 * graph or to count columns; both sides must make the same collective calls in the same order.
 * publish() then gives every rank the order and the statistics. order_anew() repeats this for the
 * present values together with a factorization, and goes back to the former plan if that fails.
 */
#include "front/cluster/store_road.hpp"

#include "cluster_solver/rank_factor.hpp"
#include "front/cluster/layer_calls.hpp"
#include "front/cluster/shared_dissection.hpp"

namespace orvo::cluster {
namespace {

/// Two ranks of four threads or more work as eight groups on eight leaves.
bool works_in_quarters(const job& agreed) { return agreed.comm.size() == 2 && agreed.options.threads >= 4; }

}  // namespace

template <class T, class I>
store_road<T, I>::store_road(const job& agreed) : shared_road<T, I>(agreed) {
  // The leaves are a power of two: three ranks get four, unless most_leaves is lower. Two ranks
  // with four threads or more get eight instead of two.
  const int64_t one_a_rank = std::bit_ceil(static_cast<unsigned>(agreed.comm.size()));
  // The store holds the addresses of two members of this object, which therefore must not be
  // copied.
  store.l_factors = &l_factor;
  store.u_factors = &u_factor;
  leaves = works_in_quarters(agreed) ? 8 : std::min(one_a_rank, pds::most_leaves);
}

template <class T, class I>
void store_road<T, I>::analyse(const orvo_solver_matrix& a) {
  on_root(job_.comm, [&] { matrix.emplace(a, job_.options.merge_percent); });
  arrange();
  publish();
}

/// Finds the order of `matrix`, and what follows from it for rank 0.
template <class T, class I>
void store_road<T, I>::arrange() {
  const auto lead = [&] {
    solver::analysis_parameters<I> parameters;
    parameters.threads = job_.options.threads;
    parameters.domains = leaves;
    parameters.panels = panels;
    parameters.matching = !job_.options.no_matching;
    parameters.count_columns = [this](auto&&... arguments) { count_columns(arguments...); };
    parameters.many_nodes = large_graph;
    parameters.dissect_large = [this](const solver::compressed_rows<I>& edges) {
      // The announcement has to come first: it brings the others into the same dissection, which
      // they enter without a graph.
      announce<I>(job_.comm, request::dissect);
      return dissect_on_all_ranks<real_of<T>>(job_, leaves, &edges);
    };
    plan = solver::analyse(*matrix, parameters, scales);
    // Remembers whether the order was found with values at hand; order_may_improve() then sees no
    // use in another try.
    analysed_these = matrix->has_values;
    map_to_ranks();
  };
  led_by_root<I>(job_.comm, lead, [&](request what) {
    if (what == request::dissect) {
      // Rank 0 fails with the others, and tells them again.
      solver::status_of([&] { dissect_on_all_ranks<real_of<T>, I>(job_, leaves, nullptr); });
      return;
    }
    // The counterpart of count_columns(): first the broadcast of the node count, then the
    // counting, in the same order as on rank 0.
    const int32_t number = job_.comm.number();
    I nodes;
    job_.comm.bcast(&nodes, 1);
    count_calls<I>::on_others(&nodes, &number);
  });
}

/// Only matched values have a say in the order, and those of a symmetric pattern none.
template <class T, class I>
bool store_road<T, I>::order_may_improve() const {
  return scales.wanted && job_.shape.kind != ORVO_SOLVER_SYMMETRIC_PATTERN && !analysed_these;
}

// Ends either with the new order factored and published, or with the former plan back in place and
// the failure thrown. In the second case no factor is left, as the old one is released before the
// attempt.
template <class T, class I>
void store_road<T, I>::order_anew(const std::function<void()>& factor) {
  release_factor();
  solver::analysis<I> first_plan = std::exchange(plan, {});
  solver::scaling<T> first_scales = std::exchange(scales, {});
  // publish() comes last, so that a failure in arrange() or factor() leaves the order of the
  // former plan in place on all ranks.
  const orvo_solver_status status = solver::status_of([&] {
    arrange();
    factor();
    publish();
  });
  if (status == ORVO_SOLVER_OK) return;

  // What the failed attempt allocated has the sizes of its own plan and must go before the former
  // one returns.
  release_factor();
  plan = std::move(first_plan);
  scales = std::move(first_scales);
  analysed_these = status == ORVO_SOLVER_SINGULAR;  // then no order of their own helps these values
  // The map was not set aside, and arrange() may have overwritten it, so it is computed again from
  // the restored plan.
  on_root(job_.comm, [&] { map_to_ranks(); });
  throw solver::failure{status};
}

/// With all memory whose size depends on the plan
template <class T, class I>
void store_road<T, I>::release_factor() {
  l_values = {};
  u_values = {};
  work_ = {};
  super_done_ = {};
  target_start_.clear();
  target_row_.clear();
  target_len_.clear();
  release_store(store);
}

template <class T, class I>
void store_road<T, I>::count_columns(const solver::compressed_rows<I>& graph, const I* perm, const I* inverse,
                                     const I* parent, I* counts) const {
  const int32_t number = job_.comm.number();
  I nodes = static_cast<I>(graph.size()), error = 0;
  // Scratch room, dropped on return. It is allocated before the announcement: a failure after that
  // would leave the others waiting in the broadcast.
  array<I> row_counts(nodes);
  int64_t total;
  announce<I>(job_.comm, request::count);
  job_.comm.bcast(&nodes, 1);
  count_calls<I>::on_root(&nodes, graph.start.data(), graph.index.data(), perm, inverse, parent, &total,
                          row_counts.data(), counts, nullptr, &error, &number);
  require(error == 0, ORVO_SOLVER_NO_MEMORY);
}

template <class T, class I>
void store_road<T, I>::map_to_ranks() {
  // The bounds are a pair for each rank and level, hence the factor of 2.
  const int64_t ranks = job_.comm.size(), levels = pds::level_count(leaves);
  panel_bounds.resize(2 * ranks * levels);
  tree_ranks.resize(4 * leaves);
  pds::orvo_pds_new_pdist_calc(plan.snode_range.data(), leaves, ranks, plan.super_first_col.data(),
                               plan.l_col_start.data(), panel_bounds.data(), tree_ranks.data());
  // This must be the same test that chose eight leaves in the constructor, as the map is adjusted
  // for that case only.
  if (works_in_quarters(job_)) pds::orvo_pds_pdist_update(ranks, levels, panel_bounds.data());
}

/// The order and the statistics, to every rank
template <class T, class I>
void store_road<T, I>::publish() {
  const communicator& comm = job_.comm;
  orvo_solver_statistics& whole = this->statistics.whole;
  array<int64_t> entries;
  together(comm, [&] {
    this->order.resize(job_.shape.n);
    entries.resize(comm.size());
  });
  if (job_.is_root()) {
    // The order is wanted for single rows, so with variable blocks it comes from the scalar order.
    // Both tables count from 1, and row 1 is published as 0.
    const array<I>& from_one = plan.variable_blocks ? plan.scalar_order : plan.col_global_index;
    std::transform(from_one.begin(), from_one.end(), this->order.begin(), [](I row) { return int64_t{row} - 1; });
    whole.factor_entries = plan.l_size + plan.u_size;
    whole.panels = plan.num_supernodes;
    whole.factor_flops = plan.factor_flops;
    for (int r = 0; r < comm.size(); ++r) {
      // Only rank 0 has the plan and the map, so it works out the share of every rank and sends
      // the whole list; each rank picks its own entry below.
      const value_counts held =
          rank_pieces::of(plan.structure(), plan.unsymmetric, panel_bounds.data(), pds::level_count(leaves), r).size();
      entries[r] = held.l + held.u;
    }
  }
  comm.bcast(this->order.data(), job_.shape.n);
  comm.bcast(entries.data(), comm.size());
  comm.bcast_record(whole);
  this->statistics.own_factor_entries = entries[comm.rank()];
}

// solve() is not defined here; solve.cpp instantiates it.
#define INSTANTIATE(T, I) template class store_road<T, I>;
ORVO_PDS_FOR_EACH_TYPE(INSTANTIATE)

}  // namespace orvo::cluster
