/* The direct solver's substitutions with a factor in memory, and the gathers and scatters around them. Copies and
 * conventions are those of orvo/pds.h; c_ and _cmplx mark complex values. A block of vectors is nrhs columns, one after
 * the other. No routine writes the factor.
 *
 * The factor: supernode s has the (block) columns sn_start(s) to sn_start(s + 1) - 1. Its list of rows, these columns
 * first, starts at sn_row_ptr(s) in row_index; its values are a dense rectangle that starts at col_ptr of its first
 * column, counted in blocks. An LU factor holds the transposed rows of U likewise, under u_col_ptr. ipiv and, for the
 * columns of LU, ipiv_t hold the interchanges inside each diagonal block. */
#ifndef ORVO_PDS_SOLVE_H
#define ORVO_PDS_SOLVE_H

#include "orvo/pds_copies.h"

ORVO_BEGIN_DECLS

struct orvo_pds_solver_struct;

#define ORVO_PDS_UNREAD __attribute__((unused))

// All arguments of the solves but the first, as X(type, name). T: values, R: their real type, I: indices
// clang-format off
#define ORVO_PDS_FACTOR_ARGUMENTS(X, T, I)                                                                            \
  X(const I*, sn_start) X(const int64_t*, sn_row_ptr) X(const I*, row_index) X(const int64_t*, col_ptr)               \
  X(const T*, l_values) X(const int64_t*, u_col_ptr) X(const T*, u_values) X(const I*, ipiv) X(const I*, ipiv_t)

#define ORVO_PDS_BY_COLUMNS_ARGUMENTS(X, T, R, I)                                                                     \
  X(const I*, n_block_rows) X(const I*, n_threads) X(const I*, nrhs) X(const I*, max_sn_rows)                         \
  X(const I*, n_supernodes) X(const I*, first_sn) X(const I*, last_sn) ORVO_PDS_FACTOR_ARGUMENTS(X, T, I)             \
  X(T*, rhs) X(const I*, pivot_kind) X(I*, sn_flags) X(const I*, factor_kind) X(const I*, unsym)                      \
  X(const I*, sym_kind) X(const I*, solve_part) X(const I*, transposed) X(const I*, fwd_with_diag) X(I*, status)

#define ORVO_PDS_BY_LEVELS_ARGUMENTS(X, T, R, I)                                                                      \
  X(const I*, n_block_rows) X(const void*, unused3) X(const I*, panel_bounds) X(const I*, max_sn_rows)                \
  X(const I*, n_supernodes) ORVO_PDS_FACTOR_ARGUMENTS(X, T, I) X(T*, rhs) X(const I*, pivot_kind)                     \
  X(const I*, n_tree_threads) X(const I*, ddist) X(I*, sn_flags) X(const I*, factor_kind) X(const I*, unsym)          \
  X(const I*, sym_kind) X(const I*, solve_part) X(const I*, transposed) X(I*, status)

#define ORVO_PDS_DRIVER_ARGUMENTS(X, T, R, I)                                                                         \
  X(void*, x) X(void*, b) X(const I*, perm) X(const void*, unused5) X(const I*, snode_start)                          \
  X(const int64_t*, snode_rowptr) X(const I*, row_index) X(const int64_t*, l_colptr) X(const void*, l_values)         \
  X(const int64_t*, u_colptr) X(const void*, u_values) X(const I*, row_snode) X(const I*, pivots)                     \
  X(const I*, pivots_u) X(struct orvo_pds_solver_struct*, pt) X(const int64_t*, iparm) X(void*, work)                 \
  X(const I*, perm_q) X(const R*, scale) X(const I*, snode_range) X(I*, solve_ctl) X(const int64_t*, vbsr_a)          \
  X(const int64_t*, vbsr_b) X(const int64_t*, vbsr_c) X(const I*, vbsr_row_start)
// clang-format on

#define ORVO_PDS_VARIABLE_BLOCK_PARAMETERS \
  const int64_t *blk_val_ptr, const int64_t *blk_row_off, const int64_t *blk_start

/* Solves in place for the columns of rhs, which are in the factor's order; the threads share the columns, or the
 * supernodes of the forward sweep if there is only one.
 *   max_sn_rows    the most (block) rows of a supernode; with variable blocks in scalars, and block_size is 1
 *   first_sn, last_sn   the supernodes to solve with
 *   sn_flags       work, a word a supernode and at least two. On entry a first word of 1 keeps a single column on one
 *                  thread; a second word of 3 widens the forward sweep to all supernodes, one of 2 the backward sweep.
 *   factor_kind    0 Cholesky, 2 indefinite or, if unsym is not 0, LU. Any other value is Cholesky too, but where
 *                  `transposed` is 0 its backward sweep takes the diagonal for ones.
 *   pivot_kind     0 Bunch-Kaufman, else single pivots;  sym_kind: 1 symmetric, -1 Hermitian
 *   solve_part     0 all, 1 forward (with D if fwd_with_diag is not 0), 2 D, 3 backward
 *   transposed     0 A, 1 its transpose, 2 its conjugate transpose
 *   status         0, or 2 without memory, which leaves rhs as it was
 * With variable blocks (vbsr) three arrays follow: where each block column starts in l_values, the scalar row in its
 * supernode, from 0, of each entry of row_index, and the first scalar row of each block. */
#define ORVO_PDS_BY_COLUMNS_PARAMETERS(T, I) \
  const I* block_size ORVO_PDS_BY_COLUMNS_ARGUMENTS(ORVO_PDS_PARAMETER, T, T, I)
#define ORVO_PDS_DECLARE_BY_COLUMNS_OF(copy, values, T, I)                                     \
  ORVO_API void orvo_pds_##copy##blkslv_ll_##values(ORVO_PDS_BY_COLUMNS_PARAMETERS(T, I));     \
  ORVO_API void orvo_pds_##copy##blkslv_ll_vbsr_##values(ORVO_PDS_BY_COLUMNS_PARAMETERS(T, I), \
                                                         ORVO_PDS_VARIABLE_BLOCK_PARAMETERS);
#define ORVO_PDS_DECLARE_BY_COLUMNS(copy, R, C, I) \
  ORVO_PDS_DECLARE_BY_COLUMNS_OF(copy, real, R, I) ORVO_PDS_DECLARE_BY_COLUMNS_OF(copy, cmplx, C, I)
ORVO_PDS_FOR_EACH_COPY(ORVO_PDS_DECLARE_BY_COLUMNS)

/* The same for one column and all supernodes, by groups of threads on the levels of the elimination tree. ddist is the
 * tree table, of n_tree_threads leaves. The threads' leaves stand in it from entry 16383 (from 0) on, or in
 * panel_bounds if the first word of sn_flags is 777. The last bits of the result may vary from run to run. */
#define ORVO_PDS_BY_LEVELS_PARAMETERS(T, I) \
  const I* block_size ORVO_PDS_BY_LEVELS_ARGUMENTS(ORVO_PDS_PARAMETER, T, T, I)
#define ORVO_PDS_DECLARE_BY_LEVELS_OF(copy, values, T, I)                                          \
  ORVO_API void orvo_pds_##copy##blkslv_omp_zep_##values(ORVO_PDS_BY_LEVELS_PARAMETERS(T, I));     \
  ORVO_API void orvo_pds_##copy##blkslv_omp_zep_vbsr_##values(ORVO_PDS_BY_LEVELS_PARAMETERS(T, I), \
                                                              ORVO_PDS_VARIABLE_BLOCK_PARAMETERS);
#define ORVO_PDS_DECLARE_BY_LEVELS(copy, R, C, I) \
  ORVO_PDS_DECLARE_BY_LEVELS_OF(copy, real, R, I) ORVO_PDS_DECLARE_BY_LEVELS_OF(copy, cmplx, C, I)
ORVO_PDS_FOR_EACH_COPY(ORVO_PDS_DECLARE_BY_LEVELS)

/* The gather: x(i) = b(perm(i)) for the rows i from first_row to n. If scale_on is positive, times scale(perm(i)), or
 * divided by it if scale_divide is not 0. A general matrix (mtype above 10) always multiplies, and unless it is
 * transposed takes row k = perm_q(perm(i)) and scale(n + k). The threads share the columns; in the _zep form the rows.
 */
#define ORVO_PDS_GATHER_PARAMETERS(T, R, I)                                                                       \
  const I *nthreads, const I *n, const I *mtype, const I *nrhs, T *x, const T *b, const I *perm, const I *perm_q, \
      const R *scale, const I *scale_on, const I *scale_divide, const I *first_row, const I *transpose_mode
#define ORVO_PDS_DECLARE_GATHER_OF(name, T, R, I)          \
  ORVO_API void name(ORVO_PDS_GATHER_PARAMETERS(T, R, I)); \
  ORVO_API void name##_zep(ORVO_PDS_GATHER_PARAMETERS(T, R, I));
#define ORVO_PDS_DECLARE_GATHER(copy, R, C, I)                              \
  ORVO_PDS_DECLARE_GATHER_OF(orvo_pds_##copy##psol_fwgath_zovuvod, R, R, I) \
  ORVO_PDS_DECLARE_GATHER_OF(orvo_pds_##copy##c_psol_fwgath_zovuvod, C, R, I)
ORVO_PDS_FOR_EACH_COPY(ORVO_PDS_DECLARE_GATHER)

/* The scatter: row perm(i) of the result = x(i), from first_row on, scaled as in the gather; perm_q and the second half
 * of scale serve a general matrix that is transposed. The result is b if result_in_b is 1, and replaces x if it is 0.
 * At most thread_cap threads share the columns, each with n values of work, and their number is stored in nthreads. In
 * the _zep form they share the rows and n values of work, and thread_cap is not read. */
#define ORVO_PDS_SCATTER_PARAMETERS(T, R, I)                                                                          \
  const I *result_in_b, I *nthreads, const I *n, const I *mtype, const I *nrhs, T *x, T *b, T *work, const I *perm,   \
      const R *scale, const I *perm_q, const I *thread_cap ORVO_PDS_UNREAD, const I *scale_on, const I *scale_divide, \
      const I *first_row, const I *transpose_mode
#define ORVO_PDS_DECLARE_SCATTER_OF(name, T, R, I)          \
  ORVO_API void name(ORVO_PDS_SCATTER_PARAMETERS(T, R, I)); \
  ORVO_API void name##_zep(ORVO_PDS_SCATTER_PARAMETERS(T, R, I));
#define ORVO_PDS_DECLARE_SCATTER(copy, R, C, I)                              \
  ORVO_PDS_DECLARE_SCATTER_OF(orvo_pds_##copy##psol_bwscat_zovuvod, R, R, I) \
  ORVO_PDS_DECLARE_SCATTER_OF(orvo_pds_##copy##c_psol_bwscat_zovuvod, C, R, I)
ORVO_PDS_FOR_EACH_COPY(ORVO_PDS_DECLARE_SCATTER)

/* A whole solve, in the caller's order: gathers b into x, substitutes, and scatters into x or b. It serves liborvo.so,
 * whose record pt says whether the values are real or complex, which matrix and phase are meant, and how many threads
 * there are; one real column of a large factor is solved on the tree snode_range. iparm[59] is the partial mode (1: b
 * is zero outside the last iparm[60] rows and x is wanted only there; 2: the first; 3: the second).
 *   row_index   with blocks: a supernode's own block columns, then the scalar rows below them
 *   row_snode   the supernode of each (block) row;  solve_ctl: work, as sn_flags above
 *   vbsr_a, vbsr_c   as blk_val_ptr and blk_start;  vbsr_row_start: the first scalar row of each of the caller's blocks
 * Without memory, or if the record asks for the impossible, its solve_status is 1 and its error -1. */
#define ORVO_PDS_DRIVER_PARAMETERS(R, I) const I* nrhs ORVO_PDS_DRIVER_ARGUMENTS(ORVO_PDS_PARAMETER, R, R, I)
#define ORVO_PDS_DECLARE_DRIVER(copy, R, C, I) \
  ORVO_API void orvo_pds_##copy##sssslv_thr_zovuvod(ORVO_PDS_DRIVER_PARAMETERS(R, I));
ORVO_PDS_FOR_EACH_COPY(ORVO_PDS_DECLARE_DRIVER)

ORVO_END_DECLS

#endif
