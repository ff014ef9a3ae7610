/* Sparse matrices behind a handle. Wrap your arrays once, say what you are going to do, and do it many times:
 *
 *   orvo_sparse_arrays arrays = {.value_type = ORVO_SPARSE_DOUBLE, .format = ORVO_SPARSE_CSR, .index_bytes = 4,
 *                                .rows = m, .cols = n, .start = row_start, .index = columns, .values = values};
 *   orvo_sparse_use use = {.op = ORVO_SPARSE_PLAIN, .part = {.type = ORVO_SPARSE_GENERAL}};
 *   orvo_sparse_dense x = {.data = x_values}, y = {.data = y_values};
 *   orvo_sparse* a;
 *
 *   orvo_sparse_wrap(&arrays, &a);
 *   orvo_sparse_expect_product(a, use);        optional: a hint changes the speed, never an answer beyond rounding
 *   orvo_sparse_prepare(a);
 *   orvo_sparse_multiply(a, use, &alpha, x, &beta, y);
 *   orvo_sparse_release(a);
 *
 * Every int that is returned is a status, ORVO_SPARSE_OK (0) on success; statuses and codes stand at the top of
 * orvo/sparse_handle.h. Rows may be unsorted, and repeated entries add up. Calls that take a const handle may run at
 * the same time. A call that fails leaves no result and keeps no memory. */
#ifndef ORVO_SPARSE_H
#define ORVO_SPARSE_H

#include "orvo/sparse_handle.h"

/* A matrix in its owner's arrays. With blocks, sizes and indices count blocks. */
typedef struct {
  uint32_t value_type;         /* ORVO_SPARSE_DOUBLE, _FLOAT, _DOUBLE_COMPLEX or _FLOAT_COMPLEX */
  uint32_t format;             /* ORVO_SPARSE_COO, _CSR, _CSC or _BSR */
  int32_t index_bytes, base;   /* 4 or 8; 0 or 1 */
  int64_t rows, cols, entries; /* entries: read for coordinates only */
  int64_t block;               /* BSR: the order of a block, */
  uint32_t block_layout;       /* and whether it lies BY_ROWS or BY_COLUMNS */
  void *start, *end;           /* of each row (CSC: column), null for coordinates; a null end means start + 1 */
  void *row, *index, *values;  /* of each entry. index: its column (CSC: row); row: coordinates only */
} orvo_sparse_arrays;

/* How a call reads the matrix and its dense operands. Only a general product takes a matrix that isn't square. */
typedef struct {
  uint32_t op;            /* ORVO_SPARSE_PLAIN, _TRANSPOSED or _CONJUGATE_TRANSPOSED; 0 is none of them */
  orvo_sparse_descr part; /* what the stored entries stand for: a type, fill and diag; a GENERAL product needs only
                             the type */
  uint32_t layout;        /* VECTOR, or BY_ROWS or BY_COLUMNS for dense matrices */
} orvo_sparse_use;

/* A dense operand; of a VECTOR only `data` is read. */
typedef struct {
  void* data;
  int64_t columns, ld;
} orvo_sparse_dense;

ORVO_BEGIN_DECLS

/* Checks every index, once, and refers to the arrays: they must outlive the handle. */
ORVO_API int orvo_sparse_wrap(const orvo_sparse_arrays* arrays, orvo_sparse** made);
/* The arrays behind a handle, which still belong to whoever owned them; `entries` counts those stored, or blocks. */
ORVO_API int orvo_sparse_look(const orvo_sparse* a, orvo_sparse_arrays* arrays);
/* Frees all that the library has made for the handle; null does nothing. */
ORVO_API void orvo_sparse_release(orvo_sparse* a);
/* Of ORVO_SPARSE_INVALID_VALUE the text names the member, or the row, that the calling thread's last call refused, until
 * its next one. */
ORVO_API const char* orvo_sparse_status_text(int status);

/* Hints: many products, or many solves, of this kind will follow. */
ORVO_API int orvo_sparse_expect_product(orvo_sparse* a, orvo_sparse_use use);
ORVO_API int orvo_sparse_expect_solve(orvo_sparse* a, orvo_sparse_use use);
/* Acts on the hints so far, where that pays (CSR and BSR). May sort rows in the owner's arrays and copy values: change
 * neither afterwards. For new values, which must follow the sorted rows, wrap the arrays again: transposed solves would
 * go on with the old ones. */
ORVO_API int orvo_sparse_prepare(orvo_sparse* a);
/* Copies a CSR matrix into slices of `height` rows, interleaved, for plain general products with one vector. It suits
 * rows of about one length; 4 and 8 are fastest. A prepared hint for that product goes first. */
ORVO_API int orvo_sparse_slice(orvo_sparse* a, int64_t height);

/* y = alpha op(A) x + beta y. Scalars have the matrix's type; x and y must not overlap; with beta 0, y isn't read. */
ORVO_API int orvo_sparse_multiply(const orvo_sparse* a, orvo_sparse_use use, const void* alpha, orvo_sparse_dense x,
                                  const void* beta, orvo_sparse_dense y);
/* y = alpha op(A)^-1 x for the diagonal of A, or the triangle that `fill` names; y may be x. For the few uses of BSR
 * with dense matrices that this and the product don't support, see the executors in orvo/sparse_handle.h. */
ORVO_API int orvo_sparse_solve(const orvo_sparse* a, orvo_sparse_use use, const void* alpha, orvo_sparse_dense x,
                               orvo_sparse_dense y);

/* New matrices that own their arrays; *made is null after a failure. Apart from store_as they take CSR and BSR, two
 * operands in one format, type and block size. The first three don't take separate row ends, and a sum takes no gaps
 * between rows. */

/* A */
ORVO_API int orvo_sparse_duplicate(const orvo_sparse* a, orvo_sparse** made);
/* A in another format, in one step: COO to CSR, CSC to CSR and back, CSR to BSR, BSR to CSR or to blocks whose order is
 * a multiple or a divisor. Larger blocks must tile the matrix. Between CSR and BSR, and from blocks to blocks, repeated
 * entries are refused unless the blocks get smaller. */
ORVO_API int orvo_sparse_store_as(const orvo_sparse* a, uint32_t format, int64_t block, orvo_sparse** made);
/* op(A) */
ORVO_API int orvo_sparse_transposed(const orvo_sparse* a, uint32_t op, orvo_sparse** made);
/* alpha op(A) + B, counted from 0; sorted if both are */
ORVO_API int orvo_sparse_sum(const orvo_sparse* a, uint32_t op, const void* alpha, const orvo_sparse* b,
                             orvo_sparse** made);
/* op(A) B, with the base of A; not sorted */
ORVO_API int orvo_sparse_product(const orvo_sparse* a, uint32_t op, const orvo_sparse* b, orvo_sparse** made);
/* C = A B for a dense C, which lies BY_ROWS or BY_COLUMNS */
ORVO_API int orvo_sparse_dense_product(const orvo_sparse* a, const orvo_sparse* b, uint32_t layout,
                                       orvo_sparse_dense c);

ORVO_END_DECLS

#endif
