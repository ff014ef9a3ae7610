// The general matrix product inside the library: the entry that other drivers call, and the pieces it is made of.
//
//   orvo_blas_gemm            decides whether coprocessor cards take part
//     orvo_blas_gemm_host     one row, one column or depth 1: vector routines; else one of two generations:
//       gemm_omp_driver_v2    a region, in which each thread has a part of C (gemm_parts.cpp), or a layer of the depth
//                             where the result is small (gemm_layers.cpp)
//         gemm_by_plan        where the core answers as another processor: plan, narrowed operands, and one of the
//                             compute modes below (blas/level3/other_cores/)
//       orvo_blas_gemm_omp_driver_v1    the older generation, on plain slices
//
// In most products every thread packs blocks of its part and multiplies them (core/blas/gemm/gemm_blocked.cpp, and
// kernel/tile.hpp there).
#pragma once

#include "blas/level2/level2.hpp"  // one row, one column, depth 1
#include "blas/level3/region.hpp"
#include "core/blas/gemm/gemm_blocked.hpp"

/// C = alpha op(A) op(B) + beta C on as many threads as the product deserves. C may not overlap A or B.
template <class T>
void orvo_blas_gemm(char transa, char transb, int64_t m, int64_t n, int64_t k, T alpha, const T* a, int64_t lda,
                    const T* b, int64_t ldb, T beta, T* c, int64_t ldc);
template <class T>
void orvo_blas_gemm_host(char transa, char transb, int64_t m, int64_t n, int64_t k, T alpha, const T* a, int64_t lda,
                         const T* b, int64_t ldb, T beta, T* c, int64_t ldc);

/// The older generation, complete for any sizes; it works when the core answers no records.
template <class T>
void orvo_blas_gemm_omp_driver_v1(char transa, char transb, int64_t m, int64_t n, int64_t k, T alpha, const T* a,
                                  int64_t lda, const T* b, int64_t ldb, T beta, T* c, int64_t ldc);

/// The generation that works on records, on call.info.num_threads threads (at least 2)
template <class T>
void gemm_omp_driver_v2(const level3_call<T>& call);
/// The same where the core answers as another processor or lets threads share packed panels, and for alpha 0 or depth 0
template <class T>
void gemm_by_plan(const level3_call<T>& call);

// --- compute modes: what a thread does in the region once its operands are narrowed and its kernels chosen. Only
// threads with thread_id < num_threads get here. Modes never see alpha 0 or depth 0: such products run in direct mode.

template <class T>
using gemm_compute_mode = void(level3_call<T>& own);

/// mode_shared_a: the threads of a group pack their common rows of A together.
template <class T>
void omp_parallel_acopy(level3_call<T>& own);
/// mode_shared_ab: the same, and the threads of a column group pack their common columns of B.
template <class T>
void omp_parallel_abcopy(level3_call<T>& own);
/// mode_lookahead: groups take tasks from a schedule while others pack the next panel of A. Operands are whole.
template <class T>
void omp_parallel_acopy_lookahead(level3_call<T>& own);
/// split_depth: a three-dimensional grid whose partial products are added afterwards. Operands are whole.
template <class T>
void omp_parallel_ksplit(level3_call<T>& own);

/// A part of C for each thread with the core's own packed kernel, for operands that it can pack, and a depth of k:
/// threads help each other. False, and nothing done, for products too small for that.
template <class T>
bool omp_parallel_parts(const level3_call<T>& own, const orvo::gemm_kernel<T>& kernel, const orvo::gemm_operand<T>& a,
                        const orvo::gemm_operand<T>& b, int64_t k);

/// mode_no_copy: opens its own region, in which every thread multiplies small blocks straight from the operands. Real
/// types only.
template <class T>
void omp_driver_nocopy(const level3_call<T>& call);
