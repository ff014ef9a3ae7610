// op(A) (X + i Y) = op(A) X + i op(A) Y: half the work of a complex product. The real and the imaginary part of a piece
// of op(B) stand side by side in one real matrix.
#include "core/blas/gemm/gemm_mixed.hpp"

#include "core/blas/gemm/gemmger.hpp"
#include "core/blas/level3.hpp"
#include "core/blas/refused.hpp"
#include "core/range.hpp"
#include "core/serv/work_buffer.hpp"

using namespace orvo;

namespace {

/// parts(l, j) = re op(B)(l, j), parts(l, n + j) = im op(B)(l, j)
template <class T>
void split_parts(char trans, range depth, range columns, const T* b, int64_t ldb, real_of<T>* parts) {
  const int64_t k = depth.size(), n = columns.size();
  const int64_t next_l = trans == 'N' ? 1 : ldb, next_j = trans == 'N' ? ldb : 1;
  const real_of<T> sign = trans == 'C' ? -1 : 1;
  for (int64_t j = 0; j < n; ++j) {
    const T* from = b + depth.first * next_l + (columns.first + j) * next_j;
    real_of<T>*re = parts + j * k, *im = re + n * k;
    for (int64_t l = 0; l < k; ++l) {
      re[l] = from[l * next_l].real();
      im[l] = sign * from[l * next_l].imag();
    }
  }
}

/// C = alpha (re + i im) + C
template <class T>
void add_parts(int64_t m, int64_t n, T alpha, const real_of<T>* parts, T* c, int64_t ldc) {
  for (int64_t j = 0; j < n; ++j) {
    const real_of<T>*re = parts + j * m, *im = re + n * m;
    for (int64_t i = 0; i < m; ++i) c[i + j * ldc] += alpha * T(re[i], im[i]);
  }
}

}  // namespace

template <class T>
void orvo_blas_xgemm_mixed(char transa, char transb, int64_t m, int64_t n, int64_t k, T alpha, const real_of<T>* a,
                           int64_t lda, const T* b, int64_t ldb, T beta, T* c, int64_t ldc) {
  if (m < 1 || n < 1) return;
  if (const int64_t position = refused_by_gemm(transa, transb, m, n, k, lda, ldb, ldc))
    return orvo_serv_xerbla(std::is_same_v<real_of<T>, float> ? "SCGEMM" : "DZGEMM", &position, 6);
  orvo_blas_gemm_mscale(m, n, beta, c, ldc);
  if (k < 1 || alpha == T(0)) return;
  const bool plain_a = upper(transa) == 'N';

  const auto block = [](int64_t total, int64_t limit) { return ceil_div(total, ceil_div(total, limit)); };
  int64_t rows = block(m, 512), cols = block(n, 256), depth = block(k, 512);
  const work_buffer<real_of<T>> memory(2 * (depth + rows) * cols);
  real_of<T> small[2 * (16 + 16) * 16];  // when there is no memory
  if (!memory) rows = cols = depth = 16;
  real_of<T>*const parts_b = memory ? memory.data() : small, *const parts_c = parts_b + 2 * depth * cols;

  in_blocks({0, n}, cols, [&](range j) {
    in_blocks({0, k}, depth, [&](range l) {
      split_parts(upper(transb), l, j, b, ldb, parts_b);
      in_blocks({0, m}, rows, [&](range i) {
        // C(i, j) = alpha A(i, l) B(l, j) + C(i, j)
        const real_of<T>* block_a = a + (plain_a ? i.first + l.first * lda : l.first + i.first * lda);
        orvo_blas_xgemm<real_of<T>>(plain_a ? 'N' : 'T', 'N', i.size(), 2 * j.size(), l.size(), 1, block_a, lda,
                                    parts_b, l.size(), 0, parts_c, i.size());
        add_parts(i.size(), j.size(), alpha, parts_c, c + i.first + j.first * ldc, ldc);
      });
    });
  });
}

#define INSTANTIATE(p, T)                                                                                             \
  template void orvo_blas_xgemm_mixed(char, char, int64_t, int64_t, int64_t, T, const real_of<T>*, int64_t, const T*, \
                                      int64_t, T, T*, int64_t);
ORVO_FOR_EACH_COMPLEX(INSTANTIATE)
