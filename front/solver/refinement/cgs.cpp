/*
 * Improves a solution by an iteration preconditioned with the factor, and hands back the best
 * iterate instead of the last. The vectors are owned here, while the layer's cgs_iterate()
 * advances them and calls back for each product. That callback also watches the residual and can
 * end the iteration. The right-hand side comes in x, and the result replaces it.
 */
#include "front/solver/refinement/cgs.hpp"

#include "direct_solver/refine/cgs.hpp"
#include "front/array.hpp"

namespace orvo::solver {

template <class T>
int64_t iterate(const linear_system<T>& system, int64_t max_iterations, bool print, T* x) {
  using R = real_of<T>;
  const int64_t n = system.n, threads = row_threads(n, system.threads);
  system.solve(1, x, x);
  const R largest = largest_modulus(n, x, threads);
  // For a largest modulus of zero, a subnormal or an infinite one, x keeps what the solve has just
  // given.
  if (!std::isnormal(largest)) return 0;

  // The iteration squares its vectors, so it gets a right-hand side of size about 1.
  const R unit = std::ldexp(R(1), std::ilogb(largest));
  // The unit is a power of two, so the division only shifts exponents: a largest modulus of 12
  // gives the unit 8 and a scaled one of 1.5.
  array<T> shadow(n);
  std::transform(x, x + n, shadow.begin(), [unit](T value) { return value / unit; });
  array<T> r = shadow;
  array<T> y(n), q(n), p(n), v(n), product(n);
  pds::orvo_pds_cgs_record<T> record;
  const pds::cgs_state<T> state = {1,        n,        r.data(),      y.data(), q.data(),
                                   p.data(), v.data(), shadow.data(), &record,  threads};

  // Its residuals jump, and after a few good steps it may go astray for good.
  constexpr R good_enough = 1e-6;
  constexpr int64_t patience = 20;
  R best = largest_modulus(n, r.data(), threads);
  int64_t steps_since = 0;
  std::fill_n(x, n, T(0));
  const auto keep_best = [&] {
    ++steps_since;
    const R size = largest_modulus(n, r.data(), threads);
    if (!(size < best)) return;
    best = size;
    steps_since = 0;
    std::copy_n(y.data(), n, x);
  };
  const auto apply = [&](const T* from) {
    if (from == p.data()) keep_best();  // y and r belong together
    if (best <= good_enough || steps_since > patience) return false;
    system.multiply(1, from, product.data());
    system.solve(1, product.data(), v.data());
    return true;
  };
  // These limits leave the stopping to apply and max_iterations.
  const pds::cgs_rules rules = {.tolerance = 0,
                                .max_iterations = max_iterations,
                                .stagnation_from = max_iterations,
                                .divergence = std::numeric_limits<int64_t>::max(),
                                .print = print};
  int64_t iterations = 0;
  R first_norm;
  pds::cgs_iterate(state, rules, &first_norm, apply, iterations);
  // The last step may have had no later call with p that would record it.
  keep_best();
  for (int64_t i = 0; i < n; ++i) x[i] *= unit;
  return iterations;
}

#define INSTANTIATE(p, T) template int64_t iterate(const linear_system<T>&, int64_t, bool, T*);
ORVO_FOR_EACH_PRECISION(INSTANTIATE)

}  // namespace orvo::solver
