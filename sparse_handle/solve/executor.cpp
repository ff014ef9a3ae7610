// y = alpha op(A)^-1 x for one vector (trsv) and for several (trsm), and the paths that they take without a hint.
#include "core/sparse_handle/solve_rows.hpp"
#include "sparse_blas/bsr.hpp"
#include "sparse_blas/coo.hpp"
#include "sparse_blas/csr/csr.hpp"
#include "sparse_handle/solve/description.hpp"

namespace orvo::handles {
namespace {

// Operation, triangle and format are folded into one kernel code, and the format then picks the
// routine. Types other than the diagonal ones are solved as the triangle that the fill mode names,
// a general matrix included.
template <class T, class I>
int default_solve(const call<T, I>& c) {
  const handle<I>& a = *c.a;
  // Checked first, so y is untouched on refusal.
  if (a.rows != a.cols) return ORVO_SPARSE_INVALID_VALUE;
  // The last argument lets the code allow for arrays that hold columns, which is why CSC can go to
  // the CSR routine below.
  const orvo_spblas_kernel_code code =
      spblas::decode<T>(transposition_of(c.op), solve_description(a.format, c.descr), a.format == ORVO_SPARSE_CSC).code;
  // This solver reports a status of its own, which is passed on; the routines below are followed
  // by plain success.
  if (has_whole_blocks(a.format, c.descr.type))
    return solve_whole_blocks(code, plain_view<T>(a), c.alpha, c.x(), c.y(), c.n);

  if (a.format == ORVO_SPARSE_COO)
    orvo_spblas_coo_smout_omp(code, coordinates_of<T>(a), c.alpha, c.x(), c.y(), c.n);
  else if (a.format == ORVO_SPARSE_BSR)
    orvo_spblas_bsr_smout_omp(code, plain_view<T>(a), c.alpha, c.x(), c.y(), c.n);
  else
    orvo_spblas_csr_smout_omp<T, I>(code, plain_view<T>(a), c.alpha, c.x(), c.y(), c.n);
  return ORVO_SPARSE_OK;
}

template <class T, class I>
int default_trsm(const call<T, I>& c) {
  if (c.a->format == ORVO_SPARSE_BSR) {
    // Unlike in default_mm, real values are refused here too. A diagonal is let through, since
    // transposition doesn't change the order in which its rows are solved.
    const bool conjugated_triangle = c.op == ORVO_SPARSE_CONJUGATE_TRANSPOSED && c.descr.type != ORVO_SPARSE_DIAGONAL;
    // A block diagonal with several right-hand sides has no path here; optimize_trsm can install
    // solve_by_rows for it. Other formats skip these tests.
    if (c.descr.type == ORVO_SPARSE_BLOCK_DIAGONAL || !layout_follows_base(c) || conjugated_triangle)
      return ORVO_SPARSE_NOT_SUPPORTED;
  }
  return default_solve(c);
}

}  // namespace

// Solves share the call record with the products, so beta is filled in as zero. As in the
// products, trsv passes no columns or strides and is marked by the vector layout.
#define ORVO_EXPORT(p, T, w, I)                                                                                       \
  extern "C" ORVO_API int orvo_sparse_##p##_trsv_##w(uint32_t op, T alpha, const orvo_sparse* a,                      \
                                                     orvo_sparse_descr descr, const T* x, T* y) {                     \
    return execute<T, I>(trsv_hints, {record_of<I>(a), op, descr, ORVO_SPARSE_VECTOR, alpha, x, T(0), y},             \
                         default_solve);                                                                              \
  }                                                                                                                   \
  extern "C" ORVO_API int orvo_sparse_##p##_trsm_##w(uint32_t op, T alpha, const orvo_sparse* a,                      \
                                                     orvo_sparse_descr descr, uint32_t layout, const T* x, I columns, \
                                                     I ldx, T* y, I ldy) {                                            \
    return execute<T, I>(trsm_hints, {record_of<I>(a), op, descr, layout, alpha, x, T(0), y, columns, ldx, ldy},      \
                         default_trsm);                                                                               \
  }
ORVO_SPARSE_FOR_EACH_TYPE(ORVO_EXPORT)

}  // namespace orvo::handles
