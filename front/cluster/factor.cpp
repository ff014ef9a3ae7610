// The factorization on both roads: the storage and the work space, the call of the layer's driver, and what its status
// means.
#include "cluster_solver/rank_factor.hpp"
#include "core/cluster/targets.hpp"
#include "front/cluster/layer_calls.hpp"
#include "front/cluster/store_road.hpp"
#include "front/cluster/structure_road.hpp"
#include "front/solver/factoring.hpp"

namespace orvo::cluster {
namespace {

void forget_outcome(orvo_solver_statistics& statistics) {
  statistics.perturbed_pivots = statistics.positive_pivots = statistics.negative_pivots = 0;
  statistics.failed_row = -1;
}

/// Rank 0 takes the values, and all ranks get the threshold for small pivots.
template <class T, class Take>
real_of<T> threshold_after(const job& agreed, Take&& take_values) {
  real_of<T> threshold = 0;
  on_root(agreed.comm, [&] { threshold = solver::relative_threshold<real_of<T>>(agreed.options) * take_values(); });
  agreed.comm.bcast(&threshold, 1);
  return threshold;
}

/// Runs a driver under the caller's progress function; STOPPED on all ranks if that has asked for it.
template <class Driver>
void run_reporting(const job& agreed, Driver&& driver) {
  solver::progress_listener listener{agreed.options};
  const scoped_progress_hook hook({solver::progress_listener::hear, &listener});
  driver();
  on_root(agreed.comm, [&] { require(!listener.stopped, ORVO_SOLVER_STOPPED); });
}

/// Perturbed, positive and negative pivots: the drivers leave their totals on rank 0, or each rank its own.
template <class I>
void record_counts(const communicator& comm, const I (&counts)[3], orvo_solver_statistics& statistics) {
  int64_t totals[] = {counts[0], counts[1], counts[2]};
  comm.allreduce(totals, totals, std::ssize(totals));
  statistics.perturbed_pivots = totals[0];
  statistics.positive_pivots = totals[1];
  statistics.negative_pivots = totals[2];
}

}  // namespace

/// On rank 0. Takes no memory after its first success.
template <class T, class I>
void store_road<T, I>::prepare_factor() {
  const int64_t block_size = solver::scheme_block_size(plan), work_blocks = solver::work_blocks(plan);
  require(work_blocks <= std::numeric_limits<I>::max(), ORVO_SOLVER_TOO_LARGE);
  sizes = {plan.n, plan.num_supernodes, plan.variable_blocks ? 1 : 0, block_size, work_blocks};

  const pds::factor_structure<I> f = plan.structure();
  if (target_start_.empty()) {
    target_row_.reserve(plan.update_super.size());
    target_len_.reserve(plan.update_super.size());
    target_start_.reserve(plan.num_supernodes + 1);
    target_start_.push_back(1);
    for (int64_t s = 1; s <= plan.num_supernodes; ++s) {
      for_each_target(f, s, [&](I target, I length) {
        target_row_.push_back(plan.super_first_col[target - 1]);
        target_len_.push_back(length);
      });
      target_start_.push_back(std::ssize(target_row_) + 1);
    }
  }

  const int64_t threads = job_.options.threads;
  const value_counts own =
      rank_pieces::of(f, plan.unsymmetric, panel_bounds.data(), pds::level_count(leaves), 0).size();
  const int64_t area = block_size * block_size;
  l_size_ = plan.variable_blocks ? own.l : own.l / area;
  u_size_ = own.u / area;
  solver::reserve(l_values, own.l);
  solver::reserve(u_values, own.u);
  solver::reserve(col_factor_data, plan.scalar_rows);
  solver::reserve(col_fct_data, plan.unsymmetric ? plan.scalar_rows : 0);
  solver::reserve(row_maps_, threads * plan.n);
  solver::reserve(rel_rows_, threads * plan.n);
  solver::reserve(work_, threads * work_blocks * area);
  solver::reserve(super_done_, std::max<int64_t>(plan.num_supernodes, 2));
}

template <class T, class I>
I store_road<T, I>::run_driver(real_of<T> threshold, I factor_index, I (&counts)[3]) {
  const bool is_root = job_.is_root();
  I scaling_on = scales.scale.empty() ? 0 : 1;
  job_.comm.bcast(&scaling_on, 1);

  const bool definite = job_.shape.kind == ORVO_SOLVER_POSITIVE_DEFINITE;
  const bool hermitian = is_complex<T> && !job_.has_u() && job_.shape.kind != ORVO_SOLVER_SYMMETRIC;
  const I unsymmetric = job_.has_u() ? 1 : 0, factor_kind = definite ? 0 : 2, hermitian_sign = hermitian ? -1 : 1;
  const I pivot_mode = job_.options.single_pivots ? 1 : 0, print_percent = job_.options.print_progress;
  const I n = static_cast<I>(sizes.n), num_supernodes = static_cast<I>(sizes.num_supernodes);
  const I block_size = static_cast<I>(sizes.block_size), work_blocks = static_cast<I>(sizes.work_blocks);
  const I num_leaves = static_cast<I>(leaves);
  const int32_t number = job_.comm.number();

  // The other ranks' arrays are all empty.
  const solver::analysis<I>& a = plan;
  const int64_t update_count = std::ssize(a.update_super);
  const I *a_row_start = nullptr, *a_columns = nullptr;
  const T* a_values = nullptr;
  int64_t a_value_count = 0;
  if (is_root) {
    const bool in_merged_blocks = a.variable_blocks && !a.unsymmetric;
    a_row_start = (a.variable_blocks ? matrix->merged->rows : matrix->rows).start.data();
    a_columns = matrix->rows.index.data();
    a_values = matrix->factor_input();
    a_value_count = std::ssize(in_merged_blocks ? matrix->block_values : matrix->values);
    super_done_[0] = matrix->blocks_by_rows ? 1 : 0;  // the driver reads this before it clears the flags
    super_done_[1] = 0;
  }

  I status = 0;
  const auto run = [&](auto driver, auto... variable_blocks) {
    driver(&store, a_row_start, a_columns, a_values, nullptr, &n, &num_supernodes, &l_size_, nullptr,
           a.super_rows_start.data(), a.super_rows.data(), a.l_col_start.data(), l_values.data(), row_maps_.data(),
           rel_rows_.data(), &work_blocks, work_.data(), a.super_has_updates.data(), a.update_start.data(),
           a.col_super.data(), a.super_first_col.data(), col_factor_data.data(), a.entry_col_start.data(),
           a.entry_target.data(), a.entry_value_pos.data(), a.col_global_index.data(), nullptr, a.snode_range.data(),
           &num_leaves, &print_percent, &status, &u_size_, a.u_col_start.data(), u_values.data(),
           a.u_entry_col_start.data(), a.u_entry_target.data(), col_fct_data.data(), &counts[0], &threshold,
           scales.scale.data(), &pivot_mode, &scaling_on, &counts[1], &counts[2], a.entry_scale_row.data(),
           &update_count, super_done_.data(), target_start_.data(), target_row_.data(), target_len_.data(),
           a.update_super.data(), a.update_len.data(), &unsymmetric, &factor_kind, &hermitian_sign, &factor_index,
           &block_size, &number, variable_blocks...);
  };
  if (sizes.variable_blocks)
    run(layer_calls<T, I>::factor_with_store_vbsr, a.col_value_start.data(), a.row_offset.data(),
        a.input_block_offset.data(), a.col_scalar_start.data(), &a_value_count);
  else
    run(layer_calls<T, I>::factor_with_store);
  return status;
}

template <class T, class I>
void store_road<T, I>::factor(const T* values) {
  const communicator& comm = job_.comm;
  orvo_solver_statistics& whole = this->statistics.whole;
  forget_outcome(whole);
  solves.forget_values();
  const real_of<T> threshold = threshold_after<T>(job_, [&] {
    matrix->set_values(values);
    prepare_factor();
    return solver::follow_values(*matrix, scales);
  });
  comm.bcast_record(sizes);

  I status, counts[3];
  run_reporting(job_, [&] { status = run_driver(threshold, 1, counts); });
  record_counts(comm, counts, whole);
  if (status > 0) {
    // Of merged rows, the first one of the block
    if (job_.is_root())
      whole.failed_row = (plan.variable_blocks ? matrix->merged->block_start[status - 1] : status) - 1;
    comm.bcast(&whole.failed_row, 1);
  }
  require(status <= 0, ORVO_SOLVER_NOT_POSITIVE_DEFINITE);
  // Memory fails before any pivot is met, and an unusable one is counted.
  require(status == 0, whole.perturbed_pivots > 0 ? ORVO_SOLVER_SINGULAR : ORVO_SOLVER_NO_MEMORY);
}

/// Takes no memory after its first success.
template <class T, class I>
void structure_road<T, I>::prepare_factor() {
  if (record.work) return;
  const pds::factor_structure<I> f = structure_of(record);
  int64_t tallest = 0, widest = 0;
  for (int64_t s = 1; s <= record.nsuper; ++s) {
    tallest = std::max(tallest, pds::height_of(f, pds::columns_of(f, s).first));
    widest = std::max(widest, pds::columns_of(f, s).size());
  }
  const int64_t scalars = pds::work_area_size(tallest, widest), threads = job_.options.threads;
  require(scalars <= std::numeric_limits<I>::max(), ORVO_SOLVER_TOO_LARGE);
  record.work_len = static_cast<I>(scalars);
  record.msglvl = job_.options.print_progress;
  provide(record.pivots, record.n);
  provide(record.pivots2, record.n);
  provide(record.snode_done, record.nsuper);
  provide(record.index_map, threads * record.n);
  provide(record.rel_index, threads * record.n);
  provide(record.work, threads * scalars, sizeof(T));
}

template <class T, class I>
void structure_road<T, I>::factor(const T* values) {
  orvo_solver_statistics& whole = this->statistics.whole;
  forget_outcome(whole);
  solves.forget_values();
  load(values);
  together(job_.comm, [&] { prepare_factor(); });
  record.fct_aux = threshold_after<T>(job_, [&] {
    solver::scaling<T> none;
    return solver::follow_values(*matrix, none);
  });

  int32_t status;
  run_reporting(job_, [&] {
    status = layer_calls<T, I>::factor_with_record(&record);
    orvo_serv_free(std::exchange(record.panel_lbuf, nullptr));
    orvo_serv_free(std::exchange(record.panel_ubuf, nullptr));
  });
  require(status != no_memory, ORVO_SOLVER_NO_MEMORY);
  record_counts(job_.comm, record.fct_counts, whole);
  if (status > 0) whole.failed_row = status - 1;
  require(status <= 0, ORVO_SOLVER_NOT_POSITIVE_DEFINITE);
  require(status == 0, ORVO_SOLVER_SINGULAR);
}

#define INSTANTIATE(T, I)                                          \
  template I store_road<T, I>::run_driver(real_of<T>, I, I(&)[3]); \
  template void store_road<T, I>::factor(const T*);                \
  template void structure_road<T, I>::factor(const T*);
ORVO_PDS_FOR_EACH_TYPE(INSTANTIATE)

}  // namespace orvo::cluster
