// Factoring in memory: the storage, and the call of the scheme that the options name.
#include "front/solver/memory_store.hpp"

#include <limits>

#include "core/direct_solver/kernels/pivots.hpp"
#include "direct_solver/factor/arguments.hpp"
#include "front/solver/factoring.hpp"
#include "front/solver/layer_calls.hpp"
#include "front/solver/options.hpp"
#include "front/solver/pivot_scales.hpp"

namespace orvo::solver {
namespace {

/// The tree levels take the whole budget, whatever they are handed.
template <class T, class I>
int64_t factoring_threads(const problem<T, I>& p) {
  // With dynamic threads the quotient is cut to a whole number between 1 and the budget: 3e7 flops
  // and a budget of 8 give 3.75, hence 3 threads, and 1e6 flops give 1.
  constexpr double flops_a_thread = 8e6;
  if (p.options.scheme == ORVO_SOLVER_TREE_LEVELS) return p.options.threads;
  return deserved_threads(p.options.threads, p.plan.factor_flops, flops_a_thread);
}

/// The scalar arguments of the schemes, in the width of the indices
template <class T, class I>
struct scheme_switches : pds::form_switches<I> {
  // The schemes take their scalars by address, so these are fields of an object that must live
  // until the call returns.
  I threads, n, num_supernodes, block_size, thread_work_blocks, num_subtrees, print_percent;
  I scaling_on, schur_mode = 0, schur_size = 0, collect_diag;

  explicit scheme_switches(const problem<T, I>& p) : pds::form_switches<I>(p.form()) {
    threads = static_cast<I>(factoring_threads(p));
    n = static_cast<I>(p.plan.n);
    num_supernodes = static_cast<I>(p.plan.num_supernodes);
    block_size = static_cast<I>(scheme_block_size(p.plan));
    thread_work_blocks = static_cast<I>(work_blocks(p.plan));
    num_subtrees = static_cast<I>(p.plan.dist_threads);
    print_percent = p.options.print_progress;
    scaling_on = p.scaled() ? 1 : 0;
    collect_diag = p.options.keep_diagonals ? 1 : 0;
    if (p.has_schur()) {
      // Without a Schur complement both stay 0. With one of 50 rows the size is 50, and the mode
      // is 2 if the factor is wanted too, otherwise 1.
      schur_mode = p.options.last_use == ORVO_SOLVER_SCHUR_AND_FACTOR ? 2 : 1;
      schur_size = static_cast<I>(p.plan.last_count);
    }
  }
};

}  // namespace

template <class T, class I>
void memory_store<T, I>::allocate() {
  const analysis<I>& plan = problem_.plan;
  const int64_t threads = problem_.options.threads;
  const int64_t block_size = scheme_block_size(plan);
  // scheme_switches narrows this count to I, and factor() builds it only after this call. Without
  // the check a 32-bit index could overflow there.
  require(work_blocks(plan) <= std::numeric_limits<I>::max(), ORVO_SOLVER_TOO_LARGE);
  // The factor is not cleared here: each panel's thread touches its memory first.
  reserve(l_values_, plan.l_size);
  reserve(u_values_, plan.u_size);
  reserve(col_factor_data_, plan.scalar_rows);
  reserve(col_fct_data_, plan.scalar_rows);
  // Sized for the whole budget and not for factoring_threads(), whose answer can change with the
  // dynamic setting between factorizations, while this memory is reserved once.
  reserve(row_maps_, threads * plan.n);
  reserve(rel_rows_, threads * plan.n);
  reserve(work_, threads * work_blocks(plan) * block_size * block_size);
  reserve(super_done_, plan.num_supernodes);
  if (problem_.options.scheme == ORVO_SOLVER_TREE_LEVELS) reserve(ready_queue_, plan.num_supernodes);
  if (problem_.has_schur()) reserve(schur_, plan.last_count * plan.last_count);
  if (problem_.options.keep_diagonals) {
    reserve(matrix_diagonal_, plan.n);
    reserve(factor_diagonal_, plan.n);
    std::fill_n(factor_diagonal_.data(), plan.n, T(0));  // rows that aren't factored have no pivots
  }
  const pds::panel_layout<T, I> panels = layout();
  // Supernodes are numbered from 1. Readers such as unscale_pivots() follow the interchanges
  // whatever the kind of the factorization, so these must be valid even where a scheme writes
  // none.
  for (int64_t s = 1; s <= plan.num_supernodes; ++s) {
    const pds::panel_view<T, I> panel = panels(s);
    pds::no_interchanges(panel.width, panel.pivots);
    pds::no_interchanges(panel.width, panel.col_pivots);
  }
  // Set last: if a reservation throws, the flag stays false and the next factor() goes through all
  // of them again.
  allocated_ = true;
}

template <class T, class I>
factor_outcome memory_store<T, I>::factor(real_of<T> threshold) {
  if (!allocated_) allocate();
  const analysis<I>& a = problem_.plan;
  const scheme_switches<T, I> k(problem_);
  super_done_[0] = problem_.matrix.blocks_by_rows ? 1 : 0;  // the schemes read this before they clear the flags
  I status = 0;
  I perturbed = 0, positive = 0, negative = 0;

  // The two schemes' arguments have the same names.
  const auto set_common = [&](auto& to) {
    to.n = &k.n;
    to.num_supernodes = &k.num_supernodes;
    to.block_size = &k.block_size;
    to.total_work = &a.total_work;
    to.print_percent = &k.print_percent;

    to.col_global_index = a.col_global_index.data();
    to.col_super = a.col_super.data();
    to.super_first_col = a.super_first_col.data();
    to.super_rows_start = a.super_rows_start.data();
    to.super_rows = a.super_rows.data();
    to.l_col_start = a.l_col_start.data();
    to.u_col_start = a.u_col_start.data();
    to.super_has_updates = a.super_has_updates.data();
    to.update_start = a.update_start.data();
    to.update_super = a.update_super.data();
    to.update_len = a.update_len.data();

    to.a_values = problem_.matrix.factor_input();
    to.entry_col_start = a.entry_col_start.data();
    to.entry_target = a.entry_target.data();
    to.entry_value_pos = a.entry_value_pos.data();
    to.u_entry_col_start = a.u_entry_col_start.data();
    to.u_entry_target = a.u_entry_target.data();
    to.scaling_on = &k.scaling_on;
    to.scale = problem_.scales.scale.data();
    to.entry_scale_row = a.entry_scale_row.data();
    to.entry_scale_col = problem_.matrix.rows.index.data();

    to.unsymmetric = &k.unsymmetric;
    to.factor_kind = &k.factor_kind;
    to.kernel_param2 = &k.pivot_mode;
    to.hermitian_sign = &k.hermitian_sign;
    to.fct_param1 = &threshold;

    to.l_values = l_values_.data();
    to.u_values = u_values_.data();
    to.col_factor_data = col_factor_data_.data();
    to.col_fct_data = col_fct_data_.data();
    to.error_out = &status;
    to.fct_count1_out = &perturbed;
    // The numbers of these outputs don't follow the order of the result: count3 takes the positive
    // pivots and count2 the negative ones.
    to.fct_count3_out = &positive;
    to.fct_count2_out = &negative;

    to.thread_row_map = row_maps_.data();
    to.thread_rel_rows = rel_rows_.data();
    to.thread_work_blocks = &k.thread_work_blocks;
    to.thread_work = work_.data();
    to.super_done = super_done_.data();
  };
  // Generic in the routines and the arguments, because the two schemes have different types for
  // both. With variable blocks the vbsr routine gets four more tables after the common arguments.
  const auto run = [&](auto fixed, auto variable, const auto& arguments) {
    if (!a.variable_blocks) return call_scheme(fixed, arguments);
    call_scheme(variable, arguments, a.col_value_start.data(), a.row_offset.data(), a.input_block_offset.data(),
                a.col_scalar_start.data());
  };

  using layer = layer_calls<T, I>;
  if (problem_.options.scheme == ORVO_SOLVER_TREE_LEVELS) {
    pds::tree_arguments<T, I> arguments;
    set_common(arguments);
    arguments.subtree_bounds = a.snode_range.data();
    arguments.num_subtrees = &k.num_subtrees;
    arguments.super_parent = a.super_parent.data();
    arguments.ready_queue = ready_queue_.data();
    run(layer::tree_levels, layer::tree_levels_vbsr, arguments);
  } else {
    pds::queue_arguments<T, I> arguments;
    set_common(arguments);
    arguments.num_threads = &k.threads;
    arguments.super_order = a.super_order.data();
    arguments.schur_mode = &k.schur_mode;
    arguments.schur_size = &k.schur_size;
    // Reserved only if there is a Schur complement; otherwise schur_mode is 0. The two diagonals
    // go with collect_diag in the same way. checked_options() admits either request with the queue
    // scheme alone, so the tree branch sets none of these.
    arguments.schur_out = schur_.data();
    arguments.collect_diag = &k.collect_diag;
    arguments.diag_out = matrix_diagonal_.data();
    arguments.factor_diag_out = factor_diagonal_.data();
    run(layer::queue, layer::queue_vbsr, arguments);
  }
  // Only this status throws here. Any other goes back to the caller together with the counts.
  constexpr I no_memory = -2;
  require(status != no_memory, ORVO_SOLVER_NO_MEMORY);
  return {status, {perturbed, positive, negative}};
}

// The caller provides room for last_count * last_count values. The copy needs a factorization with
// a Schur complement before it, since schur_ is reserved for no other.
template <class T, class I>
void memory_store<T, I>::get_schur(T* complement) const {
  std::copy_n(schur_.data(), problem_.plan.last_count * problem_.plan.last_count, complement);
}

template <class T, class I>
void memory_store<T, I>::get_diagonals(T* of_matrix, T* pivots) const {
  std::copy_n(matrix_diagonal_.data(), problem_.plan.n, of_matrix);
  std::copy_n(factor_diagonal_.data(), problem_.plan.n, pivots);
  // This works on the caller's copy, so the stored pivots stay scaled and a second call gives the
  // same result. A stored 6 whose row factor is 2 and column factor 3 becomes 6 / (2 * 3) = 1.
  if (problem_.scaled()) unscale_pivots(problem_, col_factor_data_.data(), col_fct_data_.data(), pivots);
}

// solve() has no definition here, so this doesn't instantiate it; sweeps.cpp does so for the same
// types.
#define INSTANTIATE(T, I) template class memory_store<T, I>;
ORVO_PDS_FOR_EACH_TYPE(INSTANTIATE)

}  // namespace orvo::solver
