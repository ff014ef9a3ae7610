// A factor on disk, as its factorization and its solves both see it: what stays in memory, and how a panel is found.
#pragma once

#include "core/direct_solver/ooc/store.hpp"
#include "core/direct_solver/solve/panel_steps.hpp"

namespace orvo::pds {

template <class T, class I>
struct stored_factor {
  factor_form form;
  bool rows_only = false;         // an LU without column interchanges
  factor_structure<I> structure;  // has no lists
  orvo_pds_ooc_control* control = nullptr;

  // The buffers of the three streams
  I* panel_rows = nullptr;
  T* panel_values = nullptr;
  T* u_values = nullptr;

  I* ipiv = nullptr;
  I* jpiv = nullptr;
  /// A value for each column: the pivot, of Cholesky the square of L's diagonal. Of Bunch-Kaufman two: also the entry
  /// below it, which belongs to D only in the first column of a 2 x 2 pivot.
  T* diag_rec = nullptr;
  work_buffer<I> unmoved_columns = {};  // with `rows_only`, every panel's jpiv

  panel_store& store() const { return *control->state.store; }
  range panels() const { return {1, structure.num_supernodes + 1}; }
  int64_t diag_stride() const { return form.shape == factor_shape::bunch_kaufman ? 2 : 1; }

  /// Opens a call, with no panel in memory. False without memory.
  bool open() {
    diag_rec = orvo_pds_get_from_c_structure<T>(diag_rec_table, control->c_handle);
    for (const stream_code code : panel_streams(form.has_u())) orvo_pds_ooc_ini_struc(store(), code);
    if (!rows_only) return true;
    int64_t widest = 0;
    for (int64_t s = 1; s <= structure.num_supernodes; ++s) widest = std::max(widest, columns_of(structure, s).size());
    unmoved_columns = work_buffer<I>(widest);
    if (unmoved_columns) no_interchanges(widest, unmoved_columns.data());
    return static_cast<bool>(unmoved_columns);
  }

  /// Panel s, without its rows and values; V is T or const T.
  template <class V = T>
  panel_view<V, I> outline(int64_t s) const {
    panel_view<V, I> panel;
    panel.columns = columns_of(structure, s);
    panel.first_scalar = panel.columns.first - 1;
    panel.width = panel.columns.size();
    panel.height = height_of(structure, panel.columns.first);
    panel.ldl = panel.height;
    panel.ldu = panel.below();
    panel.list.length = panel.height;
    if (form.shape != factor_shape::cholesky) panel.pivots = ipiv + panel.first_scalar;
    if (form.has_u()) panel.col_pivots = rows_only ? unmoved_columns.data() : jpiv + panel.first_scalar;
    return panel;
  }

  /// Panel s as it lies in branch or window; what isn't there is null.
  template <class V = T>
  panel_view<V, I> find(int64_t s) const {
    panel_view<V, I> panel = outline<V>(s);
    panel.list.rows = place_of(s, row_stream, panel_rows);
    panel.l = place_of(s, l_stream, panel_values);
    if (form.has_u()) panel.u = place_of(s, u_stream, u_values);
    return panel;
  }

  template <class E>
  E* place_of(int64_t s, stream_code code, E* buffer) const {
    const int64_t position = orvo_pds_ooc_look_kpanel(store(), code, s);
    return position > 0 ? buffer + (position - 1) : nullptr;
  }

  /// D of a factored panel, whose diagonal block need not be in memory
  pivot_blocks<T, I> d_of(const panel_view<T, I>& panel) const {
    const T* diagonal = diag_rec + panel.first_scalar * diag_stride();
    return {diagonal, diagonal + 1, diag_stride(), panel.pivots};
  }

  /// One member's share of reading a run of panels into the windows
  void read_window(range run, bool with_u, int64_t member, int64_t team) const {
    orvo_pds_zovuvod_read_npanels_ooc(store(), row_stream, run, panel_rows, member, team);
    orvo_pds_zovuvod_read_npanels_ooc(store(), l_stream, run, panel_values, member, team);
    if (with_u) orvo_pds_zovuvod_read_npanels_ooc(store(), u_stream, run, u_values, member, team);
  }

  /// The real symmetric kinds don't read `trans_mode`; for an LU any unknown mode is the transpose.
  solve_form form_for(const I* trans_mode) const {
    if (!form.has_u()) return solve_form_of(form, is_complex<T> ? int64_t{*trans_mode} : not_transposed);
    const bool known = *trans_mode == not_transposed || *trans_mode == conjugate_transposed;
    return solve_form_of(form, known ? int64_t{*trans_mode} : transposed);
  }

  /// Before and after the steps of a system with the conjugated factor
  void conjugate_for(solve_form system, rhs_block<T> x) const {
    if (!is_complex<T> || !system.conjugate) return;
    const int64_t n = structure.super_first_col[structure.num_supernodes] - 1;
    for (int64_t j = 0; j < x.nrhs; ++j)
      for (int64_t i = 0; i < n; ++i) x.column(j)[i] = conjugate(x.column(j)[i]);
  }
};

/// One panel's part in the forward sweep, of a solve or beside the factorization
template <class T, class I>
void forward_step(solve_form form, const panel_view<const T, I>& panel, rhs_block<T> x, T* work) {
  forward_triangle(form, panel, x);
  forward_update(form, panel, rows_below(panel), x, x.x, work);
}

/// The form that the routines for L D L^T and L D L^H are asked for
constexpr factor_form indefinite_form(int64_t pivot_kind, bool hermitian) {
  return {pivot_kind == 0 ? factor_shape::bunch_kaufman : factor_shape::single_pivots, hermitian};
}

}  // namespace orvo::pds
