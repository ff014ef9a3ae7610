/* Poisson and Helmholtz equations, -Laplace(u) + q u = f with q >= 0, by second differences on a uniform grid: on a box
 * of two or three dimensions, or on the unit sphere.
 *
 * The solver transforms along all axes but the last (with liborvo_fftw.so: see orvo/fft.h) and solves tridiagonal
 * systems along that. Their diagonals are 2 + (a small number), so single precision loses the smoothest modes: about
 * one per cent at 1000 intervals, and more where the last axis has the finest step. The solve fails if a mode could be
 * wrong by more than about 5 per cent. It never does where the sum of q and one number for each axis reaches
 * 2.4e-6 / step^2 in single precision and 4.5e-15 / step^2 in double, the step being that of the last axis. An axis
 * counts 8 / length^2 with given values at both ends, a quarter of that with one, and 0 without any. If the sum is 0,
 * each axis must reach the limit by itself: it then counts 8 / length^2 with two slopes, and twice as much where it is
 * periodic. Only a last axis that isn't periodic needn't.
 *
 * The squares of the steps must be normal numbers of the grid's precision. On the way the grid holds sums of u / step^2
 * over whole lines, which must not overflow. */
#ifndef ORVO_POISSON_H
#define ORVO_POISSON_H

#include <stdbool.h>

#include "orvo/types.h"

ORVO_BEGIN_DECLS

typedef struct orvo_poisson orvo_poisson;

typedef enum {
  ORVO_POISSON_OK,
  ORVO_POISSON_BAD_ARGUMENT,
  ORVO_POISSON_NO_MEMORY,
  ORVO_POISSON_NOT_INSTALLED, /* liborvo_fftw.so doesn't lie beside the core library */
  ORVO_POISSON_FAILED         /* the system is singular, or too nearly so for this precision */
} orvo_poisson_status;

/* What is given at an end of an axis. PERIODIC and POLE hold for both ends or for neither. */
typedef enum { ORVO_END_VALUE, ORVO_END_SLOPE, ORVO_END_PERIODIC, ORVO_END_POLE } orvo_poisson_end;

/* intervals + 1 points, from < to. There must be two intervals or more, and an even number on a periodic axis that
 * isn't the last. */
typedef struct {
  int64_t intervals;
  double from, to;
  orvo_poisson_end low, high;
} orvo_poisson_axis;

/* On the sphere the rank is 2: axis 0 is the longitude and axis 1 the colatitude, within 0 to pi. That has given values
 * at both ends; or it runs from pole to pole, and then the longitude is periodic.
 *
 * With q = 0 and no given value u is known only up to a constant: the mean of f is then ignored, and that of u is 0.
 * (An end of given slope weighs half in the means, and a row of the sphere by its area.) */
typedef struct {
  bool single, sphere; /* single: float, else double */
  int rank;
  orvo_poisson_axis axis[3];
  double q;
} orvo_poisson_problem;

/* After a failure *solver is null. */
ORVO_API orvo_poisson_status orvo_poisson_prepare(const orvo_poisson_problem* problem, orvo_poisson** solver);

/* `grid` has all points, axis 0 varying fastest. It holds f, and u on the faces of given value; on return u. The last
 * point of a periodic axis, and all but the first point of a pole's row, are written but not read.
 *
 * slope[2 axis + end] holds the outward derivatives on a face of given slope, laid out as the grid without that axis;
 * null, there or for the whole array, stands for zeros.
 *
 * Several threads may use one solver at once. After a failure the grid is undefined. */
ORVO_API orvo_poisson_status orvo_poisson_solve(const orvo_poisson* solver, void* grid, const void* const slope[6]);

/* Releases a solver; null is allowed. */
ORVO_API void orvo_poisson_free(orvo_poisson* solver);

/* Of BAD_ARGUMENT the text tells what the calling thread's last call asked for, until its next one. */
ORVO_API const char* orvo_poisson_status_text(orvo_poisson_status status);

ORVO_END_DECLS

#endif
