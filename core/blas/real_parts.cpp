/*
 * Takes complex matrices apart into real ones and puts a complex result together from real
 * products. The caller splits the factors, multiplies the parts itself and joins the products; the
 * number of parts decides between the plain and the three-product form.
 */
#include "core/blas/real_parts.hpp"

using namespace orvo;

template <class T>
void orvo_blas_split_parts(int64_t parts, int64_t rows, int64_t cols, const T* x, int64_t ldx, bool conj,
                           real_of<T>* real, int64_t ld, int64_t distance) {
  const real_of<T> sign = conj ? -1 : 1;
  for (int64_t j = 0; j < cols; ++j) {
    // A std::complex array may be read as pairs of reals: element i has its real part at 2 * i,
    // its imaginary part behind it.
    const auto* __restrict from = reinterpret_cast<const real_of<T>*>(x + j * ldx);
    // The parts must not overlap, so distance has to span a whole part, at least (cols - 1) * ld +
    // rows.
    auto* __restrict re = real + j * ld, * __restrict im = re + distance, * __restrict sum = im + distance;
    if (parts == 2)
      for (int64_t i = 0; i < rows; ++i) {
        re[i] = from[2 * i];
        im[i] = sign * from[2 * i + 1];
      }
    else
      for (int64_t i = 0; i < rows; ++i) {
        // The sign goes in before the sum, so a conjugated 1 + 2i gives 1, -2 and -1.
        const real_of<T> r = from[2 * i], s = sign * from[2 * i + 1];
        re[i] = r;
        im[i] = s;
        sum[i] = r + s;
      }
  }
}

namespace {

template <class T, class Value>
void join(int64_t rows, int64_t cols, T alpha, Value&& value, T beta, T* c, int64_t ldc) {
  for (int64_t j = 0; j < cols; ++j) {
    T* to = c + j * ldc;
    for (int64_t i = 0; i < rows; ++i) to[i] = alpha * value(i, j) + scaled(beta, to[i]);
  }
}

}  // namespace

template <class T>
void orvo_blas_join_parts(int64_t products, int64_t rows, int64_t cols, T alpha, const real_of<T>* t1, int64_t ld,
                          int64_t distance, T beta, T* c, int64_t ldc) {
  // With two products t3 is never read.
  const real_of<T>*t2 = t1 + distance, *t3 = t2 + distance;
  if (products == 2)
    join(
        rows, cols, alpha, [=](int64_t i, int64_t j) { return T(t1[i + j * ld], t2[i + j * ld]); }, beta, c, ldc);
  else
    join(
        rows, cols, alpha,
        [=](int64_t i, int64_t j) {
          const real_of<T> x = t1[i + j * ld], y = t2[i + j * ld];
          // For (1 + 2i)(3 + 4i) the products are 3, 8 and 3 * 7 = 21, which gives 3 - 8 = -5 and
          // 21 - 3 - 8 = 10.
          return T(x - y, t3[i + j * ld] - x - y);
        },
        beta, c, ldc);
}

#define INSTANTIATE(p, T)                                                                                       \
  template void orvo_blas_split_parts(int64_t, int64_t, int64_t, const T*, int64_t, bool, real_of<T>*, int64_t, \
                                      int64_t);                                                                 \
  template void orvo_blas_join_parts(int64_t, int64_t, int64_t, T, const real_of<T>*, int64_t, int64_t, T, T*, int64_t);
ORVO_FOR_EACH_COMPLEX(INSTANTIATE)
