// The factor of the present values. The structure of a factor is fixed before any arithmetic, so its pivots may turn
// out small: then the values are factored otherwise, until the factor suffices.
#pragma once

#include <optional>
#include <string>
#include <utility>

#include "core/direct_solver/ordering/ordering.hpp"
#include "core/direct_solver/panel_map.hpp"
#include "front/solver/disk/disk_factor.hpp"
#include "front/solver/factoring.hpp"
#include "front/solver/memory/memory_store.hpp"
#include "front/solver/options.hpp"

namespace orvo::solver {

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
class adaptive_factor {
 public:
  using R = real_of<T>;

  adaptive_factor(const orvo_solver_matrix& a, const orvo_solver_options& options)
      : problem_{options, checked_matrix<T, I>(a, options.merge_percent), {}, {}},
        directory_(options.directory ? options.directory : "") {
    // The caller's directory and last rows may end with this call.
    if (options.directory) problem_.options.directory = directory_.c_str();
    arrangement first = arrange({}, false);
    problem_.options.last_rows = nullptr;
    exchange(first);
  }
  adaptive_factor(const adaptive_factor&) = delete;

 protected:
  /// Takes the values and lets run(threshold) factor them. A factor `stands_alone` if what it gives is used as it is:
  /// no solve will then find another one where it doesn't do.
  template <class Run>
  void factor_with(const void* values, bool stands_alone, Run&& run) {
    factored_ = false;
    require_argument(values || problem_.matrix.n == 0, "values must not be null");
    forget_trouble();
    record({});
    raised_to_ = 0;
    other_factors_tried_ = false;
    has_avoidable_pivots_ = false;
    if (problem_.matrix.n > 0) {
      if (problem_.matrix.set_values(static_cast<const T*>(values))) for_present_values_ = false;
      const auto factor = [&] { factor_present_values(run); };
      if (succeeds(factor)) {
        has_avoidable_pivots_ = !for_present_values_ && !std::ranges::includes(unavoidable_, find_small_pivots());
        improve(factor, 0, stands_alone);
      } else {
        factor_otherwise(factor, false);
      }
    }
    factored_ = true;
  }

  /// Factors the present values otherwise, until solve() returns that x needs no other factor. If it never does, the
  /// first factor is made again, whatever went wrong. Throws what the caller can do something about: a lack of memory
  /// or of disk, say.
  template <class Solve>
  void try_other_factors(Solve&& solve) {
    const auto factor = [&] { factor_in_store(); };
    bool succeeded = false;
    const orvo_solver_status status = status_of([&] { succeeded = succeeds_otherwise(factor, solve); });
    const orvo_solver_statistics tried = describe();
    if (!succeeded) factor();
    if (status == ORVO_SOLVER_OK || status == ORVO_SOLVER_SINGULAR) {
      other_factors_tried_ = !succeeded;
      forget_trouble();
      return;
    }
    statistics_.least_memory_bytes = tried.least_memory_bytes;
    statistics_.system_error = tried.system_error;
    throw failure{status};
  }

  /// To be called before a solve, which may have to correct so many columns; `stands_alone` as in factor_with()
  void improve_factor(int64_t columns, bool stands_alone) {
    improve([&] { factor_in_store(); }, columns, stands_alone);
  }

  /// To be called after a solve
  void count_corrections(int64_t columns) {
    if (may_improve()) corrections_ += columns;
  }

  bool has_small_pivots() const { return problem_.options.small_pivot == 0 && statistics_.perturbed_pivots > 0; }

  orvo_solver_statistics describe() const {
    orvo_solver_statistics statistics = statistics_;
    store_->describe(statistics);
    return statistics;
  }

  void forget_trouble() {
    statistics_.least_memory_bytes = 0;
    statistics_.system_error = 0;
  }

  problem<T, I> problem_;
  std::unique_ptr<factor_store<T, I>> store_;
  bool factored_ = false;
  R raised_to_ = 0;                   // all smaller pivots, relative to the matrix; 0: as the options say
  bool other_factors_tried_ = false;  // in vain, for the present values
  orvo_solver_statistics statistics_ = {};

 private:
  /// What a factor stands on besides the values
  struct arrangement {
    analysis<I> plan;
    scaling<T> scales;
    bool for_present_values = false;  // else for others, or for none
  };

  /// The factor to go back to where no other one does
  struct first_factor {
    R raised_to = 0;
    bool usable = false;                  // so that another one is only to improve it
    std::optional<arrangement> arranged;  // while the present arrangement is another one
  };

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

  /// Factors otherwise where that may help, if the factor stands alone or its small pivots cost enough.
  template <class Factor>
  void improve(Factor&& factor, int64_t columns, bool stands_alone) {
    const bool pays = order_may_suit_better() && corrections_ + columns >= corrections_per_arrangement;
    if (!may_improve() || !(stands_alone || pays)) return;
    has_avoidable_pivots_ = false;
    factor_otherwise(factor, true);
  }

  /// For a factor that was not usable, or that may improve: one with more small pivots doesn't replace it.
  template <class Factor>
  void factor_otherwise(Factor&& factor, bool usable) {
    const int64_t former = usable ? std::ssize(find_small_pivots()) : problem_.matrix.n;
    const auto suffices = [&] { return std::ssize(find_small_pivots()) <= former; };
    bool succeeded = false;
    const orvo_solver_status status = status_of([&] { succeeded = succeeds_otherwise(factor, suffices, usable); });
    if (!succeeded) {
      require(status != ORVO_SOLVER_STOPPED, status);
      // A better factor may take more memory or disk than there is.
      require(usable, status == ORVO_SOLVER_OK ? ORVO_SOLVER_SINGULAR : status);
      factor();
    }
    forget_trouble();
    corrections_ = 0;
    // Constraints that are redundant may be others in each step. So the columns add up while nothing is gained.
    array<I> left = find_small_pivots();
    const bool gained = std::ssize(left) < former;
    unavoidable_ = gained ? std::move(left) : united(unavoidable_, left);
  }

  /// Calls factor(), which is to factor the present values, and suffices(), until that returns true. If it never does,
  /// the arrangement is the first one again, and there is no factor.
  template <class Factor, class Suffices>
  bool succeeds_otherwise(Factor&& factor, Suffices&& suffices, bool usable = false) {
    first_factor first{raised_to_, usable, {}};
    const auto restore = [&] {
      raised_to_ = first.raised_to;
      if (first.arranged) exchange(*first.arranged);
    };
    try {
      if (succeeds_in_turn(factor, suffices, first)) return true;
    } catch (...) {
      restore();
      throw;
    }
    restore();
    return false;
  }

  /// The ways to factor otherwise, in the order in which they are tried:
  ///
  ///   the matrix is arranged for the present values
  ///   the columns of small pivots come last and together, so that pivots are sought in all of them
  ///   all small pivots are raised
  ///   every row moves to the place that the matching gives it: most matrices have better pivots where their rows stay
  ///
  /// An arrangement for the present values becomes the first one, for it serves the next b better. If it doesn't
  /// improve a usable factor, no other way is worth its time.
  template <class Factor, class Suffices>
  bool succeeds_in_turn(Factor&& factor, Suffices&& suffices, first_factor& first) {
    // What one way lacks, memory or disk, another may not need that starts from the first arrangement.
    orvo_solver_status lack = ORVO_SOLVER_OK;
    const auto succeeds_by = [&](auto&& way) {
      bool sufficient = false;
      const orvo_solver_status status = status_of([&] {
        way();
        factor();
        sufficient = suffices();
      });
      require(status != ORVO_SOLVER_STOPPED, status);
      if (status != ORVO_SOLVER_OK && status != ORVO_SOLVER_SINGULAR) {
        lack = status;
        if (first.arranged) exchange(*first.arranged);
        first.arranged.reset();
      }
      return sufficient;
    };
    const auto arrange_anew = [&](const array<I>& postponed, bool move_all) {
      release_factor();
      arrangement other = arrange(postponed, move_all);
      exchange(other);
      if (!first.arranged) first.arranged = std::move(other);
      raised_to_ = 0;
    };

    if (order_may_suit_better()) {
      if (succeeds_by([&] { arrange_anew({}, false); })) return true;
      if (first.usable) return false;
      if (factored_) first = {};
    }

    constexpr int most_rounds = 5;
    const int64_t most = most_to_postpone();
    array<I> postponed;
    for (int round = 0; round < most_rounds && postpone_small_pivots(factor, most, postponed); ++round)
      if (succeeds_by([&] { arrange_anew(postponed, false); })) return true;

    if (has_small_pivots() && succeeds_by([&] { raised_to_ = small_pivot<R>; })) return true;

    const auto move_rows = [&] {
      require(rows_would_move(), ORVO_SOLVER_SINGULAR);
      arrange_anew({}, true);
    };
    const bool rows_move = problem_.scales.wanted && problem_.matrix.kind == ORVO_SOLVER_GENERAL;
    if (rows_move && succeeds_by(move_rows)) return true;
    require(lack == ORVO_SOLVER_OK, lack);
    return false;
  }

  /// Whether the order may be another one for the present values: only matched values have a say in it, and those of a
  /// symmetric pattern none.
  bool order_may_suit_better() const {
    const bool has_values = problem_.scales.wanted && problem_.matrix.kind != ORVO_SOLVER_SYMMETRIC_PATTERN;
    return has_values && !for_present_values_;
  }

  /// Whether the factor has small pivots that it may not have in an arrangement for the present values
  bool may_improve() const { return has_avoidable_pivots_ && !for_present_values_; }

  array<I> find_small_pivots() const {
    if (!problem_.scales.wanted || !has_small_pivots()) return {};
    return find_pivots_up_to(small_pivot<R>);
  }

  static array<I> united(const array<I>& some, const array<I>& others) {
    array<I> all;
    std::ranges::set_union(some, others, std::back_inserter(all));
    return all;
  }

  /// The columns of pivots up to `size`, relative to the matrix, that have rows below them: these grow by the pivots'
  /// inverses. Pivots that were raised to `size` are among them.
  array<I> find_pivots_up_to(R size) const { return store_->find_small_pivots(2 * size * largest_); }

  /// Pivots are sought in the postponed columns by one thread. Each may fill a column of the factor, which shouldn't
  /// get several times larger.
  int64_t most_to_postpone() const {
    constexpr int64_t most = 1000;
    constexpr int64_t small_factor = 1'000'000;
    return std::min(most, std::max(small_factor, 2 * statistics_.factor_entries) / problem_.matrix.n);
  }

  /// Adds the columns of small pivots, or if there are no more, of the next larger ones: each of these lets the factor
  /// grow only a little, but in a row that multiplies. False if none is left, or if they are too many.
  template <class Factor>
  bool postpone_small_pivots(Factor&& factor, int64_t most, array<I>& postponed) {
    if (!problem_.scales.wanted || problem_.options.small_pivot != 0) return false;
    constexpr R large = 0.2;
    // A factor that has left the range of the type tells nothing. The further pivots are raised, the less it grows.
    for (R size = small_pivot<R>; !factored_ && size < large; size = std::sqrt(size)) {
      raised_to_ = size;
      succeeds(factor);
    }
    const size_t before = postponed.size();
    for (R size = std::max(raised_to_, small_pivot<R>); factored_ && postponed.size() == before && size < large;
         size = std::sqrt(size)) {
      postponed = united(postponed, find_pivots_up_to(size));
    }
    return postponed.size() > before && std::ssize(postponed) <= most;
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

  void factor_in_store() {
    const scoped_budget budget(problem_.options.threads);  // a small solve has a single thread
    factor_present_values([&](R threshold) { return store_->factor(threshold); });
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
    largest_ = largest;
    factored_ = true;
  }

  arrangement arrange(const array<I>& postponed, bool move_all) const {
    analysis_parameters<I> parameters = parameters_for(problem_.matrix, problem_.options);
    parameters.move_all_rows = move_all;
    parameters.postponed = postponed;
    const scoped_budget budget(parameters.threads);
    arrangement made;
    made.plan = analyse(problem_.matrix, parameters, made.scales);
    made.for_present_values = problem_.matrix.has_values;
    return made;
  }

  void exchange(arrangement& other) {
    release_factor();
    std::swap(problem_.plan, other.plan);
    std::swap(problem_.scales, other.scales);
    std::swap(for_present_values_, other.for_present_values);
    statistics_.factor_entries = problem_.plan.l_size + problem_.plan.u_size;
    statistics_.panels = problem_.plan.num_supernodes;
    statistics_.factor_flops = problem_.plan.factor_flops;
  }

  void release_factor() {
    if (store_) store_->describe(statistics_);
    store_ = make_store(problem_);  // takes no memory yet
    factored_ = false;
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

  const std::string directory_;
  bool for_present_values_ = false;  // of the present arrangement, as in `arrangement`
  array<I> unavoidable_;             // columns of small pivots that new arrangements have left
  bool has_avoidable_pivots_ = false;
  int64_t corrections_ = corrections_per_arrangement;  // since the last new arrangement; the first one doesn't wait
  R largest_ = 0;                                      // modulus of the scaled matrix, in the last factorization
};

}  // namespace orvo::solver
