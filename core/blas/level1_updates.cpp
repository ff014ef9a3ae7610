// The kernels that write vectors. Each is one formula over the pairs (x_i, y_i).
#include <cmath>

#include "core/blas/gemm/kernel/kernel.hpp"
#include "core/blas/level1.hpp"
#include "core/registers.hpp"
#include "core/serv/made_once.hpp"
#include "core/vector_part.hpp"

using namespace orvo;

namespace {

template <class T>
using element = std::remove_const_t<T>;

/// formula(x_i, y_i) for i = 0, 1, ..., on whole registers where both vectors are contiguous. Single elements, too, are
/// computed in registers, and the formulas say what is fused, so an element comes out the same to its last bit wherever
/// it stands. Vectors of const elements are only read.
template <class X, class Y, class Formula>
void for_each_pair(int64_t n, X* x, int64_t incx, Y* y, int64_t incy, const Formula& given) {
  const Formula formula = given;  // behind a reference the compiler would read its factors again after each store
  const auto apply = [&](auto a, auto b, auto store) {
    formula(a, b);
    if constexpr (!std::is_const_v<X>) store(a, x);
    if constexpr (!std::is_const_v<Y>) store(b, y);
  };
  if (n < 1) return;
  if (incx == 1 && incy == 1) {
    constexpr int64_t size = pack<element<X>>::size;
    const X* const end = x + n / size * size;
#pragma GCC unroll 4
    for (; x != end; x += size, y += size)
      apply(pack<element<X>>::load(x), pack<element<Y>>::load(y), [](const auto& from, auto* to) { from.store(to); });
    n %= size;
  } else {
    x = first_element(x, n, incx);
    y = first_element(y, n, incy);
  }
  for (; n > 0; --n, x += incx, y += incy)
    apply(pack<element<X>>::load_one(x), pack<element<Y>>::load_one(y),
          [](const auto& from, auto* to) { from.store_one(to); });
}

#ifdef __FMA__
/// y = alpha x + y in registers of 64 bytes. Each element is rounded once, as multiply_add has it.
template <class R>
[[gnu::target("avx512f,avx512vl,prefer-vector-width=512")]] void add_multiple(int64_t n, R alpha, const R* x, R* y) {
#pragma GCC unroll 4
  for (int64_t i = 0; i < n; ++i) y[i] = std::fma(alpha, x[i], y[i]);
}

bool has_wide_registers() {
  const gemm_kernel<double>* const of_products = choose_gemm_kernel<double>();  // one rule for all kernels
  return of_products && of_products->register_bytes == 64;
}
#endif

/// y = alpha x; x may be y
template <class T, class S>
void multiply(int64_t n, S alpha, const T* x, int64_t incx, T* y, int64_t incy) {
  for_each_pair(n, x, incx, y, incy, [=](const auto& a, auto& b) { b = alpha * a; });
}

/// to = from in one piece; by its own assignment a complex number goes in two
template <class V>
void move_bits(const V& from, V& to) {
  memcpy(static_cast<void*>(&to), &from, sizeof to);
}

}  // namespace

template <class T>
void orvo_blas_xaxpy(int64_t n, T alpha, const T* x, int64_t incx, T* y, int64_t incy) {
  if (alpha == T(0)) return;
#ifdef __FMA__
  if constexpr (!is_complex<T>)
    if (incx == 1 && incy == 1 && made_once<has_wide_registers>()) return add_multiple(n, alpha, x, y);
#endif
  for_each_pair(n, x, incx, y, incy, [=](const auto& a, auto& b) { b = multiply_add(alpha, a, b); });
}

template <class T>
void orvo_blas_xaxpby(int64_t n, T alpha, const T* x, int64_t incx, T beta, T* y, int64_t incy) {
  const T zero = 0;
  if (alpha == zero && beta == zero)
    orvo_blas_xcopy(n, &zero, 0, y, incy);
  else if (alpha == zero)
    multiply(n, beta, y, incy, y, incy);
  else if (beta == zero)
    multiply(n, alpha, x, incx, y, incy);
  else
    for_each_pair(n, x, incx, y, incy, [=](const auto& a, auto& b) { b = multiply_add(alpha, a, beta * b); });
}

template <class T, class S>
void orvo_blas_xscal(int64_t n, S alpha, T* x, int64_t incx) {
  if (incx > 0) multiply(n, alpha, x, incx, x, incx);
}

template <class T>
void orvo_blas_xcopy(int64_t n, const T* x, int64_t incx, T* y, int64_t incy) {
  for_each_pair(n, x, incx, y, incy, [](const auto& a, auto& b) { move_bits(a, b); });
}

template <class T>
void orvo_blas_xswap(int64_t n, T* x, int64_t incx, T* y, int64_t incy) {
  for_each_pair(n, x, incx, y, incy, [](auto& a, auto& b) {
    const auto former = a;
    move_bits(b, a);
    move_bits(former, b);
  });
}

template <class T, class S>
void orvo_blas_xrot(int64_t n, T* x, int64_t incx, T* y, int64_t incy, real_of<T> c, S s) {
  for_each_pair(n, x, incx, y, incy, [=, t = -conjugate(s)](auto& a, auto& b) {
    const auto rotated = multiply_add(c, a, s * b);
    b = multiply_add(c, b, t * a);
    a = rotated;
  });
}

template <class T>
void orvo_blas_xrotm(int64_t n, T* x, int64_t incx, T* y, int64_t incy, const T* param) {
  const T flag = param[0];
  if (flag == -2) return;
  T h11 = param[1], h21 = param[2], h12 = param[3], h22 = param[4];
  if (!(flag < 0)) {
    if (flag == 0)
      h11 = h22 = 1;
    else {
      h12 = 1;
      h21 = -1;
    }
  }
  for_each_pair(n, x, incx, y, incy, [=](auto& a, auto& b) {
    const auto rotated = multiply_add(h11, a, h12 * b);
    b = multiply_add(h22, b, h21 * a);
    a = rotated;
  });
}

#define INSTANTIATE(p, T)                                                        \
  template void orvo_blas_xaxpy(int64_t, T, const T*, int64_t, T*, int64_t);     \
  template void orvo_blas_xaxpby(int64_t, T, const T*, int64_t, T, T*, int64_t); \
  template void orvo_blas_xscal(int64_t, T, T*, int64_t);                        \
  template void orvo_blas_xcopy(int64_t, const T*, int64_t, T*, int64_t);        \
  template void orvo_blas_xswap(int64_t, T*, int64_t, T*, int64_t);              \
  template void orvo_blas_xrot(int64_t, T*, int64_t, T*, int64_t, real_of<T>, T);
ORVO_FOR_EACH_PRECISION(INSTANTIATE)
#define INSTANTIATE_REAL(p, T) template void orvo_blas_xrotm(int64_t, T*, int64_t, T*, int64_t, const T*);
ORVO_FOR_EACH_REAL(INSTANTIATE_REAL)
#define INSTANTIATE_COMPLEX(p, T)                                  \
  template void orvo_blas_xscal(int64_t, real_of<T>, T*, int64_t); \
  template void orvo_blas_xrot(int64_t, T*, int64_t, T*, int64_t, real_of<T>, real_of<T>);
ORVO_FOR_EACH_COMPLEX(INSTANTIATE_COMPLEX)
