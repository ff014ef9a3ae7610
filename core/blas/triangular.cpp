// Triangular multiply and solve: halved along the diagonal of A, so that most of the work is in the general product
// between the halves. OpenBLAS computes the small triangles that are left.
#include "core/blas/level3.hpp"
#include "core/blas/openblas.hpp"
#include "core/blas/refused.hpp"
#include "core/range.hpp"

using orvo::range;

namespace {

template <class T>
struct triangular_call {
  orvo::triangular_routine<T>* routine;  // of OpenBLAS
  char side, uplo, transa, diag;
  int64_t m, n;
  const T* a;
  int64_t lda;
  T* b;
  int64_t ldb;

  bool left = orvo::upper(side) == 'L';
  bool plain = orvo::upper(transa) == 'N';
  bool upper = (orvo::upper(uplo) == 'U') == plain;  // op(A)
  /// Whether blocks of B contribute to those behind them, as the rows do in op(A) B with op(A) lower. Otherwise to
  /// those before.
  bool forward = left != upper;

  range order() const { return {0, left ? m : n}; }
  T* block(int64_t i) const { return left ? b + i : b + i * ldb; }

  void leaf(range r, T alpha) const {
    const int64_t rows = left ? r.size() : m, columns = left ? n : r.size();
    routine(&side, &uplo, &transa, &diag, &rows, &columns, &alpha, a + r.first * (lda + 1), &lda, block(r.first), &ldb);
  }
  /// B(to) = alpha op(A)(to, from) B(from) + beta B(to), or alpha B(from) op(A)(from, to) + beta B(to)
  void update(range to, range from, T alpha, T beta) const {
    const range r = left ? to : from, s = left ? from : to;
    const T* const rectangle = plain ? a + r.first + s.first * lda : a + s.first + r.first * lda;
    if (left)
      orvo_blas_xgemm(transa, 'N', to.size(), n, from.size(), alpha, rectangle, lda, block(from.first), ldb, beta,
                      block(to.first), ldb);
    else
      orvo_blas_xgemm('N', transa, m, to.size(), from.size(), alpha, block(from.first), ldb, rectangle, lda, beta,
                      block(to.first), ldb);
  }

  void solve(range r, T alpha) const {
    if (r.size() <= smallest) return leaf(r, alpha);
    const auto [from, to] = halves(r);
    solve(from, alpha);
    update(to, from, T(-1), alpha);
    solve(to, T(1));
  }
  void multiply(range r, T alpha) const {
    if (r.size() <= smallest) return leaf(r, alpha);
    const auto [from, to] = halves(r);
    multiply(to, alpha);
    update(to, from, alpha, T(1));
    multiply(from, alpha);
  }

 private:
  static constexpr int64_t smallest = 32;
  /// The half that contributes to the other, and the other
  std::pair<range, range> halves(range r) const {
    const int64_t middle = r.first + orvo::round_up(r.size() / 2, smallest);
    const range head{r.first, middle}, tail{middle, r.last};
    return forward ? std::pair{head, tail} : std::pair{tail, head};
  }
};

}  // namespace

template <class T>
void orvo_blas_xtrmm(char side, char uplo, char transa, char diag, int64_t m, int64_t n, T alpha, const T* a,
                     int64_t lda, T* b, int64_t ldb) {
  const triangular_call<T> call{
      orvo::blas_routines<T>::trmm, side, uplo, orvo::known_trans(transa), diag, m, n, a, lda, b, ldb};
  if (alpha == T(0) || orvo::refused_by_trmm(side, uplo, transa, diag, m, n, lda, ldb))
    return call.leaf(call.order(), alpha);
  call.multiply(call.order(), alpha);
}

template <class T>
void orvo_blas_xtrsm(char side, char uplo, char transa, char diag, int64_t m, int64_t n, T alpha, const T* a,
                     int64_t lda, T* b, int64_t ldb) {
  const triangular_call<T> call{
      orvo::blas_routines<T>::trsm, side, uplo, orvo::known_trans(transa), diag, m, n, a, lda, b, ldb};
  if (alpha == T(0) || orvo::refused_by_trmm(side, uplo, transa, diag, m, n, lda, ldb))
    return call.leaf(call.order(), alpha);
  call.solve(call.order(), alpha);
}

#define INSTANTIATE(p, T)                                                                                     \
  template void orvo_blas_xtrmm(char, char, char, char, int64_t, int64_t, T, const T*, int64_t, T*, int64_t); \
  template void orvo_blas_xtrsm(char, char, char, char, int64_t, int64_t, T, const T*, int64_t, T*, int64_t);
ORVO_FOR_EACH_PRECISION(INSTANTIATE)
