// Static pivoting factors a matrix that is only near A, and refinement makes that good:   x += M^-1 (b - A x). Where M
// is not near enough, as with a small pivot that was raised, it stalls, and CGS finds the corrections. The backward
// error is taken by rows, since one in norms calls a wrong x right when the rows differ in size.
#include "front/solver/refinement/refine.hpp"

#include <mutex>
#include <numeric>

#include "core/direct_solver/vectors.hpp"
#include "core/serv/split.hpp"
#include "front/solver/refinement/cgs.hpp"
#include "services/team.hpp"

namespace orvo::solver {
namespace {

/// Runs body(range of rows) on a team.
template <class Body>
void over_rows(int64_t n, int64_t threads, Body&& body) {
  run_team(row_threads(n, threads), [&](int64_t t, int64_t team) { body(split_remainder_first(n, team, t)); });
}

/// The largest size(i) of n rows, a NaN counting as infinite
template <class R, class Size>
R largest_over_rows(int64_t n, int64_t threads, Size&& size) {
  pds::running_max<R> largest;
  std::mutex lock;
  over_rows(n, threads, [&](range rows) {
    pds::running_max<R> mine;
    for (int64_t i = rows.first; i < rows.last; ++i) mine.include(std::abs(size(i)));  // a NaN may have a sign
    const std::lock_guard guard(lock);
    largest.include(mine.get());
  });
  return std::isnan(largest.get()) ? std::numeric_limits<R>::infinity() : largest.get();
}

/// |factor z|; for complex numbers faster than std::abs(factor * z)
template <class T>
real_of<T> modulus(real_of<T> factor, T z) {
  if constexpr (is_complex<T>)
    return std::hypot(factor * z.real(), factor * z.imag());
  else
    return std::abs(factor * z);
}

/// The products of a tiny x vanish, and with them its errors. While such a column is judged and refined, b and x are
/// multiplied by a power of two that brings one of them to about this size. Larger numbers would leave no room for
/// corrections and sums.
template <class R>
constexpr R large_x = 0x1p64;
template <class R>
constexpr R large_b = std::numeric_limits<R>::max() / large_x<R>;

/// Refines a few columns together; those that are still at work move to the front of the work space.
template <class T>
class refinement {
 public:
  refinement(const linear_system<T>& system, const refinement_rules& rules, int64_t columns)
      : system_(system), rules_(rules), n_(system.n), r_(n_ * columns) {}

  /// Brings b and x to a size at which no products vanish or overflow, and refines.
  verdict run(int64_t count, const T* given_b, T* x, bool may_repeat = true) {
    array<int64_t> all(count);
    std::iota(all.begin(), all.end(), 0);

    array<R> factors(count, R(1));  // powers of two
    array<T> scaled_b;
    const T* b = given_b;
    const auto multiply_column = [&](int64_t j, R factor) {
      if (factor == 1) return;
      if (scaled_b.empty()) scaled_b.assign(b, b + count * n_);
      b = scaled_b.data();
      scale(factor, scaled_b.data() + j * n_);
      scale(factor, x + j * n_);
      factors[j] *= factor;
    };
    for (const int64_t j : all) multiply_column(j, enlarging_factor(b + j * n_, x + j * n_));
    array<residual_size> best = measure(all, b, x);
    // Where products overflow, b and x shrink. Much smaller ones than the caller's would lose digits of their own.
    const auto must_shrink = [&](int64_t j) { return std::isinf(best[j].backward_error) && factors[j] >= 1; };
    while (std::ranges::any_of(all, must_shrink)) {
      for (const int64_t j : all)
        if (must_shrink(j)) multiply_column(j, limits::epsilon());
      best = measure(all, b, x);
    }

    verdict result = refine_columns(count, b, x, best);
    for (const int64_t j : all) {
      if (factors[j] == 1) continue;
      scale(1 / factors[j], x + j * n_);
      const bool too_large = factors[j] < 1 && std::isinf(largest_modulus(n_, x + j * n_, system_.threads));
      if (too_large) result.include({false, 0, limits::infinity()});
    }
    // The products of an x that has become tiny may have vanished after all.
    const auto has_become_tiny = [&](int64_t j) {
      return factors[j] == 1 && enlarging_factor(given_b + j * n_, x + j * n_) != 1;
    };
    if (may_repeat && result.accurate && std::ranges::any_of(all, has_become_tiny))
      result.include(run(count, given_b, x, false));
    return result;
  }

 private:
  using R = real_of<T>;
  using limits = std::numeric_limits<R>;
  static constexpr double eps = limits::epsilon();

  /// 1 if an entry of x is large enough for all products
  R enlarging_factor(const T* b, const T* x) const {
    // Smaller products lose digits, and larger ones do so where the program flushes denormal numbers.
    const volatile R least_normal = limits::min();
    const R sufficient = limits::min() / limits::epsilon() / (least_normal / 2 > 0 ? 1 : limits::epsilon());
    const R least_entry = std::min(system_.least_entry, R(1));  // x itself must not be tiny, either
    if (std::any_of(x, x + n_, [=](T value) { return magnitude(value) * least_entry >= sufficient; })) return 1;
    const R of_x = large_x<R> / largest_modulus(n_, x, system_.threads);
    const R of_b = large_b<R> / largest_modulus(n_, b, system_.threads);
    return std::ldexp(R(1), std::ilogb(std::clamp(std::min(of_x, of_b), R(1), limits::max() / 4)));
  }

  void scale(R factor, T* column) const {
    over_rows(n_, system_.threads, [&](range rows) {
      for (int64_t i = rows.first; i < rows.last; ++i) column[i] *= factor;
    });
  }

  verdict refine_columns(int64_t count, const T* b, T* x, array<residual_size>& best) {
    array<int64_t> active;
    for (int64_t j = 0; j < count; ++j)
      if (unfinished(best[j])) keep(active, j, j);

    verdict result;
    const int64_t max_corrections = std::min(rules_.max_corrections, rules_.max_iterations);
    for (; !active.empty() && result.iterations < max_corrections; ++result.iterations)
      active = improve(active, b, x, best);

    const int64_t corrections = result.iterations;
    bool in_vain = false;
    for (int64_t j = 0; j < count; ++j) {
      const T* b_j = b + j * n_;
      T* x_j = x + j * n_;
      int64_t iterations = corrections;
      bool drifting = false;
      const auto is_accurate = [&](bool iterated) {
        const bool small = best[j].backward_error <= rules_.acceptable;
        drifting = small && drifts(best[j], b_j, x_j, iterated);
        return small && !drifting;
      };
      const bool stalled = best[j].backward_error > rules_.stalled;
      bool accurate = !stalled && is_accurate(false);
      const double target = stalled ? rules_.target : rules_.target_if_far;
      if (!accurate && !in_vain && best[j].exceeds(target)) {
        iterate_column(b_j, x_j, best[j], target, iterations);
        accurate = is_accurate(true);
      }
      // After one column that can't be made accurate, the others don't change the verdict. One with an infinite b says
      // nothing about them.
      in_vain = in_vain || (!accurate && std::isfinite(best[j].backward_error));
      // Without small pivots it may be the factor that is bad.
      const bool singular = drifting && rules_.may_be_singular;
      result.include({accurate, iterations, best[j].backward_error, singular});
    }
    return result;
  }

  bool unfinished(residual_size size) const { return size.exceeds(rules_.target); }

  T* residual(int64_t k) { return r_.data() + k * n_; }

  /// Column k of x belongs to column columns[k] of b. Only the residuals of unfinished columns are sure to be in place.
  array<residual_size> measure(const array<int64_t>& columns, const T* b, const T* x) {
    const int64_t count = std::ssize(columns);
    array<const T*> b_of(count);
    array<residual_size> sizes(count);
    for (int64_t k = 0; k < count; ++k) b_of[k] = b + columns[k] * n_;
    if (count > 1 && system_.measure_together)
      system_.measure_together(count, b_of.data(), x, r_.data(), sizes.data());
    else
      measure_residuals(system_, count, b_of.data(), x, r_.data(), sizes.data(), work_);
    return sizes;
  }
  residual_size measure(const T* b, const T* x) { return measure(array<int64_t>{0}, b, x)[0]; }

  /// Column j, whose residual is in place k, goes on.
  void keep(array<int64_t>& active, int64_t j, int64_t k) {
    if (k != std::ssize(active)) std::copy_n(residual(k), n_, residual(std::ssize(active)));
    active.push_back(j);
  }

  /// One step for the active columns; returns those that go on.
  array<int64_t> improve(const array<int64_t>& active, const T* b, T* x, array<residual_size>& best) {
    const int64_t count = std::ssize(active);
    system_.solve(count, r_.data(), r_.data());
    trial_.resize(n_ * count);
    over_rows(n_, system_.threads, [&](range rows) {
      for (int64_t k = 0; k < count; ++k)
        for (int64_t i = rows.first; i < rows.last; ++i) trial_[i + k * n_] = x[i + active[k] * n_] + residual(k)[i];
    });
    const array<residual_size> sizes = measure(active, b, trial_.data());

    array<int64_t> next;
    for (int64_t k = 0; k < count; ++k) {
      const int64_t j = active[k];
      const residual_size size = sizes[k];
      if (!(size.backward_error < best[j].backward_error)) continue;
      if (size.backward_error <= best[j].backward_error / 2 && unfinished(size)) keep(next, j, k);
      best[j] = size;
      std::copy_n(trial_.data() + k * n_, n_, x + j * n_);
    }
    return next;
  }

  /// Goes on with one column, whose corrections now come from the iteration. It starts anew from each x, as long as
  /// that helps within two attempts. Where entries of x differ by many decades, the residual may be little more than
  /// its own rounding, which would mislead the iteration.
  void iterate_column(const T* b, T* x, residual_size& best, double target, int64_t& iterations) {
    array<T> next(x, x + n_);
    measure(b, x);
    for (int failures = 0; failures < 2 && best.exceeds(target) && iterations < rules_.max_iterations;) {
      T* correction = r_.data();
      const bool may_be_rounding = best.relative <= std::sqrt(eps);
      if (system_.subtract_wide && may_be_rounding) system_.subtract_wide(b, next.data(), correction);
      const int64_t taken = iterate(system_, rules_.max_iterations - iterations, rules_.print, correction);
      if (taken == 0) return;
      iterations += taken;
      for (int64_t i = 0; i < n_; ++i) next[i] += correction[i];
      const residual_size size = measure(b, next.data());
      failures = size.backward_error <= best.backward_error / 2 ? 0 : failures + 1;
      if (!(size.backward_error < best.backward_error)) continue;
      best = size;
      std::copy_n(next.data(), n_, x);
    }
  }

  /// A singular system without a solution can have a tiny backward error, thanks to a huge x. Its residual stays large,
  /// and every further correction is as huge again. The iteration may leap so far that none is.
  bool drifts(residual_size size, const T* b, const T* x, bool iterated) {
    constexpr double large = 0.1;
    if (iterated && size.relative > large) return true;
    if (size.relative <= std::sqrt(eps) && !(rules_.may_be_singular && misses_small_loads(b, x))) return false;

    // After a small pivot the residual may be mere rounding, and one correction small by chance.
    const int64_t corrections = rules_.may_be_singular ? 2 : 1;
    array<T> next(x, x + n_);
    for (int64_t k = 0; k < corrections; ++k) {
      measure(b, next.data());
      system_.solve(1, r_.data(), r_.data());
      if (largest_modulus(n_, r_.data(), system_.threads) > large * largest_modulus(n_, x, system_.threads))
        return true;
      for (int64_t i = 0; i < n_; ++i) next[i] += r_[i];
    }
    return false;
  }

  /// Whether the residual is large beside b in the rows where x is large: a part that nothing holds may have loads that
  /// vanish beside those elsewhere, but its x doesn't.
  bool misses_small_loads(const T* b, const T* x) {
    measure(b, x);
    const R huge = largest_modulus(n_, x, system_.threads) / 100;
    const auto largest_there = [&](const T* v) {
      return largest_over_rows<R>(n_, system_.threads,
                                  [=](int64_t i) { return modulus(R(1), x[i]) < huge ? R(0) : modulus(R(1), v[i]); });
    };
    return largest_there(r_.data()) > std::sqrt(eps) * largest_there(b);
  }

  const linear_system<T>& system_;
  const refinement_rules& rules_;
  int64_t n_;
  array<T> r_, trial_;
  array<real_of<T>> work_;
};

}  // namespace

template <class T>
real_of<T> largest_modulus(int64_t n, const T* x, int64_t threads) {
  using R = real_of<T>;
  // In halves, for the modulus of a complex number can overflow where its parts don't
  const R half = largest_over_rows<R>(n, threads, [=](int64_t i) { return modulus(R(0.5), x[i]); });
  return std::isfinite(half) ? 2 * std::min(half, std::numeric_limits<R>::max() / 2) : half;
}

template <class T>
void measure_residuals(const linear_system<T>& system, int64_t nrhs, const T* const* b, const T* x, T* r,
                       residual_size* sizes, array<real_of<T>>& work) {
  using R = real_of<T>;
  using limits = std::numeric_limits<R>;
  constexpr R unit = 0x1p-12;  // of the sums |A| |x| + |b|, for by an infinite one any residual would pass
  const int64_t n = system.n;
  make_room(work, 2 * n * nrhs);
  R *const moduli = work.data(), *const products = moduli + n * nrhs;
  for (int64_t k = 0; k < nrhs; ++k) {
    const R largest_x = largest_modulus(n, x + k * n, system.threads);
    // Entries of x that are only rounding noise can't be asked to satisfy their rows to the last digit.
    const R noise = 100 * limits::epsilon() * unit * largest_x;
    over_rows(n, system.threads, [&](range rows) {
      for (int64_t i = k * n + rows.first; i < k * n + rows.last; ++i) moduli[i] = modulus(unit, x[i]) + noise;
    });
    // An infinite entry may have no row to show in.
    sizes[k].backward_error = std::isfinite(largest_x) ? 0 : limits::infinity();
  }
  system.multiply(nrhs, x, r);
  system.multiply_moduli(nrhs, moduli, products);

  for (int64_t k = 0; k < nrhs; ++k) {
    const T* const given = b[k];
    T* const residual = r + k * n;
    const R* const bound = products + k * n;
    const R error = largest_over_rows<R>(n, system.threads, [=](int64_t i) {
      residual[i] = given[i] - residual[i];
      const R size = modulus(R(1), residual[i]);
      const R sum = bound[i] + modulus(unit, given[i]);
      // A row of zeros, or one of tiny products where the program flushes denormal numbers
      if (sum == 0) return R(size == 0 ? 0 : 1);
      return size / std::min(sum, limits::max()) * unit;
    });
    const double size = largest_modulus(n, residual, system.threads);
    if (std::isfinite(size))
      sizes[k] = {std::max<double>(error, sizes[k].backward_error),
                  size == 0 ? 0 : size / largest_modulus(n, given, system.threads)};
    else
      sizes[k] = {size, size};
  }
}

template <class T>
verdict refine(const linear_system<T>& system, int64_t nrhs, const T* b, T* x, const refinement_rules& rules) {
  refinement<T> work(system, rules, std::min(nrhs, rules.most_columns));
  verdict result;
  in_blocks({0, nrhs}, rules.most_columns, [&](range columns) {
    result.include(work.run(columns.size(), b + columns.first * system.n, x + columns.first * system.n));
  });
  return result;
}

#define INSTANTIATE(p, T)                                                                                          \
  template real_of<T> largest_modulus(int64_t, const T*, int64_t);                                                 \
  template void measure_residuals(const linear_system<T>&, int64_t, const T* const*, const T*, T*, residual_size*, \
                                  array<real_of<T>>&);                                                             \
  template verdict refine(const linear_system<T>&, int64_t, const T*, T*, const refinement_rules&);
ORVO_FOR_EACH_PRECISION(INSTANTIATE)

}  // namespace orvo::solver
