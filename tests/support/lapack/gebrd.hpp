// A whole reduction to bidiagonal form over the exported panel, for tests and benchmarks.
#pragma once

#include <algorithm>
#include <vector>

#include "core/types.hpp"

namespace orvo::test {

/// As the published gebrd, but the reflectors' ones stay in A. labrd and gemm are the exported routines of T.
template <class T, class Labrd, class Gemm>
void gebrd(Labrd* labrd, Gemm* gemm, int64_t m, int64_t n, int64_t block, T* a, int64_t lda, real_of<T>* d,
           real_of<T>* e, T* tauq, T* taup) {
  std::vector<T> x(m * block), y(n * block);
  const T one = 1;
  const T minus_one = -1;
  for (int64_t i = 0; i < std::min(m, n); i += block) {
    int64_t rows = m - i;
    int64_t columns = n - i;
    const int64_t nb = std::min({block, rows, columns});
    T* panel = a + i + i * lda;
    labrd(&rows, &columns, &nb, panel, &lda, d + i, e + i, tauq + i, taup + i, x.data(), &m, y.data(), &n);
    rows -= nb;
    columns -= nb;
    if (rows == 0 || columns == 0) return;
    // A -= V Y^H + X U
    T* rest = panel + nb + nb * lda;
    gemm("N", "C", &rows, &columns, &nb, &minus_one, panel + nb, &lda, y.data() + nb, &n, &one, rest, &lda);
    gemm("N", "N", &rows, &columns, &nb, &minus_one, x.data() + nb, &m, panel + nb * lda, &lda, &one, rest, &lda);
  }
}

}  // namespace orvo::test
