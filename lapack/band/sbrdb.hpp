// The band reductions as the rest of the library calls them: the exported routines with scalars by value. They return
// their info. The sequential reduction is orvo_lapack_sbrdb of core/lapack/band/symmetric_chase.hpp.
#pragma once

#include "core/types.hpp"

template <class T>
int64_t orvo_lapack_sbrdbm(char vect, char uplo, int64_t n, int64_t kd, T* ab, int64_t ldab, orvo::real_of<T>* d,
                           orvo::real_of<T>* e, T* q, int64_t ldq, T* work, int64_t lwork);
template <class T>
int64_t orvo_lapack_sbrdbn(char uplo, int64_t n, int64_t kd, T* ab, int64_t ldab, orvo::real_of<T>* d,
                           orvo::real_of<T>* e, T* work, int64_t lwork);
