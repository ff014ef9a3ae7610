// The operations that reduce vectors to one value: every thread runs the sequential kernel on its part, and the partial
// results are combined in the order of the parts.
#include <functional>
#include <numeric>

#include "blas/level1/frame.hpp"
#include "blas/level1/level1.hpp"
#include "core/blas/level1.hpp"
#include "orvo/blas.h"

using namespace orvo;
using namespace orvo::level1;

// Computes dot products, sums of magnitudes, Euclidean norms and the index of the largest or
// smallest magnitude. Apart from the direct dot products, the exported routines settle n < 1
// themselves and pass the vectors on as an orvo_blas_l1_ctx to reduce_parts, mostly through a
// template shared by the precisions. A call worth only one thread returns the kernel's result on
// the whole vector, and the combining function doesn't run. Otherwise that function gets one
// partial result a part, at least one, so the sum here can start from p[0] and keeps its type.
static constexpr auto sum = [](const auto* p, int64_t m) { return std::accumulate(p + 1, p + m, p[0]); };

/// The sum of kernel(n, x, incx, y, incy) over the parts
template <class T, class Kernel>
static auto orvo_blas_dot(const char* routine, int64_t n, const T* x, int64_t incx, const T* y, int64_t incy,
                          Kernel kernel) {
  // With y set, a part is worth 16 KB of each vector: 2048 doubles, so below n = 4096 one thread
  // does it all. For dsdot the partial results are doubles, and so is their sum.
  return reduce_parts(
      routine, orvo_blas_l1_ctx{n, x, incx, y, incy}, [=](auto p) { return kernel(p.n, p.x, incx, p.y, incy); }, sum);
}

template <class T>
static real_of<T> orvo_blas_asum(const char* routine, int64_t n, const T* x, int64_t incx) {
  // Without y a part is worth 32 KB, so floats are split from n = 16384 on.
  return reduce_parts(
      routine, orvo_blas_l1_ctx{n, x, incx}, [=](auto p) { return orvo_blas_xasum(p.n, p.x, incx); }, sum);
}

// Squares add up across parts, so parts with the norms 3 and 4 give 5, as the whole vector would.
template <class T>
real_of<T> orvo_blas_nrm2(const char* routine, int64_t n, const T* x, int64_t incx) {
  // The norm of the partial norms: the kernel guards it against overflow too.
  return reduce_parts(
      routine, orvo_blas_l1_ctx{n, x, incx}, [=](auto p) { return orvo_blas_xnrm2(p.n, p.x, incx); },
      [](const real_of<T>* p, int64_t m) { return orvo_blas_xnrm2(m, p, 1); });
}

/// Of equal magnitudes the one in the first part wins, and in each part the first one does.
template <class T, class Better>
static int64_t extreme_index(const char* routine, int64_t n, const T* x, int64_t incx,
                             int64_t kernel(int64_t, const T*, int64_t), Better better) {
  // Index 0 means that there is no such element; x isn't read.
  if (n < 1 || incx < 1) return 0;
  if (n == 1) return 1;
  // The partial results are indices in the whole vector, not magnitudes, so the combining step
  // reads x again.
  return reduce_parts(
      routine, orvo_blas_l1_ctx{n, x, incx},
      [=](auto p) {
        // The kernel prefers a NaN in front; that is meant for the front of the whole vector.
        while (p.first > 0 && p.n > 1 && std::isnan(magnitude(*p.x))) {
          // A NaN loses each comparison, so as the result of a later part it would hide that
          // part's numbers. One element stays for the kernel; if it is a NaN too, it loses below.
          // A NaN that the first part returns stays the best, as nothing compares better than it.
          ++p.first;
          --p.n;
          p.x += incx;
        }
        // p.first counts from 0 and the kernel from 1: a part that begins at 1000 and skips two
        // NaNs has first = 1002, and the kernel's 3 becomes 1005.
        return p.first + kernel(p.n, p.x, incx);
      },
      [=](const int64_t* p, int64_t m) {
        const auto at = [=](int64_t index) { return magnitude(x[(index - 1) * incx]); };
        // The comparison has to be strict: only then does an equal magnitude in a later part leave
        // the earlier index in place.
        return std::accumulate(p + 1, p + m, p[0],
                               [=](int64_t best, int64_t index) { return better(at(index), at(best)) ? index : best; });
      });
}

template <class T>
int64_t orvo_blas_iamax(const char* routine, int64_t n, const T* x, int64_t incx) {
  return extreme_index(routine, n, x, incx, orvo_blas_xiamax<T>, std::greater<>{});
}

// The kernel and the comparison must agree in direction: one picks within a part, the other
// between parts.
template <class T>
static int64_t orvo_blas_iamin(const char* routine, int64_t n, const T* x, int64_t incx) {
  return extreme_index(routine, n, x, incx, orvo_blas_xiamin<T>, std::less<>{});
}

// The templates that level1.hpp declares are defined only here, so other sources link to these
// instantiations.
#define INSTANTIATE(p, T)                                                      \
  template real_of<T> orvo_blas_nrm2(const char*, int64_t, const T*, int64_t); \
  template int64_t orvo_blas_iamax(const char*, int64_t, const T*, int64_t);
ORVO_FOR_EACH_PRECISION(INSTANTIATE)

// Below n = 1 the other arguments need not exist.
#define EXPORT_DOT(name, T, R, kernel)                                                                     \
  R orvo_blas_##name(const int64_t* n, const T* x, const int64_t* incx, const T* y, const int64_t* incy) { \
    return *n < 1 ? 0 : orvo_blas_dot("orvo_blas_" #name, *n, x, *incx, y, *incy, kernel);                 \
  }
EXPORT_DOT(sdot, float, float, orvo_blas_xdot<float>)
EXPORT_DOT(ddot, double, double, orvo_blas_xdot<double>)
EXPORT_DOT(dsdot, float, double, orvo_blas_xdsdot)

float orvo_blas_sdsdot(const int64_t* n, const float* sb, const float* x, const int64_t* incx, const float* y,
                       const int64_t* incy) {
  // sb is a term of the result, so an empty product leaves sb and not 0.
  if (*n < 1) return *sb;
  return reduce_parts(
      "orvo_blas_sdsdot", orvo_blas_l1_ctx{*n, x, *incx, y, *incy},
      [=](auto p) {
        // Only the part that begins the vectors adds sb; with four parts it would otherwise count
        // four times. It is added in double, before the part's result is rounded to float.
        const double start = p.first == 0 ? *sb : 0;
        return static_cast<float>(start + orvo_blas_xdsdot(p.n, p.x, p.incx, p.y, p.incy));
      },
      sum);
}

// Calls the kernel on the whole vectors in the calling thread, with no look at the thread budget
// and n passed on as it is.
#define EXPORT_DOT_DIRECT(p, T)                                                                                     \
  T orvo_blas_##p##dot_direct(const int64_t* n, const T* x, const int64_t* incx, const T* y, const int64_t* incy) { \
    return orvo_blas_xdot(*n, x, *incx, y, *incy);                                                                  \
  }
ORVO_FOR_EACH_REAL(EXPORT_DOT_DIRECT)

#define EXPORT_COMPLEX_DOT(name, T, kernel)                                                       \
  void orvo_blas_##name(T* result, const int64_t* n, const T* x, const int64_t* incx, const T* y, \
                        const int64_t* incy) {                                                    \
    *result = *n < 1 ? 0 : orvo_blas_dot("orvo_blas_" #name, *n, x, *incx, y, *incy, kernel<T>);  \
  }
#define EXPORT_DOTU_DOTC(p, T)                   \
  EXPORT_COMPLEX_DOT(p##dotu, T, orvo_blas_xdot) \
  EXPORT_COMPLEX_DOT(p##dotc, T, orvo_blas_xdotc)
ORVO_FOR_EACH_COMPLEX(EXPORT_DOTU_DOTC)

#define EXPORT_ASUM_NRM2(p, T, R)                                             \
  R orvo_blas_##p##asum(const int64_t* n, const T* x, const int64_t* incx) {  \
    return *n < 1 ? 0 : orvo_blas_asum("orvo_blas_" #p "asum", *n, x, *incx); \
  }                                                                           \
  R orvo_blas_##p##nrm2(const int64_t* n, const T* x, const int64_t* incx) {  \
    return *n < 1 ? 0 : orvo_blas_nrm2("orvo_blas_" #p "nrm2", *n, x, *incx); \
  }
ORVO_FOR_EACH_REAL_RESULT(EXPORT_ASUM_NRM2)

#define EXPORT_IAMAX_IAMIN(p, T)                                                    \
  int64_t orvo_blas_i##p##amax(const int64_t* n, const T* x, const int64_t* incx) { \
    return *n < 1 ? 0 : orvo_blas_iamax("orvo_blas_i" #p "amax", *n, x, *incx);     \
  }                                                                                 \
  int64_t orvo_blas_i##p##amin(const int64_t* n, const T* x, const int64_t* incx) { \
    return *n < 1 ? 0 : orvo_blas_iamin("orvo_blas_i" #p "amin", *n, x, *incx);     \
  }
ORVO_FOR_EACH_PRECISION(EXPORT_IAMAX_IAMIN)
