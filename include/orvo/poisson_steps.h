/* The threaded steps of the Poisson solvers: entries that work on a block of parameters. A program calls
 * orvo/poisson.h, which builds the block.
 *
 * A step works on all lines of the grid, and never writes the block. It returns 0; -1 when a line met a zero pivot or
 * a transform failed, though all lines are worked on; -2 when a thread had no memory, and left its lines as they were.
 * With a negative status in the block it does nothing and returns that. */
#ifndef ORVO_POISSON_STEPS_H
#define ORVO_POISSON_STEPS_H

#include "orvo/types.h"

ORVO_BEGIN_DECLS

typedef struct orvo_pdepl_task_params orvo_pdepl_task_params;

// X(precision letter, real type, ends)
#define ORVO_PDEPL_FOR_EACH_PAIR(X, p, R) X(p, R, dd) X(p, R, dn) X(p, R, nd) X(p, R, nn) X(p, R, pp)
#define ORVO_PDEPL_FOR_EACH_STEP(X) ORVO_PDEPL_FOR_EACH_PAIR(X, s, float) ORVO_PDEPL_FOR_EACH_PAIR(X, d, double)

/* The last two letters are the conditions at the ends of a line, position 0 first: d a given value, n a given slope,
 * p periodic.
 * ft and inv_ft: the sine or cosine transform, and its inverse, along x in two dimensions, and along x or y in three.
 * lu: the tridiagonal solves along the last axis. */
#define ORVO_DECLARE(p, R, pair)                                                             \
  ORVO_API int64_t orvo_pdepl_##p##_ft_2d_##pair(const orvo_pdepl_task_params* block);       \
  ORVO_API int64_t orvo_pdepl_##p##_inv_ft_2d_##pair(const orvo_pdepl_task_params* block);   \
  ORVO_API int64_t orvo_pdepl_##p##_ft_3d_x_##pair(const orvo_pdepl_task_params* block);     \
  ORVO_API int64_t orvo_pdepl_##p##_inv_ft_3d_x_##pair(const orvo_pdepl_task_params* block); \
  ORVO_API int64_t orvo_pdepl_##p##_ft_3d_y_##pair(const orvo_pdepl_task_params* block);     \
  ORVO_API int64_t orvo_pdepl_##p##_inv_ft_3d_y_##pair(const orvo_pdepl_task_params* block); \
  ORVO_API int64_t orvo_pdepl_##p##_lu_2d_##pair(const orvo_pdepl_task_params* block);       \
  ORVO_API int64_t orvo_pdepl_##p##_lu_3d_##pair(const orvo_pdepl_task_params* block);
ORVO_PDEPL_FOR_EACH_STEP(ORVO_DECLARE)
#undef ORVO_DECLARE

/* The solves along the colatitude: between two circles of given values (dd), or from pole to pole (pp) */
#define ORVO_DECLARE(p, R)                                                             \
  ORVO_API int64_t orvo_pdepl_##p##_lu_sph_2d_dd(const orvo_pdepl_task_params* block); \
  ORVO_API int64_t orvo_pdepl_##p##_lu_sph_2d_pp(const orvo_pdepl_task_params* block);
ORVO_FOR_EACH_REAL(ORVO_DECLARE)
#undef ORVO_DECLARE

/* The thread budget of a step; *status becomes 0. */
ORVO_API void orvo_pdepl_pl_get_max_thread(int64_t* threads, int64_t* status);

ORVO_END_DECLS

#endif
