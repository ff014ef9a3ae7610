// The phases of a solve on one thread, over a range of panels numbered from 1.
#pragma once

#include "core/direct_solver/solve/form.hpp"
#include "core/direct_solver/solve/rows.hpp"

namespace orvo::pds {

/// A factor as a solve reads it
template <class T, class I>
struct solve_factor {
  solve_form form;
  panel_layout<const T, I> layout;
  int64_t work_rows = 0;     // no panel has more scalar rows below its diagonal block
  bool mixed_lists = false;  // with blocks too, the lists name scalar rows below the diagonal block

  range panels() const { return {1, layout.structure.num_supernodes + 1}; }
  int64_t scalar_rows() const { return first_scalar_of(layout.structure, layout.structure.n + 1); }
  /// The first scalar row, from 0, of panel s, which may be one past the last
  int64_t first_row(int64_t s) const {
    return first_scalar_of(layout.structure, layout.structure.super_first_col[s - 1]);
  }
  range rows_of(range panels) const {
    return panels.empty() ? range{0, 0} : range{first_row(panels.first), first_row(panels.last)};
  }

  row_run<I> rows_below(const panel_view<const T, I>& panel) const {
    return mixed_lists ? scalar_rows_below(panel) : pds::rows_below(panel);
  }
  /// The number by which the lists name the first row of panel s, for row_run::entries_less_than
  int64_t list_entry_of(int64_t s) const {
    return mixed_lists ? first_row(s) + 1 : layout.structure.super_first_col[s - 1];
  }
};

/// The forward sweep, which also updates the rows of later panels. `work` holds work_rows x nrhs values.
template <class T, class I>
ORVO_CORE_API void orvo_pds_ll_fwd(const solve_factor<T, I>& factor, range panels, rhs_block<T> x, T* work);

/// The backward sweep; the rows of later panels are solved.
template <class T, class I>
ORVO_CORE_API void orvo_pds_ll_bwd(const solve_factor<T, I>& factor, range panels, rhs_block<T> x, T* work);

/// x = D^-1 x, where the factor has a D
template <class T, class I>
ORVO_CORE_API void orvo_pds_ll_diag(const solve_factor<T, I>& factor, range panels, rhs_block<T> x);

enum class interchange { apply, undo };

/// The interchanges of a factor that has a D. Between the phases of one call x is in pivoted order, between calls it
/// is not. An LU factor has none here: its intermediate vector stays pivoted.
template <class T, class I>
ORVO_CORE_API void orvo_pds_pivot_rhs(const solve_factor<T, I>& factor, range panels, interchange way, rhs_block<T> x);

/// All that lies between the two sweeps, as far as it falls on the panels of `share`: interchanges, D, interchanges.
template <class T, class I>
ORVO_CORE_API void solve_between_sweeps(const solve_factor<T, I>& factor, const solve_steps& steps, range share,
                                        rhs_block<T> x);

/// Conjugates these rows of x if the form asks for it.
template <class T>
void conjugate_rows(solve_form form, range rows, rhs_block<T> x) {
  if (!is_complex<T> || !form.conjugate) return;
  for (int64_t j = 0; j < x.nrhs; ++j) {
    T* column = x.column(j);
    for (int64_t i = rows.first; i < rows.last; ++i) column[i] = conjugate(column[i]);
  }
}

}  // namespace orvo::pds
