// Products and solves with dense operands: the shapes are checked here, the rest by the executors.
#include "front/sparse/layer.hpp"

namespace orvo::handles {
namespace {

// The handle counts rows and cols in blocks, so both are multiplied by the block order first. A
// plain product with a 3 by 4 matrix in blocks of order 2 needs 8 rows in x and 6 in y, a
// transposed one 6 in x and 8 in y.
template <class I>
bool operands_fit(const handle<I>& a, orvo_sparse_use use, orvo_sparse_dense x, orvo_sparse_dense y) {
  // For a vector, columns and ld are neither checked here nor passed on: the caller answers for
  // its length.
  if (use.layout == ORVO_SPARSE_VECTOR) return true;
  const int64_t b = a.plain->block_size;
  const bool plain = use.op == ORVO_SPARSE_PLAIN;
  const char* reason = nullptr;
  // Once the columns are known to agree, x.columns stands for both, here and in the calls of mm
  // and trsm.
  if (x.columns != y.columns)
    reason = "x and y differ in columns";
  else if (x.columns < 1)
    reason = "x and y need one column or more";
  else if (!holds_rows<I>(x, use.layout, (plain ? a.cols : a.rows) * b))
    reason = "columns or ld of x don't fit the matrix and the layout";
  else if (!holds_rows<I>(y, use.layout, (plain ? a.rows : a.cols) * b))
    reason = "columns or ld of y don't fit the matrix and the layout";
  if (reason) refuse(reason);
  return !reason;
}

template <class T, class I>
int multiply(const handle<I>& a, orvo_sparse_use use, T alpha, orvo_sparse_dense x, T beta, orvo_sparse_dense y) {
  // suits must come first: operands_fit takes any op but the plain one for a transposition, and
  // any layout but the vector for a matrix.
  if (!suits(a, use, false) || !operands_fit(a, use, x, y)) return ORVO_SPARSE_INVALID_VALUE;
  const uint32_t op = simplest<T>(use.op);
  const T* in = static_cast<const T*>(x.data);
  T* out = static_cast<T*>(y.data);
  if (use.layout == ORVO_SPARSE_VECTOR) return layer<T, I>::mv(op, alpha, opaque(&a), use.part, in, beta, out);
  return layer<T, I>::mm(op, alpha, opaque(&a), use.part, use.layout, in, x.columns, x.ld, beta, out, y.ld);
}

template <class T, class I>
int solve(const handle<I>& a, orvo_sparse_use use, T alpha, orvo_sparse_dense x, orvo_sparse_dense y) {
  // With true, suits demands a square matrix also for the general type, and a valid fill and diag,
  // since a solve reads one triangle.
  if (!suits(a, use, true) || !operands_fit(a, use, x, y)) return ORVO_SPARSE_INVALID_VALUE;
  const uint32_t op = simplest<T>(use.op);
  const T* in = static_cast<const T*>(x.data);
  T* out = static_cast<T*>(y.data);
  if (use.layout == ORVO_SPARSE_VECTOR) return layer<T, I>::trsv(op, alpha, opaque(&a), use.part, in, out);
  return layer<T, I>::trsm(op, alpha, opaque(&a), use.part, use.layout, in, x.columns, x.ld, out, y.ld);
}

}  // namespace
}  // namespace orvo::handles

using namespace orvo::handles;

int orvo_sparse_multiply(const orvo_sparse* a, orvo_sparse_use use, const void* alpha, orvo_sparse_dense x,
                         const void* beta, orvo_sparse_dense y) {
  // alpha and beta are read as the matrix's value type, which is known inside with_types.
  if (!alpha || !beta) return ORVO_SPARSE_NOT_INITIALIZED;
  return with_types(a, [&]<class T>(T, const auto& record) {
    return multiply(record, use, *static_cast<const T*>(alpha), x, *static_cast<const T*>(beta), y);
  });
}

int orvo_sparse_solve(const orvo_sparse* a, orvo_sparse_use use, const void* alpha, orvo_sparse_dense x,
                      orvo_sparse_dense y) {
  if (!alpha) return ORVO_SPARSE_NOT_INITIALIZED;
  return with_types(
      a, [&]<class T>(T, const auto& record) { return solve(record, use, *static_cast<const T*>(alpha), x, y); });
}
