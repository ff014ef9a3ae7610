// The hybrid factorizations with scalars by value; orvo/offload.h tells what they return. `fixed` replaces the tuner's
// answers, so that small matrices reach the cards.
#pragma once

#include "core/lapack/cholesky/packed_front.hpp"
#include "lapack/offload/services/tuner.hpp"

template <class T>
int64_t orvo_lapack_ao_getrf_hao(int64_t m, int64_t n, T* a, int64_t lda, int64_t* ipiv, int64_t& info,
                                 const orvo::hybrid_tuning* fixed = nullptr);
template <class T>
int64_t orvo_lapack_ao_geqrf_hao(int64_t m, int64_t n, T* a, int64_t lda, T* tau, T* work, int64_t lwork, int64_t& info,
                                 const orvo::hybrid_tuning* fixed = nullptr);
template <class T>
int64_t orvo_lapack_ao_potrf_hao(char uplo, int64_t n, T* a, int64_t lda, int64_t& info,
                                 const orvo::hybrid_tuning* fixed = nullptr);
template <class T>
int64_t orvo_lapack_ao_spffrt_hao(orvo::front_form form, T* ap, int64_t n, int64_t ncolm,
                                  const orvo::hybrid_tuning* fixed = nullptr);
