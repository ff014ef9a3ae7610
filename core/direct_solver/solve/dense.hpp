// The dense operations of a solve. Most panels are tiny, and for those a call of the BLAS costs more than their
// arithmetic: these choose between the BLAS and loops.
#pragma once

#include "core/direct_solver/kernels/pivots.hpp"
#include "core/direct_solver/solve/rows.hpp"

namespace orvo::pds {

template <class T>
struct dense_block {
  const T* a;
  int64_t lda, rows, columns;
};

/// The sum of a(i) x(i), a conjugated or not, in as many partial sums as fill two vector registers
template <bool Conjugate, class T>
T column_product(int64_t n, const T* a, const T* x) {
  constexpr int64_t lanes = 64 / sizeof(T);
  T sum = 0;
  int64_t i = 0;
  if (n >= lanes) {
    T sums[lanes] = {};
    for (; i + lanes <= n; i += lanes)
      for (int64_t lane = 0; lane < lanes; ++lane) sums[lane] += mirrored(Conjugate, a[i + lane]) * x[i + lane];
    for (const T part : sums) sum += part;
  }
  for (; i < n; ++i) sum += mirrored(Conjugate, a[i]) * x[i];
  return sum;
}

/// x = op(A)^-1 x for a triangle of order w, with the letters of trsm
template <class T>
ORVO_CORE_API void solve_triangle(char uplo, char trans, char diag, int64_t w, const T* a, int64_t lda, rhs_block<T> x);

/// y = A x; the columns of y lie one after the other.
template <class T>
ORVO_CORE_API void multiply_block(const dense_block<T>& a, rhs_block<T> x, T* y);

/// x -= A^T y, or A^H y if `trans` is 'C'
template <class T>
ORVO_CORE_API void subtract_mirrored_product(char trans, const dense_block<T>& a, const T* y, rhs_block<T> x);

}  // namespace orvo::pds
