// The older generation of the matrix-matrix drivers, for a core whose kernels know nothing of the records in
// core/blas/records.hpp. Each function is the whole operation with the letters and sizes of the published routine: it
// decides how many threads the call deserves and hands each a plain slice of the operands. Hosts call them whenever
// orvo_blas_get_kernel_api_version() is not 2.
//
// The general product, orvo_blas_gemm_omp_driver_v1, is declared beside its host in blas/level3/gemm/gemm.hpp.
#pragma once

#include "core/types.hpp"

template <class T>
void orvo_blas_symm_omp_driver_v1(char side, char uplo, int64_t m, int64_t n, T alpha, const T* a, int64_t lda,
                                  const T* b, int64_t ldb, T beta, T* c, int64_t ldc);
/// Complex types only, as every Hermitian operation here
template <class T>
void orvo_blas_hemm_omp_driver_v1(char side, char uplo, int64_t m, int64_t n, T alpha, const T* a, int64_t lda,
                                  const T* b, int64_t ldb, T beta, T* c, int64_t ldc);

template <class T>
void orvo_blas_trmm_omp_driver_v1(char side, char uplo, char transa, char diag, int64_t m, int64_t n, T alpha,
                                  const T* a, int64_t lda, T* b, int64_t ldb);
template <class T>
void orvo_blas_trsm_omp_driver_v1(char side, char uplo, char transa, char diag, int64_t m, int64_t n, T alpha,
                                  const T* a, int64_t lda, T* b, int64_t ldb);

template <class T>
void orvo_blas_gemmt_omp_driver_v1(char uplo, char transa, char transb, int64_t n, int64_t k, T alpha, const T* a,
                                   int64_t lda, const T* b, int64_t ldb, T beta, T* c, int64_t ldc);
template <class T>
void orvo_blas_syrk_omp_driver_v1(char uplo, char trans, int64_t n, int64_t k, T alpha, const T* a, int64_t lda, T beta,
                                  T* c, int64_t ldc);
template <class T>
void orvo_blas_herk_omp_driver_v1(char uplo, char trans, int64_t n, int64_t k, orvo::real_of<T> alpha, const T* a,
                                  int64_t lda, orvo::real_of<T> beta, T* c, int64_t ldc);
template <class T>
void orvo_blas_syr2k_omp_driver_v1(char uplo, char trans, int64_t n, int64_t k, T alpha, const T* a, int64_t lda,
                                   const T* b, int64_t ldb, T beta, T* c, int64_t ldc);
template <class T>
void orvo_blas_her2k_omp_driver_v1(char uplo, char trans, int64_t n, int64_t k, T alpha, const T* a, int64_t lda,
                                   const T* b, int64_t ldb, orvo::real_of<T> beta, T* c, int64_t ldc);
