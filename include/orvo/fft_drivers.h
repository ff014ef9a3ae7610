/* The threaded side of the Fourier transforms: entries that work on descriptor records. A program calls orvo/fft.h,
 * which builds the records.
 *
 * Every status is 0 for success, 1 without memory, 2 without a successful commit, 3 for a null data pointer, 6 for a
 * rank above 7, 7 for a second commit of a chain of nodes, 8 without liborvo_fftw.so, 9 when an exchange failed, 10 for
 * a configuration that we don't have. */
#ifndef ORVO_FFT_DRIVERS_H
#define ORVO_FFT_DRIVERS_H

#include "orvo/types.h"

ORVO_BEGIN_DECLS

typedef struct orvo_dft_descriptor orvo_dft_descriptor;             /* a node: one dimension of a transform */
typedef struct orvo_dft_outer_descriptor orvo_dft_outer_descriptor; /* what a user configures */
typedef struct orvo_cfft_descriptor orvo_cfft_descriptor;           /* a line spread over processes */

/* Fills the node's table of thread services, unless its first slot is set. */
ORVO_API void orvo_dft_bless_node_omp(orvo_dft_descriptor* node);

// X(precision letter, real type, kind, ranks)
#define ORVO_DFT_FOR_EACH_RANKS(X, p, R, kind) X(p, R, kind, 1d) X(p, R, kind, md)
#define ORVO_DFT_FOR_EACH_KIND(X, p, R) ORVO_DFT_FOR_EACH_RANKS(X, p, R, c2c) ORVO_DFT_FOR_EACH_RANKS(X, p, R, r2c)
#define ORVO_DFT_FOR_EACH_COMMIT(X) ORVO_DFT_FOR_EACH_KIND(X, s, float) ORVO_DFT_FOR_EACH_KIND(X, d, double)

/* For complex (c2c) or real (r2c) data of one dimension (1d) or of any number (md):
 * commit_descriptor puts a new node with the record's configuration behind it, commits that, and sets the record's
 * compute entries. Of the scales of the dimensions only the first that isn't 1 counts.
 * commit_node builds the chain of nodes, chooses the four-step scheme where it fits, and has the plans made. */
#define ORVO_DECLARE(p, R, kind, ranks)                                                                         \
  ORVO_API int32_t orvo_dft_commit_descriptor_##p##_##kind##_##ranks##_omp(orvo_dft_outer_descriptor** handle); \
  ORVO_API int32_t orvo_dft_commit_node_##p##_##kind##_##ranks##_omp(orvo_dft_descriptor* node);
ORVO_DFT_FOR_EACH_COMMIT(ORVO_DECLARE)
#undef ORVO_DECLARE

/* The drivers compute all transforms of a committed node, *handle, on a team. `work` is the calling thread's scratch:
 * the node's parallel_work_size bytes, aligned to 16, or null.
 *
 * Complex data (c, z), and real data with a packed spectrum (s, d); in place the input's strides hold: */
#define ORVO_DECLARE(p, T)                                                                                          \
  ORVO_API int32_t orvo_dft_compute_forward_##p##_par(orvo_dft_descriptor* const* handle, void* data, void* work);  \
  ORVO_API int32_t orvo_dft_compute_backward_##p##_par(orvo_dft_descriptor* const* handle, void* data, void* work); \
  ORVO_API int32_t orvo_dft_compute_forward_##p##_out_par(orvo_dft_descriptor* const* handle, const void* in,       \
                                                          void* out, void* work);                                   \
  ORVO_API int32_t orvo_dft_compute_backward_##p##_out_par(orvo_dft_descriptor* const* handle, const void* in,      \
                                                           void* out, void* work);
ORVO_FOR_EACH_PRECISION(ORVO_DECLARE)
#undef ORVO_DECLARE

/* Real data with a complex half spectrum; in place `out` is `in`: */
#define ORVO_DECLARE(name)                                                                                          \
  ORVO_API int32_t orvo_dft_compute_##name##_par(orvo_dft_descriptor* const* handle, const void* in, void* out,     \
                                                 void* work);                                                       \
  ORVO_API int32_t orvo_dft_compute_##name##_out_par(orvo_dft_descriptor* const* handle, const void* in, void* out, \
                                                     void* work);
ORVO_DECLARE(forward_sc)
ORVO_DECLARE(forward_dz)
ORVO_DECLARE(backward_cs)
ORVO_DECLARE(backward_zd)
#undef ORVO_DECLARE

/* One long complex line on a team, forward (f) or backward (b), for a node whose commit chose the four-step scheme. In
 * place `out` is not read. */
#define ORVO_DECLARE(p, T)                                                                                \
  ORVO_API int32_t orvo_dft_##p##1d_via_2d_f(const void* in, void* out, const orvo_dft_descriptor* node); \
  ORVO_API int32_t orvo_dft_##p##1d_via_2d_b(const void* in, void* out, const orvo_dft_descriptor* node);
ORVO_FOR_EACH_COMPLEX(ORVO_DECLARE)
#undef ORVO_DECLARE

/* This process's part in the transform of a spread line; direction 1 is forward, any other backward. All processes call
 * it, each on OpenMP's default team, and all enter its four exchanges. All return a failure that one of them met,
 * unless it was that of one of the last two exchanges. */
ORVO_API int32_t orvo_cfft_compute_1d_c2c_9step_single(const orvo_cfft_descriptor* descriptor, const void* in,
                                                       void* out, int32_t direction);
ORVO_API int32_t orvo_cfft_compute_1d_c2c_9step_double(const orvo_cfft_descriptor* descriptor, const void* in,
                                                       void* out, int32_t direction);
/* Calls fn on every thread of OpenMP's default team, and ignores its result. */
ORVO_API void orvo_cfft_do_parallel(int32_t (*fn)(int32_t thread, int32_t threads, void* context), void* context);

/* A scheme that doesn't exist: create and compute answer 1001, and free does nothing. */
ORVO_API int32_t orvo_cfft_dsoi_create_par(void);
ORVO_API int32_t orvo_cfft_dsoi_compute_par(void);
ORVO_API void orvo_cfft_dsoi_free_par(void);

ORVO_END_DECLS

#endif
