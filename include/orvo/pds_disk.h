/* The direct solver's factorizations and solves with the factor on disk. Copies and conventions are those of
 * orvo/pds.h, the panels those of orvo/pds_solve.h, in scalars. The record `solver` leads to the core's store, which
 * holds each panel's lists and values in numbered streams, and knows the lengths of the buffers panel_rows,
 * panel_values and u_values. A `directory` in the options of orvo/solver.h prepares all of this. */
#ifndef ORVO_PDS_DISK_H
#define ORVO_PDS_DISK_H

#include "orvo/pds_solve.h"

ORVO_BEGIN_DECLS

struct orvo_pds_ooc_control;

// All arguments but the first, as X(type, name). T: values, R: their real type, I: indices
// clang-format off

// The next 35 arguments of every factorization
#define ORVO_PDS_DISK_PANEL_ARGUMENTS(X, T, I)                                                                        \
  X(const I*, a_scale_idx) X(const T*, a_values) X(const I*, nsuper) X(const I*, nthreads) X(const I*, n)             \
  X(const int64_t*, nnz_l) X(const void*, unused8) X(const void*, unused9) X(I*, panel_rows)                          \
  X(const int64_t*, l_col_start) X(T*, panel_values) X(const I*, trans_mode) X(int64_t*, relind_work)                 \
  X(int64_t*, kmod_iwork) X(const I*, upd_buf_len) X(T*, upd_buf) X(const I*, nupd) X(int64_t*, upd_fill)             \
  X(const I*, col_super) X(const I*, super_first_col) X(I*, ipiv) X(const I*, a_colptr) X(int64_t*, a_pos_buf)        \
  X(I*, a_map_buf) X(const I*, col_global_index) X(const void*, unused27) X(const I*, part_panels)                    \
  X(const void*, unused29) X(const I*, msglvl) X(I*, status) X(const void*, unused32) X(T*, diag_a) X(T*, diag_l)     \
  X(const int64_t*, want_diag) X(const I*, mtype)
// and the last 13
#define ORVO_PDS_DISK_LIST_ARGUMENTS(X, T, I)                                                                         \
  X(const int64_t*, upd_start) X(const int64_t*, upd_list_len) X(const void*, unused_a) X(const int64_t*, xtgt)       \
  X(I*, tgt_cols_buf) X(I*, tgt_nrows_buf) X(I*, upd_src_col) X(I*, upd_src_nrows)                                    \
  X(struct orvo_pds_ooc_control*, solver) X(const void*, unused_b) X(const I*, nrhs) X(T*, rhs)                       \
  X(const I*, fwd_elem_bytes)
#define ORVO_PDS_DISK_U_ARGUMENTS(X, T, I)                                                                            \
  X(const void*, unused37) X(const int64_t*, u_col_start) X(T*, u_values) X(const I*, u_colptr) X(int64_t*, u_pos_buf)

#define ORVO_PDS_DISK_CHOLESKY_ARGUMENTS(X, T, R, I)                                                                  \
  ORVO_PDS_DISK_PANEL_ARGUMENTS(X, T, I) X(const void*, unused37) ORVO_PDS_DISK_LIST_ARGUMENTS(X, T, I)
#define ORVO_PDS_DISK_LDL_ARGUMENTS(X, T, R, I)                                                                       \
  ORVO_PDS_DISK_PANEL_ARGUMENTS(X, T, I) X(I*, perturbed) X(const R*, threshold) X(const R*, scale)                   \
  X(const I*, pivot_kind) X(const I*, scaling) X(I*, positive) X(I*, negative) X(I*, a_scale_buf)                     \
  ORVO_PDS_DISK_LIST_ARGUMENTS(X, T, I)
#define ORVO_PDS_DISK_LU_ARGUMENTS(X, T, R, I)                                                                        \
  ORVO_PDS_DISK_PANEL_ARGUMENTS(X, T, I) ORVO_PDS_DISK_U_ARGUMENTS(X, T, I) X(const void*, unused42)                  \
  ORVO_PDS_DISK_LIST_ARGUMENTS(X, T, I)
#define ORVO_PDS_DISK_UNSYM_ARGUMENTS(X, T, R, I)                                                                     \
  ORVO_PDS_DISK_PANEL_ARGUMENTS(X, T, I) ORVO_PDS_DISK_U_ARGUMENTS(X, T, I) X(I*, jpiv) X(I*, perturbed)              \
  X(const R*, threshold) X(const R*, scale) X(const I*, scaling) X(I*, a_scale_buf)                                   \
  ORVO_PDS_DISK_LIST_ARGUMENTS(X, T, I)

// The next 10 arguments of every solve
#define ORVO_PDS_DISK_SWEEP_ARGUMENTS(X, T, I)                                                                        \
  X(const I*, nrhs) X(const I*, ldwork) X(const I*, nthreads) X(const I*, nsuper) X(const void*, unused6)             \
  X(const I*, super_first_col) X(const void*, unused8) X(I*, panel_rows) X(const int64_t*, l_col_start)               \
  X(T*, panel_values)
// and the last 3
#define ORVO_PDS_DISK_PART_ARGUMENTS(X)                                                                               \
  X(const void*, unused_a) X(const int64_t*, solve_part) X(struct orvo_pds_ooc_control*, solver)

#define ORVO_PDS_DISK_CHOLESKY_SOLVE_ARGUMENTS(X, T, R, I)                                                            \
  ORVO_PDS_DISK_SWEEP_ARGUMENTS(X, T, I) X(const I*, trans_mode) X(const void*, unused13) X(T*, rhs) X(T*, work)      \
  X(const void*, unused16) ORVO_PDS_DISK_PART_ARGUMENTS(X)
#define ORVO_PDS_DISK_LDL_SOLVE_ARGUMENTS(X, T, R, I)                                                                 \
  ORVO_PDS_DISK_SWEEP_ARGUMENTS(X, T, I) X(const I*, trans_mode) X(const I*, ipiv) X(T*, rhs) X(T*, work)             \
  X(const I*, pivot_kind) X(const void*, unused17) ORVO_PDS_DISK_PART_ARGUMENTS(X)
#define ORVO_PDS_DISK_LU_SOLVE_ARGUMENTS(X, T, R, I)                                                                  \
  ORVO_PDS_DISK_SWEEP_ARGUMENTS(X, T, I) X(const void*, unused12) X(T*, u_values) X(const I*, trans_mode)             \
  X(const I*, ipiv) X(T*, rhs) X(T*, work) X(const void*, unused_b) ORVO_PDS_DISK_PART_ARGUMENTS(X)
#define ORVO_PDS_DISK_UNSYM_SOLVE_ARGUMENTS(X, T, R, I)                                                               \
  ORVO_PDS_DISK_SWEEP_ARGUMENTS(X, T, I) X(const void*, unused12) X(T*, u_values) X(const I*, trans_mode)             \
  X(const I*, ipiv) X(const I*, jpiv) X(T*, rhs) X(T*, work) X(const void*, unused_b) ORVO_PDS_DISK_PART_ARGUMENTS(X)
// clang-format on

// Their first arguments, of a factorization and of a solve
#define ORVO_PDS_DISK_PARAMETERS(LIST, T, R, I) const void* unused1 LIST(ORVO_PDS_PARAMETER, T, R, I)
#define ORVO_PDS_DISK_SOLVE_PARAMETERS(LIST, T, R, I) const I* ldrhs LIST(ORVO_PDS_PARAMETER, T, R, I)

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
#define ORVO_PDS_DECLARE_DISK_CHOLESKY(copy, R, C, I)                       \
  ORVO_API void orvo_pds_##copy##blkl_ooc_omp_zovuvod(                      \
      ORVO_PDS_DISK_PARAMETERS(ORVO_PDS_DISK_CHOLESKY_ARGUMENTS, R, R, I)); \
  ORVO_API void orvo_pds_##copy##ch_blkl_ooc_omp_zovuvod(                   \
      ORVO_PDS_DISK_PARAMETERS(ORVO_PDS_DISK_CHOLESKY_ARGUMENTS, C, R, I));
ORVO_PDS_FOR_EACH_COPY(ORVO_PDS_DECLARE_DISK_CHOLESKY)

/* The same for L D L^T of a real or (c_blkl) complex symmetric matrix, and L D L^H (ch_). `threshold` is what fct_param1
 * is in orvo/pds_factor.h, and `perturbed` counts the small pivots; pivot_kind is 0 for Bunch-Kaufman, else single
 * pivots. If `scaling` is positive, an entry is multiplied by the scales that stream 8 and a_scale_idx name; a mirrored
 * entry takes col_global_index for the latter. a_scale_buf is as long as a_map_buf. */
#define ORVO_PDS_DECLARE_DISK_LDL(copy, R, C, I)                       \
  ORVO_API void orvo_pds_##copy##blkldl_ooc_omp_zovuvod(               \
      ORVO_PDS_DISK_PARAMETERS(ORVO_PDS_DISK_LDL_ARGUMENTS, R, R, I)); \
  ORVO_API void orvo_pds_##copy##ch_blkldl_ooc_omp_zovuvod(            \
      ORVO_PDS_DISK_PARAMETERS(ORVO_PDS_DISK_LDL_ARGUMENTS, C, R, I)); \
  ORVO_API void orvo_pds_##copy##c_blkl_ooc_omp_zovuvod(ORVO_PDS_DISK_PARAMETERS(ORVO_PDS_DISK_LDL_ARGUMENTS, C, R, I));
ORVO_PDS_FOR_EACH_COPY(ORVO_PDS_DECLARE_DISK_LDL)

/* The same for LU with row interchanges alone, for a symmetric pattern. It neither scales nor raises pivots, and a zero
 * pivot shows only in the factor's diagonal. u_colptr and u_pos_buf serve streams 5, 7 and 9; a_map_buf is twice as
 * long, and diag_a is not written. */
#define ORVO_PDS_DECLARE_DISK_LU(copy, R, C, I)                                                                        \
  ORVO_API void orvo_pds_##copy##blklu_ooc_omp_zovuvod(ORVO_PDS_DISK_PARAMETERS(ORVO_PDS_DISK_LU_ARGUMENTS, R, R, I)); \
  ORVO_API void orvo_pds_##copy##c_blklu_ooc_omp_zovuvod(ORVO_PDS_DISK_PARAMETERS(ORVO_PDS_DISK_LU_ARGUMENTS, C, R, I));
ORVO_PDS_FOR_EACH_COPY(ORVO_PDS_DECLARE_DISK_LU)

/* LU with complete pivoting in each diagonal block, its column interchanges in jpiv. It raises pivots and scales like
 * L D L^T; the n scales of the rows follow those of the columns. */
#define ORVO_PDS_DECLARE_DISK_UNSYM(copy, R, C, I)                       \
  ORVO_API void orvo_pds_##copy##blklu_unsym_ooc_omp_zovuvod(            \
      ORVO_PDS_DISK_PARAMETERS(ORVO_PDS_DISK_UNSYM_ARGUMENTS, R, R, I)); \
  ORVO_API void orvo_pds_##copy##c_blklu_unsym_ooc_omp_zovuvod(          \
      ORVO_PDS_DISK_PARAMETERS(ORVO_PDS_DISK_UNSYM_ARGUMENTS, C, R, I));
ORVO_PDS_FOR_EACH_COPY(ORVO_PDS_DECLARE_DISK_UNSYM)

/* Solves in place with a Cholesky factor, which streams past once in each direction; the threads share the columns of
 * rhs, which are in the factor's order.
 *   work         ldwork x nrhs, ldwork at least the most rows below a diagonal block
 *   solve_part   0 all, 1 forward, 2 D, 3 backward. No forward sweep is made if the factorization has made it.
 * After a failure the record's solver_error is -11 (or -2 without memory), and rhs is of no use. */
#define ORVO_PDS_DECLARE_DISK_CHOLESKY_SOLVE(copy, R, C, I)                             \
  ORVO_API void orvo_pds_##copy##blkslvs_ooc_zovuvod(                                   \
      ORVO_PDS_DISK_SOLVE_PARAMETERS(ORVO_PDS_DISK_CHOLESKY_SOLVE_ARGUMENTS, R, R, I)); \
  ORVO_API void orvo_pds_##copy##ch_blkslvs_ooc_zovuvod(                                \
      ORVO_PDS_DISK_SOLVE_PARAMETERS(ORVO_PDS_DISK_CHOLESKY_SOLVE_ARGUMENTS, C, R, I));
ORVO_PDS_FOR_EACH_COPY(ORVO_PDS_DECLARE_DISK_CHOLESKY_SOLVE)

/* The same with L D L^T, real or (c_blkslvs) complex, and with L D L^H (ch_). D stays in memory. */
#define ORVO_PDS_DECLARE_DISK_LDL_SOLVE(copy, R, C, I)                             \
  ORVO_API void orvo_pds_##copy##blkldlslvs_ooc_zovuvod(                           \
      ORVO_PDS_DISK_SOLVE_PARAMETERS(ORVO_PDS_DISK_LDL_SOLVE_ARGUMENTS, R, R, I)); \
  ORVO_API void orvo_pds_##copy##ch_blkldlslvs_ooc_zovuvod(                        \
      ORVO_PDS_DISK_SOLVE_PARAMETERS(ORVO_PDS_DISK_LDL_SOLVE_ARGUMENTS, C, R, I)); \
  ORVO_API void orvo_pds_##copy##c_blkslvs_ooc_zovuvod(                            \
      ORVO_PDS_DISK_SOLVE_PARAMETERS(ORVO_PDS_DISK_LDL_SOLVE_ARGUMENTS, C, R, I));
ORVO_PDS_FOR_EACH_COPY(ORVO_PDS_DECLARE_DISK_LDL_SOLVE)

/* The same with the two kinds of LU */
#define ORVO_PDS_DECLARE_DISK_LU_SOLVE(copy, R, C, I)                                \
  ORVO_API void orvo_pds_##copy##blkslv_ooc_zovuvod(                                 \
      ORVO_PDS_DISK_SOLVE_PARAMETERS(ORVO_PDS_DISK_LU_SOLVE_ARGUMENTS, R, R, I));    \
  ORVO_API void orvo_pds_##copy##c_blkslv_ooc_zovuvod(                               \
      ORVO_PDS_DISK_SOLVE_PARAMETERS(ORVO_PDS_DISK_LU_SOLVE_ARGUMENTS, C, R, I));    \
  ORVO_API void orvo_pds_##copy##blkslv_unsym_ooc_zovuvod(                           \
      ORVO_PDS_DISK_SOLVE_PARAMETERS(ORVO_PDS_DISK_UNSYM_SOLVE_ARGUMENTS, R, R, I)); \
  ORVO_API void orvo_pds_##copy##c_blkslv_unsym_ooc_zovuvod(                         \
      ORVO_PDS_DISK_SOLVE_PARAMETERS(ORVO_PDS_DISK_UNSYM_SOLVE_ARGUMENTS, C, R, I));
ORVO_PDS_FOR_EACH_COPY(ORVO_PDS_DECLARE_DISK_LU_SOLVE)

ORVO_END_DECLS

#endif
