// What the core tells the threaded matrix-matrix drivers about its kernels. Order of calls: map_thread_to_kernel, then
// initialize_kernel_info, then, only in modes that pack, initialize_buffers.
#pragma once

#include "core/blas/records.hpp"

/// 2: drivers work on the records of core/blas/records.hpp; any other answer selects the older generation.
extern "C" ORVO_CORE_API int32_t orvo_blas_get_kernel_api_version();

/// Granules of a thread's block: its rows and its columns
constexpr int64_t gemm_unit_m = 8, gemm_unit_n = 4;

/// Whether threads may share packed panels where a plan asks for it. With today's kernels every thread is faster when
/// it packs for itself.
ORVO_CORE_API bool orvo_blas_gemm_shares_panels();

/// Granules for the plan in `info`. May also change the plan: modes in which threads share packed panels become direct
/// ones where every thread packing for itself is faster. Choose the compute routine afterwards.
ORVO_CORE_API void orvo_blas_gemm_map_thread_to_kernel(orvo_blas_thread_info& info, orvo_blas_kernel_map& map);

/// Sets the routines for p.op. `c` is null for operations that work in place on B.
template <class T>
ORVO_CORE_API void orvo_blas_gemm_initialize_kernel_info(
    const orvo_blas_call_params<T>& p, const orvo_blas_matrix_desc<T>& a, const orvo_blas_matrix_desc<T>& b,
    const orvo_blas_matrix_desc<T>* c, const orvo_blas_kernel_map& map, orvo_blas_kernel_info<T>& info);

/// Describes packed panels for x and y; allocates nothing.
template <class T>
ORVO_CORE_API void orvo_blas_gemm_initialize_buffers(const orvo_blas_matrix_desc<T>& x,
                                                     const orvo_blas_matrix_desc<T>& y, const orvo_blas_kernel_map& map,
                                                     orvo_blas_gemm_buffers<T>& buffers);
