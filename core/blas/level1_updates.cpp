// The kernels that write vectors. Each is one formula over the pairs (x_i, y_i).
#include "core/blas/level1.hpp"
#include "core/registers.hpp"
#include "core/vector_part.hpp"

using namespace orvo;

namespace {

template <class T>
using element = std::remove_const_t<T>;

/// A register that begins with one number
template <class T>
pack<T> alone(const T& x) {
  if constexpr (is_complex<T>)
    return {lanes<real_of<T>>{x.real(), x.imag()}};
  else
    return {lanes<T>{x}};
}

/// formula(x_i, y_i) for i = 0, 1, ..., on whole registers where both vectors are contiguous. What is left at their end
/// is computed in registers, too: the compiler may round a formula for single numbers in other places, and the last bit
/// of an element would depend on where it stands. Vectors of const elements are only read. The formula comes by value:
/// behind a reference the compiler would read its factors again after each store.
template <class X, class Y, class Formula>
void for_each_pair(int64_t n, X* x, int64_t incx, Y* y, int64_t incy, Formula formula) {
  if (n < 1) return;
  if (incx == 1 && incy == 1) {
    constexpr int64_t size = pack<element<X>>::size;
    const X* const end = x + n / size * size;
#pragma GCC unroll 4
    for (; x != end; x += size, y += size) {
      auto a = pack<element<X>>::load(x);
      auto b = pack<element<Y>>::load(y);
      formula(a, b);
      if constexpr (!std::is_const_v<X>) a.store(x);
      if constexpr (!std::is_const_v<Y>) b.store(y);
    }
    for (n %= size; n > 0; --n, ++x, ++y) {
      auto a = alone(*x);
      auto b = alone(*y);
      formula(a, b);
      if constexpr (!std::is_const_v<X>) *x = a[0];
      if constexpr (!std::is_const_v<Y>) *y = b[0];
    }
    return;
  }
  x = first_element(x, n, incx);
  y = first_element(y, n, incy);
  for (; n > 0; --n, x += incx, y += incy) formula(*x, *y);
}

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
  for_each_pair(n, x, incx, y, incy, [=, t = conjugate(s)](auto& a, auto& b) {
    const auto rotated = c * a + s * b;
    b = c * b - t * a;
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
    const auto rotated = h11 * a + h12 * b;
    b = h21 * a + h22 * b;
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
