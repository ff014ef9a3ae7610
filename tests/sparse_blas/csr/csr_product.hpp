// One product with a matrix in compressed rows or columns, through its exported name and against the definition
#pragma once

#include <gtest/gtest.h>

#include <cstring>

#include "tests/sparse_blas/dense_reference.hpp"
#include "tests/sparse_blas/overloads.hpp"

namespace orvo::test {

ORVO_SPBLAS_CSR_PRODUCTS(ORVO_SPBLAS_OVERLOAD_FORM)

template <class P>
class csr_product : public ::testing::Test {
 public:
  using T = typename P::value;
  using I = typename P::index;

  /// One product through mv (n = 0: one vector) or mm, from CSR or CSC arrays
  ::testing::AssertionResult check(const sparse_matrix<T>& stored, const letters& l, int64_t n, T alpha, T beta,
                                   bool by_columns = false, row_ends ends = row_ends::shared,
                                   operand<T>* result = nullptr) {
    const auto a = by_columns ? to_csc<I>(stored, l.base(), ends) : to_csr<I>(stored, l.base(), ends);
    const bool transposed = upper(l.transa) != 'N';
    const int64_t in = transposed ? stored.rows : stored.cols, out = transposed ? stored.cols : stored.rows;
    const int64_t columns = std::max<int64_t>(n, 1);
    const auto b = operand<T>::random(in, columns, n > 0 && l.by_rows(), 5);
    auto c = operand<T>::random(out, columns, n > 0 && l.by_rows(), 6, n == 1 ? 0 : 2);  // by rows: leading dimension 1
    if (beta == T(0)) c.memory.fill(nan_value<T>());
    const auto before = c;

    I m = stored.rows, k = stored.cols;
    const I nn = n, ldb = b.memory.ld, ldc = c.memory.ld;
    const char* d = l.matdescra.data();
    // Square matrices themselves have as many rows as there are pointers, whatever the other size is.
    if (!transposed && strchr("SHA", upper(d[0]))) (by_columns ? m : k) = 0;
    const auto mv = [&](auto... arguments) { by_columns ? cscmv(arguments...) : csrmv(arguments...); };
    const auto mm = [&](auto... arguments) { by_columns ? cscmm(arguments...) : csrmm(arguments...); };
    if (n == 0)
      mv(&l.transa, &m, &k, &alpha, d, a.val.data(), a.indx.data(), a.pntrb.data(), a.pntre(), b.ptr(), &beta, c.ptr());
    else
      mm(&l.transa, &m, &nn, &k, &alpha, d, a.val.data(), a.indx.data(), a.pntrb.data(), a.pntre(), b.ptr(), &ldb,
         &beta, c.ptr(), &ldc);
    if (result) *result = c;
    return is_product(c, stored, l, alpha, b, beta, before);
  }
};

}  // namespace orvo::test
