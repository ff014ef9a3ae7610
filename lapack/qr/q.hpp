// Forming and applying Q as the rest of the library calls them: the exported routines with scalars by value. `kind` is
// the end of the name (qr for orgqr and ungqr); the result is the info.
#pragma once

#include "core/lapack/qr/q.hpp"

/// orgqr, orglq, orgql, orgrq
template <class T>
int64_t orvo_lapack_org(orvo::reflector_kind kind, int64_t m, int64_t n, int64_t k, T* a, int64_t lda, const T* tau,
                        T* work, int64_t lwork);

/// ormqr, ormlq, ormql, ormrq; trans is 'N', or orvo::adjoint_letter<T>.
template <class T>
int64_t orvo_lapack_orm(orvo::reflector_kind kind, char side, char trans, int64_t m, int64_t n, int64_t k, T* a,
                        int64_t lda, const T* tau, T* c, int64_t ldc, T* work, int64_t lwork);

namespace orvo {

template <class T>
inline constexpr char adjoint_letter = is_complex<T> ? 'C' : 'T';

}  // namespace orvo
