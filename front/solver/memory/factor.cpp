// Factoring in memory: the storage, and the call of the scheme that the options name.
#include "front/solver/memory/memory_store.hpp"

#include <limits>

#include "core/direct_solver/kernels/pivots.hpp"
#include "direct_solver/factor/arguments.hpp"
#include "front/solver/diagonals.hpp"
#include "front/solver/factoring.hpp"
#include "front/solver/memory/layer_calls.hpp"
#include "front/solver/options.hpp"

namespace orvo::solver {
namespace {

/// The tree levels take the whole budget, whatever they are handed.
template <class T, class I>
int64_t factoring_threads(const problem<T, I>& p) {
  constexpr double flops_a_thread = 8e6;
  if (p.options.scheme == ORVO_SOLVER_TREE_LEVELS) return p.options.threads;
  // The result must not exceed options.threads, for which allocate() sizes the work areas.
  return deserved_threads(p.options.threads, p.plan.factor_flops, flops_a_thread);
}

}  // namespace

// Makes the storage once, at the first factor(). If a reserve throws, allocated_ stays false and
// the next factor() comes here again; reserve then keeps the buffers that exist and makes the
// others.
template <class T, class I>
void memory_store<T, I>::allocate() {
  const analysis<I>& plan = problem_.plan;
  const int64_t threads = problem_.options.threads;
  const int64_t block_size = scheme_block_size(plan);
  // Comes before the first buffer, so that a plan that is too large costs no memory.
  require(work_blocks(plan) <= std::numeric_limits<I>::max(), ORVO_SOLVER_TOO_LARGE);
  // The factor is not cleared here: each panel's thread touches its memory first.
  reserve(l_values_, plan.l_size);
  // May be asked for 0 entries; reserve makes at least one, so the buffer still counts as
  // allocated.
  reserve(u_values_, plan.u_size);
  reserve(col_factor_data_, plan.scalar_rows);
  reserve(col_fct_data_, plan.scalar_rows);
  // Each thread gets its own n entries here and in rel_rows_; factor() passes plan.n along with
  // both.
  reserve(row_maps_, threads * plan.n);
  reserve(rel_rows_, threads * plan.n);
  // Whole blocks, rounded up: an area of 10 scalars with blocks of 2 by 2 takes 3 blocks, so 12
  // scalars for each thread. factor() must pass the same product as the size of one thread's area.
  reserve(work_, threads * work_blocks(plan) * block_size * block_size);
  reserve(super_done_, plan.num_supernodes);
  if (problem_.options.scheme == ORVO_SOLVER_TREE_LEVELS) reserve(ready_queue_, plan.num_supernodes);
  if (problem_.has_schur()) reserve(schur_, plan.last_count * plan.last_count);
  if (problem_.options.keep_diagonals) {
    reserve(matrix_diagonal_, plan.n);
    reserve(factor_diagonal_, plan.n);
    std::fill_n(factor_diagonal_.data(), plan.n, T(0));  // rows that aren't factored have no pivots
  }
  // Taken only now, as the panels' views point into the buffers made above.
  const pds::panel_layout<T, I> panels = layout();
  // Supernodes count from 1. Every panel starts without interchanges of rows or columns, and
  // factor() doesn't repeat this for later values.
  for (int64_t s = 1; s <= plan.num_supernodes; ++s) {
    const pds::panel_view<T, I> panel = panels(s);
    pds::no_interchanges(panel.width, panel.pivots);
    pds::no_interchanges(panel.width, panel.col_pivots);
  }
  allocated_ = true;
}

// Gathers plan, matrix, scales and buffers into one call and hands it to the scheme of the
// options. Only a lack of memory is thrown; every other status goes back with the counts, for the
// caller to judge. It can be called again with new values, since the storage is kept.
template <class T, class I>
factor_outcome memory_store<T, I>::factor(real_of<T> threshold) {
  if (!allocated_) allocate();
  const analysis<I>& plan = problem_.plan;
  const int64_t block_size = scheme_block_size(plan);
  pds::factor_call<T, I> call;
  call.job = job_of(problem_.matrix, plan, problem_.scales, problem_.form(), threshold);
  call.job.super_done = super_done_.data();
  call.values = layout().values;
  call.work = {row_maps_.data(), rel_rows_.data(), plan.n, work_.data(), work_blocks(plan) * block_size * block_size};
  call.total_work = plan.total_work;
  call.print_percent = problem_.options.print_progress != 0;

  using layer = memory_calls<T, I>;
  pds::factor_result result;
  if (problem_.options.scheme == ORVO_SOLVER_TREE_LEVELS) {
    // The threads come from the plan's distribution here, not from factoring_threads. The Schur
    // complement and the diagonals are asked for in the other branch only.
    const pds::tree_options<I> options{plan.snode_range.data(), plan.dist_threads, plan.super_parent.data(),
                                       ready_queue_.data()};
    result = pds::call_tree(layer::tree_levels, layer::tree_levels_vbsr, call, options);
  } else {
    pds::queue_options<T, I> options;
    options.threads = factoring_threads(problem_);
    options.super_order = plan.super_order.data();
    if (problem_.has_schur()) {
      const bool factors_it = problem_.options.last_use == ORVO_SOLVER_SCHUR_AND_FACTOR;
      options.schur_mode = factors_it ? pds::schur_use::complement_and_factor : pds::schur_use::complement_only;
      // The last number is the first row of the complement, from 1: with n = 10 and last_count = 3
      // it is 8.
      options.schur = {schur_.data(), plan.last_count, plan.n - plan.last_count + 1};
    }
    // The two buffers exist only with this option, so their pointers are passed only then.
    if (problem_.options.keep_diagonals) {
      options.diag_out = matrix_diagonal_.data();
      options.factor_diag_out = factor_diagonal_.data();
    }
    result = pds::call_queue(layer::queue, layer::queue_vbsr, call, options);
  }
  require(result.status != pds::status_no_memory, ORVO_SOLVER_NO_MEMORY);
  return {result.status, result.counts};
}

// `complement` must have room for last_count * last_count values. schur_ exists only if the
// problem had a Schur complement when allocate() ran, which isn't checked here.
template <class T, class I>
void memory_store<T, I>::get_schur(T* complement) const {
  std::copy_n(schur_.data(), problem_.plan.last_count * problem_.plan.last_count, complement);
}

// Corrections are made in the caller's arrays, after the copies. The stored diagonals stay as the
// factorization left them, so a second call doesn't unscale the pivots twice.
template <class T, class I>
void memory_store<T, I>::get_diagonals(T* of_matrix, T* pivots) const {
  std::copy_n(matrix_diagonal_.data(), problem_.plan.n, of_matrix);
  if (problem_.plan.unsymmetric) copy_diagonal(problem_, of_matrix);
  std::copy_n(factor_diagonal_.data(), problem_.plan.n, pivots);
  if (problem_.scaled()) unscale_pivots(problem_, col_factor_data_.data(), col_fct_data_.data(), pivots);
}

// Reads the pivots in place, panel by panel, as the lambda is asked for them. It needs a finished
// factorization, because allocate() doesn't clear the factor.
template <class T, class I>
array<I> memory_store<T, I>::find_small_pivots(real_of<T> threshold) const {
  const pds::panel_layout<T, I> panels = layout();
  return columns_of_small_pivots<T>(problem_.plan, col_factor_data_.data(), col_fct_data_.data(), threshold,
                                    [&](int64_t s) {
                                      const pds::panel_view<T, I> panel = panels(s);
                                      return pds::pivot_blocks<T, I>{panel.l, panel.l + 1, panel.ldl + 1, panel.pivots};
                                    });
}

// The members above are defined outside the header, so every pair of types has to be instantiated
// here.
#define INSTANTIATE(T, I) template class memory_store<T, I>;
ORVO_PDS_FOR_EACH_TYPE(INSTANTIATE)

}  // namespace orvo::solver
