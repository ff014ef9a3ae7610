/* The threaded LAPACK.
 *
 * Names and argument lists are those of the published routines: every argument by pointer, integers 64 bits wide,
 * matrices column by column, option letters in either case and without text lengths. A name is orvo_lapack_, the
 * precision and the operation, as in orvo_lapack_dgetrf: s and d are real, c and z complex, the first of each pair
 * single, the second double.
 *
 * Only the routines in the headers below exist. There are no drivers (gesv, gels, syev), and neither getrs nor potrs:
 * lapack/lu.h, lapack/cholesky.h and lapack/qr.h say how to solve with their factors, and lapack/tridiagonal.h how to
 * find eigenvalues and eigenvectors.
 *
 * A call uses as many threads as its size deserves, within the budget of orvo_serv_get_max_threads (orvo/serv.h).
 *
 * info is 0 on success. It is -i when argument i is illegal: a line on stderr says so, and nothing is touched. It is
 * ORVO_LAPACK_STOPPED when the core's progress function asked to stop; the outputs are then unfinished. These headers
 * offer no way to set that function, so a program doesn't meet this status.
 *
 * With lwork = -1 a routine only writes the size of the work array that it would like to work[0]. That size depends on
 * the thread budget; the published minimum always suffices. */
#ifndef ORVO_LAPACK_H
#define ORVO_LAPACK_H

#include "orvo/lapack/auxiliary.h"
#include "orvo/lapack/bidiagonal.h"
#include "orvo/lapack/cholesky.h"
#include "orvo/lapack/eigen.h"
#include "orvo/lapack/indefinite.h"
#include "orvo/lapack/lu.h"
#include "orvo/lapack/q.h"
#include "orvo/lapack/qr.h"
#include "orvo/lapack/qz.h"
#include "orvo/lapack/solve.h"
#include "orvo/lapack/tridiagonal.h"

#define ORVO_LAPACK_STOPPED (-1002)
#define ORVO_LAPACK_NO_MEMORY (-100)

#endif
