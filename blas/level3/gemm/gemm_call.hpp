// The arguments of a general product, for the drivers that cut it into plain blocks.
#pragma once

#include "core/range.hpp"
#include "core/types.hpp"

template <class T>
struct gemm_call {
  char transa, transb;
  int64_t m, n, k;
  T alpha;
  const T* a;
  int64_t lda;
  const T* b;
  int64_t ldb;
  T beta;
  T* c;
  int64_t ldc;

  /// Elements of op(A) and op(B)
  const T* a_at(int64_t row, int64_t depth) const {
    return a + (orvo::upper(transa) == 'N' ? row + depth * lda : depth + row * lda);
  }
  const T* b_at(int64_t depth, int64_t column) const {
    return b + (orvo::upper(transb) == 'N' ? depth + column * ldb : column + depth * ldb);
  }
  /// C(rows, columns) and one range of the depth as a product of its own. Only the first range brings beta.
  gemm_call block(orvo::range rows, orvo::range columns, orvo::range depth) const {
    return {transa,
            transb,
            rows.size(),
            columns.size(),
            depth.size(),
            alpha,
            a_at(rows.first, depth.first),
            lda,
            b_at(depth.first, columns.first),
            ldb,
            depth.first == 0 ? beta : T(1),
            c + rows.first + columns.first * ldc,
            ldc};
  }
  /// C(rows, columns) = alpha op(A)(rows, depth) op(B)(depth, columns) + beta C. A block of C meets the depths in
  /// ascending order: the first brings beta. Packed blocks, where given, replace the operands.
  void multiply(orvo::range rows, orvo::range columns, orvo::range depth, const T* packed_a = nullptr,
                const T* packed_b = nullptr) const;
};
