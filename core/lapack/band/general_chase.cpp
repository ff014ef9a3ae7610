#include "core/lapack/band/general_chase.hpp"

#include "core/blas/level1.hpp"
#include "core/lapack/auxiliary.hpp"
#include "core/lapack/band/reflect.hpp"

namespace orvo {
namespace {

// Both kernels leave beta at the corner of the window and the vector after it, and return tau. A reflector of length 1
// is the identity, for complex data too.

/// Annihilates the first column of a window, from the left.
template <class T>
T orvo_lapack_gbredr(matrix_view<T> window, T* work) {
  if (window.rows < 2) return T(0);
  const short_reflector<T> h = reflector_in_place(false, window.data, window.rows, 1);
  reflect_rows(h, window.from(0, 1), work);
  window(0, 0) = h.beta;
  return h.tau;
}

/// Annihilates its first row, from the right.
template <class T>
T orvo_lapack_gbredc(matrix_view<T> window, T* work) {
  if (window.cols < 2) return T(0);
  const short_reflector<T> h = reflector_in_place(true, window.data, window.cols, window.ld);
  reflect_columns(h, window.from(1, 0), work);
  window(0, 0) = h.beta;
  return h.tau;
}

/// Takes a reflector out of the band: zeros take its place, and it goes to `kept` unless that is null.
template <class T>
void move_reflector(int64_t length, T tau, T* from, T* kept, int64_t inc) {
  if (length < 2) return;
  if (kept) kept[0] = tau;
  for (int64_t i = 1; i < length; ++i) {
    if (kept) kept[i * inc] = from[i * inc];
    from[i * inc] = T(0);
  }
}

}  // namespace

template <class T>
void chase_step(const general_band<T>& band, int64_t sweep, int64_t step, T* work) {
  const matrix_view<T>& a = band.a;
  const int64_t kd = band.kd();
  const auto window = [&](int64_t i, int64_t j, int64_t rows, int64_t columns) {
    return a.block({i, std::min(i + rows, a.rows)}, {j, std::min(j + columns, a.cols)});
  };
  if (step == 0) {
    band.tauq[sweep] = orvo_lapack_gbredr(window(sweep, sweep, band.kl + 1, kd + 1), work);
    if (sweep + 1 < a.cols) band.taup[sweep] = orvo_lapack_gbredc(window(sweep, sweep + 1, band.kl + kd + 1, kd), work);
    return;
  }

  const int64_t column = sweep + 1 + (step - 1) * kd;
  const int64_t row = column + band.kl;
  const matrix_view<T> left = window(row, column, kd, 2 * kd);
  const T tauq = orvo_lapack_gbredr(left, work);
  move_reflector(left.rows, tauq, left.data, band.keeps_left ? a.at(row, sweep) : nullptr, 1);
  if (column + kd >= a.cols) return;
  const matrix_view<T> right = window(row, column + kd, 2 * kd, kd);
  const T taup = orvo_lapack_gbredc(right, work);
  move_reflector(right.cols, taup, right.data, band.keeps_right ? a.at(sweep, column + kd) : nullptr, a.ld);
}

}  // namespace orvo

using namespace orvo;

template <class T>
void orvo_lapack_xgeeh2(const sweep_group<T>& group, int64_t block, T* e, int64_t lde) {
  const range span = group.span(block);
  const int64_t order = span.size();
  const int64_t along = group.by_columns ? 1 : group.ldv;
  const int64_t across = group.by_columns ? group.ldv : 1;
  orvo_lapack_xlaset('A', order, order, T(0), T(1), e, lde);
  // E = H(i) E, from the last reflector to the first. Column i of E is still a unit vector, and can hold v meanwhile.
  for (int64_t i = std::min(group.sweeps, order - 1) - 1; i >= 0; --i) {
    const T* stored = group.v + (span.first + i) * along + i * across;
    const T tau = block == 0 ? group.tau[i] : stored[0];
    if (tau == T(0)) continue;
    const int64_t length = std::min(group.size(block), order - i);
    T* v = e + i + i * lde;
    orvo_blas_xcopy(length - 1, stored + along, along, v + 1, 1);
    for (int64_t j = i + 1; j < order; ++j) {
      T* column = e + i + j * lde;
      orvo_blas_xaxpy(length, -tau * orvo_blas_xdotc(length, v, 1, column, 1), v, 1, column, 1);
    }
    orvo_blas_xscal(length, -tau, v, 1);
    v[0] += T(1);
  }
}

#define INSTANTIATE(p, T)                                                       \
  template void orvo::chase_step(const general_band<T>&, int64_t, int64_t, T*); \
  template void orvo_lapack_xgeeh2(const sweep_group<T>&, int64_t, T*, int64_t);
ORVO_FOR_EACH_PRECISION(INSTANTIATE)
