/* The direct solver's factorizations and solves with the factor on disk. Copies and conventions are those of
 * orvo/pds.h, the panels those of orvo/pds_solve.h, in scalars. The record `solver` leads to the core's store, which
 * holds each panel's lists and values in numbered streams, and knows the lengths of the buffers panel_rows,
 * panel_values and u_values. A `directory` in the options of orvo/solver.h prepares all of this. */
#ifndef ORVO_PDS_DISK_H
#define ORVO_PDS_DISK_H

#include "orvo/pds_solve.h"

ORVO_BEGIN_DECLS

struct orvo_pds_ooc_control;

// The first 36 arguments of every factorization
#define ORVO_PDS_DISK_PANEL_PARAMETERS(T, I)                                                                        \
  const void *unused1 ORVO_PDS_UNREAD, const I *a_scale_idx, const T *a_values, const I *nsuper, const I *nthreads, \
      const I *n, const int64_t *nnz_l, const void *unused8 ORVO_PDS_UNREAD, const void *unused9 ORVO_PDS_UNREAD,   \
      I *panel_rows, const int64_t *l_col_start, T *panel_values, const I *trans_mode, int64_t *relind_work,        \
      int64_t *kmod_iwork, const I *upd_buf_len, T *upd_buf, const I *nupd, int64_t *upd_fill, const I *col_super,  \
      const I *super_first_col, I *ipiv, const I *a_colptr, int64_t *a_pos_buf, I *a_map_buf,                       \
      const I *col_global_index, const void *unused27 ORVO_PDS_UNREAD, const I *part_panels,                        \
      const void *unused29 ORVO_PDS_UNREAD, const I *msglvl, I *status, const void *unused32 ORVO_PDS_UNREAD,       \
      T *diag_a, T *diag_l, const int64_t *want_diag, const I *mtype
// and the last 13
#define ORVO_PDS_DISK_LIST_PARAMETERS(T, I)                                                                    \
  const int64_t *upd_start, const int64_t *upd_list_len ORVO_PDS_UNREAD, const void *unused_a ORVO_PDS_UNREAD, \
      const int64_t *xtgt, I *tgt_cols_buf, I *tgt_nrows_buf, I *upd_src_col, I *upd_src_nrows,                \
      struct orvo_pds_ooc_control *solver, const void *unused_b ORVO_PDS_UNREAD, const I *nrhs, T *rhs,        \
      const I *fwd_elem_bytes ORVO_PDS_UNREAD
#define ORVO_PDS_DISK_U_PARAMETERS(T, I) \
  const void *unused37 ORVO_PDS_UNREAD, const int64_t *u_col_start, T *u_values, const I *u_colptr, int64_t *u_pos_buf

/* Cholesky (ch_: Hermitian), panel by panel into the store. The record's ooc_scheme chooses between one thread (2) and
 * a team of nthreads (0 or 3) that follows the record's schedule and part_panels; any other value does nothing.
 *   a_colptr          where each column starts among the entries of the matrix in streams 4, 6 and 8
 *   xtgt              where each panel starts among the targets in streams 10 and 11
 *   nupd, upd_start   the length and first position of each panel's list of sources, which grows in upd_src_col (all
 *                     0 on entry) and upd_src_nrows; upd_fill is work, a word a panel
 *   work, for each thread   relind_work: n words; kmod_iwork and the tgt buffers: max_panel_rows; a_pos_buf and
 *                     a_map_buf: max_panel_a_entries; upd_buf: upd_buf_len >= max_panel_size + 2 (greatest width)^2
 *   want_diag         1: diag_a gets the diagonal of A and diag_l that of the factor, squared if mtype is 2 or 4
 *   rhs               in phase 13 or 23, with nrhs 1 and fwd_fuse_off 0, is taken through the forward sweep of the
 *                     system that trans_mode names (0 A, 1 its transpose, 2 its conjugate transpose)
 *   status            0; col_global_index of the column that is not definite; -1 for an unusable pivot or a stop; -2
 *                     without memory; or the store's code. The last two set the record's solver_error to -2 and -11. */
#define ORVO_PDS_DISK_CHOLESKY_PARAMETERS(T, I) \
  ORVO_PDS_DISK_PANEL_PARAMETERS(T, I), const void *unused37 ORVO_PDS_UNREAD, ORVO_PDS_DISK_LIST_PARAMETERS(T, I)
#define ORVO_PDS_DECLARE_DISK_CHOLESKY(copy, R, C, I)                                           \
  ORVO_API void orvo_pds_##copy##blkl_ooc_omp_zovuvod(ORVO_PDS_DISK_CHOLESKY_PARAMETERS(R, I)); \
  ORVO_API void orvo_pds_##copy##ch_blkl_ooc_omp_zovuvod(ORVO_PDS_DISK_CHOLESKY_PARAMETERS(C, I));
ORVO_PDS_FOR_EACH_COPY(ORVO_PDS_DECLARE_DISK_CHOLESKY)

/* The same for L D L^T of a real or (c_blkl) complex symmetric matrix, and L D L^H (ch_). Pivots of modulus below
 * `threshold` are raised to it and counted in `perturbed`; pivot_kind is 0 for Bunch-Kaufman, else single pivots. If
 * `scaling` is positive, an entry is multiplied by the scales that stream 8 and a_scale_idx name; a mirrored entry
 * takes col_global_index for the latter. a_scale_buf is as long as a_map_buf. */
#define ORVO_PDS_DISK_LDL_PARAMETERS(T, R, I)                                                                  \
  ORVO_PDS_DISK_PANEL_PARAMETERS(T, I), I *perturbed, const R *threshold, const R *scale, const I *pivot_kind, \
      const I *scaling, I *positive, I *negative, I *a_scale_buf, ORVO_PDS_DISK_LIST_PARAMETERS(T, I)
#define ORVO_PDS_DECLARE_DISK_LDL(copy, R, C, I)                                                   \
  ORVO_API void orvo_pds_##copy##blkldl_ooc_omp_zovuvod(ORVO_PDS_DISK_LDL_PARAMETERS(R, R, I));    \
  ORVO_API void orvo_pds_##copy##ch_blkldl_ooc_omp_zovuvod(ORVO_PDS_DISK_LDL_PARAMETERS(C, R, I)); \
  ORVO_API void orvo_pds_##copy##c_blkl_ooc_omp_zovuvod(ORVO_PDS_DISK_LDL_PARAMETERS(C, R, I));
ORVO_PDS_FOR_EACH_COPY(ORVO_PDS_DECLARE_DISK_LDL)

/* The same for LU with row interchanges alone, for a symmetric pattern. It neither scales nor raises pivots, and a zero
 * pivot shows only in the factor's diagonal. u_colptr and u_pos_buf serve streams 5, 7 and 9; a_map_buf is twice as
 * long, and diag_a is not written. */
#define ORVO_PDS_DISK_LU_PARAMETERS(T, I)                                                                       \
  ORVO_PDS_DISK_PANEL_PARAMETERS(T, I), ORVO_PDS_DISK_U_PARAMETERS(T, I), const void *unused42 ORVO_PDS_UNREAD, \
      ORVO_PDS_DISK_LIST_PARAMETERS(T, I)
#define ORVO_PDS_DECLARE_DISK_LU(copy, R, C, I)                                            \
  ORVO_API void orvo_pds_##copy##blklu_ooc_omp_zovuvod(ORVO_PDS_DISK_LU_PARAMETERS(R, I)); \
  ORVO_API void orvo_pds_##copy##c_blklu_ooc_omp_zovuvod(ORVO_PDS_DISK_LU_PARAMETERS(C, I));
ORVO_PDS_FOR_EACH_COPY(ORVO_PDS_DECLARE_DISK_LU)

/* LU with complete pivoting in each diagonal block, its column interchanges in jpiv. It raises pivots and scales like
 * L D L^T; the n scales of the rows follow those of the columns. */
#define ORVO_PDS_DISK_UNSYM_PARAMETERS(T, R, I)                                                                      \
  ORVO_PDS_DISK_PANEL_PARAMETERS(T, I), ORVO_PDS_DISK_U_PARAMETERS(T, I), I *jpiv, I *perturbed, const R *threshold, \
      const R *scale, const I *scaling, I *a_scale_buf, ORVO_PDS_DISK_LIST_PARAMETERS(T, I)
#define ORVO_PDS_DECLARE_DISK_UNSYM(copy, R, C, I)                                                     \
  ORVO_API void orvo_pds_##copy##blklu_unsym_ooc_omp_zovuvod(ORVO_PDS_DISK_UNSYM_PARAMETERS(R, R, I)); \
  ORVO_API void orvo_pds_##copy##c_blklu_unsym_ooc_omp_zovuvod(ORVO_PDS_DISK_UNSYM_PARAMETERS(C, R, I));
ORVO_PDS_FOR_EACH_COPY(ORVO_PDS_DECLARE_DISK_UNSYM)

// The first 11 arguments of every solve
#define ORVO_PDS_DISK_SWEEP_PARAMETERS(T, I)                                                              \
  const I *ldrhs, const I *nrhs, const I *ldwork, const I *nthreads, const I *nsuper,                     \
      const void *unused6 ORVO_PDS_UNREAD, const I *super_first_col, const void *unused8 ORVO_PDS_UNREAD, \
      I *panel_rows, const int64_t *l_col_start, T *panel_values
// and the last 3
#define ORVO_PDS_DISK_PART_PARAMETERS \
  const void *unused_a ORVO_PDS_UNREAD, const int64_t *solve_part, struct orvo_pds_ooc_control *solver

/* Solves in place with a Cholesky factor, which streams past once in each direction; the threads share the columns of
 * rhs, which are in the factor's order.
 *   work         ldwork x nrhs, ldwork at least the most rows below a diagonal block
 *   solve_part   0 all, 1 forward, 2 D, 3 backward. No forward sweep is made if the factorization has made it.
 * After a failure the record's solver_error is -11 (or -2 without memory), and rhs is of no use. */
#define ORVO_PDS_DISK_CHOLESKY_SOLVE_PARAMETERS(T, I)                                                               \
  ORVO_PDS_DISK_SWEEP_PARAMETERS(T, I), const I *trans_mode, const void *unused13 ORVO_PDS_UNREAD, T *rhs, T *work, \
      const void *unused16 ORVO_PDS_UNREAD, ORVO_PDS_DISK_PART_PARAMETERS
#define ORVO_PDS_DECLARE_DISK_CHOLESKY_SOLVE(copy, R, C, I)                                          \
  ORVO_API void orvo_pds_##copy##blkslvs_ooc_zovuvod(ORVO_PDS_DISK_CHOLESKY_SOLVE_PARAMETERS(R, I)); \
  ORVO_API void orvo_pds_##copy##ch_blkslvs_ooc_zovuvod(ORVO_PDS_DISK_CHOLESKY_SOLVE_PARAMETERS(C, I));
ORVO_PDS_FOR_EACH_COPY(ORVO_PDS_DECLARE_DISK_CHOLESKY_SOLVE)

/* The same with L D L^T, real or (c_blkslvs) complex, and with L D L^H (ch_). D stays in memory. */
#define ORVO_PDS_DISK_LDL_SOLVE_PARAMETERS(T, I)                                                                  \
  ORVO_PDS_DISK_SWEEP_PARAMETERS(T, I), const I *trans_mode, const I *ipiv, T *rhs, T *work, const I *pivot_kind, \
      const void *unused17 ORVO_PDS_UNREAD, ORVO_PDS_DISK_PART_PARAMETERS
#define ORVO_PDS_DECLARE_DISK_LDL_SOLVE(copy, R, C, I)                                                \
  ORVO_API void orvo_pds_##copy##blkldlslvs_ooc_zovuvod(ORVO_PDS_DISK_LDL_SOLVE_PARAMETERS(R, I));    \
  ORVO_API void orvo_pds_##copy##ch_blkldlslvs_ooc_zovuvod(ORVO_PDS_DISK_LDL_SOLVE_PARAMETERS(C, I)); \
  ORVO_API void orvo_pds_##copy##c_blkslvs_ooc_zovuvod(ORVO_PDS_DISK_LDL_SOLVE_PARAMETERS(C, I));
ORVO_PDS_FOR_EACH_COPY(ORVO_PDS_DECLARE_DISK_LDL_SOLVE)

/* The same with the two kinds of LU */
#define ORVO_PDS_DISK_LU_SOLVE_OPENING(T, I)                                                                    \
  ORVO_PDS_DISK_SWEEP_PARAMETERS(T, I), const void *unused12 ORVO_PDS_UNREAD, T *u_values, const I *trans_mode, \
      const I *ipiv
#define ORVO_PDS_DISK_LU_SOLVE_CLOSING(T) \
  T *rhs, T *work, const void *unused_b ORVO_PDS_UNREAD, ORVO_PDS_DISK_PART_PARAMETERS
#define ORVO_PDS_DISK_LU_SOLVE_PARAMETERS(T, I) ORVO_PDS_DISK_LU_SOLVE_OPENING(T, I), ORVO_PDS_DISK_LU_SOLVE_CLOSING(T)
#define ORVO_PDS_DISK_UNSYM_SOLVE_PARAMETERS(T, I) \
  ORVO_PDS_DISK_LU_SOLVE_OPENING(T, I), const I *jpiv, ORVO_PDS_DISK_LU_SOLVE_CLOSING(T)
#define ORVO_PDS_DECLARE_DISK_LU_SOLVE(copy, R, C, I)                                                  \
  ORVO_API void orvo_pds_##copy##blkslv_ooc_zovuvod(ORVO_PDS_DISK_LU_SOLVE_PARAMETERS(R, I));          \
  ORVO_API void orvo_pds_##copy##c_blkslv_ooc_zovuvod(ORVO_PDS_DISK_LU_SOLVE_PARAMETERS(C, I));        \
  ORVO_API void orvo_pds_##copy##blkslv_unsym_ooc_zovuvod(ORVO_PDS_DISK_UNSYM_SOLVE_PARAMETERS(R, I)); \
  ORVO_API void orvo_pds_##copy##c_blkslv_unsym_ooc_zovuvod(ORVO_PDS_DISK_UNSYM_SOLVE_PARAMETERS(C, I));
ORVO_PDS_FOR_EACH_COPY(ORVO_PDS_DECLARE_DISK_LU_SOLVE)

ORVO_END_DECLS

#endif
