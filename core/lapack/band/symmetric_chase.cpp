/*
 * Reduces a symmetric or Hermitian band to tridiagonal form by sweeps of short reflectors, working
 * inside the band storage. The fill rows have to be cleared before the first step, and the last
 * elements copied to d and e after the last one. Steps can be run singly, handing out their
 * reflectors, or as one sequential chase that can also update Q.
 */
#include "core/lapack/band/symmetric_chase.hpp"

#include "core/blas/level1.hpp"
#include "core/lapack/auxiliary.hpp"
#include "core/lapack/band/reflect.hpp"

namespace orvo {
namespace {

/// A step; use(h) sees the reflector before the band takes its place back.
template <class T, class Use>
void chase(const symmetric_band<T>& a, int64_t sweep, int64_t step, T* work, Use&& use) {
  const range span = a.span(sweep, step);
  // One less than ldab, so that a move to the next column stays in the same row of the matrix and
  // blocks of the band look like dense ones.
  const int64_t ld = a.ldab - 1;
  const int64_t column = step == 0 ? sweep : span.first - a.kd;
  // With kd = 3 and span.first = 7, a later step takes its reflector from column 4, and columns 5
  // and 6 are still to be reflected.
  const int64_t beside = span.first - column - 1;
  const int64_t below = std::min(a.kd, a.n - span.last);
  const short_reflector<T> h = reflector_in_place(a.upper, a.at(span.first, column), span.size(), a.upper ? ld : 1);

  T* last_bulge = a.at(span.first, column + 1);
  if (a.upper)
    reflect_columns(h, {last_bulge, beside, h.length, ld}, work);
  else
    reflect_rows(h, {last_bulge, h.length, beside, ld}, work);
  reflect_both_sides(h, a.upper ? 'U' : 'L', a.at(span.first, span.first), ld, work);
  // Near the end of the matrix fewer than kd rows are left below, or none.
  if (below > 0) {
    T* next_bulge = a.at(span.last, span.first);
    if (a.upper)
      reflect_rows(h, {next_bulge, h.length, below, ld}, work);
    else
      reflect_columns(h, {next_bulge, below, h.length, ld}, work);
  }
  use(h);

  // After step 0 the band still holds v with its leading 1, so the off-diagonal element is found
  // in e only. Later steps put beta and zeros over v, which is why use(h) comes first.
  if (step == 0) {
    a.d[sweep] = std::real(*a.at(sweep, sweep));
    a.e[sweep] = std::real(h.beta);
  } else {
    h.v[0] = h.beta;
    for (int64_t i = 1; i < h.length; ++i) h.v[i * h.inc] = T(0);
  }
}

}  // namespace

// Reflections read the fill area before they write it, so it must start as zeros. With kd = 3 and
// n = 8 these are rows 4 and 5 of columns 0 to 4 in the lower form, rows 0 and 1 of columns 3 to 7
// in the upper one.
template <class T>
void clear_fill_rows(const symmetric_band<T>& a) {
  if (a.kd < 2 || a.n <= a.kd) return;
  T* first = a.upper ? a.ab + a.kd * a.ldab : a.ab + a.kd + 1;
  orvo_lapack_xlaset('A', a.kd - 1, a.n - a.kd, T(0), T(0), first, a.ldab);
}

template <class T>
T chase_step(const symmetric_band<T>& a, int64_t sweep, int64_t step, T* work, T* kept) {
  T tau;
  chase(a, sweep, step, work, [&](const short_reflector<T>& h) {
    tau = h.tau;
    // The copy is contiguous, whatever the stride in the band, and includes the leading 1.
    if (kept) orvo_blas_xcopy(h.length, h.v, h.inc, kept, 1);
  });
  return tau;
}

template <class T>
void copy_last_elements(const symmetric_band<T>& a) {
  for (int64_t j = a.sweeps(); j < a.n; ++j) {
    a.d[j] = std::real(*a.at(j, j));
    // A band with kd = 0 stores no off-diagonal, so e gets zeros.
    if (j + 1 < a.n) a.e[j] = a.kd == 0 ? 0 : std::real(*a.at(j + 1, j));
  }
}

}  // namespace orvo

using namespace orvo;

template <class T>
void orvo_lapack_sbrdb(const symmetric_band<T>& a, T* q, int64_t ldq, T* work) {
  clear_fill_rows(a);
  for (int64_t sweep = 0; sweep < a.sweeps(); ++sweep)
    for (int64_t step = 0; step < a.steps(sweep); ++step)
      chase(a, sweep, step, work, [&](const short_reflector<T>& h) {
        // Q = Q H, so q must be set on entry, and work then needs n elements.
        if (q) reflect_columns(h, {q + a.span(sweep, step).first * ldq, a.n, h.length, ldq}, work);
      });
  copy_last_elements(a);
}

#define INSTANTIATE(p, T)                                                          \
  template void orvo::clear_fill_rows(const symmetric_band<T>&);                   \
  template T orvo::chase_step(const symmetric_band<T>&, int64_t, int64_t, T*, T*); \
  template void orvo::copy_last_elements(const symmetric_band<T>&);                \
  template void orvo_lapack_sbrdb(const symmetric_band<T>&, T*, int64_t, T*);
ORVO_FOR_EACH_PRECISION(INSTANTIATE)
