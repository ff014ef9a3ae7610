/* The steps of the direct solver on several MPI ranks. Programs use orvo/cluster.h, which calls these in their order.
 *
 * Every step exists in four copies: orvo_cpds_NAME for 64-bit indices and double precision, with sp_ for single
 * precision, lp64_ for 32-bit indices, and lp64_sp_. Unless a step is said to be local, all ranks call it together. */
#ifndef ORVO_CPDS_H
#define ORVO_CPDS_H

#include "orvo/cpds_factor.h"
#include "orvo/cpds_solve.h"
#include "orvo/pds_copies.h"

ORVO_BEGIN_DECLS

/* ---- The distributed analysis ----
 * `structure` is the solver's record on this rank (core/cluster/structure.hpp), of the copy's index width. The steps
 * return 0, or -2 for lack of memory or of liborvo_metis.so; those that all ranks call together return the same on all.
 *
 *   create_pattern_for_metis_omp   the graph of A + A^T, spread over the ranks as the rows are
 *   my_metis_omp                   its nested dissection: `perm` gets the position of every row, and node_weights
 *                                  (2 num_domains) the rows in each node of the tree, leaves first and root last
 *
 * The following are local:
 *
 *   parent_omp                     the elimination tree
 *   nnz_count_omp                  the entries in each column of L
 *   symfct_omp                     the supernodes' row lists and the layout of the factor
 *   nmod_omp                       how many supernodes update each one
 *   for_parallel_fct_omp           which ones do, and which ones it updates
 *   matrix2factor_omp              where in L each value of a symmetric or Hermitian matrix belongs
 *   matrix2factor_nonsym_omp       where in L and U each value of any other matrix belongs */
#define ORVO_CPDS_DECLARE_ANALYSIS(infix, R, C, I)                                    \
  ORVO_API int32_t orvo_cpds_##infix##create_pattern_for_metis_omp(void* structure);  \
  ORVO_API int32_t orvo_cpds_##infix##my_metis_omp(void* structure, I* node_weights); \
  ORVO_API int32_t orvo_cpds_##infix##parent_omp(void* structure);                    \
  ORVO_API int32_t orvo_cpds_##infix##nnz_count_omp(void* structure);                 \
  ORVO_API int32_t orvo_cpds_##infix##symfct_omp(void* structure);                    \
  ORVO_API int32_t orvo_cpds_##infix##nmod_omp(void* structure);                      \
  ORVO_API int32_t orvo_cpds_##infix##for_parallel_fct_omp(void* structure);          \
  ORVO_API int32_t orvo_cpds_##infix##matrix2factor_omp(void* structure);             \
  ORVO_API int32_t orvo_cpds_##infix##matrix2factor_nonsym_omp(void* structure);
ORVO_PDS_FOR_EACH_COPY(ORVO_CPDS_DECLARE_ANALYSIS)

/* ---- The values of A into the storage of the factor, which these allocate and clear; 0 or -2 ----
 *   copy_a2l_value_real, _cmplx           every row goes to the ranks that need it, and each fills its own pieces
 *   copy_a2l_value_omp_real, _omp_cmplx   local: one process has all rows, and its threads fill the whole factor */
#define ORVO_CPDS_DECLARE_VALUES(infix, R, C, I)                                \
  ORVO_API int32_t orvo_cpds_##infix##copy_a2l_value_real(void* structure);     \
  ORVO_API int32_t orvo_cpds_##infix##copy_a2l_value_cmplx(void* structure);    \
  ORVO_API int32_t orvo_cpds_##infix##copy_a2l_value_omp_real(void* structure); \
  ORVO_API int32_t orvo_cpds_##infix##copy_a2l_value_omp_cmplx(void* structure);
ORVO_PDS_FOR_EACH_COPY(ORVO_CPDS_DECLARE_VALUES)

/* ---- Input and output that is spread over the ranks ----
 * comm is the address of MPI_Comm_c2f(communicator), or of -1 for this process alone. A rank holds the (block) rows
 * iparm[40] to iparm[41], from 1; iparm[36] above 1 is the block size; with iparm[34] = 1 a matrix piece counts from 0.
 * Pieces may be empty, overlap and leave gaps. Values are complex for the mtype 3, 4, -4, 6 and 13.
 * error: 0; -1 on all ranks if the rows of one are not in 1 .. n; for lack of memory the number of ranks that lacked it
 * on those, and -2 on the others. What rank 0 gets is the caller's to release with orvo_serv_free, after a failure too.
 *
 *   assemble_csr_full   the sum of all pieces on rank 0, from 1; blocks of pieces that count from 0 are transposed.
 *                       With a phase below 12, pieces that overlap in part give no values.
 *   assemble_rhs_full   the sum of all pieces of nrhs vectors on rank 0
 *   distr_sol           each rank's rows of the nrhs vectors that rank 0 has */
#define ORVO_CPDS_DECLARE_PIECES(infix, R, C, I)                                                                     \
  ORVO_API void orvo_pds_##infix##assemble_csr_full(                                                                 \
      const void* unused_1, const I* n, const I* mtype, const I* iparm, const I* ia_local, const I* ja_local,        \
      const void* a_local, I** ia_full, I** ja_full, void** a_full, const void* unused_11, const void* unused_12,    \
      const void* unused_13, const I* phase, const int32_t* comm, I* error);                                         \
  ORVO_API void orvo_pds_##infix##assemble_rhs_full(const void* unused_1, const I* n, const I* nrhs, const I* mtype, \
                                                    const I* iparm, const void* unused_6, const void* b_local,       \
                                                    void** b_full, const int32_t* comm, I* error);                   \
  ORVO_API void orvo_pds_##infix##distr_sol(const void* unused_1, const I* n, const I* nrhs, const I* mtype,         \
                                            const I* iparm, const void* x_full, void* x_local, const int32_t* comm,  \
                                            I* error);
ORVO_PDS_FOR_EACH_COPY(ORVO_CPDS_DECLARE_PIECES)

/* amuxy_czovuvod, c_amuxy_czovuvod: Y = A X on rank 0, which has X. All ranks have all of A, from 1; for an even mtype
 * its upper triangle. They share the rows of one vector, or else the columns. On the others x and y are work space: n
 * values for one vector, else n (nrhs / ranks + 1). nprocs and work are not used. error: 0, or -2 on all ranks.
 * Rank 0 opens by broadcasting the integer 1, of the index type, which the others must receive before they enter. */
#define ORVO_CPDS_DECLARE_PRODUCT(name, T, I)                                                                    \
  ORVO_API void name(I* error, const I* n, const I* nrhs, const I* mtype, const I* nprocs, const void* unused_6, \
                     const I* ia, const I* ja, const T* a, T* x, T* y, T* work, const int32_t* comm);
#define ORVO_CPDS_DECLARE_PRODUCTS(infix, R, C, I)                  \
  ORVO_CPDS_DECLARE_PRODUCT(orvo_pds_##infix##amuxy_czovuvod, R, I) \
  ORVO_CPDS_DECLARE_PRODUCT(orvo_pds_##infix##c_amuxy_czovuvod, C, I)
ORVO_PDS_FOR_EACH_COPY(ORVO_CPDS_DECLARE_PRODUCTS)

/* lnnt_czovuvod on rank 0, lnnt_czovuvod_slave on the others: the entries of L left of the diagonal in each row, with
 * it in each column, and in all. Rank 0 has the pattern with both triangles, the order, its inverse and the elimination
 * tree, all from 1. error is set to -2 if any rank lacks memory, and else not written. */
#define ORVO_CPDS_DECLARE_COUNT(infix, I)                                                                           \
  ORVO_API void orvo_pds_##infix##lnnt_czovuvod(const I* n, const I* ia, const I* ja, const I* perm, const I* invp, \
                                                const I* parent, int64_t* nnz_factor, I* row_nnz, I* col_nnz,       \
                                                const void* unused_10, I* error, const int32_t* comm);              \
  ORVO_API void orvo_pds_##infix##lnnt_czovuvod_slave(const I* n, const int32_t* comm);
ORVO_PDS_FOR_EACH_INDEX(ORVO_CPDS_DECLARE_COUNT)

ORVO_END_DECLS
#endif
