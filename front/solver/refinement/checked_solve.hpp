// What follows the substitution, wherever the factor is kept: whether x is checked, and its refinement against the
// matrix that was factored.
#pragma once

#include <complex>

#include "core/direct_solver/records.hpp"
#include "direct_solver/refine/refine.hpp"
#include "front/solver/matrix.hpp"
#include "front/solver/refinement/refine.hpp"
#include "orvo/pds_refine.h"

namespace orvo::solver {

inline bool is_whole(const orvo_solve_options& options) {
  return options.step == ORVO_SOLVER_WHOLE && !options.b_in_last_rows && !options.x_in_last_rows;
}

/// Whether x is improved and judged after the substitution
inline bool is_checked(const orvo_solve_options& options) { return is_whole(options) && options.max_iterations >= 0; }

/// With `keep`, b is kept apart if x would overwrite it.
template <class T>
struct right_hand_sides {
  right_hand_sides(int64_t count, const void* given, void* result, bool keep)
      : b(static_cast<const T*>(given)), x(static_cast<T*>(result)) {
    if (b != x || !keep) return;
    copy.assign(b, b + count);
    b = copy.data();
  }

  /// Runs solve(), which may write x. If it throws, b is put back in its place.
  template <class Solve>
  void keep_b(Solve&& solve) const {
    try {
      solve();
    } catch (...) {
      std::ranges::copy(copy, x);
      throw;
    }
  }

  /// Replaces x and the verdict on it by another x, if that is better.
  void take_if_better(const array<T>& other, const verdict& of_other, verdict& of_x) const {
    if (!of_other.accurate && !(of_other.backward_error < of_x.backward_error)) return;
    of_x = of_other;
    std::ranges::copy(other, x);
  }

  const T* b;
  T* x;
  array<T> copy;
};

/// The layer's product with the matrix, by value and index type
template <class T, class I>
struct product_calls;
#define ORVO_PRODUCT_ROUTINES(copy, R, C, I)                          \
  template <>                                                         \
  struct product_calls<R, I> {                                        \
    static constexpr auto product = orvo_pds_##copy##amuxy_zovuvod;   \
  };                                                                  \
  template <>                                                         \
  struct product_calls<C, I> {                                        \
    static constexpr auto product = orvo_pds_##copy##c_amuxy_zovuvod; \
  };
ORVO_PDS_FOR_EACH_COPY(ORVO_PRODUCT_ROUTINES)
#undef ORVO_PRODUCT_ROUTINES

/// y = op(A) x for values in the pattern of `a`
template <class V, class I>
void multiply(matrix_pattern<I>& a, const V* values, int64_t mtype, int64_t operation, int64_t nrhs, const V* x, V* y) {
  const I transpose = static_cast<I>(operation);
  const I n = static_cast<I>(a.n);
  const I columns = static_cast<I>(nrhs);
  const I type = static_cast<I>(mtype);
  const I by_rows = a.blocks_by_rows ? 1 : 0;
  const I block_size = static_cast<I>(a.block_size);
  const I threads[3] = {};
  product_calls<V, I>::product(&transpose, &n, &columns, &type, &by_rows, threads, a.rows.start.data(),
                               a.rows.index.data(), values, x, y, nullptr, &block_size);
}

/// r = b - op(A) x, summed in a wider type
template <class T, class I>
void subtract_wide(const checked_matrix<T, I>& a, int64_t operation, const T* b, const T* x, T* r) {
  using R = pds::wider<real_of<T>>;
  using W = std::conditional_t<is_complex<T>, std::complex<R>, R>;
  array<W> sums(b, b + a.scalar_rows());
  for_each_entry(a, [&](int64_t i, int64_t j, T value) {
    if (operation != ORVO_SOLVER_PLAIN) std::swap(i, j);
    if (operation == ORVO_SOLVER_CONJUGATE_TRANSPOSED) value = conjugate(value);
    sums[i] -= W(value) * W(x[j]);
  });
  std::ranges::transform(sums, r, [](W sum) { return static_cast<T>(sum); });
}

/// op(A), with substitute(nrhs, b, x) for its factor. The moduli of its values are made here if there are none: whoever
/// changes the values empties them. `a` and `moduli` must outlive the result.
template <class T, class I, class Substitute>
linear_system<T> system_of(checked_matrix<T, I>& a, array<real_of<T>>& moduli, int64_t operation, int64_t threads,
                           Substitute substitute) {
  using R = real_of<T>;
  if (moduli.empty()) {
    moduli.resize(a.values.size());
    static constexpr R largest = std::numeric_limits<R>::max();  // which the modulus of a complex number can exceed
    std::ranges::transform(a.values, moduli.begin(), [](T value) { return std::min(std::abs(value), largest); });
  }
  const int64_t type_of_moduli = a.one_triangle() ? pds::real_indefinite : pds::real_general;
  linear_system<T> system;
  system.n = a.scalar_rows();
  system.threads = threads;
  system.least_entry = a.least_entry;
  system.multiply = [&a, operation](int64_t nrhs, const T* x, T* y) {
    multiply<T, I>(a, a.values.data(), a.mtype(), operation, nrhs, x, y);
  };
  system.multiply_moduli = [&a, &moduli, type_of_moduli, operation](int64_t nrhs, const R* x, R* y) {
    multiply<R, I>(a, moduli.data(), type_of_moduli, operation, nrhs, x, y);
  };
  system.subtract_wide = [&a, operation](const T* b, const T* x, T* r) { subtract_wide<T, I>(a, operation, b, x, r); };
  system.solve = substitute;
  return system;
}

/// A small pivot can leave x wrong with a backward error that looks well enough, so it asks for more.
template <class T>
refinement_rules rules_for(orvo_solver_kind kind, const orvo_solve_options& options, bool small_pivots) {
  const double eps = std::numeric_limits<real_of<T>>::epsilon();
  refinement_rules rules = {.target = 4 * eps, .acceptable = std::pow(eps, 0.75)};
  if (kind == ORVO_SOLVER_POSITIVE_DEFINITE) rules.target = rules.acceptable;  // Cholesky is stable
  if (options.changed_values) {
    if (options.tolerance > 0) rules.acceptable = std::max(options.tolerance, rules.target);
    rules.target = rules.acceptable;
    rules.target_if_far = 4 * eps;
  }
  rules.may_be_singular = small_pivots;
  rules.stalled = small_pivots ? std::clamp(100 * eps, rules.target, rules.acceptable) : rules.acceptable;
  if (options.max_iterations > 0) rules.max_corrections = rules.max_iterations = options.max_iterations;
  return rules;
}

/// The rules while there is another factor to try. With that one x may be right at once, so a few corrections must do.
inline refinement_rules without_iterations(refinement_rules rules) {
  rules.acceptable = rules.stalled;
  rules.max_iterations = rules.max_corrections;
  return rules;
}

}  // namespace orvo::solver
