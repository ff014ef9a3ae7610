// y = alpha op(A) x + beta y for one vector (mv) and for several (mm), and the paths that they take without a hint.
#include "sparse_blas/bsr.hpp"
#include "sparse_blas/coo.hpp"
#include "sparse_blas/csr/csr.hpp"
#include "sparse_handle/product/drivers.hpp"

namespace orvo::handles {
namespace {

// Hands the call to the sparse_blas routine for the stored format. CSR and CSC share one routine,
// and the flag tells it that the compressed arrays hold columns. Success is returned whatever the
// input, so callers must refuse what they don't support before they come here.
template <class T, class I>
int classic_product(spblas::description kind, const call<T, I>& c) {
  const handle<I>& a = *c.a;
  const spblas::transposition trans = transposition_of(c.op);
  if (a.format == ORVO_SPARSE_COO)
    spblas::multiply_coo(trans, kind, coordinates_of<T>(a), c.alpha, c.x(), c.beta, c.y(), c.n);
  else if (a.format == ORVO_SPARSE_BSR)
    spblas::multiply_bsr(trans, kind, plain_view<T>(a), c.alpha, c.x(), c.beta, c.y(), c.n);
  else
    spblas::multiply_csr<T, I>(trans, kind, a.format == ORVO_SPARSE_CSC, plain_view<T>(a), c.alpha, c.x(), c.beta,
                               c.y(), c.n);
  return ORVO_SPARSE_OK;
}

/// A BSR matrix of one of the two block types
template <class T, class I>
int whole_block_product(const call<T, I>& c) {
  block_rows<T, I> a = plain_view<T>(*c.a);
  // Refused before y is touched: a diagonal block couples block row i with block column i.
  if (a.rows != a.cols) return ORVO_SPARSE_INVALID_VALUE;
  // Set on the local view alone, so other products of the same handle still see plain blocks.
  a.whole_diagonal_blocks = true;
  const orvo_spblas_kernel_code code = spblas::decode<T>(transposition_of(c.op), whole_blocks(c.descr)).code;
  if (c.layout != ORVO_SPARSE_VECTOR) {
    orvo_spblas_bsr_mmout_omp(code, a, c.alpha, c.x(), c.beta, c.y(), c.n);
    return ORVO_SPARSE_OK;
  }
  // Without transposition a block row of y depends on one block row of A, so threads write to y
  // directly. Transposed, an entry in row i and column j adds to y_j, where threads would collide
  // without private copies. The null table means equal runs of rows.
  if (c.op == ORVO_SPARSE_PLAIN) return multiply_bsr_parts<T, I>(code, a, nullptr, c);
  return multiply_with_private_outputs<T, I>(code, a, nullptr, c);
}

template <class T, class I>
int default_mv(const call<T, I>& c) {
  const handle<I>& a = *c.a;
  const orvo_sparse_descr descr = c.descr;
  // Slices serve the plain general product alone; the other cases go on to the handle's plain
  // arrays.
  if (a.sliced && c.op == ORVO_SPARSE_PLAIN && descr.type == ORVO_SPARSE_GENERAL) return multiply_sliced(c);

  const spblas::description kind = product_description(descr);
  if (a.format != ORVO_SPARSE_BSR) {
    // A triangle of blocks of order 1 is a plain triangle.
    const bool triangle = descr.type == ORVO_SPARSE_BLOCK_TRIANGULAR;
    // product_description counts a block triangle as general, which would multiply the entries of
    // both triangles, so the triangle is named again here.
    return classic_product(triangle ? described_as(spblas::matrix_type::t, descr) : kind, c);
  }
  if (is_block_type(descr.type)) return whole_block_product(c);
  // A symmetric matrix is its own transpose, so both of these operations decode as untransposed
  // below. The conjugate transpose of a complex one has other values and takes the classic path,
  // as does a unit diagonal.
  const bool plain_symmetric = descr.type == ORVO_SPARSE_SYMMETRIC && descr.diag == ORVO_SPARSE_NON_UNIT &&
                               c.op != ORVO_SPARSE_CONJUGATE_TRANSPOSED;
  if (!plain_symmetric) return classic_product(kind, c);
  if (a.rows != a.cols) return ORVO_SPARSE_INVALID_VALUE;
  return multiply_with_private_outputs<T, I>(spblas::decode<T>(spblas::transposition::n, kind).code, plain_view<T>(a),
                                             nullptr, c);
}

template <class T, class I>
int default_mm(const call<T, I>& c) {
  if (c.a->format == ORVO_SPARSE_BSR) {
    const bool conjugated_triangle =
        is_complex<T> && c.op == ORVO_SPARSE_CONJUGATE_TRANSPOSED && c.descr.type == ORVO_SPARSE_TRIANGULAR;
    // Tested ahead of the block types, so that they meet the same limit on layouts. For real
    // values the conjugate transpose equals the transpose, so a triangle is refused for complex
    // ones only.
    if (!layout_follows_base(c) || conjugated_triangle) return ORVO_SPARSE_NOT_SUPPORTED;
    if (is_block_type(c.descr.type)) return whole_block_product(c);
  }
  return classic_product(product_description(c.descr), c);
}

}  // namespace

// The mv entry leaves columns and strides out of the call and marks it with the vector layout, by
// which whole_block_product tells the two apart.
#define ORVO_EXPORT(p, T, w, I)                                                                                      \
  extern "C" ORVO_API int orvo_sparse_##p##_mv_##w(uint32_t op, T alpha, const orvo_sparse* a,                       \
                                                   orvo_sparse_descr descr, const T* x, T beta, T* y) {              \
    return execute<T, I>(mv_hints, {record_of<I>(a), op, descr, ORVO_SPARSE_VECTOR, alpha, x, beta, y}, default_mv); \
  }                                                                                                                  \
  extern "C" ORVO_API int orvo_sparse_##p##_mm_##w(uint32_t op, T alpha, const orvo_sparse* a,                       \
                                                   orvo_sparse_descr descr, uint32_t layout, const T* x, I columns,  \
                                                   I ldx, T beta, T* y, I ldy) {                                     \
    return execute<T, I>(mm_hints, {record_of<I>(a), op, descr, layout, alpha, x, beta, y, columns, ldx, ldy},       \
                         default_mm);                                                                                \
  }
ORVO_SPARSE_FOR_EACH_TYPE(ORVO_EXPORT)

}  // namespace orvo::handles
