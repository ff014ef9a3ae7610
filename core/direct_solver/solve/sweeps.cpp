#include "core/direct_solver/solve/sweeps.hpp"

#include "core/direct_solver/solve/panel_steps.hpp"

namespace orvo::pds {

template <class T, class I>
void orvo_pds_ll_fwd(const solve_factor<T, I>& factor, range panels, rhs_block<T> x, T* work) {
  for (int64_t s = panels.first; s < panels.last; ++s) {
    const auto panel = factor.layout(s);
    forward_triangle(factor.form, panel, x);
    forward_update(factor.form, panel, factor.rows_below(panel), x, x.x, work);
  }
}

template <class T, class I>
void orvo_pds_ll_bwd(const solve_factor<T, I>& factor, range panels, rhs_block<T> x, T* work) {
  for (int64_t s = panels.last - 1; s >= panels.first; --s) {
    const auto panel = factor.layout(s);
    backward_update(factor.form, panel, factor.rows_below(panel), x, work);
    backward_triangle(factor.form, panel, x);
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
    exchange(rows.size(), factor.layout.values.col_factor_data + rows.first, x.from_row(rows.first));
  }
}

template <class T, class I>
void solve_between_sweeps(const solve_factor<T, I>& factor, const solve_steps& steps, range share, rhs_block<T> x) {
  // Where one phase runs and its neighbour doesn't, x enters or leaves the call.
  const range pivoted = overlap(share, {1, steps.diagonal_panels.last});
  const auto hand_over = [&](bool before, bool after) {
    if (before != after) orvo_pds_pivot_rhs(factor, pivoted, after ? interchange::apply : interchange::undo, x);
  };
  hand_over(steps.forward, steps.diagonal);
  if (steps.diagonal) orvo_pds_ll_diag(factor, overlap(share, steps.diagonal_panels), x);
  hand_over(steps.diagonal, steps.backward);
}

#define INSTANTIATE(T, I)                                                                        \
  template void orvo_pds_ll_fwd(const solve_factor<T, I>&, range, rhs_block<T>, T*);             \
  template void orvo_pds_ll_bwd(const solve_factor<T, I>&, range, rhs_block<T>, T*);             \
  template void orvo_pds_ll_diag(const solve_factor<T, I>&, range, rhs_block<T>);                \
  template void orvo_pds_pivot_rhs(const solve_factor<T, I>&, range, interchange, rhs_block<T>); \
  template void solve_between_sweeps(const solve_factor<T, I>&, const solve_steps&, range, rhs_block<T>);
ORVO_PDS_FOR_EACH_TYPE(INSTANTIATE)

}  // namespace orvo::pds
