/* The threaded BLAS.
 *
 * Names and argument lists are those of the published routines: every argument by pointer, integers 64 bits wide,
 * matrices column by column. Each operation is declared once here, for every precision p: s and d are real, c and z
 * complex, the first of each pair single, the second double.
 *
 * A call uses as many threads as its size deserves, within the budget of ORVO_DOMAIN_BLAS (orvo/serv.h). */
#ifndef ORVO_BLAS_H
#define ORVO_BLAS_H

#include "orvo/types.h"

ORVO_BEGIN_DECLS

/* ---- Level 1: vectors ---- */

/* ---- Level 2: a matrix and vectors ---- */

/* ---- Level 3: matrices ---- */

ORVO_END_DECLS

#endif
