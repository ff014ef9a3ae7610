// The substitution on both roads: the way into the order of the factor and back, and the call of the layer's driver.
#include "cluster_solver/rank_factor.hpp"
#include "front/cluster/led_solve.hpp"
#include "front/cluster/store_road.hpp"
#include "front/cluster/structure_road.hpp"
#include "front/solver/options.hpp"
#include "front/solver/solve_request.hpp"
#include "services/team.hpp"

namespace orvo::cluster {
namespace {

template <class T, class I>
class store_substitution {
 public:
  /// All ranks make it together.
  store_substitution(const job& agreed, store_road<T, I>& road, const orvo_solve_options& options)
      : job_(agreed), road_(road), options_(options) {
    together(agreed.comm, [&] {
      road.solves.marks.resize(road.sizes.num_supernodes);
      if (agreed.is_root()) request_.emplace(road.plan, road.scales, agreed.mtype, agreed.options, options);
    });
  }

  void gather(int64_t nrhs, const T* b, T* columns) const { request_->gather(nrhs, b, columns); }
  void scatter(int64_t nrhs, T* columns, T* x) const { request_->scatter(nrhs, columns, x); }

  void solve(int64_t nrhs, T* columns) const {
    // Threads speed one column up only where each has a leaf of its own.
    const bool threads_help = nrhs > 1 || (job_.comm.size() == 2 && road_.leaves == 8);
    const solver::scoped_budget budget(threads_help ? job_.options.threads : 1);
    const I status = job_.is_root() ? call(of_root(), nrhs, columns) : call(of_store(), nrhs, columns);
    require(status == 0, ORVO_SOLVER_NO_MEMORY);
  }

 private:
  /// What this rank holds; rank 0 needs neither the block of parameters nor the map.
  struct held_factor {
    pds::factor_structure<I> structure;
    pds::factor_values<T, I> values;
    const I* tree;
    const orvo_pds_share_info* share_info = nullptr;
    const I *panel_bounds = nullptr, *tree_ranks = nullptr;
  };

  held_factor of_root() const {
    return {road_.plan.structure(),
            {road_.l_values.data(), road_.u_values.data(), road_.col_factor_data.data(), road_.col_fct_data.data()},
            road_.plan.snode_range.data()};
  }

  held_factor of_store() const {
    const rank_store<T, I>& store = road_.store;
    const orvo_pds_vbsr_record blocks = store.vbsr ? *store.vbsr : orvo_pds_vbsr_record{};
    return {{.super_first_col = store.super_first_col,
             .super_rows_start = store.super_rows_start,
             .super_rows = store.super_rows,
             .l_col_start = store.l_col_start,
             .u_col_start = store.u_col_start,
             .col_value_start = blocks.col_value_start,
             .row_offset = blocks.row_offset,
             .col_scalar_start = blocks.col_scalar_start},
            {road_.l_factor, road_.u_factor, store.col_factor_data, store.col_fct_data},
            store.tree,
            store.share_info,
            store.panel_bounds,
            store.tree_ranks};
  }

  I call(const held_factor& held, int64_t count, T* columns) const {
    using calls = solve_calls<T, I>;
    const pds::factor_structure<I>& f = held.structure;
    const bool variable_blocks = road_.sizes.variable_blocks != 0;
    const pds::factor_form form = pds::form_of_matrix_type(job_.mtype, job_.has_u(), job_.options.single_pivots);
    const pds::form_switches<I> switches(form);
    const I n = static_cast<I>(road_.sizes.n), num_supernodes = static_cast<I>(road_.sizes.num_supernodes);
    const I block_size = static_cast<I>(variable_blocks ? 1 : road_.sizes.block_size);
    const I nrhs = static_cast<I>(count), leaves = static_cast<I>(road_.leaves);
    const I phase = options_.step, transpose_mode = options_.operation;
    const int32_t number = job_.comm.number();
    I status = 0;

    // The drivers for one column take the marks as a further argument.
    const auto run = [&](auto fixed, auto variable, auto... marks) {
      const auto run_driver = [&](auto driver, auto... blocks) {
        driver(held.share_info, &n, nullptr, &nrhs, nullptr, &num_supernodes, f.super_first_col, f.super_rows_start,
               f.super_rows, f.l_col_start, held.values.l_values, f.u_col_start, held.values.u_values,
               held.values.col_factor_data, held.values.col_fct_data, columns, &switches.pivot_mode, marks..., &leaves,
               held.tree, held.panel_bounds, held.tree_ranks, &switches.unsymmetric, &switches.factor_kind,
               &switches.hermitian_sign, &phase, &transpose_mode, &block_size, &status, &number, blocks...);
      };
      if (variable_blocks)
        run_driver(variable, f.col_value_start, f.row_offset, f.col_scalar_start);
      else
        run_driver(fixed);
    };
    if (count == 1)
      run(calls::one, calls::one_vbsr, road_.solves.marks.data());
    else
      run(calls::many, calls::many_vbsr);
    return status;
  }

  const job& job_;
  store_road<T, I>& road_;
  const orvo_solve_options& options_;
  std::optional<solver::solve_request<T, I>> request_;  // on rank 0
};

template <class T, class I>
class structure_substitution {
 public:
  structure_substitution(const job& agreed, const structure<I>& record, const orvo_solve_options& options)
      : job_(agreed), record_(record) {
    record_.solve_part = options.step;
    record_.transpose_mode = options.operation;
  }

  void gather(int64_t nrhs, const T* b, T* columns) const {
    structure<I> record = record_for(nrhs, columns);
    record.rhs = const_cast<T*>(b);
    permute(calls::to_factor_order, record);
  }
  void scatter(int64_t nrhs, T* columns, T* x) const {
    structure<I> record = record_for(nrhs, columns);
    record.solution = x;
    permute(calls::to_given_order, record);
  }

  void solve(int64_t nrhs, T* columns) const {
    const structure<I> record = record_for(nrhs, columns);
    // On several ranks the threads would share one leaf for one column, which is slower than one thread.
    const solver::scoped_budget budget(nrhs == 1 && job_.comm.size() > 1 ? 1 : job_.options.threads);
    const int64_t status = nrhs == 1 ? calls::one_in_record(&record) : calls::many_in_record(&record);
    require(status == 0, ORVO_SOLVER_NO_MEMORY);
  }

 private:
  using calls = solve_calls<T, I>;

  structure<I> record_for(int64_t nrhs, T* columns) const {
    structure<I> record = record_;
    record.nrhs = static_cast<I>(nrhs);
    record.perm_rhs = columns;
    return record;
  }

  /// Rank 0 permutes as a process alone, with all its threads: the driver broadcasts b itself, and only rank 0 needs x.
  template <class Routine>
  void permute(Routine routine, structure<I>& record) const {
    record.comm = no_mpi;
    const bool large = int64_t{record.n} * record.nrhs >= pds::threaded_solve_entries;
    run_foreign(large ? job_.options.threads : 1, [&](int64_t, int64_t) { routine(&record); });
  }

  const job& job_;
  structure<I> record_;  // a copy, which owns nothing
};

}  // namespace

template <class T, class I>
void store_road<T, I>::solve(int64_t nrhs, const T* b, T* x, const orvo_solve_options& options) {
  store_substitution<T, I> substitution(job_, *this, options);
  led_solve(job_, matrix, solves, substitution, options).run(nrhs, b, x, this->statistics.whole);
}

template <class T, class I>
void structure_road<T, I>::solve(int64_t nrhs, const T* b, T* x, const orvo_solve_options& options) {
  structure_substitution<T, I> substitution(job_, record, options);
  led_solve(job_, matrix, solves, substitution, options).run(nrhs, b, x, this->statistics.whole);
}

#define INSTANTIATE(T, I)                                                                  \
  template void store_road<T, I>::solve(int64_t, const T*, T*, const orvo_solve_options&); \
  template void structure_road<T, I>::solve(int64_t, const T*, T*, const orvo_solve_options&);
ORVO_PDS_FOR_EACH_TYPE(INSTANTIATE)

}  // namespace orvo::cluster
