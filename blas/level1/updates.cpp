// The operations that write vectors: every thread runs the sequential kernel on its part.
#include "blas/level1/frame.hpp"
#include "blas/level1/level1.hpp"
#include "core/blas/level1.hpp"
#include "orvo/blas.h"

using namespace orvo;
using namespace orvo::level1;

// Updates vectors in parallel. Apart from axpy_direct, each exported routine takes its arguments
// by pointer, tests *n > 0 before it reads the others, and calls the template of the same
// operation with the scalars by value. The template packs length, pointers and increments into an
// orvo_blas_l1_ctx; run_parts then hands the lambda a part p, whose n, x and y go to the
// sequential kernel beside the unchanged increments and factors. Shortcuts on scalars stand in the
// templates, ahead of run_parts. The axpy_direct exports go straight to the kernel, without the
// length test and without run_parts.
template <class T>
void orvo_blas_axpy(int64_t n, T alpha, const T* x, int64_t incx, T* y, int64_t incy) {
  // With alpha = 0 the result is y itself, so x isn't read at all and a NaN or infinity in it
  // can't reach y.
  if (alpha == T(0)) return;
  // A part changes where the kernel starts and how many elements it takes. The increments stay
  // those of the whole vectors.
  run_parts(orvo_blas_l1_ctx{n, x, incx, y, incy}, [=](auto p) { orvo_blas_xaxpy(p.n, alpha, p.x, incx, p.y, incy); });
}

template <class T>
void orvo_blas_axpby(int64_t n, T alpha, const T* x, int64_t incx, T beta, T* y, int64_t incy) {
  // Both conditions are needed for y to stay as it is: alpha = 0 with beta = 2 still has to double
  // y, and alpha = 1 with beta = 1 still has to add x.
  if (alpha == T(0) && beta == T(1)) return;
  run_parts(orvo_blas_l1_ctx{n, x, incx, y, incy},
            [=](auto p) { orvo_blas_xaxpby(p.n, alpha, p.x, incx, beta, p.y, incy); });
}

// The factor has a type of its own, so that a complex vector can be scaled by a real number
// without first making that number complex. With S = T it is the ordinary scal.
template <class T, class S>
void orvo_blas_scal(int64_t n, S alpha, T* x, int64_t incx) {
  // One vector, so the context ends after incx. No value of alpha is singled out here: 0 and 1 go
  // to the kernel like the others.
  run_parts(orvo_blas_l1_ctx{n, x, incx}, [=](auto p) { orvo_blas_xscal(p.n, alpha, p.x, incx); });
}

template <class T>
void orvo_blas_copy(int64_t n, const T* x, int64_t incx, T* y, int64_t incy) {
  run_parts(orvo_blas_l1_ctx{n, x, incx, y, incy}, [=](auto p) { orvo_blas_xcopy(p.n, p.x, incx, p.y, incy); });
}

// Both vectors are written, so the parts must be disjoint in x as well as in y. In the other
// two-vector templates with a const x, this matters for y alone.
template <class T>
void orvo_blas_swap(int64_t n, T* x, int64_t incx, T* y, int64_t incy) {
  run_parts(orvo_blas_l1_ctx{n, x, incx, y, incy}, [=](auto p) { orvo_blas_xswap(p.n, p.x, incx, p.y, incy); });
}

// The cosine c is real even for complex vectors, while s is either of the vectors' type or real;
// EXPORT_ROT is used once for each case. Being static, the template is instantiated by those
// exports alone.
template <class T, class S>
static void orvo_blas_rot(int64_t n, T* x, int64_t incx, T* y, int64_t incy, real_of<T> c, S s) {
  run_parts(orvo_blas_l1_ctx{n, x, incx, y, incy}, [=](auto p) { orvo_blas_xrot(p.n, p.x, incx, p.y, incy, c, s); });
}

template <class T>
static void orvo_blas_rotm(int64_t n, T* x, int64_t incx, T* y, int64_t incy, const T* param) {
  // In BLAS a flag of -2 in param[0] stands for the identity matrix, which leaves x and y as they
  // are. The exported routine has tested n by then, so param isn't read for an empty vector.
  if (param[0] == -2) return;
  // The lambda copies the pointer and not the array: every part reads the caller's param, which
  // must not change during the call.
  run_parts(orvo_blas_l1_ctx{n, x, incx, y, incy}, [=](auto p) { orvo_blas_xrotm(p.n, p.x, incx, p.y, incy, param); });
}

// Code outside this translation unit sees only declarations of these five templates, so their
// bodies have to be instantiated here for it to link. In this list scal has a factor of the
// vector's own type; INSTANTIATE_REAL_FACTOR adds the real factors.
#define INSTANTIATE(p, T)                                                       \
  template void orvo_blas_axpy(int64_t, T, const T*, int64_t, T*, int64_t);     \
  template void orvo_blas_axpby(int64_t, T, const T*, int64_t, T, T*, int64_t); \
  template void orvo_blas_scal(int64_t, T, T*, int64_t);                        \
  template void orvo_blas_copy(int64_t, const T*, int64_t, T*, int64_t);        \
  template void orvo_blas_swap(int64_t, T*, int64_t, T*, int64_t);
ORVO_FOR_EACH_PRECISION(INSTANTIATE)
#define INSTANTIATE_REAL_FACTOR(p, T, R) template void orvo_blas_scal(int64_t, R, T*, int64_t);
ORVO_FOR_EACH_REAL_FACTOR(INSTANTIATE_REAL_FACTOR)

// Below n = 1 the other arguments need not exist.
#define EXPORT(p, T)                                                                                                \
  void orvo_blas_##p##axpy(const int64_t* n, const T* alpha, const T* x, const int64_t* incx, T* y,                 \
                           const int64_t* incy) {                                                                   \
    if (*n > 0) orvo_blas_axpy(*n, *alpha, x, *incx, y, *incy);                                                     \
  }                                                                                                                 \
  void orvo_blas_##p##axpy_direct(const int64_t* n, const T* alpha, const T* x, const int64_t* incx, T* y,          \
                                  const int64_t* incy) {                                                            \
    orvo_blas_xaxpy(*n, *alpha, x, *incx, y, *incy);                                                                \
  }                                                                                                                 \
  void orvo_blas_##p##axpby(const int64_t* n, const T* alpha, const T* x, const int64_t* incx, const T* beta, T* y, \
                            const int64_t* incy) {                                                                  \
    if (*n > 0) orvo_blas_axpby(*n, *alpha, x, *incx, *beta, y, *incy);                                             \
  }                                                                                                                 \
  void orvo_blas_##p##copy(const int64_t* n, const T* x, const int64_t* incx, T* y, const int64_t* incy) {          \
    if (*n > 0) orvo_blas_copy(*n, x, *incx, y, *incy);                                                             \
  }                                                                                                                 \
  void orvo_blas_##p##swap(const int64_t* n, T* x, const int64_t* incx, T* y, const int64_t* incy) {                \
    if (*n > 0) orvo_blas_swap(*n, x, *incx, y, *incy);                                                             \
  }
ORVO_FOR_EACH_PRECISION(EXPORT)

#define EXPORT_SCAL(p, T, S)                                                              \
  void orvo_blas_##p##scal(const int64_t* n, const S* alpha, T* x, const int64_t* incx) { \
    if (*n > 0) orvo_blas_scal(*n, *alpha, x, *incx);                                     \
  }
#define EXPORT_ROT(p, T, S)                                                                                            \
  void orvo_blas_##p##rot(const int64_t* n, T* x, const int64_t* incx, T* y, const int64_t* incy, const real_of<T>* c, \
                          const S* s) {                                                                                \
    if (*n > 0) orvo_blas_rot(*n, x, *incx, y, *incy, *c, *s);                                                         \
  }
#define EXPORT_SCAL_ROT(p, T) EXPORT_SCAL(p, T, T) EXPORT_ROT(p, T, T)
ORVO_FOR_EACH_PRECISION(EXPORT_SCAL_ROT)
ORVO_FOR_EACH_REAL_FACTOR(EXPORT_SCAL)
ORVO_FOR_EACH_REAL_FACTOR(EXPORT_ROT)

#define EXPORT_ROTM(p, T)                                                                                            \
  void orvo_blas_##p##rotm(const int64_t* n, T* x, const int64_t* incx, T* y, const int64_t* incy, const T* param) { \
    if (*n > 0) orvo_blas_rotm(*n, x, *incx, y, *incy, param);                                                       \
  }
ORVO_FOR_EACH_REAL(EXPORT_ROTM)
