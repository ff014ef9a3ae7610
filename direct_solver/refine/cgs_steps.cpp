// The vector work of the conjugate gradient squared method (Sonneveld 1989), column by column. With an operator B:
//
//   direction   rho = (r, shadow)   beta = rho / previous rho   u = r + beta q   p = u + beta (q + beta p)
//               v = B p
//   update      alpha = rho / (v, shadow)   q = u - alpha v   v = alpha (u + q)   x += v
//               r -= B v
//
// u is never stored. Scalar products run on one thread, so no result depends on the team. What is not a number passes
// every test here: the drivers catch it.
#include "core/direct_solver/vectors.hpp"
#include "direct_solver/refine/refine.hpp"
#include "orvo/pds_refine.h"

namespace orvo::pds {
namespace {

constexpr double largest_quotient = 1e15, least_beta = 1e-45, least_alpha = 1e-10;

template <class T>
wider<real_of<T>> modulus(T x) {
  const wider<real_of<T>> a = std::real(x), b = std::imag(x);
  return is_complex<T> ? std::sqrt(a * a + b * b) : std::abs(a);
}

template <class T>
cgs_state<T> column_of(const cgs_state<T>& s, int64_t j) {
  const int64_t at = j * s.n;
  return {1, s.n, s.r + at, s.x + at, s.q + at, s.p + at, s.v + at, s.shadow + at, s.records + j, s.threads};
}

}  // namespace

template <class T>
void cgs_start(const cgs_state<T>& state) {
  orvo_pds_pvclrr(state.n * state.nrhs, state.q);
  orvo_pds_pvclrr(state.n * state.nrhs, state.p);
  for (int64_t j = 0; j < state.nrhs; ++j) state.records[j].previous_rho = 1;
}

template <class T>
orvo_pds_cgs_status cgs_direction(const cgs_state<T>& state, int64_t iteration) {
  const int64_t n = state.n;
  for (int64_t j = 0; j < state.nrhs; ++j)
    state.records[j].rho = orvo_pds_pdscap1(n, state.r + j * n, state.shadow + j * n);
  if (iteration == 1) {
    orvo_pds_pvmovxy(n * state.nrhs, state.r, state.p);
    for (int64_t j = 0; j < state.nrhs; ++j) state.records[j].beta = state.records[j].rho;
    return no_breakdown;
  }

  for (int64_t j = 0; j < state.nrhs; ++j) {
    const cgs_state<T> c = column_of(state, j);
    orvo_pds_cgs_record<T>& record = *c.records;
    if (modulus(record.rho) > largest_quotient * modulus(record.previous_rho)) return huge_beta;
    const T beta = record.beta = quotient(record.rho, record.previous_rho);
    if (modulus(beta) < least_beta) return tiny_beta;
    shared_loop(n, c.threads, [=](int64_t i) { c.p[i] = (c.q[i] + c.q[i] + beta * c.p[i]) * beta + c.r[i]; });
  }
  return no_breakdown;
}

template <class T>
orvo_pds_cgs_status cgs_update(const cgs_state<T>& state, int64_t iteration) {
  const bool tested = iteration >= 2;
  for (int64_t j = 0; j < state.nrhs; ++j) {
    const cgs_state<T> c = column_of(state, j);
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

#define INSTANTIATE(letter, T)                                              \
  template void cgs_start(const cgs_state<T>&);                             \
  template orvo_pds_cgs_status cgs_direction(const cgs_state<T>&, int64_t); \
  template orvo_pds_cgs_status cgs_update(const cgs_state<T>&, int64_t);
ORVO_FOR_EACH_PRECISION(INSTANTIATE)

#define STATE(R, threads) \
  cgs_state<R> { *nrhs, *n, r, x, q, p, v, shadow, reinterpret_cast<orvo_pds_cgs_record<R>*>(records), threads }
#define EXPORT(copy, R, C, I)                                                                                         \
  extern "C" ORVO_API void orvo_pds_##copy##cgs_i(const I* nrhs, const I* n, const R* r, R* x, R* q, R* p, R* v,      \
                                                  const R* shadow, I* status, I* iterations, R* records) {            \
    *status = no_breakdown;                                                                                           \
    *iterations = 0;                                                                                                  \
    cgs_start(STATE(R, 1));                                                                                           \
  }                                                                                                                   \
  extern "C" ORVO_API void orvo_pds_##copy##cgs_a(const I* nrhs, const I* n, const R* r, R* x, R* q, R* p, R* v,      \
                                                  const R* shadow, I* status, I* iterations, R* records, const void*, \
                                                  const void*, const void*, const I* threads) {                       \
    *status = cgs_direction(STATE(R, *threads), ++*iterations);                                                       \
  }                                                                                                                   \
  extern "C" ORVO_API void orvo_pds_##copy##cgs_b(const I* nrhs, const I* n, const R* r, R* x, R* q, R* p, R* v,      \
                                                  const R* shadow, I* status, I* iterations, R* records, const void*, \
                                                  const void*, const void*, const I* threads) {                       \
    *status = cgs_update(STATE(R, *threads), *iterations);                                                            \
  }
ORVO_PDS_FOR_EACH_COPY(EXPORT)

}  // namespace orvo::pds
