// The published sequential routines around divide and conquer. Each returns its info.
#pragma once

#include "core/lapack/divide_conquer/merge.hpp"

/// All eigenvalues and vectors of a tridiagonal matrix of the order m of z, by the QL method. work has 2 m elements.
template <class R>
ORVO_CORE_API int64_t orvo_lapack_steqr(R* d, R* e, orvo::matrix_view<R> z, R* work);
/// The same by divide and conquer, with the work that stedc_work and stedc_iwork name
template <class R>
ORVO_CORE_API int64_t orvo_lapack_stedc(R* d, R* e, orvo::matrix_view<R> z, R* work, int64_t* iwork);

namespace orvo {
constexpr int64_t stedc_work(int64_t m) { return 1 + 4 * m + m * m; }
constexpr int64_t stedc_iwork(int64_t m) { return 3 + 5 * m; }
}  // namespace orvo

/// Returns k
template <class R>
ORVO_CORE_API int64_t orvo_lapack_xlaed2(const orvo::merge_problem<R>& merge);
template <class R>
ORVO_CORE_API int64_t orvo_lapack_xlaed3(int64_t k, int64_t n1, R* d, orvo::matrix_view<R> q, R rho, R* dlamda,
                                         const R* q2, const int64_t* indx, const int64_t* ctot, R* w, R* s);
