// Cholesky by halves, so that nearly all work is done by the matrix-matrix kernels:
//
//     A11            L11 L11^H = A11
//     A21 A22        L21 = A21 L11^-H,   L22 L22^H = A22 - L21 L21^H
#include "core/lapack/cholesky/cholesky.hpp"

#include <algorithm>

#include "core/blas/level3.hpp"
#include "core/lapack/basics.hpp"
#include "core/lapack/routines.hpp"
#include "core/registers.hpp"

ORVO_LAPACK_ROUTINE(pptrf, void(char uplo, int64_t n, T* ap, int64_t* info))

using namespace orvo;

namespace {

/// A block of up to this order is factored column by column.
constexpr int64_t leaf = 32;

/// A small block as a lower triangle with whole registers in every column
template <class T>
struct leaf_block {
  static constexpr int64_t group = 2 * pack<T>::size;  // rows that are updated together
  int64_t n;
  union {                         // or complex numbers would all be set to zero first
    alignas(64) T l[leaf][leaf];  // l[column][row]
  };
  real_of<T> diagonal[leaf];  // apart: a number stored into a column would hold up the next load of its register

  leaf_block(bool upper, int64_t order, const T* a, int64_t lda) : n(order) {
    for (int64_t j = 0; j < n; ++j) {
      // the two groups that the column fills only in part
      std::fill_n(l[j] + j / group * group, group, T(0));
      std::fill_n(l[j] + (n - 1) / group * group, group, T(0));
      for (int64_t i = j; i < n; ++i) l[j][i] = upper ? conjugate(a[j + i * lda]) : a[i + j * lda];
    }
  }

  void store(bool upper, int64_t columns, T* a, int64_t lda) const {
    for (int64_t j = 0; j < columns; ++j) {
      a[j + j * lda] = diagonal[j];
      if (upper)
        for (int64_t i = j + 1; i < n; ++i) a[j + i * lda] = conjugate(l[j][i]);
      else
        for (int64_t i = j + 1; i < n; ++i) a[i + j * lda] = l[j][i];
    }
  }

  /// L(j:, j) -= L(j:, :j) L(j, :j)^H. The rows above j that share a register with it come out meaningless.
  void update_column(int64_t j) {
    for (int64_t i = j / group * group; i < n; i += group) {
      auto top = pack<T>::load(l[j] + i);
      auto bottom = pack<T>::load(l[j] + i + pack<T>::size);
      for (int64_t k = 0; k < j; ++k) {
        const T factor = -conjugate(l[k][j]);
        top = multiply_add(factor, pack<T>::load_once(l[k] + i), top);
        bottom = multiply_add(factor, pack<T>::load_once(l[k] + i + pack<T>::size), bottom);
      }
      top.store(l[j] + i);
      bottom.store(l[j] + i + pack<T>::size);
    }
  }

  int64_t factor() {
    for (int64_t j = 0; j < n; ++j) {
      update_column(j);
      const real_of<T> pivot = std::real(l[j][j]);
      if (!(pivot > 0)) {
        diagonal[j] = pivot;
        return j + 1;
      }
      const real_of<T> root = std::sqrt(pivot);
      const real_of<T> reciprocal = 1 / root;
      for (int64_t i = j / group * group; i < n; i += pack<T>::size)
        (reciprocal * pack<T>::load(l[j] + i)).store(l[j] + i);
      diagonal[j] = root;
    }
    return 0;
  }
};

template <class T>
[[gnu::noinline]] int64_t factor_leaf(bool upper, int64_t n, T* a, int64_t lda) {
  leaf_block<T> block(upper, n, a, lda);
  const int64_t info = block.factor();
  block.store(upper, info == 0 ? n : info, a, lda);
  return info;
}

/// A tiny matrix, in place: it would hardly fill a register. x(i, j) = a[i row + j column] is L(i, j) or U(j, i).
template <class T>
int64_t factor_tiny(int64_t n, T* a, int64_t row, int64_t column) {
  for (int64_t j = 0; j < n; ++j) {
    T* const x = a + j * column;  // x(i, j) -= sum over k of x(i, k) conj(x(j, k))
    for (int64_t k = 0; k < j; ++k) {
      const T factor = conjugate(a[j * row + k * column]);
      for (int64_t i = j; i < n; ++i) x[i * row] -= a[i * row + k * column] * factor;
    }
    const real_of<T> pivot = std::real(x[j * row]);
    x[j * row] = pivot;
    if (!(pivot > 0)) return j + 1;
    const real_of<T> root = std::sqrt(pivot), reciprocal = 1 / root;
    x[j * row] = root;
    for (int64_t i = j + 1; i < n; ++i) x[i * row] *= reciprocal;
  }
  return 0;
}

template <class T>
int64_t factor_by_halves(bool upper, int64_t n, T* a, int64_t lda) {
  constexpr int64_t tiny = 10;
  if (n <= tiny) return upper ? factor_tiny(n, a, lda, 1) : factor_tiny(n, a, 1, lda);
  if (n <= leaf) return factor_leaf(upper, n, a, lda);
  const int64_t n1 = round_up(n / 2, 8);
  const int64_t n2 = n - n1;
  if (const int64_t info = factor_by_halves(upper, n1, a, lda)) return info;
  T* a22 = a + n1 + n1 * lda;
  if (upper) {
    orvo_blas_xtrsm('L', 'U', 'C', 'N', n1, n2, T(1), a, lda, a + n1 * lda, lda);
    orvo_blas_xherk('U', 'C', n2, n1, -1, a + n1 * lda, lda, 1, a22, lda);
  } else {
    orvo_blas_xtrsm('R', 'L', 'C', 'N', n2, n1, T(1), a, lda, a + n1, lda);
    orvo_blas_xherk('L', 'N', n2, n1, -1, a + n1, lda, 1, a22, lda);
  }
  const int64_t info = factor_by_halves(upper, n2, a22, lda);
  return info == 0 ? 0 : n1 + info;
}

}  // namespace

template <class T>
int64_t orvo_lapack_xpotrf(char uplo, int64_t n, T* a, int64_t lda) {
  return factor_by_halves(upper(uplo) == 'U', n, a, lda);
}

template <class T>
bool orvo_lapack_potrf_local(char uplo, int64_t n, T* a, int64_t lda, int64_t& info, int64_t thread, int64_t offset) {
  info = orvo_lapack_xpotrf(uplo, n, a, lda);
  return asked_to_stop<T>("POTRF", thread, offset + n);
}

template <class T>
int64_t orvo_lapack_xpptrf(char uplo, int64_t n, T* ap) {
  int64_t info;
  archive::pptrf<T>(uplo, n, ap, &info);
  return info;
}

#define INSTANTIATE(p, T)                                          \
  template int64_t orvo_lapack_xpptrf(char, int64_t, T*);          \
  template int64_t orvo_lapack_xpotrf(char, int64_t, T*, int64_t); \
  template bool orvo_lapack_potrf_local(char, int64_t, T*, int64_t, int64_t&, int64_t, int64_t);
ORVO_FOR_EACH_PRECISION(INSTANTIATE)
