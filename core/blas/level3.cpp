#include "core/blas/level3.hpp"

#include <algorithm>
#include <limits>

#include "core/blas/gemm/gemm_blocked.hpp"
#include "core/blas/openblas.hpp"
#include "core/blas/refused.hpp"
#include "core/serv/made_once.hpp"

using orvo::blas_routines;
using orvo::is_complex;
using orvo::known_trans;
using orvo::real_of;

// With AVX-512 the kernels that OpenBLAS has for small sgemm reach 16 columns of C by offsets of 32 bits: a longer C
// gets its columns one by one. The linker sends every call of sgemm here, also those of the archive's own LAPACK.
extern "C" orvo::gemm_routine<float> __real_sgemm_;
extern "C" void __wrap_sgemm_(const char* transa, const char* transb, const int64_t* m, const int64_t* n,
                              const int64_t* k, const float* alpha, const float* a, const int64_t* lda, const float* b,
                              const int64_t* ldb, const float* beta, float* c, const int64_t* ldc) {
  constexpr int64_t longest = std::numeric_limits<int32_t>::max() / 16, one = 1;
  constexpr double small = 1e6;  // multiplications
  if (*ldc <= longest || static_cast<double>(*m) * *n * *k > small ||
      orvo::refused_by_gemm(*transa, *transb, *m, *n, *k, *lda, *ldb, *ldc))
    return __real_sgemm_(transa, transb, m, n, k, alpha, a, lda, b, ldb, beta, c, ldc);
  const int64_t next = orvo::upper(*transb) == 'N' ? *ldb : 1;
  for (int64_t j = 0; j < *n; ++j)
    __real_sgemm_(transa, transb, m, &one, k, alpha, a, lda, b + j * next, ldb, beta, c + j * *ldc, ldc);
}

template <class T>
void orvo_blas_xgemm(char transa, char transb, int64_t m, int64_t n, int64_t k, T alpha, const T* a, int64_t lda,
                     const T* b, int64_t ldb, T beta, T* c, int64_t ldc) {
  // Up to such an order a product takes less time than to check its arguments here, too.
  constexpr int64_t tiny = 15;
  if ((std::max({m, n, k}) > tiny || alpha == T(0)) && !orvo::refused_by_gemm(transa, transb, m, n, k, lda, ldb, ldc)) {
    if (orvo::gemm_blocked(orvo::gemm_part::all, transa, transb, m, n, k, alpha, a, lda, b, ldb, beta, c, ldc)) return;
    // OpenBLAS's AVX-512 kernels for small matrices multiply by an alpha of 0 too, and a NaN in A would reach C.
    if (alpha == T(0)) k = 0;
  }
  if (k == 0) alpha = T(0);  // they multiply the empty sum, too, and an infinite alpha would make NaN of it
  transa = known_trans(transa);
  transb = known_trans(transb);
  blas_routines<T>::gemm(&transa, &transb, &m, &n, &k, &alpha, a, &lda, b, &ldb, &beta, c, &ldc);
}

/// OpenBLAS 0.3.29 computes gemm3m as gemm. Three products lose the small part of 1 + 1e-20 i, four don't.
template <class T>
static bool openblas_takes_three_products() {
  constexpr int64_t one = 1;
  const T a(1, 1e-20), b(1), alpha(1), beta(0);
  T c(0);
  blas_routines<T>::gemm3m("N", "N", &one, &one, &one, &alpha, &a, &one, &b, &one, &beta, &c, &one);
  return c.imag() != a.imag();
}

template <class T>
bool orvo_blas_three_products_pay(int64_t m, int64_t n, int64_t k) {
  // In smaller matrices it takes longer to pack and add the parts than to compute the fourth product.
  if (std::min({m, n, 4 * k}) < 64) return false;
  const orvo::gemm_kernel<T>* const kernel = orvo::choose_gemm_kernel<T>();
  return (!kernel || kernel->register_bytes < 64) && orvo::made_once<openblas_takes_three_products<T>>();
}

template <class T>
void orvo_blas_xgemm3m(char transa, char transb, int64_t m, int64_t n, int64_t k, T alpha, const T* a, int64_t lda,
                       const T* b, int64_t ldb, T beta, T* c, int64_t ldc) {
  if (!orvo_blas_three_products_pay<T>(m, n, k) && !orvo::refused_by_gemm(transa, transb, m, n, k, lda, ldb, ldc))
    return orvo_blas_xgemm(transa, transb, m, n, k, alpha, a, lda, b, ldb, beta, c, ldc);
  transa = known_trans(transa);
  transb = known_trans(transb);
  blas_routines<T>::gemm3m(&transa, &transb, &m, &n, &k, &alpha, a, &lda, b, &ldb, &beta, c, &ldc);
}

template <class T>
void orvo_blas_xsymm(char side, char uplo, int64_t m, int64_t n, T alpha, const T* a, int64_t lda, const T* b,
                     int64_t ldb, T beta, T* c, int64_t ldc) {
  blas_routines<T>::symm(&side, &uplo, &m, &n, &alpha, a, &lda, b, &ldb, &beta, c, &ldc);
}

template <class T>
void orvo_blas_xhemm(char side, char uplo, int64_t m, int64_t n, T alpha, const T* a, int64_t lda, const T* b,
                     int64_t ldb, T beta, T* c, int64_t ldc) {
  if constexpr (is_complex<T>)
    blas_routines<T>::hemm(&side, &uplo, &m, &n, &alpha, a, &lda, b, &ldb, &beta, c, &ldc);
  else
    orvo_blas_xsymm(side, uplo, m, n, alpha, a, lda, b, ldb, beta, c, ldc);
}

// --- updates of one triangle

/// The letters and the part under which the blocked product computes an update with op(A) op(B), for the operands of
/// which `trans` names the first
struct update_letters {
  orvo::gemm_part part;
  char a, b;
  update_letters(char uplo, char trans, char transposed)
      : part(orvo::upper(uplo) == 'L' ? orvo::gemm_part::lower : orvo::gemm_part::upper),
        a(orvo::upper(trans) == 'N' ? 'N' : transposed),
        b(a == 'N' ? transposed : 'N') {}
};

/// A letter that the symmetric updates of complex matrices refuse
template <class T>
static bool is_hermitian(char trans) {
  return is_complex<T> && orvo::upper(trans) == 'C';
}

/// What the published Hermitian updates do: imaginary parts on the diagonal count as zero, and rounding must leave
/// none.
template <class T>
static void make_diagonal_real(int64_t n, T* c, int64_t ldc) {
  for (int64_t i = 0; i < n; ++i) c[i * (ldc + 1)] = std::real(c[i * (ldc + 1)]);
}

template <class T>
void orvo_blas_xsyrk(char uplo, char trans, int64_t n, int64_t k, T alpha, const T* a, int64_t lda, T beta, T* c,
                     int64_t ldc) {
  const update_letters l(uplo, trans, 'T');
  if (!is_hermitian<T>(trans) && !orvo::refused_by_gemmt(uplo, trans, l.b, n, k, lda, lda, ldc) &&
      orvo::gemm_blocked(l.part, l.a, l.b, n, n, k, alpha, a, lda, a, lda, beta, c, ldc))
    return;
  blas_routines<T>::syrk(&uplo, &trans, &n, &k, &alpha, a, &lda, &beta, c, &ldc);
}

template <class T>
void orvo_blas_xherk(char uplo, char trans, int64_t n, int64_t k, real_of<T> alpha, const T* a, int64_t lda,
                     real_of<T> beta, T* c, int64_t ldc) {
  if constexpr (is_complex<T>) {
    const update_letters l(uplo, trans, 'C');
    if (orvo::upper(trans) != 'T' && !orvo::refused_by_gemmt(uplo, trans, l.b, n, k, lda, lda, ldc) && k > 0 &&
        alpha != 0) {
      if (beta != 0) make_diagonal_real(n, c, ldc);
      if (orvo::gemm_blocked(l.part, l.a, l.b, n, n, k, T(alpha), a, lda, a, lda, T(beta), c, ldc))
        return make_diagonal_real(n, c, ldc);
    }
    blas_routines<T>::herk(&uplo, &trans, &n, &k, &alpha, a, &lda, &beta, c, &ldc);
  } else {
    orvo_blas_xsyrk(uplo, trans, n, k, alpha, a, lda, beta, c, ldc);
  }
}

template <class T>
void orvo_blas_xsyr2k(char uplo, char trans, int64_t n, int64_t k, T alpha, const T* a, int64_t lda, const T* b,
                      int64_t ldb, T beta, T* c, int64_t ldc) {
  const update_letters l(uplo, trans, 'T');
  if (!is_hermitian<T>(trans) && !orvo::refused_by_gemmt(uplo, trans, l.b, n, k, lda, ldb, ldc) &&
      !orvo::refused_by_gemmt(uplo, trans, l.b, n, k, ldb, lda, ldc) &&
      orvo::gemm_blocked(l.part, l.a, l.b, n, n, k, alpha, a, lda, b, ldb, beta, c, ldc)) {
    orvo::gemm_blocked(l.part, l.a, l.b, n, n, k, alpha, b, ldb, a, lda, T(1), c, ldc);
    return;
  }
  blas_routines<T>::syr2k(&uplo, &trans, &n, &k, &alpha, a, &lda, b, &ldb, &beta, c, &ldc);
}

template <class T>
void orvo_blas_xher2k(char uplo, char trans, int64_t n, int64_t k, T alpha, const T* a, int64_t lda, const T* b,
                      int64_t ldb, real_of<T> beta, T* c, int64_t ldc) {
  if constexpr (is_complex<T>)
    blas_routines<T>::her2k(&uplo, &trans, &n, &k, &alpha, a, &lda, b, &ldb, &beta, c, &ldc);
  else
    orvo_blas_xsyr2k(uplo, trans, n, k, alpha, a, lda, b, ldb, beta, c, ldc);
}

#define INSTANTIATE(p, T)                                                                                              \
  template void orvo_blas_xgemm(char, char, int64_t, int64_t, int64_t, T, const T*, int64_t, const T*, int64_t, T, T*, \
                                int64_t);                                                                              \
  template void orvo_blas_xsymm(char, char, int64_t, int64_t, T, const T*, int64_t, const T*, int64_t, T, T*,          \
                                int64_t);                                                                              \
  template void orvo_blas_xhemm(char, char, int64_t, int64_t, T, const T*, int64_t, const T*, int64_t, T, T*,          \
                                int64_t);                                                                              \
  template void orvo_blas_xsyrk(char, char, int64_t, int64_t, T, const T*, int64_t, T, T*, int64_t);                   \
  template void orvo_blas_xherk(char, char, int64_t, int64_t, real_of<T>, const T*, int64_t, real_of<T>, T*, int64_t); \
  template void orvo_blas_xsyr2k(char, char, int64_t, int64_t, T, const T*, int64_t, const T*, int64_t, T, T*,         \
                                 int64_t);                                                                             \
  template void orvo_blas_xher2k(char, char, int64_t, int64_t, T, const T*, int64_t, const T*, int64_t, real_of<T>,    \
                                 T*, int64_t);
ORVO_FOR_EACH_PRECISION(INSTANTIATE)

#define INSTANTIATE_COMPLEX(p, T)                                                                                    \
  template bool orvo_blas_three_products_pay<T>(int64_t, int64_t, int64_t);                                          \
  template void orvo_blas_xgemm3m(char, char, int64_t, int64_t, int64_t, T, const T*, int64_t, const T*, int64_t, T, \
                                  T*, int64_t);
ORVO_FOR_EACH_COMPLEX(INSTANTIATE_COMPLEX)
