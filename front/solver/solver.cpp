// The phases of the solver for one value and index type: one analysis, one store for the factor, and refinement.
#include "front/solver/solver.hpp"

#include <optional>
#include <string>
#include <utility>

#include "core/direct_solver/ordering/ordering.hpp"
#include "core/direct_solver/panel_map.hpp"
#include "core/serv/heap.hpp"
#include "front/solver/disk/disk_factor.hpp"
#include "front/solver/factoring.hpp"
#include "front/solver/memory/memory_store.hpp"
#include "front/solver/options.hpp"
#include "front/solver/refinement/checked_solve.hpp"

namespace orvo::solver {
namespace {

template <class T, class I>
analysis_parameters<I> parameters_for(const checked_matrix<T, I>& a, const orvo_solver_options& options) {
  constexpr double entries_a_thread = 10000;
  analysis_parameters<I> parameters;
  parameters.threads = deserved_threads(options.threads, a.rows.entries(), entries_a_thread);
  // A graph that is ordered in one piece has no leaves for several threads.
  const bool one_piece = a.n <= pds::minimum_degree_limit && orvo_serv_get_dynamic();
  const auto leaves = static_cast<int64_t>(std::bit_floor(static_cast<unsigned>(options.threads)));
  parameters.domains = one_piece ? 1 : std::min(leaves, pds::most_leaves);
  parameters.matching = !options.no_matching;
  parameters.last_rows = {options.last_rows, static_cast<size_t>(options.last_count)};
  parameters.dense_last_rows = options.last_count > 0 && options.last_use != ORVO_SOLVER_PARTIAL_SOLVES;
  if (options.directory) prepare_for_disk<T>(options, parameters);
  return parameters;
}

template <class T, class I>
std::unique_ptr<factor_store<T, I>> make_store(const problem<T, I>& problem) {
  if (problem.options.directory) return std::make_unique<disk_factor<T, I>>(problem);
  return std::make_unique<memory_store<T, I>>(problem);
}

template <class T, class I>
class typed_solver final : public orvo_solver {
 public:
  using R = real_of<T>;

  typed_solver(const orvo_solver_matrix& a, const orvo_solver_options& options)
      : directory_(options.directory ? options.directory : ""),
        problem_{options, checked_matrix<T, I>(a, options.merge_percent), {}, {}} {
    // The caller's directory and last rows may end with this call.
    if (options.directory) problem_.options.directory = directory_.c_str();
    arrangement first = arrange({}, false);
    problem_.options.last_rows = nullptr;
    exchange(first);
    arranged_for_these_ = problem_.matrix.has_values;
    statistics_.failed_row = -1;
    statistics_.backward_error = -1;
    // What the ordering's threads have released would otherwise add to the peak beside a large factor.
    constexpr int64_t large_factor = 32 << 20;
    if (statistics_.factor_entries >= large_factor / int64_t{sizeof(T)}) orvo_serv_trim_heap();
  }

  void factor(const void* values) override {
    const scoped_budget budget(problem_.options.threads);
    factor_with(values, [&](R threshold) { return store_->factor(threshold); });
  }

  void solve(int64_t nrhs, const void* b, void* x, const orvo_solve_options& options) override {
    check_solve(nrhs, b, x, options);
    require(factored_, ORVO_SOLVER_NOT_FACTORED);
    if (nrhs == 0 || rows() == 0) return;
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
      factor_with(values, [&](R threshold) { return store_->factor_and_solve(threshold, from, to, options); });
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

  orvo_solver_statistics get_statistics() const override {
    orvo_solver_statistics statistics = statistics_;
    store_->describe(statistics);
    return statistics;
  }

 private:
  int64_t rows() const { return problem_.matrix.scalar_rows(); }

  /// A small solve stays on one thread with all of its steps, each of which is too short for a team.
  int solving_threads(int64_t nrhs, const orvo_solve_options& options) const {
    const int threads = problem_.options.threads;
    const double entries = static_cast<double>(statistics_.factor_entries) * static_cast<double>(nrhs);
    const bool small = deserved_threads(threads, entries, solved_entries_a_thread) <= 2;
    return small && options.sweeps == ORVO_SOLVER_FASTEST ? 1 : threads;
  }

  /// What a factor stands on besides the values
  struct arrangement {
    analysis<I> plan;
    scaling<T> scales;
  };

  /// Takes the values and lets run(threshold) factor them.
  template <class Run>
  void factor_with(const void* values, Run&& run) {
    factored_ = false;
    require_argument(values || rows() == 0, "values must not be null");
    moduli_.clear();
    forget_trouble();
    record({});
    raised_to_ = 0;
    other_factors_tried_ = false;
    if (rows() > 0) {
      if (problem_.matrix.set_values(static_cast<const T*>(values))) arranged_for_these_ = false;
      const auto factor = [&] { factor_present_values(run); };
      const bool usable = succeeds(factor);
      const bool suits = arranged_for_these_ || std::ssize(find_small_pivots()) <= unavoidable_;
      if (!usable || !suits) factor_otherwise(factor, usable);
    }
    factored_ = true;
  }

  /// Whether step() ends otherwise than as SINGULAR
  template <class Step>
  static bool succeeds(Step&& step) {
    try {
      step();
      return true;
    } catch (const failure& trouble) {
      if (trouble.status != ORVO_SOLVER_SINGULAR) throw;
      return false;
    }
  }

  /// For a factor that was not usable, or that has small pivots from an arrangement for other values or for none
  template <class Factor>
  void factor_otherwise(Factor&& factor, bool usable) {
    bool succeeded = false;
    const orvo_solver_status status = status_of([&] { succeeded = succeeds_otherwise(factor, [] { return true; }); });
    if (!succeeded) {
      require(status != ORVO_SOLVER_STOPPED, status);
      // A better factor may take more memory or disk than there is.
      require(usable, status == ORVO_SOLVER_OK ? ORVO_SOLVER_SINGULAR : status);
      factor();
      forget_trouble();
    }
    unavoidable_ = std::ssize(find_small_pivots());
  }

  bool has_small_pivots() const { return problem_.options.small_pivot == 0 && statistics_.perturbed_pivots > 0; }

  /// Where the factor has small pivots with rows below them, which grow by their inverses
  array<I> find_small_pivots() const {
    if (!factored_ || !has_small_pivots() || !problem_.scales.wanted) return {};
    return store_->find_small_pivots(2 * threshold_);
  }

  /// Calls factor(), which is to factor the present values, and suffices(), until that returns true. If it never does,
  /// the arrangement is as it was before, and there is no factor. The ways are
  ///
  ///   an arrangement for the present values
  ///   the columns of small pivots last and together, so that pivots are sought in all of them
  ///   all small pivots raised
  ///   every row at the place that the matching gives it: most matrices have better pivots where their rows stay
  template <class Factor, class Suffices>
  bool succeeds_otherwise(Factor&& factor, Suffices&& suffices) {
    std::optional<arrangement> first;
    const bool first_for_these = arranged_for_these_;
    const auto arrange_anew = [&](const array<I>& postponed, bool move_all) {
      release_factor();
      arrangement other = arrange(postponed, move_all);
      exchange(other);
      if (!first) first = std::move(other);
      arranged_for_these_ = true;
      raised_to_ = 0;
    };
    // What one way lacks, memory or disk, another may not need.
    orvo_solver_status lack = ORVO_SOLVER_OK;
    const auto succeeds_by = [&](auto&& way) {
      bool sufficient = false;
      const orvo_solver_status status = status_of([&] {
        way();
        factor();
        sufficient = suffices();
      });
      require(status != ORVO_SOLVER_STOPPED, status);
      if (status != ORVO_SOLVER_OK && status != ORVO_SOLVER_SINGULAR) lack = status;
      return sufficient;
    };
    const auto succeeds_in_turn = [&] {
      const bool order_has_values = problem_.scales.wanted && problem_.matrix.kind != ORVO_SOLVER_SYMMETRIC_PATTERN;
      if (order_has_values && !arranged_for_these_ && succeeds_by([&] { arrange_anew({}, false); })) return true;

      constexpr int most_rounds = 5;
      const int64_t most = most_to_postpone();
      array<I> postponed;
      for (int round = 0; round < most_rounds && postpone_small_pivots(factor, most, postponed); ++round)
        if (succeeds_by([&] { arrange_anew(postponed, false); })) return true;

      if (has_small_pivots() && succeeds_by([&] { raised_to_ = small_pivot<R>; })) return true;
      const bool rows_may_move = problem_.matrix.kind == ORVO_SOLVER_GENERAL && problem_.scales.wanted;
      return rows_may_move && succeeds_by([&] {
               require(rows_would_move(), ORVO_SOLVER_SINGULAR);
               arrange_anew({}, true);
             });
    };
    const auto restore = [&] {
      raised_to_ = 0;
      if (first) exchange(*first);
      arranged_for_these_ = first_for_these;
    };
    try {
      if (succeeds_in_turn()) return true;
    } catch (...) {
      restore();
      throw;
    }
    restore();
    require(lack == ORVO_SOLVER_OK, lack);
    return false;
  }

  /// Pivots are sought in the postponed columns by one thread. Each may fill a column of the factor, which shouldn't
  /// get several times larger.
  int64_t most_to_postpone() const {
    constexpr int64_t most = 1000;
    constexpr int64_t small_factor = 1'000'000;
    return std::min(most, std::max(small_factor, 2 * statistics_.factor_entries) / rows());
  }

  /// Adds the columns of small pivots; false if there are no more, or too many.
  template <class Factor>
  bool postpone_small_pivots(Factor&& factor, int64_t most, array<I>& postponed) {
    if (!problem_.scales.wanted || problem_.options.small_pivot != 0) return false;
    // A factor that has left the range of the type tells nothing. The further pivots are raised, the less it grows.
    for (R least = small_pivot<R>; !factored_ && least < R(0.1); least = std::sqrt(least)) {
      raised_to_ = least;
      succeeds(factor);
    }
    array<I> all;
    std::ranges::set_union(postponed, find_small_pivots(), std::back_inserter(all));
    const bool found_more = all.size() > postponed.size();
    postponed = std::move(all);
    return found_more && std::ssize(postponed) <= most;
  }

  template <class Run>
  void factor_present_values(Run&& run) {
    factored_ = false;
    const R largest = follow_values(problem_.matrix, problem_.scales);
    progress_listener listener{problem_.options};
    const scoped_progress_hook hook({progress_listener::hear, &listener});
    const R threshold = (raised_to_ > 0 ? raised_to_ : relative_threshold<R>(problem_.options, false)) * largest;
    const factor_outcome outcome = run(threshold);
    require(!listener.stopped, ORVO_SOLVER_STOPPED);
    record(outcome);
    require(outcome.status <= 0, ORVO_SOLVER_NOT_POSITIVE_DEFINITE);
    require(outcome.status == 0, ORVO_SOLVER_SINGULAR);
    threshold_ = std::abs(threshold);
    factored_ = true;
  }

  void release_factor() {
    if (store_) store_->describe(statistics_);
    store_ = make_store(problem_);  // takes no memory yet
    factored_ = false;
  }

  arrangement arrange(const array<I>& postponed, bool move_all) const {
    analysis_parameters<I> parameters = parameters_for(problem_.matrix, problem_.options);
    parameters.move_all_rows = move_all;
    parameters.postponed = postponed;
    const scoped_budget budget(parameters.threads);
    arrangement made;
    made.plan = analyse(problem_.matrix, parameters, made.scales);
    return made;
  }

  void exchange(arrangement& other) {
    release_factor();
    std::swap(problem_.plan, other.plan);
    std::swap(problem_.scales, other.scales);
    statistics_.factor_entries = problem_.plan.l_size + problem_.plan.u_size;
    statistics_.panels = problem_.plan.num_supernodes;
    statistics_.factor_flops = problem_.plan.factor_flops;
  }

  void record(const factor_outcome& outcome) {
    statistics_.perturbed_pivots = outcome.pivots.perturbed;
    statistics_.positive_pivots = outcome.pivots.positive;
    statistics_.negative_pivots = outcome.pivots.negative;
    statistics_.failed_row = -1;
    if (outcome.status <= 0) return;
    // Of merged rows, the first one of the block
    const auto& merged = problem_.matrix.merged;
    statistics_.failed_row =
        (problem_.plan.variable_blocks ? merged->block_start[outcome.status - 1] : outcome.status) - 1;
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
    forget_trouble();
  }

  void forget_trouble() {
    statistics_.least_memory_bytes = 0;
    statistics_.system_error = 0;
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
      const bool may_factor_again = !changed && !other_factors_tried_;
      const bool iterates_later = may_factor_again && has_small_pivots() && raised_to_ == 0;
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
      const bool factors_again =
          may_factor_again && std::isfinite(largest_modulus(count, sides.b, problem_.options.threads));
      if (factors_again) try_other_factors(solve_anew);
      if (result.accurate || result.singular || !iterates_later) return;
      if (factors_again)
        solve_anew();
      else
        result = refine_x(sides.x);
    });
    if (!is_checked(options)) return;
    statistics_.iterations = result.iterations;
    statistics_.backward_error = result.backward_error;
    require(result.accurate, ORVO_SOLVER_INACCURATE);
  }

  /// Whether the matching of the present values has a row at another place than the factor. The scales may stem from
  /// former ones.
  bool rows_would_move() const {
    scaling<T> present;
    match_and_scale(problem_.matrix, present);
    const compressed_rows<I>& rows = problem_.matrix.rows;
    for (I i = 0; i < rows.size(); ++i)
      for (int64_t p = rows.row(i).first; p < rows.row(i).last; ++p)
        if (present.matched[p] && problem_.plan.perm_q[rows.index[p] - 1] != i + 1) return true;
    return false;
  }

  /// Factors the present values otherwise, until solve() returns that x is accurate. If it never is, the first factor
  /// is made again, whatever went wrong. Throws what the caller can do something about: a lack of memory or of disk,
  /// say.
  template <class Solve>
  void try_other_factors(Solve&& solve) {
    const auto factor = [&](R threshold) {
      const scoped_budget budget(problem_.options.threads);  // a small solve has a single thread
      return store_->factor(threshold);
    };
    bool accurate = false;
    const orvo_solver_status status =
        status_of([&] { accurate = succeeds_otherwise([&] { factor_present_values(factor); }, solve); });
    const orvo_solver_statistics tried = get_statistics();
    if (!accurate) factor_present_values(factor);
    if (status == ORVO_SOLVER_OK || status == ORVO_SOLVER_SINGULAR) {
      other_factors_tried_ = !accurate;
      return;
    }
    statistics_.least_memory_bytes = tried.least_memory_bytes;
    statistics_.system_error = tried.system_error;
    throw failure{status};
  }

  const std::string directory_;
  problem<T, I> problem_;
  std::unique_ptr<factor_store<T, I>> store_;
  bool factored_ = false;
  bool arranged_for_these_ = false;   // values; else for others, or for none
  int64_t unavoidable_ = 0;           // columns of small pivots that the last new arrangement left
  R threshold_ = 0;                   // for small pivots, in the last factorization
  R raised_to_ = 0;                   // all smaller pivots, relative to the matrix; 0: as the options say
  bool other_factors_tried_ = false;  // in vain, for the present values
  array<R> moduli_;                   // of the factored values, made by the first refinement
  orvo_solver_statistics statistics_ = {};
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
