// A road of the cluster solver with narrow panels, so that a small matrix has real pipelines, and the check of the
// factor that it leaves on the ranks.
#pragma once

#include "cluster_solver/factor/level_plan.hpp"
#include "core/direct_solver/kernels/pivots.hpp"
#include "front/cluster/store_road.hpp"
#include "front/cluster/structure_road.hpp"
#include "tests/support/solver/cluster_system.hpp"
#include "tests/support/solver/factor_product.hpp"

namespace orvo::test {

struct road_settings {
  int threads = 1;
  int64_t leaves = 0;  // of the store road; 0: its own choice
  row_format format = {};
  int merge_percent = 0;
  bool single_pivots = false;
  bool no_matching = false;
  bool order_together = false;  // with the store road, however small the graph is
};

// Create it on every rank of `comm`. The constructor does the analysis, factor() computes the
// values, and is_right() compares them with `a`. is_right() takes part in reductions, so every
// rank has to call it, and only the answer of rank 0 says something about the factor.
template <template <class, class> class Road, class T, class I = int32_t>
struct factored_on_ranks {
  static constexpr bool with_store = std::is_same_v<Road<T, I>, cluster::store_road<T, I>>;

  // The members are initialized in this order: job_of() reads `a` and `format`, and the road is
  // made from the job. For the same reason job_of() must not touch `job` or `road`.
  sparse_system<T> a;
  row_format format;
  cluster::job job;
  Road<T, I> road;

  factored_on_ranks(const cluster::communicator& comm, sparse_system<T> system, const road_settings& settings = {})
      : a(std::move(system)),
        format{settings.format.block_size, settings.format.blocks_by_rows, 1},
        job(job_of(comm, settings)),
        road(job) {
    road.panels.width = 4;
    road.panels.least_width = 1;
    if constexpr (with_store) {
      if (settings.leaves > 0) road.leaves = settings.leaves;
      if (settings.order_together) road.large_graph = 0;
    }
    // Ends with the constructor. factor() sets a budget of its own, so it may run with another
    // number of threads than the analysis.
    const with_threads budget(job.options.threads);
    road.analyse(caller_matrix<T, I>(a, format).description());
  }

  /// Of the present values of `a`; by default with all threads
  orvo_solver_status factor(int threads = 0) {
    const with_threads budget(threads > 0 ? threads : job.options.threads);
    const caller_matrix<T, I> given(a, format);
    // Only the values are handed over. Their places are those of the analysis, so a test may
    // change the values of `a` between calls but not its pattern.
    return solver::status_of([&] { road.factor(given.values.data()); });
  }

  const orvo_solver_statistics& statistics() const { return road.statistics.whole; }

  cluster::rank_map<I> map() const {
    const int64_t ranks = job.comm.size();
    // The map points into the road, so it must not outlive this object. With a store road only the
    // root has it in the road's own arrays; the others read it from their store.
    if constexpr (!with_store)
      return {ranks, road.record.num_domains, road.tables.map.data(), road.record.tree_rank_ranges};
    else if (job.is_root())
      return {ranks, road.leaves, road.panel_bounds.data(), road.tree_ranks.data()};
    else
      return {ranks, road.leaves, road.store.panel_bounds, road.store.tree_ranks};
  }

  /// What this rank holds; of the structure, only what places the values
  cluster::rank_factor<T, I> share() const {
    const bool has_u = job.has_u();
    if constexpr (!with_store) {
      return cluster::factor_of<T>(road.record, job.comm.rank(), job.comm.size(), 1);
    } else {
      pds::factor_structure<I> f = road.plan.structure();
      pds::factor_values<T, I> values{road.l_values.data(), road.u_values.data(), road.col_factor_data.data(),
                                      road.col_fct_data.data()};
      if (!job.is_root()) {
        const cluster::rank_store<T, I>& store = road.store;
        // Fields that are not named here keep their defaults, the number of supernodes among them.
        // On these ranks the structure tells where values and scalars start, but nobody may walk
        // over its panels.
        f = {.block_size = road.sizes.block_size,
             .super_first_col = store.super_first_col,
             .l_col_start = store.l_col_start,
             .u_col_start = store.u_col_start,
             .col_value_start = store.vbsr ? store.vbsr->col_value_start : nullptr,
             .col_scalar_start = store.vbsr ? store.vbsr->col_scalar_start : nullptr};
        values = {store.l_factors[0], store.u_factors[0], store.col_factor_data, store.col_fct_data};
      }
      if (!has_u) values.u_values = nullptr;
      return {cluster::rank_pieces::of(f, has_u, map().panel_bounds, map().levels(), job.comm.rank()), f, values};
    }
  }

  /// Collects the pieces on rank 0, which multiplies them out with the pivots that it was given, or with U the owners'.
  ::testing::AssertionResult is_right() const {
    const cluster::rank_factor<T, I> mine = share();
    const pds::factor_structure<I>& f = mine.structure;
    const bool has_u = job.has_u();
    const int64_t entries = statistics().factor_entries;
    // Arrays for the whole factor on every rank, full of zeros. Each rank writes its own pieces at
    // their places in the whole, so that the reduction puts them together.
    std::vector<T> l(entries), u(entries);
    std::vector<I> pivots(a.n()), col_pivots(a.n());
    for (int64_t level = 0; level < mine.levels; ++level) {
      const range piece = mine.pieces[level];
      if (piece.empty()) continue;
      const cluster::value_counts start = start_of(f, piece.first), size = cluster::values_in(f, has_u, piece);
      std::copy_n(mine.l_of(level), size.l, l.data() + start.l);
      // Without U the pivots are not collected: rank 0 takes them from its own arrays below, or
      // fills them in for Cholesky.
      if (!has_u) continue;
      std::copy_n(mine.u_of(level), size.u, u.data() + start.u);
      const range columns = cluster::columns_in(f, piece);
      // first_scalar_of() takes columns from 1, while the range counts from 0. With blocks of 2,
      // the range from 3 up to 5 holds columns 3 and 4, and so the scalars 6 to 9.
      for (int64_t j = pds::first_scalar_of(f, columns.first + 1); j < pds::first_scalar_of(f, columns.last + 1); ++j) {
        pivots[j] = mine.values.col_factor_data[j];
        col_pivots[j] = mine.values.col_fct_data[j];
      }
    }
    // The reductions need all ranks, so no rank may return before these two loops.
    for (std::vector<T>* values : {&l, &u}) job.comm.reduce(values->data(), values->data(), entries);
    for (std::vector<I>* some : {&pivots, &col_pivots}) job.comm.reduce(some->data(), some->data(), a.n());
    if (!job.is_root()) return ::testing::AssertionSuccess();

    const pds::panel_layout<T, I> whole{f, {l.data(), has_u ? u.data() : nullptr, pivots.data(), col_pivots.data()}};
    // The layout points to the vector, so filling it now is still in time.
    if (form().has_d()) std::copy_n(mine.values.col_factor_data, a.n(), pivots.data());
    // The pivots of Cholesky are still zero here. The product takes |pivot| - 1 as a row, which
    // would be -1.
    for (int64_t s = 1; s <= f.num_supernodes && form().shape == pds::factor_shape::cholesky; ++s)
      pds::no_interchanges(whole(s).width, whole(s).pivots);
    return multiplies_out(form(), whole, [&](int64_t i, int64_t j) {
      if constexpr (with_store)
        return permuted_and_scaled(a, road.plan, road.scales, i, j);
      else
        return scaled(road.order[i], road.order[j]);
    });
  }

  ::testing::AssertionResult factors_right(int threads = 0) {
    // A status other than 0 ends the check before the reductions, so the ranks must agree on it.
    if (const orvo_solver_status status = factor(threads)) return ::testing::AssertionFailure() << "status " << status;
    return is_right();
  }

 private:
  /// An entry of `a`, on rank 0
  T scaled(int64_t i, int64_t j) const {
    if (road.row_scales().empty()) return a.at(i, j);
    return a.at(i, j) * (road.row_scales()[i] * road.column_scales()[j]);
  }

  cluster::value_counts start_of(const pds::factor_structure<I>& f, int64_t s) const {
    return cluster::start_of(f, job.has_u(), s);
  }

  pds::factor_form form() const {
    // The last argument is 1 for a plain transpose and -1 for a conjugated one; for real values
    // both are the same.
    return pds::factor_form::from_switches(job.has_u(), a.kind != ORVO_SOLVER_POSITIVE_DEFINITE,
                                           job.options.single_pivots, a.kind == ORVO_SOLVER_SYMMETRIC ? 1 : -1);
  }

  cluster::job job_of(const cluster::communicator& comm, const road_settings& settings) const {
    cluster::job made = job_for(comm, caller_matrix<T, I>(a, format).description(), settings.threads);
    made.options.merge_percent = settings.merge_percent;
    made.options.single_pivots = settings.single_pivots;
    made.options.no_matching = settings.no_matching;
    made.options.small_pivot = -1;
    return made;
  }
};

}  // namespace orvo::test
