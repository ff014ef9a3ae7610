// What the drivers of symmetric and Hermitian products, C = alpha A B + beta C or alpha B A + beta C, have in common.
#pragma once

#include "blas/level3/one_sided/one_sided.hpp"
#include "core/blas/level3.hpp"

template <class T>
using symmetric_function = void(char side, char uplo, int64_t m, int64_t n, T alpha, const T* a, int64_t lda,
                                const T* b, int64_t ldb, T beta, T* c, int64_t ldc);

/// The call in records, which keep the addresses of the two letters. `op` is symm or hemm.
template <class T>
one_sided_call<T> describe_symmetric(blas_op op, const char& side, const char& uplo, int64_t m, int64_t n, T alpha,
                                     const T* a, int64_t lda, const T* b, int64_t ldb, T beta, T* c, int64_t ldc,
                                     int64_t budget) {
  const int64_t order = orvo::upper(side) == 'L' ? m : n;
  return {{{op, &side, &uplo, nullptr, nullptr, nullptr, alpha, beta},
           orvo_blas_describe_plain(a, order, order, lda, orvo_blas_triangle_kind(uplo)),
           orvo_blas_describe_plain(b, m, n, ldb, 0),
           orvo_blas_describe_plain(c, m, n, ldc, 0),
           budget}};
}

/// The block r of C: a product with the rectangle of A before the diagonal, one with the block on it and one with the
/// rectangle behind it. beta goes to the first. multiply(call) runs the block on the diagonal, a symmetric product.
template <class T, class Multiply>
void symmetric_block(one_sided_call<T> call, orvo::range r, Multiply&& multiply) {
  const orvo::range before{0, r.first}, behind{r.last, call.order()};
  if (r.empty()) return;
  call.update(orvo_blas_xgemm<T>, r, before, call.params.alpha, call.params.beta);
  if (!before.empty()) call.params.beta = T(1);
  multiply(call.diagonal_block(r));
  call.update(orvo_blas_xgemm<T>, r, behind, call.params.alpha, T(1));
}
