/*
 * Runs the phases of a solve panel by panel, in place on the shared right-hand sides x. The
 * forward sweep ascends and the backward sweep descends, so that a panel finds the rows it depends
 * on finished. For a factor with a D, the step between them applies D^-1 and moves panels into or
 * out of pivoted order, as the sweeps that run require.
 */
#include "core/direct_solver/solve/sweeps.hpp"

#include "core/direct_solver/solve/panel_steps.hpp"

namespace orvo::pds {

// Ascending order is required: a panel subtracts its update from rows of later panels, which must
// have it before their own triangle is solved.
template <class T, class I>
void orvo_pds_ll_fwd(const solve_factor<T, I>& factor, range panels, rhs_block<T> x, T* work) {
  for (int64_t s = panels.first; s < panels.last; ++s) {
    const auto panel = factor.layout(s);
    solve_forward(factor.form, panel, factor.rows_below(panel), x, work);
  }
}

// Descending, because a panel gathers rows below it that must already hold their solution.
template <class T, class I>
void orvo_pds_ll_bwd(const solve_factor<T, I>& factor, range panels, rhs_block<T> x, T* work) {
  for (int64_t s = panels.last - 1; s >= panels.first; --s) {
    const auto panel = factor.layout(s);
    solve_backward(factor.form, panel, factor.rows_below(panel), x, work);
  }
}

template <class T, class I>
void orvo_pds_ll_diag(const solve_factor<T, I>& factor, range panels, rhs_block<T> x) {
  if (!factor.form.has_d()) return;
  for (int64_t s = panels.first; s < panels.last; ++s) diagonal_step(factor.form, factor.layout(s), x);
}

template <class T, class I>
void orvo_pds_pivot_rhs(const solve_factor<T, I>& factor, range panels, interchange way, rhs_block<T> x) {
  if (!factor.form.has_d()) return;
  const bool pairs = factor.form.shape == solve_shape::bunch_kaufman;
  const auto apply = pairs ? apply_bunch_kaufman_interchanges<T, I> : apply_interchanges<T, I>;
  const auto undo = pairs ? undo_bunch_kaufman_interchanges<T, I> : orvo_pds_luspxm<T, I>;
  const auto exchange = way == interchange::apply ? apply : undo;
  for (int64_t s = panels.first; s < panels.last; ++s) {
    const range rows = factor.rows_of({s, s + 1});
    // Pivots count within their panel, so the pivot array and x are both shifted to its first row.
    exchange(rows.size(), factor.layout.values.col_factor_data + rows.first, x.from_row(rows.first));
  }
}

namespace {

/// Brings x from one order into another: it is pivoted on the panels of `before`, and then on those of `after`.
template <class T, class I>
void change_order(const solve_factor<T, I>& factor, range share, range before, range after, rhs_block<T> x) {
  if (before == after) return;
  for (int64_t s = share.first; s < share.last; ++s) {
    // With before {1, 5} and after {3, 7}, panels 1 and 2 are undone, 3 and 4 stay pivoted, 5 and
    // 6 are applied.
    if (before.holds(s) == after.holds(s)) continue;
    orvo_pds_pivot_rhs(factor, {s, s + 1}, after.holds(s) ? interchange::apply : interchange::undo, x);
  }
}

}  // namespace

template <class T, class I>
void solve_between_sweeps(const solve_factor<T, I>& factor, const solve_steps& steps, range share, rhs_block<T> x) {
  if (!factor.form.has_d()) return;
  constexpr range none = {1, 1};
  // Tracks which panels are in pivoted order now; the forward triangles have already interchanged
  // theirs.
  range pivoted = steps.forward ? steps.forward_panels : none;
  if (steps.diagonal) {
    // The forward sweep has left no fewer panels pivoted than D is for.
    if (!steps.forward) {
      change_order(factor, share, none, steps.diagonal_panels, x);
      pivoted = steps.diagonal_panels;
    }
    orvo_pds_ll_diag(factor, overlap(share, steps.diagonal_panels), x);
  }
  // The backward triangles expect pivoted rows and undo the interchanges themselves, so only
  // pivoted panels outside that sweep are restored here.
  change_order(factor, share, pivoted, steps.backward ? steps.backward_panels : none, x);
}

#define INSTANTIATE(T, I)                                                                        \
  template void orvo_pds_ll_fwd(const solve_factor<T, I>&, range, rhs_block<T>, T*);             \
  template void orvo_pds_ll_bwd(const solve_factor<T, I>&, range, rhs_block<T>, T*);             \
  template void orvo_pds_ll_diag(const solve_factor<T, I>&, range, rhs_block<T>);                \
  template void orvo_pds_pivot_rhs(const solve_factor<T, I>&, range, interchange, rhs_block<T>); \
  template void solve_between_sweeps(const solve_factor<T, I>&, const solve_steps&, range, rhs_block<T>);
ORVO_PDS_FOR_EACH_TYPE(INSTANTIATE)

}  // namespace orvo::pds
