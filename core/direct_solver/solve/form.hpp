// What a solve does: which triangles it takes, and which of its phases run on which panels.
//
//                   forward triangle    forward update   D        backward update   backward triangle
//   Cholesky        L11                 L21                       L21*              L11*
//   single pivots   apply P, unit L11   L21              divide   L21*              unit L11*, undo P
//   Bunch-Kaufman   bklfw_noscal        L21              bkl_scal L21*              bklbw
//   LU              apply P, unit L11   L21                       U12               U11, undo Q
//   transposed LU   apply Q, U11^T      U12^T                     L21^T             unit L11^T, undo P
//
// * is the conjugate transpose of a Hermitian factor, else the transpose. A system with the conjugated factor is solved
// by conjugating x before and after: conj(M)^-1 b = conj(M^-1 conj(b)), exactly and for each phase alone. So the factor
// is never written.
#pragma once

#include <optional>

#include "core/direct_solver/factor.hpp"
#include "core/direct_solver/records.hpp"

namespace orvo::pds {

/// The values of `transpose_mode`
enum transposition : int64_t { not_transposed, transposed, conjugate_transposed };

enum class solve_shape { cholesky, single_pivots, bunch_kaufman, lu, transposed_lu };

struct solve_form {
  solve_shape shape = solve_shape::cholesky;
  bool hermitian = false;
  bool conjugate = false;      // like `hermitian` of no account for real values
  bool unit_backward = false;  // of Cholesky: the backward triangle takes its diagonal for ones

  constexpr bool has_d() const { return shape == solve_shape::single_pivots || shape == solve_shape::bunch_kaufman; }
  constexpr bool has_u() const { return shape == solve_shape::lu || shape == solve_shape::transposed_lu; }
  constexpr bool operator==(const solve_form&) const = default;
};

constexpr solve_form solve_form_of(factor_form factor, int64_t transpose_mode) {
  if (factor.shape == factor_shape::lu) {
    if (transpose_mode == not_transposed) return {solve_shape::lu};
    return {solve_shape::transposed_lu, false, transpose_mode != transposed};
  }
  solve_form form;
  if (factor.shape == factor_shape::single_pivots) form.shape = solve_shape::single_pivots;
  if (factor.shape == factor_shape::bunch_kaufman) form.shape = solve_shape::bunch_kaufman;
  form.hermitian = factor.hermitian;
  // The transpose of a Hermitian matrix is its conjugate, and so is the conjugate transpose of a symmetric one.
  form.conjugate = transpose_mode == (factor.hermitian ? transposed : conjugate_transposed);
  return form;
}

/// The form of a matrix type, where the caller knows whether there is a U
constexpr factor_form form_of_matrix_type(int64_t mtype, bool has_u, bool single_pivots) {
  if (has_u) return {factor_shape::lu, false};
  const bool hermitian = mtype == complex_definite || mtype == complex_hermitian;
  if (mtype == real_definite || mtype == complex_definite) return {factor_shape::cholesky, hermitian};
  return {single_pivots ? factor_shape::single_pivots : factor_shape::bunch_kaufman, hermitian};
}

/// Nothing for a matrix type that doesn't exist, or not with such values
constexpr std::optional<factor_form> factor_form_of(const orvo_pds_solver_struct& solver) {
  const int64_t mtype = solver.mtype;
  const bool real = mtype == real_definite || mtype == real_indefinite || mtype == real_general;
  const bool complex =
      mtype == complex_definite || mtype == complex_hermitian || mtype == complex_symmetric || mtype == complex_general;
  if (!(solver.reals_per_value == 1 ? real : complex)) return std::nullopt;
  const bool general = mtype == real_general || mtype == complex_general;
  return form_of_matrix_type(mtype, general, solver.pivot_kind == 0 || solver.pivot_kind == 2);
}

/// The values of `solve_phase` and `solve_part`
enum solve_phase : int64_t { whole_solve, forward_phase, diagonal_phase, backward_phase };

/// The partial modes: only the last rows of b are not zero, only those of x are wanted, or both.
enum partial_mode : int64_t { all_rows, b_and_x_in_last_rows, b_in_last_rows, x_in_last_rows };

/// The phases that run, and their panels, numbered from 1
struct solve_steps {
  bool forward = false, diagonal = false, backward = false;
  range forward_panels = {1, 1}, diagonal_panels = {1, 1}, backward_panels = {1, 1};
};

/// The steps on `panels`, out of `all`. A partial solve that needs all of b or of x widens that sweep.
constexpr solve_steps solve_steps_of(int64_t phase, bool forward_with_diagonal, int64_t partial, range panels,
                                     range all) {
  solve_steps steps;
  steps.forward = phase == whole_solve || phase == forward_phase;
  steps.diagonal = phase == whole_solve || phase == diagonal_phase || (phase == forward_phase && forward_with_diagonal);
  steps.backward = phase == whole_solve || phase == backward_phase;
  steps.forward_panels = partial == x_in_last_rows ? all : panels;
  steps.diagonal_panels = panels;
  steps.backward_panels = partial == b_in_last_rows ? all : panels;
  return steps;
}

constexpr solve_steps solve_steps_of(int64_t phase, range all) {
  return solve_steps_of(phase, false, all_rows, all, all);
}

}  // namespace orvo::pds
