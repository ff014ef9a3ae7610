// The routines of the OpenBLAS archive, which is hidden inside the core library. blas_routines<T> names those of one
// precision without their letter, so that a kernel is written once:   blas_routines<T>::gemm(&transa, &transb, &m, ...)
#pragma once

#include <cstdint>

#include "core/types.hpp"

namespace orvo {

// Gives templated kernels typed access to the Fortran-style symbols of the archive. The function
// type aliases below fix the argument lists, the first group of macros declares the prefixed C
// symbols with them, and the second stores their addresses as constants in one specialization for
// each element type. The primary template stays undefined, so an element type outside the lists
// fails to compile. Scalars, sizes and letters go by pointer, and integers have 64 bits, which the
// archive's integers must match.
template <class T>
struct blas_routines;

/// OpenBLAS also takes the letter R (conjugated, not transposed), which the published routines refuse.
constexpr char known_trans(char trans) { return is_trans(trans) ? trans : '?'; }

// Argument lists that several routines share. T is the element type, R the type of a scalar factor.
template <class T>
using gemm_routine = void(const char* transa, const char* transb, const int64_t* m, const int64_t* n, const int64_t* k,
                          const T* alpha, const T* a, const int64_t* lda, const T* b, const int64_t* ldb, const T* beta,
                          T* c, const int64_t* ldc);
// Also fits hemm, whose two factors are complex like its elements.
template <class T>
using symm_routine = void(const char* side, const char* uplo, const int64_t* m, const int64_t* n, const T* alpha,
                          const T* a, const int64_t* lda, const T* b, const int64_t* ldb, const T* beta, T* c,
                          const int64_t* ldc);
// Both factors have type R: herk takes them real beside complex elements, since a complex factor
// would spoil the real diagonal of C.
template <class T, class R = T>
using rank_k_routine = void(const char* uplo, const char* trans, const int64_t* n, const int64_t* k, const R* alpha,
                            const T* a, const int64_t* lda, const R* beta, T* c, const int64_t* ldc);
// Only beta has type R. In her2k alpha stays complex, because the second product takes its
// conjugate and the sum is Hermitian all the same.
template <class T, class R = T>
using rank_2k_routine = void(const char* uplo, const char* trans, const int64_t* n, const int64_t* k, const T* alpha,
                             const T* a, const int64_t* lda, const T* b, const int64_t* ldb, const R* beta, T* c,
                             const int64_t* ldc);
// There is neither beta nor C: b is both operand and result, so a caller who still needs the old B
// must copy it first.
template <class T>
using triangular_routine = void(const char* side, const char* uplo, const char* transa, const char* diag,
                                const int64_t* m, const int64_t* n, const T* alpha, const T* a, const int64_t* lda,
                                T* b, const int64_t* ldb);

template <class T>
using dot_routine = T(const int64_t* n, const T* x, const int64_t* incx, const T* y, const int64_t* incy);
// m and n are the sizes of A itself, not of op(A): with m = 3 and n = 2, x has 2 elements for N,
// but 3 for T or C.
template <class T>
using gemv_routine = void(const char* trans, const int64_t* m, const int64_t* n, const T* alpha, const T* a,
                          const int64_t* lda, const T* x, const int64_t* incx, const T* beta, T* y,
                          const int64_t* incy);
// Used for real types only, so a template that names symv doesn't compile for complex ones.
template <class T>
using symv_routine = void(const char* uplo, const int64_t* n, const T* alpha, const T* a, const int64_t* lda,
                          const T* x, const int64_t* incx, const T* beta, T* y, const int64_t* incy);
// Plain and conjugated updates share this type, so the compiler can't notice if geru and gerc are
// swapped.
template <class T>
using ger_routine = void(const int64_t* m, const int64_t* n, const T* alpha, const T* x, const int64_t* incx,
                         const T* y, const int64_t* incy, T* a, const int64_t* lda);
template <class T>
using syr_routine = void(const char* uplo, const int64_t* n, const T* alpha, const T* x, const int64_t* incx, T* a,
                         const int64_t* lda);
template <class T>
using syr2_routine = void(const char* uplo, const int64_t* n, const T* alpha, const T* x, const int64_t* incx,
                          const T* y, const int64_t* incy, T* a, const int64_t* lda);
// x is overwritten and there is no alpha; any scaling is a separate step.
template <class T>
using triangular_vector_routine = void(const char* uplo, const char* trans, const char* diag, const int64_t* n,
                                       const T* a, const int64_t* lda, T* x, const int64_t* incx);
// No lda, since the stored columns follow each other without gaps: for an upper triangle of order
// 3 they start at 0, 1 and 3.
template <class T>
using packed_vector_routine = void(const char* uplo, const char* trans, const char* diag, const int64_t* n, const T* ap,
                                   T* x, const int64_t* incx);

}  // namespace orvo

// The prefix p is pasted before each name, so s gives sgemm_. C linkage carries no argument types:
// a wrong alias here would still link and fail only when called.
#define DECLARE(p, T)                          \
  extern "C" {                                 \
  orvo::gemm_routine<T> p##gemm_;              \
  orvo::symm_routine<T> p##symm_;              \
  orvo::rank_k_routine<T> p##syrk_;            \
  orvo::rank_2k_routine<T> p##syr2k_;          \
  orvo::triangular_routine<T> p##trmm_;        \
  orvo::triangular_routine<T> p##trsm_;        \
  orvo::gemv_routine<T> p##gemv_;              \
  orvo::triangular_vector_routine<T> p##trmv_; \
  orvo::triangular_vector_routine<T> p##trsv_; \
  orvo::packed_vector_routine<T> p##tpmv_;     \
  orvo::packed_vector_routine<T> p##tpsv_;     \
  }
#define DECLARE_REAL(p, T)        \
  extern "C" {                    \
  orvo::dot_routine<T> p##dot_;   \
  orvo::symv_routine<T> p##symv_; \
  orvo::ger_routine<T> p##ger_;   \
  orvo::syr_routine<T> p##syr_;   \
  orvo::syr2_routine<T> p##syr2_; \
  }
// T is already a concrete type when the macro expands, hence value_type without typename.
#define DECLARE_COMPLEX(p, T)                        \
  extern "C" {                                       \
  orvo::ger_routine<T> p##geru_;                     \
  orvo::ger_routine<T> p##gerc_;                     \
  orvo::gemm_routine<T> p##gemm3m_;                  \
  orvo::symm_routine<T> p##hemm_;                    \
  orvo::rank_k_routine<T, T::value_type> p##herk_;   \
  orvo::rank_2k_routine<T, T::value_type> p##her2k_; \
  }
// These declarations must come before the specializations, which take the addresses. A precision
// needs an entry in the real or the complex list too, or its common routines are declared but
// blas_routines has no specialization for it. For complex types ger means geru, the unconjugated
// update.
ORVO_FOR_EACH_PRECISION(DECLARE)
ORVO_FOR_EACH_REAL(DECLARE_REAL)
ORVO_FOR_EACH_COMPLEX(DECLARE_COMPLEX)
#undef DECLARE
#undef DECLARE_REAL
#undef DECLARE_COMPLEX

#define NAME_COMMON(p)                     \
  static constexpr auto gemm = p##gemm_;   \
  static constexpr auto symm = p##symm_;   \
  static constexpr auto syrk = p##syrk_;   \
  static constexpr auto syr2k = p##syr2k_; \
  static constexpr auto trmm = p##trmm_;   \
  static constexpr auto trsm = p##trsm_;   \
  static constexpr auto gemv = p##gemv_;   \
  static constexpr auto trmv = p##trmv_;   \
  static constexpr auto trsv = p##trsv_;   \
  static constexpr auto tpmv = p##tpmv_;   \
  static constexpr auto tpsv = p##tpsv_;
#define NAME_REAL(p, T)                    \
  template <>                              \
  struct orvo::blas_routines<T> {          \
    NAME_COMMON(p)                         \
    static constexpr auto dot = p##dot_;   \
    static constexpr auto symv = p##symv_; \
    static constexpr auto ger = p##ger_;   \
    static constexpr auto syr = p##syr_;   \
    static constexpr auto syr2 = p##syr2_; \
  };
#define NAME_COMPLEX(p, T)                     \
  template <>                                  \
  struct orvo::blas_routines<T> {              \
    NAME_COMMON(p)                             \
    static constexpr auto ger = p##geru_;      \
    static constexpr auto gerc = p##gerc_;     \
    static constexpr auto gemm3m = p##gemm3m_; \
    static constexpr auto hemm = p##hemm_;     \
    static constexpr auto herk = p##herk_;     \
    static constexpr auto her2k = p##her2k_;   \
  };
ORVO_FOR_EACH_REAL(NAME_REAL)
ORVO_FOR_EACH_COMPLEX(NAME_COMPLEX)
#undef NAME_COMMON
#undef NAME_REAL
#undef NAME_COMPLEX
