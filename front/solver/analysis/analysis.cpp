/*
 * Turns a matrix's pattern, and its values where they may be matched, into the index arrays that a
 * factorization reads. analyse() settles the sizes and the number of leaves, matches if it can,
 * and hands the matching to analyse_pattern(). The steps there fill one shared plan in a fixed
 * order: the tree table, for one, reads the panels and column starts that must be in the plan by
 * then.
 */
#include "front/solver/analysis/analysis.hpp"

#include <algorithm>
#include <bit>
#include <numeric>

#include "core/direct_solver/panel_map.hpp"
#include "front/solver/analysis/steps.hpp"

namespace orvo::solver {
namespace {

template <class I>
bool may_be_scaled(const matrix_pattern<I>& a, const analysis_parameters<I>& parameters) {
  if (!parameters.matching || !parameters.last_rows.empty() || a.block_size > 1 || a.merged) return false;
  if (a.kind == ORVO_SOLVER_SYMMETRIC_PATTERN) return parameters.scale_symmetric_pattern;
  return a.kind != ORVO_SOLVER_POSITIVE_DEFINITE;
}

template <class I>
void make_tree_table(const node_graph<I>& graph, const ordered_nodes<I>& nodes, analysis<I>& plan) {
  const int64_t leaves = plan.dist_threads, beyond = plan.num_supernodes + 1;
  plan.snode_range.assign(pds::tree_table_length(leaves), 0);
  I* const table = plan.snode_range.data();

  // Runs on from one call to the next, so the domains have to be asked for in ascending order,
  // each once.
  int64_t columns = 0;
  fill_tree_table(table, leaves, plan.num_supernodes, [&](int64_t domain) {
    for (I place = nodes.domain_start[domain - 1]; place < nodes.domain_start[domain]; ++place)
      columns += graph.grouped() ? nodes.tree.width[place] : 1;
    // Counted from 0, entry `columns` belongs to the first column after the domain: after leaves
    // of 5 and 3 columns, col_super[8] is the panel of column 9. If the leaves take up all n
    // columns, there is none, and the answer is one past the last panel.
    return columns < plan.n ? plan.col_super[columns] : beyond;
  });
  pds::orvo_pds_new_pdist_calc(table, leaves, plan.super_first_col.data(), plan.l_col_start.data(),
                               table + pds::panel_bounds_offset);
}

/// All that needs no values. `matched` may be empty.
template <class I>
void analyse_pattern(const matrix_pattern<I>& a, const analysis_parameters<I>& parameters,
                     const matched_columns<I>& matched, bool scaled, analysis<I>& plan) {
  {
    // The graph and the nodes end with this block, before the update and entry lists take their
    // memory.
    node_graph<I> graph = graph_of(a, matched, parameters);
    if (plan.unsymmetric && a.block_size == 1 && !a.merged) {
      plan.perm_q.resize(a.n);
      std::iota(plan.perm_q.begin(), plan.perm_q.end(), 1);
      if (!graph.row_at.empty()) plan.perm_q = from_one(graph.row_at);
    }
    const ordered_nodes<I> nodes = order_nodes(graph, parameters, plan.dist_threads);
    list_rows(graph, nodes, parameters, plan);
    lay_out_storage(a, plan);
    make_tree_table(graph, nodes, plan);
  }
  list_updates(plan);
  list_entries(a, scaled, parameters.threads, plan);
}

}  // namespace

template <class I>
pds::factor_structure<I> analysis<I>::structure() const {
  // The view owns nothing: its pointers hold only while this analysis lives and its arrays keep
  // their storage.
  return {.n = n,
          .num_supernodes = num_supernodes,
          .block_size = block_size,
          .col_global_index = col_global_index.data(),
          .super_first_col = super_first_col.data(),
          .col_super = col_super.data(),
          .super_rows_start = super_rows_start.data(),
          .super_rows = super_rows.data(),
          .l_col_start = l_col_start.data(),
          .u_col_start = u_col_start.data(),
          .super_has_updates = super_has_updates.data(),
          .update_start = update_start.data(),
          .update_super = update_super.data(),
          .update_len = update_len.data(),
          .col_value_start = variable_blocks ? col_value_start.data() : nullptr,
          .row_offset = variable_blocks ? row_offset.data() : nullptr,
          .col_scalar_start = variable_blocks ? col_scalar_start.data() : nullptr};
}

template <class T, class I>
analysis<I> analyse(const checked_matrix<T, I>& a, const analysis_parameters<I>& parameters, scaling<T>& scales) {
  analysis<I> plan;
  plan.scalar_rows = a.scalar_rows();
  plan.block_size = a.block_size;
  plan.variable_blocks = a.merged.has_value();
  plan.unsymmetric = !a.one_triangle();
  plan.last_count = std::ssize(parameters.last_rows);
  // Rounded down to a power of two: 6 threads give 4 leaves, unless `domains` is set.
  const auto within_threads = static_cast<int64_t>(std::bit_floor(static_cast<uint64_t>(parameters.threads)));
  plan.dist_threads = std::min(parameters.domains > 0 ? parameters.domains : within_threads, pds::most_leaves);
  // Comes before the early return, so that last rows of an empty matrix are refused too.
  require(plan.last_count <= a.n, ORVO_SOLVER_BAD_ARGUMENT);
  scales = {};
  if (a.n == 0) return plan;

  // Doesn't depend on values being there, so a plan made from the pattern alone is also laid out
  // for scaling.
  scales.wanted = may_be_scaled(a, parameters);
  matched_columns<I> matched;
  if (scales.wanted && a.has_values) matched = match_and_scale(a, scales);
  // Here the matching serves the scales only; the order follows from the pattern.
  if (a.kind == ORVO_SOLVER_SYMMETRIC_PATTERN) matched = {};
  analyse_pattern<I>(a, parameters, matched, scales.wanted, plan);
  return plan;
}

template struct analysis<int32_t>;
template struct analysis<int64_t>;
#define INSTANTIATE(T, I) \
  template analysis<I> analyse(const checked_matrix<T, I>&, const analysis_parameters<I>&, scaling<T>&);
ORVO_PDS_FOR_EACH_TYPE(INSTANTIATE)

}  // namespace orvo::solver
