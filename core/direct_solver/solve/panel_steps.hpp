// All arithmetic of a solve: five steps on one panel, the columns of the table in form.hpp.
//
//   forward triangle    x(own rows) = L11^-1 x(own rows)
//   forward update      x(rows of a run) -= L21(run) x(own rows)
//   diagonal step       x(own rows) = D^-1 x(own rows)
//   backward update     x(own rows) -= U12(run) x(rows of a run)
//   backward triangle   x(own rows) = U11^-1 x(own rows)
//
// x has all rows of the matrix; between the two triangles a panel's own rows are in pivoted order. The steps allocate
// nothing and can't fail. `work` holds the rows of the run times the columns of x.
#pragma once

#include "core/direct_solver/solve/bunch_kaufman.hpp"
#include "core/direct_solver/solve/dense.hpp"
#include "core/direct_solver/solve/form.hpp"
#include "core/direct_solver/solve/interchanges.hpp"
#include "core/direct_solver/solve/rows.hpp"
#include "core/prefetch.hpp"

namespace orvo::pds {

/// How the backward sweep reads L
inline char mirror_letter(solve_form form) { return form.hermitian ? 'C' : 'T'; }

/// The rows of a run in L21, or in U12^T
template <class T, class I>
dense_block<T> block_of(const panel_view<const T, I>& panel, const row_run<I>& run, bool of_u) {
  if (of_u) return {panel.u + run.offset, panel.ldu, run.count, panel.width};
  return {panel.l + panel.width + run.offset, panel.ldl, run.count, panel.width};
}

enum class sweep_direction { forward, backward };

/// Asks for the values that lie a little further on in the sweep, as many as this block has. Small panels are read in
/// an order that the processor can't guess, and their triangles would wait for memory at every column.
template <class T>
void fetch_ahead(sweep_direction direction, const T* block, int64_t count) {
  constexpr uintptr_t distance = 4096, line = 64;
  const uintptr_t start = reinterpret_cast<uintptr_t>(block), size = count * sizeof(T);
  const uintptr_t wanted = std::min(size, distance);
  const uintptr_t first = direction == sweep_direction::forward ? start + size + distance - wanted : start - distance;
  for (uintptr_t at = 0; at < wanted; at += line) prefetch(reinterpret_cast<const void*>(first + at));
}

template <class T, class I>
void forward_triangle(solve_form form, const panel_view<const T, I>& panel, rhs_block<T> x) {
  const rhs_block<T> own = x.from_row(panel.first_scalar);
  const int64_t w = panel.width;
  fetch_ahead(sweep_direction::forward, panel.l, panel.ldl * w);
  switch (form.shape) {
    case solve_shape::cholesky: return solve_triangle('L', 'N', 'N', w, panel.l, panel.ldl, own);
    case solve_shape::bunch_kaufman: return orvo_pds_sytrs_bklfw_noscal(w, panel.l, panel.ldl, panel.pivots, own);
    case solve_shape::single_pivots:
    case solve_shape::lu:
      apply_interchanges(w, panel.pivots, own);
      return solve_triangle('L', 'N', 'U', w, panel.l, panel.ldl, own);
    case solve_shape::transposed_lu:
      apply_interchanges(w, panel.col_pivots, own);
      return solve_triangle('U', 'T', 'N', w, panel.l, panel.ldl, own);
  }
}

/// The update goes into `target`, which is x or an array of the same shape.
template <class T, class I>
void forward_update(solve_form form, const panel_view<const T, I>& panel, const row_run<I>& run, rhs_block<T> x,
                    T* target, T* work) {
  if (run.count == 0) return;
  const dense_block<T> block = block_of(panel, run, form.shape == solve_shape::transposed_lu);
  multiply_block(block, x.from_row(panel.first_scalar), work);
  subtract_into(run, work, rhs_block<T>{target, x.ldx, x.nrhs});
}

template <class T, class I>
void diagonal_step(solve_form form, const panel_view<const T, I>& panel, rhs_block<T> x) {
  if (!form.has_d()) return;
  const block_diagonal<T> d = {panel.l, panel.l + 1, panel.ldl + 1};
  const I* pairs = form.shape == solve_shape::bunch_kaufman ? panel.pivots : nullptr;
  orvo_pds_sytrs_bkl_scal(form.hermitian, panel.width, d, pairs, x.from_row(panel.first_scalar));
}

template <class T, class I>
void backward_update(solve_form form, const panel_view<const T, I>& panel, const row_run<I>& run, rhs_block<T> x,
                     T* work) {
  if (run.count == 0) return;
  const dense_block<T> block = block_of(panel, run, form.shape == solve_shape::lu);
  gather_from(run, x, work);
  subtract_mirrored_product(mirror_letter(form), block, work, x.from_row(panel.first_scalar));
}

template <class T, class I>
void backward_triangle(solve_form form, const panel_view<const T, I>& panel, rhs_block<T> x) {
  const rhs_block<T> own = x.from_row(panel.first_scalar);
  const int64_t w = panel.width;
  fetch_ahead(sweep_direction::backward, panel.l, panel.ldl * w);
  if (form.shape == solve_shape::lu) fetch_ahead(sweep_direction::backward, panel.u, panel.ldu * w);
  switch (form.shape) {
    case solve_shape::cholesky:
      return solve_triangle('L', mirror_letter(form), form.unit_backward ? 'U' : 'N', w, panel.l, panel.ldl, own);
    case solve_shape::bunch_kaufman:
      return orvo_pds_sytrs_bklbw(form.hermitian, w, panel.l, panel.ldl, panel.pivots, own);
    case solve_shape::single_pivots:
    case solve_shape::transposed_lu:
      solve_triangle('L', mirror_letter(form), 'U', w, panel.l, panel.ldl, own);
      return orvo_pds_luspxm(w, panel.pivots, own);
    case solve_shape::lu:
      solve_triangle('U', 'N', 'N', w, panel.l, panel.ldl, own);
      return orvo_pds_luspxm(w, panel.col_pivots, own);
  }
}

/// A panel's turn in the forward sweep. Of the rows below it, only those of the run are updated.
template <class T, class I>
void solve_forward(solve_form form, const panel_view<const T, I>& panel, const row_run<I>& run, rhs_block<T> x,
                   T* work) {
  forward_triangle(form, panel, x);
  forward_update(form, panel, run, x, x.x, work);
}

/// The same in the backward sweep, where the rows of the run are subtracted
template <class T, class I>
void solve_backward(solve_form form, const panel_view<const T, I>& panel, const row_run<I>& run, rhs_block<T> x,
                    T* work) {
  backward_update(form, panel, run, x, work);
  backward_triangle(form, panel, x);
}

}  // namespace orvo::pds
