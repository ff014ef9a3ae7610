/* The Jacobian of a function from n variables to m values, by central differences. */
#ifndef ORVO_JACOBIAN_H
#define ORVO_JACOBIAN_H

#include "orvo/types.h"

ORVO_BEGIN_DECLS

enum { ORVO_TRS_SUCCESS = 1501, ORVO_TRS_BAD_ARGUMENT = 1502, ORVO_TRS_NO_MEMORY = 1503 };

/* Fills the m x n matrix fjac, by columns with leading dimension m, at the point x. Variable j moves by eps x[j] to
 * either side, or by eps where |x[j]| <= eps; about 1e-5 suits double, and 5e-3 float. Several threads call
 * f(m, n, x, fx) at once, each with its own point and values; note that it takes m first, and that it must return: an
 * exception, longjmp or pthread_exit may end the process. jacobix hands user_data on.
 *
 * Success is ORVO_TRS_SUCCESS, which is not 0.
 * A null pointer (user_data too), a size below 1 and eps <= 0 are bad arguments. After a failure nothing is written. */
#define ORVO_DECLARE(p, R)                                                                                      \
  ORVO_API int32_t orvo_trs_##p##jacobi(void (*f)(int64_t * m, int64_t * n, R * x, R * fx), const int64_t* n,   \
                                        const int64_t* m, R* fjac, const R* x, const R* eps);                   \
  ORVO_API int32_t orvo_trs_##p##jacobix(void (*f)(int64_t * m, int64_t * n, R * x, R * fx, void* user_data),   \
                                         const int64_t* n, const int64_t* m, R* fjac, const R* x, const R* eps, \
                                         void* user_data);
ORVO_FOR_EACH_REAL(ORVO_DECLARE)
#undef ORVO_DECLARE

ORVO_END_DECLS

#endif
