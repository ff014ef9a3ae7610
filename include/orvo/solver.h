/* The direct solver for sparse systems A x = b: analyse once, factor for each set of values, solve as often as needed.
 * One solver serves one call at a time; different solvers may work at once. Wherever options are asked for, null
 * means the defaults, and the default of every field is 0. */
#ifndef ORVO_SOLVER_H
#define ORVO_SOLVER_H

#include "orvo/types.h"

ORVO_BEGIN_DECLS

typedef struct orvo_solver orvo_solver;

typedef enum {
  ORVO_SOLVER_OK,            /* also of factoring a matrix that may be singular: see perturbed_pivots */
  ORVO_SOLVER_BAD_ARGUMENT,  /* the text below names it */
  ORVO_SOLVER_BAD_MATRIX,    /* indices out of range, unsorted or in the wrong triangle; values not finite. The text
                              * below names the row. */
  ORVO_SOLVER_NOT_SUPPORTED, /* an option, or these options together */
  ORVO_SOLVER_NOT_FACTORED,
  ORVO_SOLVER_NO_MEMORY,
  ORVO_SOLVER_TOO_LARGE, /* for the width of the indices */
  ORVO_SOLVER_NOT_POSITIVE_DEFINITE,
  /* The nonzeros lie so that no values make the matrix regular; no_matching gets past that. Or a pivot is 0, and
   * small_pivot forbids to raise it. */
  ORVO_SOLVER_SINGULAR,
  /* x holds the best that was reached. The matrix may well be singular to working precision, above all if there are
   * perturbed_pivots: as that of a flow in a closed box, where the pressure is free up to a constant. Give one pressure
   * then. If the matrix should not be singular: solve a SYMMETRIC_PATTERN, whose rows stay, as GENERAL; and give the
   * rows of a general matrix in the order of the unknowns, each equation at the place of the unknown that it is about.
   */
  ORVO_SOLVER_INACCURATE,
  ORVO_SOLVER_STOPPED,          /* by the progress function */
  ORVO_SOLVER_DISK_ERROR,       /* from factoring on, also for a bad directory; see system_error */
  ORVO_SOLVER_BUDGET_TOO_SMALL, /* from factoring on; see least_memory_bytes in the statistics */
  ORVO_SOLVER_BUSY,             /* with a call from another thread, or from the progress function */
  ORVO_SOLVER_NO_MPI,           /* from orvo/cluster.h: see orvo_cluster_analyse */
  ORVO_SOLVER_NOT_INSTALLED     /* liborvo_metis.so or libomet.so isn't, and only small systems do without */
} orvo_solver_status;

typedef enum { ORVO_SOLVER_DOUBLE, ORVO_SOLVER_FLOAT, ORVO_SOLVER_COMPLEX16, ORVO_SOLVER_COMPLEX8 } orvo_solver_values;
typedef enum { ORVO_SOLVER_INT32, ORVO_SOLVER_INT64 } orvo_solver_indices;
typedef enum {
  ORVO_SOLVER_GENERAL,
  ORVO_SOLVER_SYMMETRIC_PATTERN, /* general values; the rows stay where they are */
  /* Of the following only the upper triangle is given. For real values the last two are the same. */
  ORVO_SOLVER_POSITIVE_DEFINITE, /* real symmetric or complex Hermitian */
  ORVO_SOLVER_HERMITIAN,
  ORVO_SOLVER_SYMMETRIC
} orvo_solver_kind;

/* Compressed rows, the columns of each row ascending; a diagonal entry may be missing. The solver keeps copies.
 * Triplets in any order, even repeated, become such rows by orvo_sparse_wrap (as ORVO_SPARSE_COO), orvo_sparse_store_as
 * (ORVO_SPARSE_CSR) and orvo_sparse_look, all in orvo/sparse.h. */
typedef struct {
  orvo_solver_kind kind;
  orvo_solver_values value_type; /* also of b, x and all other values */
  orvo_solver_indices index_type;
  int64_t n;
  const void *row_start, *columns; /* n + 1 indices, and one for each entry */
  const void* values;              /* may be null: the order may then change with the first factorization */
  int index_base;                  /* 0 or 1 */
  int block_size;                  /* above 1: every entry is a square block, and n counts block rows */
  int blocks_by_rows;              /* the elements of a block lie row by row instead of column by column */
} orvo_solver_matrix;

typedef enum { ORVO_SOLVER_QUEUE, ORVO_SOLVER_TREE_LEVELS } orvo_solver_scheme;
typedef enum {
  ORVO_SOLVER_PARTIAL_SOLVES,
  ORVO_SOLVER_SCHUR_ONLY, /* the last rows are not factored */
  ORVO_SOLVER_SCHUR_AND_FACTOR
} orvo_solver_last_rows;

typedef struct {
  int threads; /* small systems take fewer; 0: the budget of ORVO_DOMAIN_ZOVUVOD (orvo/serv.h) at the analysis */
  orvo_solver_scheme scheme;
  int no_matching;   /* don't permute and scale large entries towards the diagonal */
  int single_pivots; /* no 2 x 2 pivots */
  /* Smaller pivots, relative to the largest entry, are raised to it. 0: only those that rounding may have made, and all
   * below sqrt(eps) where x would be inaccurate. < 0: never; then a pivot of 0 ends as SINGULAR, also of a regular
   * matrix: pivots are sought only among neighbouring columns. */
  double small_pivot;
  int merge_percent;        /* 1 to 100: neighbouring rows so much alike form dense blocks of varying size */
  const int64_t* last_rows; /* (block) rows, from 0, to be eliminated last, in this order */
  int64_t last_count;
  orvo_solver_last_rows last_use;
  /* For orvo_solver_get_diagonals. It also makes the inertia as sure as can be: where a new order may avoid small
   * pivots, the factorization gets it at once. Like a Schur complement, it doesn't go with blocks, merged rows or
   * ORVO_SOLVER_TREE_LEVELS. */
  int keep_diagonals;
  /* Not null: the factor is kept there, in a file without a name that ends with the solver or its process. A directory
   * on tmpfs is memory. Not with blocks, merged rows or last rows; `scheme` and `sweeps` are of no account. A symmetric
   * pattern is then neither scaled nor are its pivots raised. */
  const char* directory;
  /* With it, the most that factoring and solving allocate; 0: 1 GiB. Not counted are the analysis with its copies of A,
   * the vectors of a solve and its refinement, and the system's cache of the file, which gives way by itself. */
  int64_t memory_bytes;
  int print_progress;
  /* Called by the factoring thread with each new number; not 0 stops it. It must return: an exception, longjmp or
   * pthread_exit ends the process, or leaves the solver BUSY for ever. */
  int (*progress)(void* context, int percent);
  void* context;
} orvo_solver_options;

typedef enum { ORVO_SOLVER_PLAIN, ORVO_SOLVER_TRANSPOSED, ORVO_SOLVER_CONJUGATE_TRANSPOSED } orvo_solver_operation;
/* Forward, middle and backward, each fed the result of the one before, make a whole solve. The middle step divides by
 * D; with a Schur complement it solves with that, in the last rows. */
typedef enum { ORVO_SOLVER_WHOLE, ORVO_SOLVER_FORWARD, ORVO_SOLVER_MIDDLE, ORVO_SOLVER_BACKWARD } orvo_solver_step;
typedef enum {
  ORVO_SOLVER_FASTEST,
  ORVO_SOLVER_BY_VECTOR, /* one right-hand side after the other */
  ORVO_SOLVER_BY_BLOCK,  /* the threads share the right-hand sides, or the panels if there is only one */
  ORVO_SOLVER_BY_LEVEL   /* one after the other, groups of threads on the levels of the tree */
} orvo_solver_sweeps;

typedef struct {
  orvo_solver_operation operation;
  orvo_solver_step step;
  orvo_solver_sweeps sweeps;
  int b_in_last_rows; /* b is 0 elsewhere */
  int x_in_last_rows; /* the rest of x is not wanted, and undefined afterwards */
  /* The most corrections to x. 0: up to 10 with the factor, and where these don't help, up to 100 with those of CGS
   * iterations; below 0: none, and x is not checked. Solving is then one linear operation with the factor at hand, as
   * iterations for eigenvalues need it. */
  int max_iterations;
  const void* changed_values; /* solve with these values instead, correcting what the factor at hand gives */
  double tolerance;           /* only with these: the backward error that is good enough; 0: eps^(3/4) */
} orvo_solve_options;

typedef struct {
  /* As stored, in L and U. Known from the analysis on: a factor in memory takes little more than so many values. */
  int64_t factor_entries, panels;
  double factor_flops;
  /* Smaller than small_pivot, or by default than sqrt(eps). Above 0, A may be singular; but a regularized matrix, as an
   * optimizer's, normally has some, and so has that of a thin plate. */
  int64_t perturbed_pivots;
  int64_t positive_pivots, negative_pivots; /* inertia of a Hermitian A; unsure with perturbed ones */
  int64_t failed_row;                       /* from 0, where A proved not definite; else -1 */
  int64_t iterations;                       /* of the last solve */
  /* Of it, the largest |b - A x| / (|A| (|x| + 100 eps max|x|) + |b|) of a row; -1 if not measured */
  double backward_error;
  int64_t bytes_read, bytes_written; /* of a factor on disk, since its last factorization began */
  int64_t least_memory_bytes;        /* after BUDGET_TOO_SMALL: a budget that will do in a new analysis; else 0 */
  int system_error;                  /* after DISK_ERROR: the errno; EIO for a file that ends early */
} orvo_solver_statistics;

/* *solver is null after a failure. */
ORVO_API orvo_solver_status orvo_solver_analyse(const orvo_solver_matrix* a, const orvo_solver_options* options,
                                                orvo_solver** solver);
/* values: in the pattern that was analysed. After a failure there is no factor, and the call may be repeated.
 * Scales and order follow the values, so the last digits of x also depend on the calls before. A program that repeats
 * steps from a checkpoint and needs the same bits analyses anew there, or sets no_matching. */
ORVO_API orvo_solver_status orvo_solver_factor(orvo_solver* solver, const void* values);
/* b and x: nrhs columns, one after the other; they may be the same array. After a failure other than INACCURATE that
 * array holds b again, unless several columns were to be solved without a check. After DISK_ERROR the call may be
 * repeated; it gives NOT_FACTORED if the device has lost a part of the factor. */
ORVO_API orvo_solver_status orvo_solver_solve(orvo_solver* solver, int64_t nrhs, const void* b, void* x,
                                              const orvo_solve_options* options);
/* Both for one right-hand side; a factor on disk is read once less. */
ORVO_API orvo_solver_status orvo_solver_factor_and_solve(orvo_solver* solver, const void* values, const void* b,
                                                         void* x, const orvo_solve_options* options);
ORVO_API void orvo_solver_release(orvo_solver* solver); /* null is allowed */

/* last_count x last_count values, row by row, both triangles */
ORVO_API orvo_solver_status orvo_solver_get_schur(const orvo_solver* solver, void* complement);
/* With keep_diagonals: the diagonal of A and the pivots, both in the order of elimination */
ORVO_API orvo_solver_status orvo_solver_get_diagonals(const orvo_solver* solver, void* of_matrix, void* pivots);
/* The n (block) rows, from 0, in the order of elimination; of a general matrix that was matched, the columns. It
 * depends on the matrix and on the solver's `threads`, as each thread gets a part of the elimination tree. Where values
 * have small pivots that those of the analysis had not, a call may factor again in a new order, and so may one that
 * would end as SINGULAR or INACCURATE. If a solve is stopped in that, or lacks memory or disk, it ends with the status
 * of that, and there may be no factor afterwards. */
ORVO_API orvo_solver_status orvo_solver_get_order(const orvo_solver* solver, int64_t* order);
/* As of the last call that ended. Any thread may ask at any time, also while the solver is busy. */
ORVO_API orvo_solver_statistics orvo_solver_get_statistics(const orvo_solver* solver);
/* Of BAD_ARGUMENT and BAD_MATRIX the text tells what was wrong in this thread's last call, until its next one. */
ORVO_API const char* orvo_solver_status_text(orvo_solver_status status);

ORVO_END_DECLS
#endif
