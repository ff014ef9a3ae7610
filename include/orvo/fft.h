/* Fourier transforms: prepare a problem once, and run it on any number of arrays. From 8 reals to 5 complex values:
 *
 *   orvo_fft_problem problem = {.kind = ORVO_FFT_REAL, .rank = 1, .length = {8}, .count = 1};
 *   orvo_fft* fft;
 *   if (orvo_fft_prepare(&problem, &fft) == ORVO_FFT_OK) orvo_fft_run(fft, signal, spectrum);
 *   orvo_fft_free(fft);
 *
 * Forward is X(k) = sum over j of x(j) exp(-2 pi i j k / n) along every dimension, backward has the other sign, and
 * nothing is normalised. Dimension 0 varies fastest, so a C array x[3][5] has the lengths {5, 3}; it is the one that a
 * real transform halves. Preparing measures nothing, and so costs little time. A transform may keep memory as large as
 * its data until it is freed.
 *
 * Short lines, and those whose length has a prime factor above 7, are computed by FFTW, in liborvo_fftw.so, without
 * which nothing can be prepared. FFTW ends the program when one of its own allocations fails: its tables, and buffers
 * for some lengths. Everything else reports a lack of memory.
 *
 * These stay on one thread: one real line that is packed or of odd length; one line that is strided, or whose length
 * has no two factors of 16 or more; one packed transform of rank 3 or more; a batch of long complex lines that would
 * leave half of the team idle; real data in place whose rows lie otherwise than their spectra (these also take a copy
 * of the input). */
#ifndef ORVO_FFT_H
#define ORVO_FFT_H

#include <stdbool.h>

#include "orvo/types.h"

ORVO_BEGIN_DECLS

typedef struct orvo_fft orvo_fft;

typedef enum {
  ORVO_FFT_OK,
  ORVO_FFT_BAD_ARGUMENT,
  ORVO_FFT_NO_MEMORY,
  ORVO_FFT_NOT_INSTALLED, /* liborvo_fftw.so doesn't lie beside the core library */
  ORVO_FFT_EXCHANGE_FAILED
} orvo_fft_status;

/* All kinds but the first lead forward from reals to half of their spectrum, and backward from that to reals. Beyond
 * rank 1 a backward REAL transform may read only half of X0 and of X(n/2), and take the rest for its mirror image, as
 * it is in the spectrum of reals. A derivative i k X must have its X(n/2) set to 0.
 *
 * A packed spectrum lies in a real array. Along dimension 0, for n = 6 and for n = 5:
 *   PADDED       X0 0 re1 im1 re2 im2 X3 0      X0 0 re1 im1 re2 im2 0       n + 2 places
 *   IN_ORDER     X0 re1 im1 re2 im2 X3          X0 re1 im1 re2 im2
 *   ENDS_FIRST   X0 X3 re1 im1 re2 im2          X0 re1 im1 re2 im2
 * The pairs are complex numbers in all further dimensions. X0 and X(n/2) are each real data of one rank less, packed in
 * the same way; only they use the padding of further dimensions, and none of a dimension of length 1. */
typedef enum {
  ORVO_FFT_COMPLEX,
  ORVO_FFT_REAL, /* the spectrum as n / 2 + 1 complex values along dimension 0 */
  ORVO_FFT_PACKED_PADDED,
  ORVO_FFT_PACKED_IN_ORDER,
  ORVO_FFT_PACKED_ENDS_FIRST
} orvo_fft_kind;

/* Positive steps along each dimension and from one transform to the next, in the elements of that side, real or
 * complex. No two elements of the output may overlap. All 0: dense, which in place gives the real side the room of the
 * spectrum: rows of 2 (n / 2 + 1) for ORVO_FFT_REAL, and n + 2 in every dimension for ORVO_FFT_PACKED_PADDED.
 * Otherwise every stride up to the rank must be given, and the distance too if count is above 1. */
typedef struct {
  int64_t stride[7], distance;
} orvo_fft_layout;

typedef struct {
  orvo_fft_kind kind;
  bool single, backward, in_place; /* single: float, else double */
  int rank;                        /* 1 to 7 */
  int64_t length[7], count;        /* of the signal; length[0] varies fastest. count: transforms in one run, >= 1 */
  double scale;                    /* of the result; 0: none */
  orvo_fft_layout in, out;         /* of this direction. In place they must be equal, except for ORVO_FFT_REAL */
} orvo_fft_problem;

/* The transform keeps the thread budget of this moment as its limit; only one long complex line, outside dynamic mode,
 * takes the whole budget of each run. After a failure *fft is null. */
ORVO_API orvo_fft_status orvo_fft_prepare(const orvo_fft_problem* problem, orvo_fft** fft);

/* In place `out` must be `in`. Otherwise they must not overlap, and the input is only read. After a failure the output
 * is undefined. Several threads may run one transform at once, unless it is spread. */
ORVO_API orvo_fft_status orvo_fft_run(const orvo_fft* fft, const void* in, void* out);

/* Releases a transform; null is allowed. */
ORVO_API void orvo_fft_free(orvo_fft* fft);

/* Of BAD_ARGUMENT the text tells what the calling thread's last call asked for, until its next one. */
ORVO_API const char* orvo_fft_status_text(orvo_fft_status status);

/* Sends block s of `send` to process s and receives block s of `receive` from it, as MPI_Alltoall does; returns 0 on
 * success. */
typedef int orvo_fft_exchange(const void* send, void* receive, int64_t block_bytes, void* context);

/* One complex line of factor[0] factor[1] factor[2] points, of which each process holds an equal, consecutive part,
 * before and after. `processes` must divide factor[0] and factor[2], and a block must stay below 2^30 points.
 *
 * All processes run it together, in place or not, each on OpenMP's default team; it holds a buffer as large as the
 * process's part. Every run calls the exchange four times, whatever fails. A failure of one of the last two calls is
 * returned by the process that saw it, and any other failure by all. */
ORVO_API orvo_fft_status orvo_fft_prepare_spread(bool single, bool backward, const int64_t factor[3], int process,
                                                 int processes, orvo_fft_exchange* exchange, void* context,
                                                 orvo_fft** fft);

ORVO_END_DECLS

#endif
