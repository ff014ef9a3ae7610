// The sequential routines that form and apply the Q of an orthogonal factorization, with the arguments of the published
// ones, scalars by value. Each stands for its four kinds, and for the complex forms (ungqr, unmqr) too. The arguments
// must be legal.
#pragma once

#include "core/types.hpp"

namespace orvo {

/// The factorization that has left the reflectors
enum class reflector_kind { qr, lq, ql, rq };

/// On so few columns a block of reflectors takes longer than one after the other, for its triangular factor.
inline constexpr int64_t few_vectors = 4;

}  // namespace orvo

/// A = Q, one reflector after the other: org2r, orgl2, org2l, orgr2
template <class T>
ORVO_CORE_API void orvo_lapack_org2(orvo::reflector_kind kind, int64_t m, int64_t n, int64_t k, T* a, int64_t lda,
                                    const T* tau, T* work);
/// The same by blocks, as far as lwork allows: orgqr, orglq, orgql, orgrq
template <class T>
ORVO_CORE_API void orvo_lapack_xorg(orvo::reflector_kind kind, int64_t m, int64_t n, int64_t k, T* a, int64_t lda,
                                    const T* tau, T* work, int64_t lwork);

// These two change A while they run, and restore it.

/// C = op(Q) C or C op(Q), one reflector after the other: orm2r, orml2, orm2l, ormr2
template <class T>
ORVO_CORE_API void orvo_lapack_orm2(orvo::reflector_kind kind, char side, char trans, int64_t m, int64_t n, int64_t k,
                                    T* a, int64_t lda, const T* tau, T* c, int64_t ldc, T* work);
/// The same by blocks, as far as lwork allows, where that is faster: ormqr, ormlq, ormql, ormrq
template <class T>
ORVO_CORE_API void orvo_lapack_xorm(orvo::reflector_kind kind, char side, char trans, int64_t m, int64_t n, int64_t k,
                                    T* a, int64_t lda, const T* tau, T* c, int64_t ldc, T* work, int64_t lwork);
