/* The direct solver's substitutions with a factor that is spread over MPI ranks. Copies and conventions are those of
 * orvo/cpds.h, and the factor's arrays those of orvo/pds_solve.h. All ranks call a routine together. Rank 0 has the
 * right-hand sides, in the factor's order, and gets the solutions in their place; on the other ranks that array is work
 * space of the same size. No routine writes the factor.
 *
 * The status is the same on all ranks: 0, or -2 if one lacks memory or the map doesn't give every supernode to exactly
 * one rank. The right-hand sides are then as they were. The last bits of a solution depend on the number of ranks, and
 * for one column on several threads they may vary from run to run. */
#ifndef ORVO_CPDS_SOLVE_H
#define ORVO_CPDS_SOLVE_H

#include "orvo/pds_solve.h"

ORVO_BEGIN_DECLS

/* After the central analysis. slv_omp solves the first column of rhs, and slv_omp_nrhs all, which its threads share.
 *   share_info     not on rank 0: of the rank's store. Its 64-bit entries 2 and 5 (from 0) say how many entries of
 *                  row_index are those of the rank's leaves, and where these start in the whole array; the lists of all
 *                  separators follow them. Rank 0 has all lists.
 *   l_values, u_values   the rank's pieces, level after level
 *   sn_flags       work, a word a supernode
 *   tree           the tree table, of n_leaves leaves
 *   panel_bounds, tree_ranks   the map, as the factorization has left it in the store; rank 0 takes that of rank 1
 *   comm           the address of MPI_Comm_c2f(communicator), or of -1 for this process alone
 * The switches, and the three arrays of variable blocks (vbsr), are those of orvo_pds_blkslv_ll; blk_row_off lies
 * beside row_index. Between single steps (solve_part 1 to 3) slv_omp_nrhs leaves the rows of an indefinite system in
 * their pivoted order and slv_omp does not, so take all three steps with the same routine. */
// All arguments but the first, share_info, as X(type, name). FLAGS is X(I*, sn_flags) for one column, else nothing.
// clang-format off
#define ORVO_CPDS_SOLVE_ARGUMENTS(X, FLAGS, T, I)                                                                     \
  X(const I*, n_block_rows) X(const void*, unused3) X(const I*, nrhs) X(const void*, unused5)                         \
  X(const I*, n_supernodes) X(const I*, sn_start) X(const int64_t*, sn_row_ptr) X(const I*, row_index)                \
  X(const int64_t*, col_ptr) X(const T*, l_values) X(const int64_t*, u_col_ptr) X(const T*, u_values)                 \
  X(const I*, ipiv) X(const I*, ipiv_t) X(T*, rhs) X(const I*, pivot_kind) FLAGS X(const I*, n_leaves)                \
  X(const I*, tree) X(const I*, panel_bounds) X(const I*, tree_ranks) X(const I*, unsym) X(const I*, factor_kind)     \
  X(const I*, sym_kind) X(const I*, solve_part) X(const I*, transposed) X(const I*, block_size) X(I*, status)         \
  X(const int32_t*, comm)
// clang-format on
#define ORVO_CPDS_ONE_COLUMN_ARGUMENTS(X, T, I) ORVO_CPDS_SOLVE_ARGUMENTS(X, X(I*, sn_flags), T, I)
#define ORVO_CPDS_MANY_COLUMNS_ARGUMENTS(X, T, I) ORVO_CPDS_SOLVE_ARGUMENTS(X, , T, I)

#define ORVO_CPDS_PARAMETER(type, name) , type name
#define ORVO_CPDS_ONE_COLUMN_PARAMETERS(T, I) \
  const void* share_info ORVO_CPDS_ONE_COLUMN_ARGUMENTS(ORVO_CPDS_PARAMETER, T, I)
#define ORVO_CPDS_MANY_COLUMNS_PARAMETERS(T, I) \
  const void* share_info ORVO_CPDS_MANY_COLUMNS_ARGUMENTS(ORVO_CPDS_PARAMETER, T, I)
#define ORVO_CPDS_DECLARE_SOLVES_OF(copy, values, T, I)                                              \
  ORVO_API I orvo_pds_##copy##slv_omp_##values(ORVO_CPDS_ONE_COLUMN_PARAMETERS(T, I));               \
  ORVO_API I orvo_pds_##copy##slv_omp_vbsr_##values(ORVO_CPDS_ONE_COLUMN_PARAMETERS(T, I),           \
                                                    ORVO_PDS_VARIABLE_BLOCK_PARAMETERS);             \
  ORVO_API void orvo_pds_##copy##slv_omp_nrhs_##values(ORVO_CPDS_MANY_COLUMNS_PARAMETERS(T, I));     \
  ORVO_API void orvo_pds_##copy##slv_omp_nrhs_vbsr_##values(ORVO_CPDS_MANY_COLUMNS_PARAMETERS(T, I), \
                                                            ORVO_PDS_VARIABLE_BLOCK_PARAMETERS);
#define ORVO_CPDS_DECLARE_SOLVES(copy, R, C, I) \
  ORVO_CPDS_DECLARE_SOLVES_OF(copy, real, R, I) ORVO_CPDS_DECLARE_SOLVES_OF(copy, cmplx, C, I)
ORVO_PDS_FOR_EACH_COPY(ORVO_CPDS_DECLARE_SOLVES)

/* After the distributed analysis, on the solver's record as the factorization has left it, for its nrhs columns.
 *
 * fwd_perm_sol: perm_rhs = rhs in the order of elimination. bwd_perm_sol: solution = perm_rhs in the caller's order.
 * Rank 0 permutes and all ranks get the result; they return 0. Inside a parallel region all threads of its team must
 * call them: without MPI they share the work.
 *
 * slv_omp_driver solves the first column of perm_rhs, and slv_omp_driver_nrhs all, as solve_part and transpose_mode
 * say. On several ranks they differ between single steps as the routines above do. */
#define ORVO_CPDS_DECLARE_RECORD_SOLVES_OF(copy, values, I)                        \
  ORVO_API int32_t orvo_cpds_##copy##fwd_perm_sol_##values(const void* structure); \
  ORVO_API int32_t orvo_cpds_##copy##bwd_perm_sol_##values(const void* structure); \
  ORVO_API I orvo_cpds_##copy##slv_omp_driver_##values(const void* structure);     \
  ORVO_API int32_t orvo_cpds_##copy##slv_omp_driver_nrhs_##values(const void* structure);
#define ORVO_CPDS_DECLARE_RECORD_SOLVES(copy, R, C, I) \
  ORVO_CPDS_DECLARE_RECORD_SOLVES_OF(copy, real, I) ORVO_CPDS_DECLARE_RECORD_SOLVES_OF(copy, cmplx, I)
ORVO_PDS_FOR_EACH_COPY(ORVO_CPDS_DECLARE_RECORD_SOLVES)

ORVO_END_DECLS
#endif
