// Where a factor is kept, in memory or on disk: all that the solver asks of it.
#pragma once

#include "core/direct_solver/kernels/kernels.hpp"
#include "core/direct_solver/solve/form.hpp"
#include "front/solver/analysis/analysis.hpp"

namespace orvo::solver {

/// What a store works from. The solver owns it and outlives the store; values and scales change between factorizations.
template <class T, class I>
struct problem {
  /// The caller's, with `threads` at least 1. `last_rows` ends with the analysis.
  orvo_solver_options options;
  checked_matrix<T, I> matrix;
  scaling<T> scales;
  analysis<I> plan;

  /// Whether the last rows are a Schur block
  bool has_schur() const { return plan.last_count > 0 && options.last_use != ORVO_SOLVER_PARTIAL_SOLVES; }
  bool scaled() const { return !scales.scale.empty(); }

  pds::factor_form form() const {
    return pds::form_of_matrix_type(matrix.mtype(), !matrix.one_triangle(), options.single_pivots != 0);
  }
};

struct factor_outcome {
  /// 0; the caller's (block) row, from 1, where the matrix proved not definite; -1 for an unusable pivot or a stop
  int64_t status = 0;
  pds::pivot_counts pivots;
};

/// During every call the thread budget is options.threads, and n is above 0. Other trouble than an outcome tells is
/// thrown, as `failure` or std::bad_alloc.
template <class T, class I>
class factor_store {
 public:
  virtual ~factor_store() = default;

  /// Factors the problem's present values with its present scales. `threshold` is that of make_usable in
  /// core/direct_solver/kernels/pivots.hpp.
  virtual factor_outcome factor(real_of<T> threshold) = 0;

  /// Substitutes with the factor, without refinement: the options' operation, step, sweeps and restrictions to the last
  /// rows, all in range. b and x are nrhs > 0 columns in the caller's order, and may be one array.
  virtual void solve(int64_t nrhs, const T* b, T* x, const orvo_solve_options& options) = 0;

  /// Both, for one column; x is of no use unless the status is 0.
  virtual factor_outcome factor_and_solve(real_of<T> threshold, const T* b, T* x, const orvo_solve_options& options) {
    const factor_outcome outcome = factor(threshold);
    if (outcome.status == 0) solve(1, b, x, options);
    return outcome;
  }

  /// Of the last factorization, as orvo_solver_get_schur and orvo_solver_get_diagonals give them
  virtual void get_schur(T*) const { throw failure{ORVO_SOLVER_NOT_SUPPORTED}; }
  virtual void get_diagonals(T*, T*) const { throw failure{ORVO_SOLVER_NOT_SUPPORTED}; }

  /// The caller's columns, from 0, whose pivots were at most `threshold` and had rows below their panel
  virtual array<I> find_small_pivots(real_of<T> threshold) const = 0;

  /// Fills the figures that only the store knows, and its trouble if it had any.
  virtual void describe(orvo_solver_statistics&) const {}
};

}  // namespace orvo::solver
