// The factorization on both roads: the storage and the work space, the call of the layer's driver, and what its status
// means.
#include "cluster_solver/store/arguments.hpp"
#include "core/cluster/targets.hpp"
#include "core/direct_solver/solve/form.hpp"
#include "front/cluster/layer_calls.hpp"
#include "front/cluster/store_road.hpp"
#include "front/cluster/structure_road.hpp"
#include "front/solver/factoring.hpp"

namespace orvo::cluster {
namespace {

/// The threshold for small pivots, to all ranks. Rank 0 gives the matrix's largest modulus.
template <class T, class Largest>
real_of<T> threshold_for(const job& agreed, bool raise_all_small, Largest&& largest) {
  real_of<T> threshold = 0;
  // `largest` is called on rank 0 alone, so it may read what only that rank has. The others keep 0
  // until the broadcast.
  on_root(agreed.comm,
          [&] { threshold = solver::relative_threshold<real_of<T>>(agreed.options, raise_all_small) * largest(); });
  agreed.comm.bcast(&threshold, 1);
  return threshold;
}

/// Runs a driver under the caller's progress function; STOPPED on all ranks if that has asked for it.
template <class Driver>
void run_reporting(const job& agreed, Driver&& driver) {
  solver::progress_listener listener{agreed.options};
  // The hook holds the listener's address, so it is declared after it and goes before it.
  const scoped_progress_hook hook({solver::progress_listener::hear, &listener});
  driver();
  on_root(agreed.comm, [&] { require(!listener.stopped, ORVO_SOLVER_STOPPED); });
}

/// Perturbed, positive and negative pivots: the drivers leave their totals on rank 0, or each rank its own.
void record_counts(const communicator& comm, const pds::pivot_counts& counts, orvo_solver_statistics& statistics) {
  int64_t totals[] = {counts.perturbed, counts.positive, counts.negative};
  // The sum suits both cases as long as ranks without a share of the counts bring zeros.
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
  // The other ranks have no plan. These sizes are all they learn of it, by the broadcast in
  // factor_present_values.
  sizes = {plan.n, plan.num_supernodes, plan.variable_blocks ? 1 : 0, block_size, work_blocks};

  const pds::factor_structure<I> f = plan.structure();
  // The targets depend on the structure alone, so later factorizations use them again. The starts
  // count from 1: if supernode 1 has 2 targets and supernode 2 has 3, they are 1, 3, 6. Each
  // target is given by its first column, not by its number.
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
  // Rank 0 makes room for its own piece of L and U only, not for the whole factor.
  own_values_ = rank_pieces::of(f, plan.unsymmetric, panel_bounds.data(), pds::level_count(leaves), 0).size();
  solver::reserve(l_values, own_values_.l);
  solver::reserve(u_values, own_values_.u);
  solver::reserve(col_factor_data, plan.scalar_rows);
  solver::reserve(col_fct_data, plan.unsymmetric ? plan.scalar_rows : 0);
  // The row maps, relative rows and work blocks are per thread, one stretch after the other, so
  // that no two threads write to the same one.
  solver::reserve(row_maps_, threads * plan.n);
  solver::reserve(rel_rows_, threads * plan.n);
  solver::reserve(work_, threads * work_blocks * block_size * block_size);
  solver::reserve(super_done_, std::max<int64_t>(plan.num_supernodes, 2));
}

template <class T, class I>
pds::factor_result store_road<T, I>::run_driver(real_of<T> threshold, int64_t factor_index) {
  const pds::factor_form form = pds::form_of_matrix_type(job_.mtype, job_.has_u(), job_.options.single_pivots);
  // Only rank 0's answer counts. The broadcast replaces the others' before it is used, and every
  // rank must take part in it.
  I scaled = scales.scale.empty() ? 0 : 1;
  job_.comm.bcast(&scaled, 1);

  store_call<T, I> call;
  if (job_.is_root()) {
    call.job = solver::job_of(*matrix, plan, scales, form, threshold);
    call.job.super_done = super_done_.data();
    call.values = {l_values.data(), u_values.data(), col_factor_data.data(), col_fct_data.data()};
    call.work = {row_maps_.data(), rel_rows_.data(), plan.n, work_.data()};
    call.tree = plan.snode_range.data();
    call.targets = {target_start_.data(), target_row_.data(), target_len_.data()};
    call.a_row_start = (plan.variable_blocks ? matrix->merged->rows : matrix->rows).start.data();
    call.room = own_values_;
    call.stored_values = std::ssize(matrix->block_values.empty() ? matrix->values : matrix->block_values);
    call.sources = std::ssize(plan.update_super);
  } else {
    // Here the sizes come from the broadcast record, so it must have arrived before this is
    // called. The arrays stay with rank 0.
    call.store = &store;
    call.job.structure.n = sizes.n;
    call.job.structure.num_supernodes = sizes.num_supernodes;
    call.job.structure.block_size = sizes.block_size;
    call.job.form = form;
    call.job.threshold = threshold;
  }
  call.scaled = scaled != 0;
  call.variable_blocks = sizes.variable_blocks != 0;
  call.leaves = leaves;
  call.factor_index = factor_index;
  // The length for one thread, although the array has room for all of them: 50 blocks of size 3
  // make 450 scalars.
  call.work.scalars = sizes.work_blocks * sizes.block_size * sizes.block_size;
  call.print_percent = job_.options.print_progress != 0;
  using layer = layer_calls<T, I>;
  return call_on_ranks(layer::factor_with_store, layer::factor_with_store_vbsr, call, job_.comm.number());
}

template <class T, class I>
void store_road<T, I>::factor_present_values(bool raise_all_small) {
  const communicator& comm = job_.comm;
  orvo_solver_statistics& whole = this->statistics.whole;
  // prepare_factor runs inside the callback, so on rank 0 only and ahead of the broadcast of the
  // sizes that it fills in.
  const real_of<T> threshold = threshold_for<T>(job_, raise_all_small, [&] {
    prepare_factor();
    return solver::follow_values(*matrix, scales);
  });
  comm.bcast_record(sizes);

  pds::factor_result result;
  run_reporting(job_, [&] { result = run_driver(threshold, 1); });
  // The counts are recorded before any status is turned into an error. They remain readable after
  // a failure, and the choice between singular and no memory below depends on them.
  record_counts(comm, result.counts, whole);
  const int64_t status = result.status;
  // The status counts pivots from 1, failed_row counts rows from 0. Status 3 means row 2, or with
  // merged rows that start at 1, 3 and 4, row 4 - 1 = 3. Only rank 0 can look that up, hence the
  // broadcast, which needs the same status on all ranks.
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
  // The work area is provided last, so its presence means that all the others are there too. If
  // one of them fails, the next call starts again from the top. Keep it last.
  if (record.work) return;
  const pds::factor_structure<I> f = structure_of(record);
  // The tallest and the widest supernode may be different ones. Together they bound the area that
  // any single one needs.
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
  // The record is not typed by the values, so the size of one has to be given.
  provide(record.work, threads * scalars, sizeof(T));
}

template <class T, class I>
void structure_road<T, I>::factor_present_values(bool raise_all_small) {
  orvo_solver_statistics& whole = this->statistics.whole;
  record.fct_aux = threshold_for<T>(job_, raise_all_small, [&] { return follow_values(); });
  load();
  together(job_.comm, [&] { prepare_factor(); });

  int32_t status;
  // The panel buffers are freed inside the run, whatever the status. So they are also gone when
  // run_reporting throws because the caller asked to stop.
  run_reporting(job_, [&] {
    status = layer_calls<T, I>::factor_with_record(&record);
    orvo_serv_free(std::exchange(record.panel_lbuf, nullptr));
    orvo_serv_free(std::exchange(record.panel_ubuf, nullptr));
  });
  // Memory is ruled out first. After that a positive status is a failed pivot, counted from 1, and
  // any other nonzero one means a singular matrix.
  require(status != status_no_memory, ORVO_SOLVER_NO_MEMORY);
  const I(&counts)[3] = record.fct_counts;
  record_counts(job_.comm, {counts[0], counts[1], counts[2]}, whole);
  if (status > 0) whole.failed_row = status - 1;
  require(status <= 0, ORVO_SOLVER_NOT_POSITIVE_DEFINITE);
  require(status == 0, ORVO_SOLVER_SINGULAR);
}

#define INSTANTIATE(T, I)                                                        \
  template pds::factor_result store_road<T, I>::run_driver(real_of<T>, int64_t); \
  template void store_road<T, I>::factor_present_values(bool);                   \
  template void structure_road<T, I>::factor_present_values(bool);
ORVO_PDS_FOR_EACH_TYPE(INSTANTIATE)

}  // namespace orvo::cluster
