// Sequential solves with a matrix that is factored or triangular, with the arguments of the published routines, scalars
// by value. X overwrites B and the factors are only read, so several threads may solve for different columns of B at
// once. The arguments must be legal. The triangular solves return the position, from 1, of the first zero on the
// diagonal, and then leave B as it is; else 0.
#pragma once

#include "core/types.hpp"

namespace orvo {

/// What the triangle that isn't stored holds. For real numbers the two are the same.
enum class symmetry { symmetric, hermitian };

}  // namespace orvo

template <class T>
ORVO_CORE_API void orvo_lapack_xgbtrs(char trans, int64_t n, int64_t kl, int64_t ku, int64_t nrhs, const T* ab,
                                      int64_t ldab, const int64_t* ipiv, T* b, int64_t ldb);
template <class T>
ORVO_CORE_API void orvo_lapack_xpbtrs(char uplo, int64_t n, int64_t kd, int64_t nrhs, const T* ab, int64_t ldab, T* b,
                                      int64_t ldb);
template <class T>
ORVO_CORE_API void orvo_lapack_xgttrs(char trans, int64_t n, int64_t nrhs, const T* dl, const T* d, const T* du,
                                      const T* du2, const int64_t* ipiv, T* b, int64_t ldb);
/// For real numbers uplo makes no difference.
template <class T>
ORVO_CORE_API void orvo_lapack_xpttrs(char uplo, int64_t n, int64_t nrhs, const orvo::real_of<T>* d, const T* e, T* b,
                                      int64_t ldb);
/// op(L U) X = B: dl is the subdiagonal of the unit lower L, d and du are the diagonal and the superdiagonal of U.
template <class T>
ORVO_CORE_API void orvo_lapack_ps_xdttrsb(char trans, int64_t n, int64_t nrhs, const T* dl, const T* d, const T* du,
                                          T* b, int64_t ldb);
/// sytrs and hetrs
template <class T>
ORVO_CORE_API void orvo_lapack_xsytrs(orvo::symmetry kind, char uplo, int64_t n, int64_t nrhs, const T* a, int64_t lda,
                                      const int64_t* ipiv, T* b, int64_t ldb);
/// sptrs and hptrs
template <class T>
ORVO_CORE_API void orvo_lapack_xsptrs(orvo::symmetry kind, char uplo, int64_t n, int64_t nrhs, const T* ap,
                                      const int64_t* ipiv, T* b, int64_t ldb);
template <class T>
ORVO_CORE_API void orvo_lapack_xpptrs(char uplo, int64_t n, int64_t nrhs, const T* ap, T* b, int64_t ldb);
template <class T>
ORVO_CORE_API int64_t orvo_lapack_xtbtrs(char uplo, char trans, char diag, int64_t n, int64_t kd, int64_t nrhs,
                                         const T* ab, int64_t ldab, T* b, int64_t ldb);
template <class T>
ORVO_CORE_API int64_t orvo_lapack_xtptrs(char uplo, char trans, char diag, int64_t n, int64_t nrhs, const T* ap, T* b,
                                         int64_t ldb);
