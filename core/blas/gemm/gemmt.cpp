/*
 * Checks the arguments, offers the product to orvo::gemm_blocked, and if that declines, computes
 * the triangle by recursion. The recursion halves the triangle until its order is at most a tile;
 * the squares between go straight into C through orvo_blas_xgemm, while tiles on the diagonal take
 * a detour through a local buffer.
 */
#include "core/blas/gemm/gemmt.hpp"

#include <algorithm>

#include "core/blas/gemm/gemm_blocked.hpp"
#include "core/blas/level3.hpp"
#include "core/blas/refused.hpp"
#include "core/serv/services.hpp"

namespace {

constexpr int64_t tile = 64;

// The arguments of the whole product, which stay the same throughout the recursion; only positions
// and sizes are passed down.
template <class T>
struct triangle_product {
  bool upper;
  char transa, transb;
  int64_t k;
  T alpha;
  const T* a;
  int64_t lda;
  const T* b;
  int64_t ldb;
  T beta;
  T* c;
  int64_t ldc;

  const T* row_of_a(int64_t i) const { return a + (orvo::upper(transa) == 'N' ? i : i * lda); }
  const T* column_of_b(int64_t j) const { return b + (orvo::upper(transb) == 'N' ? j * ldb : j); }

  /// C(i0 : i0+m, j0 : j0+n)
  void rectangle(int64_t i0, int64_t j0, int64_t m, int64_t n) const {
    orvo_blas_xgemm(transa, transb, m, n, k, alpha, row_of_a(i0), lda, column_of_b(j0), ldb, beta, c + i0 + j0 * ldc,
                    ldc);
  }

  /// The triangle of order n <= tile that begins at (s, s): the whole square, of which one half is kept
  void diagonal_tile(int64_t s, int64_t n) const {
    alignas(64) T square[tile * tile];
    // The product goes to the buffer with beta 0, since orvo_blas_xgemm writes whole rectangles
    // and would overwrite the other half of C. Beta is applied below, to the kept half only.
    orvo_blas_xgemm(transa, transb, n, n, k, alpha, row_of_a(s), lda, column_of_b(s), ldb, T(0), square, tile);
    for (int64_t j = 0; j < n; ++j) {
      T* column = c + s + (s + j) * ldc;
      const T* product = square + j * tile;
      // Rows kept in column j, diagonal included: for j = 2 and n = 5, rows 0 to 2 of an upper
      // triangle, 2 to 4 of a lower one.
      const int64_t first = upper ? 0 : j, last = upper ? j + 1 : n;
      if (beta == T(0))
        std::copy(product + first, product + last, column + first);
      else
        for (int64_t i = first; i < last; ++i) column[i] = product[i] + beta * column[i];
    }
  }

  /// Two triangles of half the order and the square between them
  void triangle(int64_t s, int64_t n) const {
    if (n <= tile) return diagonal_tile(s, n);
    // Rounding makes the first part a multiple of the tile: n = 200 splits into 128 and 72. As n
    // exceeds a tile here, the second part is never empty; n = 65 gives 64 and 1.
    const int64_t half = orvo::round_up(n / 2, tile);
    triangle(s, half);
    if (upper)
      rectangle(s, s + half, half, n - half);
    else
      rectangle(s + half, s, n - half, half);
    triangle(s + half, n - half);
  }
};

}  // namespace

template <class T>
void orvo_blas_xgemmt(char uplo, char transa, char transb, int64_t n, int64_t k, T alpha, const T* a, int64_t lda,
                      const T* b, int64_t ldb, T beta, T* c, int64_t ldc) {
  // This comes before the check, so a negative n returns silently.
  if (n <= 0) return;
  if (const int64_t position = orvo::refused_by_gemmt(uplo, transa, transb, n, k, lda, ldb, ldc)) {
    // The name has no terminating zero; its length is passed instead.
    const char name[] = {orvo::upper(orvo::scalar_traits<T>::letter), 'G', 'E', 'M', 'M', 'T'};
    return orvo_serv_xerbla(name, &position, sizeof name);
  }
  const auto part = orvo::upper(uplo) == 'U' ? orvo::gemm_part::upper : orvo::gemm_part::lower;
  if (orvo::gemm_blocked(part, transa, transb, n, n, k, alpha, a, lda, b, ldb, beta, c, ldc)) return;
  triangle_product<T>{orvo::upper(uplo) == 'U', transa, transb, k, alpha, a, lda, b, ldb, beta, c, ldc}.triangle(0, n);
}

#define INSTANTIATE(p, T)                                                                                            \
  template void orvo_blas_xgemmt(char, char, char, int64_t, int64_t, T, const T*, int64_t, const T*, int64_t, T, T*, \
                                 int64_t);
ORVO_FOR_EACH_PRECISION(INSTANTIATE)
