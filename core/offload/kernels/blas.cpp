// The matrix-matrix operations on a card: one call of the sequential kernel each.
#include "core/blas/level3.hpp"
#include "core/offload/kernel_args.hpp"
#include "core/offload/kernels/table.hpp"

namespace orvo::offload {
namespace {

/// op(X) of rows x cols elements
template <class T>
const T* operand(const soft_card& card, card_address address, char trans, int64_t rows, int64_t cols, int64_t ld) {
  // A transposed operand is stored the other way round: for an op(A) of 100 x 64 with 'T' or 'C',
  // the buffer must hold 64 x 100 elements, and ld goes with the 64.
  return upper(trans) == 'N' ? card.block<T>(address, rows, cols, ld) : card.block<T>(address, cols, rows, ld);
}

template <class T>
bool gemm(soft_card& card, const orvo_blas_ao_gemm_kernel_args<T>& p, const card_address* buffers) {
  const T* const a = operand<T>(card, buffers[0], p.transa_op, p.m, p.k, p.lda);
  const T* const b = operand<T>(card, buffers[1], p.transb_op, p.k, p.n, p.ldb);
  T* const c = card.block<T>(buffers[2], p.m, p.n, p.ldc);
  // The operands are checked before the product starts, so a refusal leaves C as it was.
  if (!a || !b || !c) return false;
  orvo_blas_xgemm(p.transa_op, p.transb_op, p.m, p.n, p.k, p.alpha, a, p.lda, b, p.ldb, p.beta, c, p.ldc);
  return true;
}

template <class T>
const T* square(const soft_card& card, const orvo_blas_ao_kernel_args<T>& p, card_address address) {
  // A's order follows the side it multiplies from: with m = 100 and n = 30 it is 100 for 'L' and
  // 30 for 'R'.
  const int64_t order = upper(p.side) == 'L' ? p.m : p.n;
  return card.block<T>(address, order, order, p.lda);
}

template <class T>
bool symm(soft_card& card, const orvo_blas_ao_kernel_args<T>& p, const card_address* buffers) {
  const T* const a = square(card, p, buffers[0]);
  const T* const b = card.block<T>(buffers[1], p.m, p.n, p.ldb);
  T* const c = card.block<T>(buffers[2], p.m, p.n, p.ldc);
  if (!a || !b || !c) return false;
  orvo_blas_xsymm(p.side, p.uplo, p.m, p.n, p.alpha, a, p.lda, b, p.ldb, p.beta, c, p.ldc);
  return true;
}

// One body for both operations, which differ just in the routine. B is overwritten with the
// result, so beta and ldc of the argument block aren't read.
template <class T, auto routine>
bool triangular(soft_card& card, const orvo_blas_ao_kernel_args<T>& p, const card_address* buffers) {
  const T* const a = square(card, p, buffers[0]);
  T* const b = card.block<T>(buffers[1], p.m, p.n, p.ldb);
  if (!a || !b) return false;
  // uplo comes before transa here, the reverse of their order in the argument block. Both are
  // chars, so the compiler wouldn't notice a swap.
  routine(p.side, p.uplo, p.transa, p.diag, p.m, p.n, p.alpha, a, p.lda, b, p.ldb);
  return true;
}

template <class T>
constexpr auto trmm = triangular<T, orvo_blas_xtrmm<T>>;
template <class T>
constexpr auto trsm = triangular<T, orvo_blas_xtrsm<T>>;

// The number after each function matches the buffers that it indexes: A, B, C for gemm and symm,
// A, B for the triangular ones.
#define KERNELS(p, T)                                                                          \
  make_kernel<orvo_blas_ao_gemm_kernel_args<T>, gemm<T>, 3>("orvo_blas_" #p "gemm_ao_worker"), \
      make_kernel<orvo_blas_ao_kernel_args<T>, symm<T>, 3>("orvo_blas_" #p "symm_ao_worker"),  \
      make_kernel<orvo_blas_ao_kernel_args<T>, trmm<T>, 2>("orvo_blas_" #p "trmm_ao_worker"),  \
      make_kernel<orvo_blas_ao_kernel_args<T>, trsm<T>, 2>("orvo_blas_" #p "trsm_ao_worker"),
constexpr card_kernel kernels[] = {ORVO_FOR_EACH_PRECISION(KERNELS)};

}  // namespace

std::span<const card_kernel> blas_kernels() { return kernels; }

}  // namespace orvo::offload
