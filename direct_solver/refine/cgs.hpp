// The conjugate gradient squared method (Sonneveld 1989) for B x = r from x = 0, several columns at once:
//
//   direction   rho = (r, shadow)   beta = rho / previous rho   u = r + beta q   p = u + beta (q + beta p)
//               v = B p
//   update      alpha = rho / (v, shadow)   q = u - alpha v   v = alpha (u + q)   x += v
//               r -= B v
//
// u is never stored. Scalar products run on one thread, so no result depends on the team. What is not a number passes
// every test of the steps: the iteration catches it.
#pragma once

#include <algorithm>
#include <cmath>

#include "core/direct_solver/vectors.hpp"
#include "direct_solver/refine/refine.hpp"

namespace orvo::pds {

template <class T>
wider<real_of<T>> modulus(T x) {
  const wider<real_of<T>> a = std::real(x), b = std::imag(x);
  return is_complex<T> ? std::sqrt(a * a + b * b) : std::abs(a);
}

/// The scalars of one column's iteration
template <class T>
struct orvo_pds_cgs_record {
  T rho;  // (r, shadow)
  T previous_rho;
  T beta;   // rho / previous_rho
  T alpha;  // rho / sigma
  T last_beta, last_alpha;
  T sigma;  // (v, shadow)
};
inline constexpr int64_t cgs_record_length = 7;

enum orvo_pds_cgs_status : int { no_breakdown = 0, huge_beta = 1, tiny_beta = 2, huge_alpha = 3, tiny_alpha = 4 };

/// The vectors of an iteration, each nrhs columns of n
template <class T>
struct cgs_state {
  int64_t nrhs, n;
  T *r, *x, *q, *p, *v;
  const T* shadow;
  orvo_pds_cgs_record<T>* records;
  int64_t threads = 1;

  cgs_state column(int64_t j) const {
    const int64_t at = j * n;
    return {1, n, r + at, x + at, q + at, p + at, v + at, shadow + at, records + j, threads};
  }
};

/// q = p = 0, previous_rho = 1
template <class T>
void cgs_start(const cgs_state<T>& state) {
  orvo_pds_pvclrr(state.n * state.nrhs, state.q);
  orvo_pds_pvclrr(state.n * state.nrhs, state.p);
  for (int64_t j = 0; j < state.nrhs; ++j) state.records[j].previous_rho = 1;
}

/// The new direction p. `iteration` counts from 1.
template <class T>
orvo_pds_cgs_status cgs_direction(const cgs_state<T>& state, int64_t iteration) {
  constexpr double largest_quotient = 1e15, least_beta = 1e-45;
  const int64_t n = state.n;
  for (int64_t j = 0; j < state.nrhs; ++j)
    state.records[j].rho = orvo_pds_pdscap1<T>(n, state.r + j * n, state.shadow + j * n);
  if (iteration == 1) {
    orvo_pds_pvmovxy(n * state.nrhs, state.r, state.p);
    for (int64_t j = 0; j < state.nrhs; ++j) state.records[j].beta = state.records[j].rho;
    return no_breakdown;
  }

  for (int64_t j = 0; j < state.nrhs; ++j) {
    const cgs_state<T> c = state.column(j);
    orvo_pds_cgs_record<T>& record = *c.records;
    if (modulus(record.rho) > largest_quotient * modulus(record.previous_rho)) return huge_beta;
    const T beta = record.beta = quotient(record.rho, record.previous_rho);
    if (modulus(beta) < least_beta) return tiny_beta;
    shared_loop(n, c.threads, [=](int64_t i) { c.p[i] = (c.q[i] + c.q[i] + beta * c.p[i]) * beta + c.r[i]; });
  }
  return no_breakdown;
}

/// With v = B p: adds an update to x, and leaves it in v.
template <class T>
orvo_pds_cgs_status cgs_update(const cgs_state<T>& state, int64_t iteration) {
  constexpr double largest_quotient = 1e15, least_alpha = 1e-10;
  const bool tested = iteration >= 2;
  for (int64_t j = 0; j < state.nrhs; ++j) {
    const cgs_state<T> c = state.column(j);
    orvo_pds_cgs_record<T>& record = *c.records;
    record.sigma = orvo_pds_pdscap1<T>(c.n, c.v, c.shadow);
    if (tested && modulus(record.rho) > largest_quotient * modulus(record.sigma)) return huge_alpha;
    const T alpha = record.alpha = quotient(record.rho, record.sigma);
    if (tested && modulus(alpha) < least_alpha) return tiny_alpha;
    record.previous_rho = record.rho;

    const T beta = record.beta;
    shared_loop(c.n, c.threads, [=](int64_t i) {
      const T u = c.r[i] + beta * c.q[i], step = alpha * c.v[i];
      c.q[i] = u - step;
      c.v[i] = alpha * (u + u - step);
      c.x[i] += c.v[i];
    });
    record.last_beta = beta;
    record.last_alpha = alpha;
  }
  return no_breakdown;
}

/// How an iteration ends, beside the breakdowns of its steps
enum cgs_end : int { converged = 0, diverged = -1, stagnated = -2, too_many_iterations = -3, wrong_work_length = -4 };

struct cgs_rules {
  double tolerance;         // for the last update, against the first r
  int64_t max_iterations;   // at least one runs
  int64_t stagnation_from;  // from this iteration on, an update must have come near the tolerance
  int64_t divergence;       // no update may be larger, against the first r
  int64_t print = 0;
};

/// The whole iteration. apply(from) forms v = B from, and returns whether it could; then the outcome is `converged`,
/// and the caller knows better. A column that is solved stands still while the others go on. `first_norms` is work
/// space of nrhs values.
template <class T, class I, class Apply>
int cgs_iterate(const cgs_state<T>& state, const cgs_rules& rules, real_of<T>* first_norms, Apply&& apply,
                I& iterations) {
  using R = real_of<T>;
  constexpr R solved = -1;  // in the place of a norm
  const int64_t n = state.n;
  const auto is_zero = [n](const T* column) { return std::all_of(column, column + n, [](T x) { return x == T(0); }); };
  const auto for_open_columns = [&](auto&& step) {
    int breakdown = no_breakdown;
    for (int64_t j = 0; j < state.nrhs && breakdown == no_breakdown; ++j)
      if (first_norms[j] != solved) breakdown = step(state.column(j), first_norms[j]);
    return breakdown;
  };
  const auto close = [&](const cgs_state<T>& column, R& norm) {
    norm = solved;
    orvo_pds_pvclrr(n, column.p);
  };
  const auto all_solved = [&] {
    return std::all_of(first_norms, first_norms + state.nrhs, [](R s) { return s == solved; });
  };

  orvo_pds_pvclrr(n * state.nrhs, state.x);
  cgs_start(state);
  for (int64_t j = 0; j < state.nrhs; ++j) {
    const T* r = state.r + j * n;
    first_norms[j] = is_zero(r) ? solved : orvo_pds_cnorm2(n, r);
  }
  iterations = 0;
  R best = static_cast<R>(1e30);
  if (all_solved()) return converged;
  for (iterations = 1;; ++iterations) {
    int breakdown = for_open_columns([&](const auto& column, R) { return cgs_direction(column, iterations); });
    if (breakdown) return breakdown;
    if (!apply(state.p)) return converged;
    breakdown = for_open_columns([&](const auto& column, R) { return cgs_update(column, iterations); });
    if (breakdown) return breakdown;

    running_max<R> updates;
    for_open_columns([&](const auto& column, R& norm) {
      const R ratio = std::sqrt(orvo_pds_cnorm2(n, column.v) / norm);
      updates.include(std::abs(ratio));  // a NaN may have a sign
      if (ratio < static_cast<R>(rules.tolerance)) close(column, norm);
      return no_breakdown;
    });
    const R measure = updates.get();
    orvo_pds_wr_test_cgs(iterations, measure, rules.print);
    if (!std::isfinite(measure)) return diverged;
    if (all_solved()) return converged;

    if (!apply(state.v)) return converged;
    for_open_columns([&](const auto& column, R& norm) {
      shared_loop(n, state.threads, [=](int64_t i) { column.r[i] -= column.v[i]; });
      if (is_zero(column.r)) close(column, norm);
      return no_breakdown;
    });
    if (all_solved()) return converged;

    best = std::min(best, measure);
    if (measure > static_cast<R>(rules.divergence)) return diverged;
    if (iterations >= rules.stagnation_from && best > static_cast<R>(std::sqrt(rules.tolerance))) return stagnated;
    if (iterations >= rules.max_iterations) return too_many_iterations;
  }
}

}  // namespace orvo::pds
