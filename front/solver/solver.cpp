// The calls of the solver for one value and index type: what the caller asks for, and the refinement of x.
#include "front/solver/solver.hpp"

#include <optional>

#include "core/serv/heap.hpp"
#include "front/solver/adaptive_factor.hpp"
#include "front/solver/refinement/checked_solve.hpp"

namespace orvo::solver {
namespace {

template <class T, class I>
class typed_solver final : public orvo_solver, private adaptive_factor<T, I> {
 public:
  typed_solver(const orvo_solver_matrix& a, const orvo_solver_options& options) : adaptive_factor<T, I>(a, options) {
    statistics_.failed_row = -1;
    statistics_.backward_error = -1;
    // What the ordering's threads have released would otherwise add to the peak beside a large factor.
    constexpr int64_t large_factor = 32 << 20;
    if (statistics_.factor_entries >= large_factor / int64_t{sizeof(T)}) orvo_serv_trim_heap();
  }

  void factor(const void* values) override {
    const scoped_budget budget(problem_.options.threads);
    constexpr bool corrects = true;  // as most solves do; before one that doesn't the factor is made to stand alone
    take(values, corrects, [&](R threshold) { return store_->factor(threshold); });
  }

  void solve(int64_t nrhs, const void* b, void* x, const orvo_solve_options& options) override {
    check_solve(nrhs, b, x, options);
    require(factored_, ORVO_SOLVER_NOT_FACTORED);
    if (nrhs == 0 || rows() == 0) return;
    this->improve_factor(nrhs, !may_factor_again(options));
    const scoped_budget budget(solving_threads(nrhs, options));
    const right_hand_sides<T> sides(nrhs * rows(), b, x, is_checked(options));
    solve_and_check(nrhs, sides, options, [&](const T* from, T* to) { store_->solve(nrhs, from, to, options); });
  }

  void factor_and_solve(const void* values, const void* b, void* x, const orvo_solve_options& options) override {
    factored_ = false;
    check_solve(1, b, x, options);
    if (rows() == 0) return factor(values);
    const scoped_budget budget(problem_.options.threads);
    const right_hand_sides<T> sides(rows(), b, x, true);  // a stop at the last panel may come after x
    solve_and_check(1, sides, options, [&](const T* from, T* to) {
      take(values, may_factor_again(options),
           [&](R threshold) { return store_->factor_and_solve(threshold, from, to, options); });
    });
  }

  void get_schur(void* complement) const override {
    require_argument(complement != nullptr, "complement must not be null");
    require_argument(problem_.has_schur(), "a Schur complement must be asked for in the options' last_use");
    require(factored_, ORVO_SOLVER_NOT_FACTORED);
    store_->get_schur(static_cast<T*>(complement));
  }

  void get_diagonals(void* of_matrix, void* pivots) const override {
    require_argument(problem_.options.keep_diagonals != 0, "the diagonals must be asked for in the options");
    require_argument(rows() == 0 || (of_matrix && pivots), "of_matrix and pivots must not be null");
    require(factored_, ORVO_SOLVER_NOT_FACTORED);
    if (rows() > 0) store_->get_diagonals(static_cast<T*>(of_matrix), static_cast<T*>(pivots));
  }

  void get_order(int64_t* order) const override {
    require_argument(order || rows() == 0, "order must not be null");
    const analysis<I>& plan = problem_.plan;
    const array<I>& from_one = plan.variable_blocks ? plan.scalar_order : plan.col_global_index;
    std::transform(from_one.begin(), from_one.end(), order, [](I row) { return int64_t{row} - 1; });
  }

  orvo_solver_statistics get_statistics() const override { return this->describe(); }

 private:
  using typename adaptive_factor<T, I>::R;
  using adaptive_factor<T, I>::problem_;
  using adaptive_factor<T, I>::store_;
  using adaptive_factor<T, I>::factored_;
  using adaptive_factor<T, I>::statistics_;

  int64_t rows() const { return problem_.matrix.scalar_rows(); }

  /// Factors new values. A solve may still factor them otherwise if it `corrects` x; but pivots are shown as they are.
  template <class Run>
  void take(const void* values, bool corrects, Run&& run) {
    moduli_.clear();
    const bool shows_pivots = problem_.options.keep_diagonals != 0;
    this->factor_with(values, shows_pivots || !corrects, run);
  }

  /// Whether a solve may factor otherwise where x stays inaccurate
  static bool may_factor_again(const orvo_solve_options& options) {
    return is_checked(options) && !options.changed_values;
  }

  /// A small solve stays on one thread with all of its steps, each of which is too short for a team.
  int solving_threads(int64_t nrhs, const orvo_solve_options& options) const {
    const int threads = problem_.options.threads;
    const double entries = static_cast<double>(statistics_.factor_entries) * static_cast<double>(nrhs);
    const bool small = deserved_threads(threads, entries, solved_entries_a_thread) <= 2;
    return small && options.sweeps == ORVO_SOLVER_FASTEST ? 1 : threads;
  }

  void check_solve(int64_t nrhs, const void* b, const void* x, const orvo_solve_options& options) {
    require_argument(nrhs >= 0, "nrhs must be 0 or positive");
    require_argument((b && x) || nrhs == 0 || rows() == 0, "b and x must not be null");
    require(nrhs <= std::numeric_limits<I>::max(), ORVO_SOLVER_TOO_LARGE);
    const bool restricted = options.b_in_last_rows || options.x_in_last_rows;
    require_argument(!restricted || problem_.plan.last_count > 0,
                     "b_in_last_rows and x_in_last_rows must be 0 if the analysis had no last_rows");
    const bool needs_last_rows = options.step == ORVO_SOLVER_WHOLE || options.step == ORVO_SOLVER_MIDDLE;
    const bool last_rows_factored = !problem_.has_schur() || problem_.options.last_use == ORVO_SOLVER_SCHUR_AND_FACTOR;
    require(!needs_last_rows || last_rows_factored, ORVO_SOLVER_NOT_SUPPORTED);
    if (options.changed_values)
      require(is_whole(options) && problem_.matrix.block_size == 1, ORVO_SOLVER_NOT_SUPPORTED);
    statistics_.iterations = 0;
    statistics_.backward_error = -1;
    this->forget_trouble();
  }

  /// substitute(b, x) solves with the factor; then x is made good against the factored values, or the changed ones.
  template <class Substitute>
  void solve_and_check(int64_t nrhs, const right_hand_sides<T>& sides, const orvo_solve_options& options,
                       Substitute&& substitute) {
    std::optional<checked_matrix<T, I>> changed;
    array<R> changed_moduli;
    if (options.changed_values)
      changed.emplace(problem_.matrix).set_values(static_cast<const T*>(options.changed_values));

    const auto refine_x = [&](T* x, bool iterates = true) {
      const linear_system<T> system =
          system_of(changed ? *changed : problem_.matrix, changed ? changed_moduli : moduli_, options.operation,
                    problem_.options.threads,
                    [&](int64_t count, const T* from, T* to) { store_->solve(count, from, to, options); });
      refinement_rules rules = rules_for<T>(problem_.matrix.kind, options, statistics_.perturbed_pivots > 0);
      rules.print = problem_.options.print_progress != 0;
      return refine(system, nrhs, sides.b, x, iterates ? rules : without_iterations(rules));
    };

    verdict result;
    sides.keep_b([&] {
      substitute(sides.b, sides.x);
      if (!is_checked(options)) return;
      const bool has_others = !changed && !this->other_factors_tried_;
      const bool iterates_later = has_others && this->has_small_pivots() && this->raised_to_ == 0;
      result = refine_x(sides.x, !iterates_later);
      const int64_t count = nrhs * rows();
      array<T> x;
      // From the factor at hand: it doesn't show the errors that another one has left in x.
      const auto solve_anew = [&] {
        x.resize(count);
        store_->solve(nrhs, sides.b, x.data(), options);
        const verdict other = refine_x(x.data());
        sides.take_if_better(x, other, result);
        result.singular = other.singular;
        return other.accurate || other.singular;
      };
      if (result.accurate || result.singular) return;
      // No factor makes up for a b that isn't finite.
      const bool factors_again = has_others && std::isfinite(largest_modulus(count, sides.b, problem_.options.threads));
      if (factors_again) {
        this->try_other_factors(solve_anew);
        // An x beyond the range of the type tells nothing about the factors.
        if (std::isinf(result.backward_error)) this->other_factors_tried_ = false;
      }
      if (result.accurate || result.singular || !iterates_later) return;
      if (factors_again)
        solve_anew();
      else
        result = refine_x(sides.x);
    });
    if (!is_checked(options)) return;
    statistics_.iterations = result.iterations;
    this->count_corrections(nrhs * result.iterations);
    statistics_.backward_error = result.backward_error;
    require(result.accurate, ORVO_SOLVER_INACCURATE);
  }

  array<R> moduli_;  // of the factored values, made by the first refinement
};

}  // namespace

template <class T, class I>
std::unique_ptr<orvo_solver> make_solver(const orvo_solver_matrix& a, const orvo_solver_options& options) {
  const scoped_budget budget(options.threads);
  return std::make_unique<typed_solver<T, I>>(a, options);
}

#define INSTANTIATE(T, I) \
  template std::unique_ptr<orvo_solver> make_solver<T, I>(const orvo_solver_matrix&, const orvo_solver_options&);
ORVO_PDS_FOR_EACH_TYPE(INSTANTIATE)

}  // namespace orvo::solver
