// Factoring in memory: the storage, and the call of the scheme that the options name.
#include "front/solver/memory_store.hpp"

#include <limits>

#include "core/direct_solver/kernels/pivots.hpp"
#include "front/solver/factoring.hpp"
#include "front/solver/layer_calls.hpp"
#include "front/solver/options.hpp"
#include "front/solver/pivot_scales.hpp"

namespace orvo::solver {
namespace {

/// The tree levels take the whole budget, whatever they are handed.
template <class T, class I>
int64_t factoring_threads(const problem<T, I>& p) {
  constexpr double flops_a_thread = 8e6;
  if (p.options.scheme == ORVO_SOLVER_TREE_LEVELS) return p.options.threads;
  return deserved_threads(p.options.threads, p.plan.factor_flops, flops_a_thread);
}

/// The scalar arguments of the schemes, in the width of the indices
template <class T, class I>
struct scheme_switches {
  I threads, n, num_supernodes, block_size, thread_work_blocks, num_subtrees, print_percent;
  I unsymmetric, factor_kind, pivot_mode, hermitian_sign, scaling_on;
  I schur_mode = 0, schur_size = 0, collect_diag;

  explicit scheme_switches(const problem<T, I>& p) {
    const pds::factor_form form = p.form();
    threads = static_cast<I>(factoring_threads(p));
    n = static_cast<I>(p.plan.n);
    num_supernodes = static_cast<I>(p.plan.num_supernodes);
    block_size = static_cast<I>(scheme_block_size(p.plan));
    thread_work_blocks = static_cast<I>(work_blocks(p.plan));
    num_subtrees = static_cast<I>(p.plan.dist_threads);
    print_percent = p.options.print_progress;
    unsymmetric = form.has_u() ? 1 : 0;
    factor_kind = form.shape == pds::factor_shape::cholesky ? 0 : 2;
    pivot_mode = form.shape == pds::factor_shape::single_pivots ? 1 : 0;
    hermitian_sign = form.hermitian ? -1 : 1;
    scaling_on = p.scaled() ? 1 : 0;
    collect_diag = p.options.keep_diagonals ? 1 : 0;
    if (p.has_schur()) {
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
  require(work_blocks(plan) <= std::numeric_limits<I>::max(), ORVO_SOLVER_TOO_LARGE);
  // The factor is not cleared here: each panel's thread touches its memory first.
  reserve(l_values_, plan.l_size);
  reserve(u_values_, plan.u_size);
  reserve(col_factor_data_, plan.scalar_rows);
  reserve(col_fct_data_, plan.scalar_rows);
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
  for (int64_t s = 1; s <= plan.num_supernodes; ++s) {
    const pds::panel_view<T, I> panel = panels(s);
    pds::no_interchanges(panel.width, panel.pivots);
    pds::no_interchanges(panel.width, panel.col_pivots);
  }
  allocated_ = true;
}

template <class T, class I>
factor_outcome memory_store<T, I>::factor(real_of<T> threshold) {
  if (!allocated_) allocate();
  const analysis<I>& a = problem_.plan;
  const scheme_switches<T, I> k(problem_);
  const T* values = problem_.matrix.factor_input();
  const I* entry_scale_col = problem_.matrix.rows.index.data();
  const real_of<T>* scale = problem_.scales.scale.data();
  super_done_[0] = problem_.matrix.blocks_by_rows ? 1 : 0;
  I status = 0;
  I perturbed = 0, positive = 0, negative = 0;

  const auto queue = [&](auto routine, auto... variable_blocks) {
    routine(nullptr, entry_scale_col, values, &k.threads, &k.n, &k.num_supernodes, &a.total_work,
            a.super_rows_start.data(), a.super_rows.data(), a.l_col_start.data(), l_values_.data(), row_maps_.data(),
            rel_rows_.data(), &k.thread_work_blocks, work_.data(), a.super_has_updates.data(), a.update_start.data(),
            a.col_super.data(), a.super_first_col.data(), col_factor_data_.data(), a.entry_col_start.data(),
            a.entry_target.data(), a.entry_value_pos.data(), a.col_global_index.data(), nullptr, &k.print_percent,
            &status, nullptr, a.u_col_start.data(), u_values_.data(), a.u_entry_col_start.data(),
            a.u_entry_target.data(), col_fct_data_.data(), &perturbed, &threshold, scale, &k.pivot_mode, &k.scaling_on,
            &positive, &negative, a.entry_scale_row.data(), super_done_.data(), a.update_super.data(),
            a.update_len.data(), &k.unsymmetric, &k.factor_kind, &k.hermitian_sign, &k.schur_mode, &k.schur_size,
            schur_.data(), matrix_diagonal_.data(), factor_diagonal_.data(), &k.collect_diag, &k.block_size,
            a.super_order.data(), variable_blocks...);
  };
  const auto tree_levels = [&](auto routine, auto... variable_blocks) {
    routine(nullptr, entry_scale_col, values, nullptr, &k.n, &k.num_supernodes, &a.total_work, nullptr,
            a.super_rows_start.data(), a.super_rows.data(), a.l_col_start.data(), l_values_.data(), row_maps_.data(),
            rel_rows_.data(), &k.thread_work_blocks, work_.data(), a.super_has_updates.data(), a.update_start.data(),
            a.col_super.data(), a.super_first_col.data(), col_factor_data_.data(), a.entry_col_start.data(),
            a.entry_target.data(), a.entry_value_pos.data(), a.col_global_index.data(), nullptr, a.snode_range.data(),
            &k.num_subtrees, &k.print_percent, &status, nullptr, a.u_col_start.data(), u_values_.data(),
            a.u_entry_col_start.data(), a.u_entry_target.data(), col_fct_data_.data(), &perturbed, &threshold, scale,
            &k.pivot_mode, &k.scaling_on, &positive, &negative, a.entry_scale_row.data(), super_done_.data(), nullptr,
            nullptr, a.update_super.data(), a.update_len.data(), &k.unsymmetric, &k.factor_kind, &k.hermitian_sign,
            ready_queue_.data(), a.super_parent.data(), &k.block_size, variable_blocks...);
  };
  const auto run = [&](auto scheme, auto fixed, auto variable) {
    if (!a.variable_blocks) return scheme(fixed);
    scheme(variable, a.col_value_start.data(), a.row_offset.data(), a.input_block_offset.data(),
           a.col_scalar_start.data());
  };

  using layer = layer_calls<T, I>;
  if (problem_.options.scheme == ORVO_SOLVER_TREE_LEVELS)
    run(tree_levels, layer::tree_levels, layer::tree_levels_vbsr);
  else
    run(queue, layer::queue, layer::queue_vbsr);
  constexpr I no_memory = -2;
  require(status != no_memory, ORVO_SOLVER_NO_MEMORY);
  return {status, {perturbed, positive, negative}};
}

template <class T, class I>
void memory_store<T, I>::get_schur(T* complement) const {
  std::copy_n(schur_.data(), problem_.plan.last_count * problem_.plan.last_count, complement);
}

template <class T, class I>
void memory_store<T, I>::get_diagonals(T* of_matrix, T* pivots) const {
  std::copy_n(matrix_diagonal_.data(), problem_.plan.n, of_matrix);
  std::copy_n(factor_diagonal_.data(), problem_.plan.n, pivots);
  if (problem_.scaled()) unscale_pivots(problem_, col_factor_data_.data(), col_fct_data_.data(), pivots);
}

#define INSTANTIATE(T, I) template class memory_store<T, I>;
ORVO_PDS_FOR_EACH_TYPE(INSTANTIATE)

}  // namespace orvo::solver
