/* The direct solver for sparse systems on several MPI ranks, each with its threads. Types, options and statuses are
 * those of orvo/solver.h. All ranks of the communicator make every call together, from a thread that may call MPI, and
 * all get the same status and text; only the two queries are local. The options and nrhs of rank 0 hold for all.
 *
 *   mpicc program.c $(pkg-config --cflags --libs orvo)        with Open MPI
 *   ORVO_NUM_THREADS=4 mpirun -n 2 --bind-to none ./a.out
 */
#ifndef ORVO_CLUSTER_H
#define ORVO_CLUSTER_H

#include "orvo/solver.h"

ORVO_BEGIN_DECLS

typedef struct orvo_cluster orvo_cluster;

/* In place of a communicator: this process alone. MPI is then not needed. */
#define ORVO_CLUSTER_NO_MPI (-1)

/* The (block) rows of A, b and x that a rank holds. There may be none. Where the rows of several ranks overlap, their
 * entries of A and of b add up, and each of them gets x. */
typedef struct {
  int64_t first; /* from 0, whatever the index base */
  int64_t count;
} orvo_cluster_rows;

typedef enum {
  ORVO_CLUSTER_CENTRAL,    /* rank 0 does it; the others help to find the order of a large matrix */
  ORVO_CLUSTER_DISTRIBUTED /* all ranks do; no blocks, no merged rows; mixed units are scaled, but no row moves */
} orvo_cluster_analysis;

typedef struct {
  orvo_cluster_analysis analysis;
  /* threads are those of one rank; progress is called on rank 0; scheme is not read.
   * Not supported: last_rows, keep_diagonals, directory. */
  orvo_solver_options solver;
} orvo_cluster_options;

typedef struct {
  orvo_solver_statistics whole; /* the same on every rank */
  int64_t own_factor_entries;   /* stored on this rank; their sum is whole.factor_entries */
} orvo_cluster_statistics;

/* communicator: MPI_Comm_c2f(comm), with MPI_THREAD_FUNNELED or more. The status is ORVO_SOLVER_NO_MPI before
 * MPI_Init, after MPI_Finalize, without liborvo_mpi.so, and in a program with another MPI than that was built for.
 * rows null on every rank: A, b and x are on rank 0, and what the others pass for them is not read.
 * rows given on every rank: a->row_start has rows->count + 1 entries and begins at the index base, a->columns and a->n
 * are those of the whole matrix, and the ranks agree in all of *a but its three arrays.
 * *solver is null after a failure. */
ORVO_API orvo_solver_status orvo_cluster_analyse(int32_t communicator, const orvo_solver_matrix* a,
                                                 const orvo_cluster_rows* rows, const orvo_cluster_options* options,
                                                 orvo_cluster** solver);
/* values: in the pattern that this rank gave. After a failure there is no factor, and the call may be repeated. */
ORVO_API orvo_solver_status orvo_cluster_factor(orvo_cluster* solver, const void* values);
/* b and x: nrhs columns of this rank's rows, one after the other; they may be the same array.
 * Of the options, operation, step and max_iterations are supported. Single steps make a whole solve only if all
 * three have the same nrhs. After NO_MEMORY and STOPPED b is as it was. */
ORVO_API orvo_solver_status orvo_cluster_solve(orvo_cluster* solver, int64_t nrhs, const void* b, void* x,
                                               const orvo_solve_options* options);
/* Before MPI_Finalize. Null is allowed. */
ORVO_API void orvo_cluster_release(orvo_cluster* solver);

/* The n rows, from 0, in the order of elimination; on every rank. It depends on the matrix, and on the number of ranks
 * and of their threads. With ORVO_CLUSTER_CENTRAL it suits the values that were analysed; if others have small pivots,
 * orvo_cluster_factor or a solve may analyse those and factor again in a new order. If that solve is stopped or lacks
 * memory, there may be no factor afterwards. */
ORVO_API orvo_solver_status orvo_cluster_get_order(const orvo_cluster* solver, int64_t* order);
ORVO_API orvo_cluster_statistics orvo_cluster_get_statistics(const orvo_cluster* solver);

ORVO_END_DECLS
#endif
