// Static pivoting factors a matrix that is only near A, and refinement makes that good:   x += M^-1 (b - A x). Where M
// is not near enough, as with a small pivot that was raised, it stalls, and CGS finds the corrections. The backward
// error is taken by rows, since one in norms calls a wrong x right when the rows differ in size.
#include "front/solver/refinement/refine.hpp"

#include <mutex>
#include <numeric>

#include "core/direct_solver/kernels/pivots.hpp"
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

/// The largest of each of the sizes(i) of n rows, a NaN counting as infinite
template <class R, size_t count, class Sizes>
std::array<R, count> largest_over_rows(int64_t n, int64_t threads, Sizes&& sizes) {
  std::array<pds::running_max<R>, count> largest;
  std::mutex lock;
  over_rows(n, threads, [&](range rows) {
    std::array<pds::running_max<R>, count> mine;
    for (int64_t i = rows.first; i < rows.last; ++i) {
      const std::array<R, count> row = sizes(i);
      for (size_t k = 0; k < count; ++k) mine[k].include(std::abs(row[k]));  // a NaN may have a sign
    }
    const std::lock_guard guard(lock);
    for (size_t k = 0; k < count; ++k) largest[k].include(mine[k].get());
  });
  std::array<R, count> result;
  for (size_t k = 0; k < count; ++k)
    result[k] = std::isnan(largest[k].get()) ? std::numeric_limits<R>::infinity() : largest[k].get();
  return result;
}

/// For complex numbers faster than std::abs
template <class T>
real_of<T> modulus(T z) {
  if constexpr (is_complex<T>)
    return std::hypot(z.real(), z.imag());
  else
    return std::abs(z);
}

/// The exponent of the power of two that brings x near 1, as far as b stays in range
template <class R>
int exponent_near_one(R largest_x, R largest_b) {
  using limits = std::numeric_limits<R>;
  if (largest_x == 0 || largest_b == 0) return 0;
  const auto exponent = [](R size) { return std::ilogb(std::min(size, limits::max())); };
  constexpr int least = limits::min_exponent + limits::digits;
  constexpr int most = limits::max_exponent - limits::digits;
  return std::clamp(-exponent(largest_x), least - exponent(largest_b), most - exponent(largest_b));
}

/// A few columns of b and x, each in a unit of its own while they are compared: in the caller's, products with a tiny x
/// can vanish, those with a huge one overflow, and a wrong x would pass. Powers of two change no digit.
template <class T>
class columns_in_units {
 public:
  columns_in_units(int64_t n, int64_t threads, int64_t count, const T* b, T* x)
      : n_(n), threads_(threads), count_(count), given_b_(b), x_(x) {}

  const T* b() const { return scaled_b_.empty() ? given_b_ : scaled_b_.data(); }

  static bool fit(const array<residual_size>& sizes) {
    return std::ranges::all_of(sizes, [](const residual_size& size) { return size.exponent == 0; });
  }

  /// Takes the units that were found better for x.
  void change(const array<residual_size>& sizes) {
    scaled_b_.resize(n_ * count_);
    exponents_.resize(count_, 0);
    for (int64_t k = 0; k < count_; ++k) {
      exponents_[k] += sizes[k].exponent;
      scale(exponents_[k], given_b_ + k * n_, scaled_b_.data() + k * n_);
      scale(sizes[k].exponent, x_ + k * n_, x_ + k * n_);
    }
  }

  /// Returns x to the caller's units; false if it is too large for them.
  bool restore() {
    bool finite = true;
    for (int64_t k = 0; k < std::ssize(exponents_); ++k) {
      T* const x = x_ + k * n_;
      scale(-exponents_[k], x, x);
      finite = finite && std::all_of(x, x + n_, [](T value) { return pds::is_finite(value); });
    }
    return finite;
  }

 private:
  /// In two steps, for the factor itself can be out of range
  void scale(int exponent, const T* from, T* to) const {
    using R = real_of<T>;
    const R half = std::ldexp(R(1), exponent / 2);
    const R rest = std::ldexp(R(1), exponent - exponent / 2);
    over_rows(n_, threads_, [&](range rows) {
      for (int64_t i = rows.first; i < rows.last; ++i) to[i] = from[i] * half * rest;
    });
  }

  const int64_t n_, threads_, count_;
  const T* const given_b_;
  T* const x_;
  array<int> exponents_;  // of the units; empty, as the scaled b, while all are the caller's
  array<T> scaled_b_;
};

/// Refines a few columns together; those that are still at work move to the front of the work space.
template <class T>
class refinement {
 public:
  refinement(const linear_system<T>& system, const refinement_rules& rules, int64_t columns)
      : system_(system), rules_(rules), n_(system.n), r_(n_ * columns) {}

  verdict run(int64_t count, const T* b, T* x) {
    columns_in_units<T> columns(n_, system_.threads, count, b, x);
    array<int64_t> all(count);
    std::iota(all.begin(), all.end(), 0);
    array<residual_size> best;
    verdict result;
    do {
      best = measure(all, columns.b(), x);
      if (!columns.fit(best)) {
        columns.change(best);
        best = measure(all, columns.b(), x);
      }
      result = improve_all(columns.b(), x, best, result.iterations);
      // The improved x may be of another size, in which it has to pass, too.
    } while (result.accurate && !columns.fit(best));
    if (!columns.restore()) result.include({false, 0, std::numeric_limits<double>::infinity()});
    return result;
  }

 private:
  static constexpr double eps = std::numeric_limits<real_of<T>>::epsilon();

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

  /// `iterations` were taken before.
  verdict improve_all(const T* b, T* x, array<residual_size>& best, int64_t iterations) {
    const int64_t count = std::ssize(best);
    array<int64_t> active;
    for (int64_t j = 0; j < count; ++j)
      if (unfinished(best[j])) keep(active, j, j);
    const int64_t max_corrections = std::min(rules_.max_corrections, rules_.max_iterations);
    for (; !active.empty() && iterations < max_corrections; ++iterations) active = improve(active, b, x, best);

    verdict result;
    for (int64_t j = 0; j < count; ++j) {
      const T* b_j = b + j * n_;
      T* x_j = x + j * n_;
      int64_t iterations_j = iterations;
      const bool stalled = best[j].backward_error > rules_.stalled;
      // After one column that can't be made accurate, the others don't change the verdict.
      if (stalled && result.accurate) iterate_column(b_j, x_j, best[j], iterations_j);
      const double error = best[j].backward_error;
      result.include({error <= rules_.acceptable && !drifts(best[j], b_j, x_j, stalled), iterations_j, error});
    }
    return result;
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
  /// that helps within two attempts.
  void iterate_column(const T* b, T* x, residual_size& best, int64_t& iterations) {
    array<T> next(x, x + n_);
    measure(b, x);
    for (int failures = 0; failures < 2 && unfinished(best) && iterations < rules_.max_iterations;) {
      T* correction = r_.data();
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
    if (size.relative <= std::sqrt(eps)) return false;
    if (iterated && size.relative > large) return true;
    measure(b, x);
    system_.solve(1, r_.data(), r_.data());
    return largest_modulus(n_, r_.data(), system_.threads) > large * largest_modulus(n_, x, system_.threads);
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
  return largest_over_rows<real_of<T>, 1>(n, threads, [=](int64_t i) { return std::array{modulus(x[i])}; })[0];
}

template <class T>
void measure_residuals(const linear_system<T>& system, int64_t nrhs, const T* const* b, const T* x, T* r,
                       residual_size* sizes, array<real_of<T>>& work) {
  using R = real_of<T>;
  using limits = std::numeric_limits<R>;
  const int64_t n = system.n;
  make_room(work, 2 * n * nrhs);
  R *const moduli = work.data(), *const products = moduli + n * nrhs;
  for (int64_t k = 0; k < nrhs; ++k) {
    const R largest_x = largest_modulus(n, x + k * n, system.threads);
    // Entries of x that are only rounding noise can't be asked to satisfy their rows to the last digit.
    const R noise = 100 * limits::epsilon() * largest_x;
    over_rows(n, system.threads, [&](range rows) {
      for (int64_t i = k * n + rows.first; i < k * n + rows.last; ++i) moduli[i] = modulus(x[i]) + noise;
    });
    // Kept there until r is known: ranks that wait for each other can't allocate here.
    sizes[k] = {largest_x, largest_modulus(n, b[k], system.threads)};
  }
  system.multiply(nrhs, x, r);
  system.multiply_moduli(nrhs, moduli, products);

  constexpr R least = limits::min() / limits::epsilon();  // of smaller terms the rounding errors vanish
  for (int64_t k = 0; k < nrhs; ++k) {
    const T* const given = b[k];
    T* const residual = r + k * n;
    const R* const bound = products + k * n;
    const R largest_x = static_cast<R>(sizes[k].backward_error), largest_b = static_cast<R>(sizes[k].relative);
    const auto [error, leaves_range] = largest_over_rows<R, 2>(n, system.threads, [=](int64_t i) {
      residual[i] = given[i] - residual[i];
      const R size = modulus(residual[i]);
      const R terms = bound[i] + modulus(given[i]);
      const R held = std::min(terms, limits::max());  // by an infinite sum any residual would pass
      return std::array{size == 0 ? R(0) : size / held, terms >= least && terms == held ? R(0) : R(1)};
    });
    const double size = largest_modulus(n, residual, system.threads);
    const double relative = size == 0 ? 0 : size / largest_b;
    const int exponent = leaves_range == 0 && largest_x >= least ? 0 : exponent_near_one(largest_x, largest_b);
    sizes[k] = std::isfinite(size) ? residual_size{error, relative, exponent} : residual_size{size, size, exponent};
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
