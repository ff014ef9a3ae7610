/* Sparse matrices behind a handle: the codes, and the threaded entries that orvo/sparse.h calls. Most programs want
 * that header, which also makes and releases handles and checks what the entries here trust.
 *
 * A name has a letter for the values (s, d real; c, z complex) and a suffix for the integers (i4 32 bits, i8 64 bits):
 * orvo_sparse_d_mv_i4. Rows may be unsorted, and repeated entries add up. With blocks, sizes and indices count blocks.
 * Every entry returns a status, unless it says otherwise. New arrays are the caller's to release with orvo_serv_free
 * (orvo/serv.h), new handles with orvo_sparse_release. */
#ifndef ORVO_SPARSE_HANDLE_H
#define ORVO_SPARSE_HANDLE_H

#include "orvo/types.h"

/* statuses */
enum {
  ORVO_SPARSE_OK = 0,
  ORVO_SPARSE_NOT_INITIALIZED = 1,   /* a null handle or operand */
  ORVO_SPARSE_ALLOCATION_FAILED = 2, /* no memory, or a result too large for its integers */
  ORVO_SPARSE_INVALID_VALUE = 3,     /* a code, a size or an index out of range; shapes or types that don't fit */
  ORVO_SPARSE_EXECUTION_FAILED = 4,  /* more parts than a partition table holds */
  ORVO_SPARSE_INTERNAL_ERROR = 5,    /* the handle lacks its arrays or an analysis, or the matrix a diagonal block */
  ORVO_SPARSE_NOT_SUPPORTED = 6
};

/* value types */
enum { ORVO_SPARSE_DOUBLE = 0, ORVO_SPARSE_FLOAT = 1, ORVO_SPARSE_DOUBLE_COMPLEX = 2, ORVO_SPARSE_FLOAT_COMPLEX = 3 };

/* formats: coordinates, compressed rows, compressed columns, compressed rows of square blocks */
enum { ORVO_SPARSE_COO = 0, ORVO_SPARSE_CSR = 1, ORVO_SPARSE_CSC = 2, ORVO_SPARSE_BSR = 3 };

/* operations: op(A) */
enum { ORVO_SPARSE_PLAIN = 10, ORVO_SPARSE_TRANSPOSED = 11, ORVO_SPARSE_CONJUGATE_TRANSPOSED = 12 };

/* Matrix types: what the stored entries stand for. Entries outside the triangle or diagonal that is read are ignored.
 * A solve takes general, symmetric and Hermitian matrices as triangular.
 * The last two count whole diagonal blocks, and are meant for BSR. In other formats a solve takes both as triangular; a
 * product takes both as general, except that with one vector a block triangle is a triangle. */
enum {
  ORVO_SPARSE_GENERAL = 20,
  ORVO_SPARSE_SYMMETRIC = 21,
  ORVO_SPARSE_HERMITIAN = 22,
  ORVO_SPARSE_TRIANGULAR = 23,
  ORVO_SPARSE_DIAGONAL = 24,
  ORVO_SPARSE_BLOCK_TRIANGULAR = 25,
  ORVO_SPARSE_BLOCK_DIAGONAL = 26
};

/* fill modes: the triangle that is read. A type that needs one refuses FULL. */
enum { ORVO_SPARSE_LOWER = 40, ORVO_SPARSE_UPPER = 41, ORVO_SPARSE_FULL = 42 };

/* diagonals: as stored, or ones (for the two block types: the identity in the place of each diagonal block) */
enum { ORVO_SPARSE_NON_UNIT = 50, ORVO_SPARSE_UNIT = 51 };

/* layouts of dense matrices and of blocks; VECTOR is for orvo_sparse_use alone */
enum { ORVO_SPARSE_VECTOR = 0, ORVO_SPARSE_BY_ROWS = 60, ORVO_SPARSE_BY_COLUMNS = 61 };

/* results of bsrbsr other than ORVO_SPARSE_OK */
enum {
  ORVO_SPARSE_REBLOCK_NO_WORK_MEMORY = -2,
  ORVO_SPARSE_REBLOCK_BAD_BLOCK = -9,  /* neither block size is a multiple of the other */
  ORVO_SPARSE_REBLOCK_BAD_SHAPE = -10, /* the new blocks don't tile the matrix */
  ORVO_SPARSE_REBLOCK_FAILED = -20     /* no room for the result, gaps between rows, or a repeated block in a merge */
};

/* The six integers that control a conversion of arrays: their places, directions and jobs */
enum {
  ORVO_SPARSE_CONTROL_DIRECTION = 0,
  ORVO_SPARSE_CONTROL_CSR_BASE = 1,
  ORVO_SPARSE_CONTROL_OTHER_BASE = 2,
  ORVO_SPARSE_CONTROL_DROP_ZEROS = 3, /* 1: from blocks to CSR without their zeros */
  ORVO_SPARSE_CONTROL_JOB = 5,
  ORVO_SPARSE_CONTROL_LENGTH = 6
};
enum { ORVO_SPARSE_FROM_CSR = 0, ORVO_SPARSE_TO_CSR = 1 };
enum { ORVO_SPARSE_JOB_COUNT = -1, ORVO_SPARSE_JOB_PATTERN = 0, ORVO_SPARSE_JOB_VALUES = 1 };

typedef struct {
  uint32_t type; /* a matrix type */
  uint32_t fill; /* a fill mode */
  uint32_t diag; /* a diagonal */
} orvo_sparse_descr;

typedef struct orvo_sparse orvo_sparse;
typedef struct orvo_sparse_hint orvo_sparse_hint;
typedef struct orvo_sparse_transpose_cache orvo_sparse_transpose_cache;

// X(suffix, integer), and X(letter, value, suffix, integer)
#define ORVO_SPARSE_FOR_EACH_WIDTH(X) X(i4, int32_t) X(i8, int64_t)
#define ORVO_SPARSE_FOR_EACH_VALUE(X, w, I) \
  X(s, float, w, I) X(d, double, w, I) X(c, orvo_complex8, w, I) X(z, orvo_complex16, w, I)
#define ORVO_SPARSE_FOR_EACH_TYPE(X) \
  ORVO_SPARSE_FOR_EACH_VALUE(X, i4, int32_t) ORVO_SPARSE_FOR_EACH_VALUE(X, i8, int64_t)

ORVO_BEGIN_DECLS

/* --- Executors. op is an operation, layout that of x and y. A prepared hint for the same call serves it; else a
 * classic routine. Without such a hint BSR gives NOT_SUPPORTED in mm and trsm unless dense matrices lie by rows with
 * base 0 and by columns with base 1, in complex triangular mm for the conjugate transpose, and in trsm for block
 * diagonals and for the conjugate transpose of all but diagonals. */

/* y = alpha op(A) x + beta y; with beta 0, y isn't read */
#define ORVO_DECLARE(p, T, w, I)                                                                             \
  ORVO_API int orvo_sparse_##p##_mv_##w(uint32_t op, T alpha, const orvo_sparse* a, orvo_sparse_descr descr, \
                                        const T* x, T beta, T* y);
ORVO_SPARSE_FOR_EACH_TYPE(ORVO_DECLARE)
#undef ORVO_DECLARE

/* The same for several columns */
#define ORVO_DECLARE(p, T, w, I)                                                                             \
  ORVO_API int orvo_sparse_##p##_mm_##w(uint32_t op, T alpha, const orvo_sparse* a, orvo_sparse_descr descr, \
                                        uint32_t layout, const T* x, I columns, I ldx, T beta, T* y, I ldy);
ORVO_SPARSE_FOR_EACH_TYPE(ORVO_DECLARE)
#undef ORVO_DECLARE

/* y = alpha op(A)^-1 x; y may be x. A zero on the diagonal is divided by. */
#define ORVO_DECLARE(p, T, w, I)                                                                               \
  ORVO_API int orvo_sparse_##p##_trsv_##w(uint32_t op, T alpha, const orvo_sparse* a, orvo_sparse_descr descr, \
                                          const T* x, T* y);
ORVO_SPARSE_FOR_EACH_TYPE(ORVO_DECLARE)
#undef ORVO_DECLARE

/* The same for several columns */
#define ORVO_DECLARE(p, T, w, I)                                                                               \
  ORVO_API int orvo_sparse_##p##_trsm_##w(uint32_t op, T alpha, const orvo_sparse* a, orvo_sparse_descr descr, \
                                          uint32_t layout, const T* x, I columns, I ldx, T* y, I ldy);
ORVO_SPARSE_FOR_EACH_TYPE(ORVO_DECLARE)
#undef ORVO_DECLARE

/* --- Optimize steps: each prepares the handle for one of its hints and stores a kernel there, or leaves the hint
 * without one. A hint for the transpose needs the handle's transposed copy, except in mm. No other call may use the
 * handle meanwhile. */

/* General products: rows in parts of equal work */
#define ORVO_DECLARE(w, I) ORVO_API int orvo_sparse_optimize_csr_mv_##w(orvo_sparse* a, orvo_sparse_hint* hint);
ORVO_SPARSE_FOR_EACH_WIDTH(ORVO_DECLARE)
#undef ORVO_DECLARE

/* The same for general, symmetric, triangular and block triangular matrices */
#define ORVO_DECLARE(w, I) ORVO_API int orvo_sparse_optimize_bsr_mv_##w(orvo_sparse* a, orvo_sparse_hint* hint);
ORVO_SPARSE_FOR_EACH_WIDTH(ORVO_DECLARE)
#undef ORVO_DECLARE

/* Chooses the classic product once. */
#define ORVO_DECLARE(w, I) ORVO_API int orvo_sparse_optimize_csr_mm_##w(orvo_sparse* a, orvo_sparse_hint* hint);
ORVO_SPARSE_FOR_EACH_WIDTH(ORVO_DECLARE)
#undef ORVO_DECLARE

/* Plain general products: block rows in parts of equal work */
#define ORVO_DECLARE(w, I) ORVO_API int orvo_sparse_optimize_bsr_mm_##w(orvo_sparse* a, orvo_sparse_hint* hint);
ORVO_SPARSE_FOR_EACH_WIDTH(ORVO_DECLARE)
#undef ORVO_DECLARE

/* Sorts rows in place and groups them in levels; *cache keeps the transposed pattern. Needs two threads. */
#define ORVO_DECLARE(w, I)                                                               \
  ORVO_API int orvo_sparse_optimize_csr_trsv_##w(orvo_sparse* a, orvo_sparse_hint* hint, \
                                                 orvo_sparse_transpose_cache** cache);
ORVO_SPARSE_FOR_EACH_WIDTH(ORVO_DECLARE)
#undef ORVO_DECLARE

/* The same; for the two block types it also factors the diagonal blocks. */
#define ORVO_DECLARE(w, I)                                                               \
  ORVO_API int orvo_sparse_optimize_bsr_trsv_##w(orvo_sparse* a, orvo_sparse_hint* hint, \
                                                 orvo_sparse_transpose_cache** cache);
ORVO_SPARSE_FOR_EACH_WIDTH(ORVO_DECLARE)
#undef ORVO_DECLARE

/* Block diagonal solves with columns that lie one after another: factors the diagonal blocks. */
#define ORVO_DECLARE(w, I) ORVO_API int orvo_sparse_optimize_bsr_trsm_##w(orvo_sparse* a, orvo_sparse_hint* hint);
ORVO_SPARSE_FOR_EACH_WIDTH(ORVO_DECLARE)
#undef ORVO_DECLARE

/* Gives a CSR or BSR handle its own copies of its arrays. The old ones aren't released, whoever owned them. */
#define ORVO_DECLARE(w, I) ORVO_API int orvo_sparse_copy_sparse_matrix_##w(orvo_sparse* a);
ORVO_SPARSE_FOR_EACH_WIDTH(ORVO_DECLARE)
#undef ORVO_DECLARE

/* --- Conversions. They move values exactly, and the result is the same for every team. */

/* New arrays with the base of a, rows sorted and repeated entries added; null on failure */
#define ORVO_DECLARE(p, T, w, I) \
  ORVO_API int orvo_sparse_##p##_convert_coo_to_csr_##w(const orvo_sparse* a, I** start, I** index, T** values);
ORVO_SPARSE_FOR_EACH_TYPE(ORVO_DECLARE)
#undef ORVO_DECLARE

/* Between the caller's CSR and CSC arrays of order n, as `control` says; on threads towards CSR */
#define ORVO_DECLARE(p, T, w, I)                                                                                       \
  ORVO_API int orvo_sparse_##p##_convert_csc_to_csr_omp_##w(const I* control, const I* n, T* csr_values, I* csr_index, \
                                                            I* csr_start, T* csc_values, I* csc_index, I* csc_start,   \
                                                            I conjugate);
ORVO_SPARSE_FOR_EACH_TYPE(ORVO_DECLARE)
#undef ORVO_DECLARE

/* Between the caller's CSR and BSR arrays; m counts the rows or block rows of the source. Blocks lie `stride`
 * apart, by rows if their base is 0, else by columns. From CSR: first JOB_COUNT, which leaves the number of
 * blocks in bsr_start[0], then another job. Of repeated entries the last one wins: they are not added. */
#define ORVO_DECLARE(p, T, w, I)                                                                                    \
  ORVO_API int orvo_sparse_##p##_csrbsr_##w(const I* control, const I* m, const I* block, const I* stride,          \
                                            T* csr_values, I* csr_index, I* csr_start, T* bsr_values, I* bsr_index, \
                                            I* bsr_start);
ORVO_SPARSE_FOR_EACH_TYPE(ORVO_DECLARE)
#undef ORVO_DECLARE

/* A new handle of the transpose, or with that operation of the conjugate transpose; rows sorted */
#define ORVO_DECLARE(p, T, w, I)                                                                                    \
  ORVO_API int orvo_sparse_##p##_convert_bsr_transpose_##w(const orvo_sparse* a, I unused1, I unused2, uint32_t op, \
                                                           orvo_sparse** made);
ORVO_SPARSE_FOR_EACH_TYPE(ORVO_DECLARE)
#undef ORVO_DECLARE

/* A new handle whose block size is a multiple or a divisor of that of a; rows sorted. Has results of its own. */
#define ORVO_DECLARE(p, T, w, I) \
  ORVO_API I orvo_sparse_##p##_bsrbsr_##w(const orvo_sparse* a, I block, I unused1, I unused2, orvo_sparse** made);
ORVO_SPARSE_FOR_EACH_TYPE(ORVO_DECLARE)
#undef ORVO_DECLARE

/* --- Two sparse matrices. An operand in arrays is its base, (block layout,) values, indices, row starts and row ends;
 * a block layout is 0 or BY_ROWS for blocks by rows, and anything else for blocks by columns. */

/* A new handle of alpha op(A) + B, both CSR or both BSR; base 0, blocks by rows */
#define ORVO_DECLARE(p, T, w, I)                                                                           \
  ORVO_API int orvo_sparse_##p##_add_##w(uint32_t op, const orvo_sparse* a, T alpha, const orvo_sparse* b, \
                                         orvo_sparse** made);
ORVO_SPARSE_FOR_EACH_TYPE(ORVO_DECLARE)
#undef ORVO_DECLARE

/* New arrays of op(A) B, null on failure; the rows are not sorted. */
#define ORVO_DECLARE(p, T, w, I)                                                                                     \
  ORVO_API int orvo_sparse_##p##_csr__g_n_spmm_##w(                                                                  \
      uint32_t op, I a_rows, I a_cols, I b_cols, int a_base, const T* a_values, const I* a_index, const I* a_start,  \
      const I* a_end, int b_base, const T* b_values, const I* b_index, const I* b_start, const I* b_end, int c_base, \
      T** c_values, I** c_index, I** c_start);
ORVO_SPARSE_FOR_EACH_TYPE(ORVO_DECLARE)
#undef ORVO_DECLARE

/* The same with blocks; those of C lie by rows if its base is 0, else by columns. */
#define ORVO_DECLARE(p, T, w, I)                                                                                       \
  ORVO_API int orvo_sparse_##p##_bsr__g_n_spmm_##w(                                                                    \
      uint32_t op, I a_rows, I a_cols, I b_cols, I block, int a_base, I a_layout, const T* a_values, const I* a_index, \
      const I* a_start, const I* a_end, int b_base, I b_layout, const T* b_values, const I* b_index, const I* b_start, \
      const I* b_end, int c_base, T** c_values, I** c_index, I** c_start);
ORVO_SPARSE_FOR_EACH_TYPE(ORVO_DECLARE)
#undef ORVO_DECLARE

/* C = A B for a dense C, which is overwritten */
#define ORVO_DECLARE(p, T, w, I)                                                                                     \
  ORVO_API int orvo_sparse_##p##_csr_ng_n_spmmd_##w(                                                                 \
      I a_rows, I a_base, const T* a_values, const I* a_index, const I* a_start, const I* a_end, I b_cols, I b_base, \
      const T* b_values, const I* b_index, const I* b_start, const I* b_end, T* c, uint32_t layout, I ldc);
ORVO_SPARSE_FOR_EACH_TYPE(ORVO_DECLARE)
#undef ORVO_DECLARE

/* The same with blocks */
#define ORVO_DECLARE(p, T, w, I)                                                                                  \
  ORVO_API int orvo_sparse_##p##_bsr_ng_n_spmmd_##w(I a_rows, I a_base, I block, I a_layout, const T* a_values,   \
                                                    const I* a_index, const I* a_start, const I* a_end, I b_cols, \
                                                    I b_base, I b_layout, const T* b_values, const I* b_index,    \
                                                    const I* b_start, const I* b_end, T* c, uint32_t layout, I ldc);
ORVO_SPARSE_FOR_EACH_TYPE(ORVO_DECLARE)
#undef ORVO_DECLARE

ORVO_END_DECLS

#endif
