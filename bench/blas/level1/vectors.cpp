// Vector operations beside the threaded OpenBLAS, in GB/s of elements read and written; first what a plain
// threaded copy reaches.   bench.blas.level1.vectors [NAME]   those whose name contains NAME
#include <omp.h>

#include <cstring>
#include <string>

#include "bench/support/ratio.hpp"
#include "bench/support/rival.hpp"
#include "orvo/blas.h"

using namespace orvo::bench;

namespace {

// Each operation becomes one line of output: a macro wraps our routine and its OpenBLAS
// counterpart in two lambdas over the same arguments object, and line() hands both to compare and
// the outcome to report. The data live in an arguments object that is built anew for each group of
// operations and each length, so the operations within a group run one after another on vectors
// that the earlier ones have changed. main goes through a short and a long length, and through the
// precisions by way of the ORVO_FOR_EACH lists.
const char* wanted = "";

/// One line of an operation that reads and writes `moves` elements for each of its n
template <class T, class Ours, class Theirs>
void line(const char* name, int64_t n, int moves, Ours&& ours, Theirs&& theirs) {
  if (!strstr(name, wanted)) return;
  const std::string what = std::string(name) + " " + std::to_string(n);
  // The work is counted in units of 1e9 bytes: axpy on 1000 doubles moves 3 * 1000 * 8 = 24000
  // bytes, so 2.4e-5 is passed. The leading 1e-9 makes the whole product floating.
  report(what.c_str(), 1e-9 * moves * n * sizeof(T), "GB/s", compare(ours, theirs, 0.15));
}

// Each thread copies the bytes from bytes * t / team up to where the next thread begins, so no
// byte is left out or copied twice: 10 bytes and 4 threads give the limits 0, 2, 5, 7, 10. A limit
// may fall inside an element, which memcpy does not mind. The two ranges must not overlap.
void copy(size_t bytes, const void* from, void* to) {
#pragma omp parallel
  {
    const size_t t = omp_get_thread_num(), team = omp_get_num_threads();
    const size_t first = bytes * t / team, last = bytes * (t + 1) / team;
    memcpy(static_cast<char*>(to) + first, static_cast<const char*>(from) + first, last - first);
  }
}

/// The arguments of all operations; the factors have the magnitude 1, so that the numbers stay within their range.
template <class T>
struct arguments {
  using real = decltype(std::abs(T()));
  // The vectors have to stay declared before x and y, since members are initialised in the order
  // of declaration and the pointers are taken from vectors that must already have their size. The
  // pointers lead into this very object, so use it in place and don't copy it.
  std::vector<T> xs, ys;
  const int64_t n, one = 1;
  T *const x = xs.data(), *const y = ys.data(), s = T(0.8), result;
  // The complex factor is 0.6 + 0.8i, of magnitude sqrt(0.36 + 0.64) = 1. Scaling x again and
  // again therefore neither overflows nor fades to zero.
  const T alpha = std::is_same_v<T, real> ? T(-1) : T(0.6) + T(0.8) * std::sqrt(T(-1));
  // As 0.6 and 0.8 have squares that add up to 1, rot keeps the length of each pair. In param the
  // leading -1 tells rotm to read all four entries of its matrix, stored by columns, which makes
  // it the same rotation as that of rot.
  const real real_alpha = -1, c = real(0.6), real_s = real(0.8), param[5] = {-1, c, -real_s, real_s, c};

  explicit arguments(int64_t n) : xs(n), ys(n), n(n) {
    for (int64_t i = 0; i < n; ++i) {
      // Values between 1 and 2.008 in a scattered order: i = 0, 1, 2 give 1, 1.856, 1.703. The
      // largest and the smallest are thus not simply at the ends for amax and amin. At ten million
      // elements i * 7919 needs the 64 bits of i.
      xs[i] = T(1 + i * 7919 % 1009 * 1e-3);
      ys[i] = T(real(0.5));
    }
  }
};

}  // namespace

// Expects n and v in the scope where it is used. The counterpart is looked up under our name with
// an underscore, such as dcopy_, and has the type of our routine, so both take the same arguments.
// The lookup is in the capture: it happens once, outside the timed call, but also for lines that
// the name filter then drops.
#define LINE(T, name, moves, ...)                              \
  line<T>(                                                     \
      #name, n, moves, [&] { orvo_blas_##name(__VA_ARGS__); }, \
      [&, theirs = rival<decltype(orvo_blas_##name)>(#name "_")] { theirs(__VA_ARGS__); });

// A complex result: ours writes it, theirs returns it.
#define LINE_COMPLEX_DOT(T, name)                                                                             \
  line<T>(                                                                                                    \
      #name, n, 2, [&] { orvo_blas_##name(&v.result, &n, v.x, &v.one, v.y, &v.one); },                        \
      [&, theirs = rival<T(const int64_t*, const T*, const int64_t*, const T*, const int64_t*)>(#name "_")] { \
        v.result = theirs(&n, v.x, &v.one, v.y, &v.one);                                                      \
      });

// The third argument counts reads and writes per index: axpy reads x and y and writes y, hence 3,
// while swap and rot read and write both vectors, hence 4. The copy comes first, so y equals x for
// what follows if it is not filtered out.
#define MEASURE(p, T)                                                      \
  {                                                                        \
    arguments<T> v(n);                                                     \
    LINE(T, p##copy, 2, &n, v.x, &v.one, v.y, &v.one)                      \
    LINE(T, p##swap, 4, &n, v.x, &v.one, v.y, &v.one)                      \
    LINE(T, p##scal, 2, &n, &v.alpha, v.x, &v.one)                         \
    LINE(T, p##axpy, 3, &n, &v.alpha, v.x, &v.one, v.y, &v.one)            \
    LINE(T, p##axpby, 3, &n, &v.alpha, v.x, &v.one, &v.alpha, v.y, &v.one) \
    LINE(T, p##rot, 4, &n, v.x, &v.one, v.y, &v.one, &v.c, &v.s)           \
    LINE(T, i##p##amax, 1, &n, v.x, &v.one)                                \
    LINE(T, i##p##amin, 1, &n, v.x, &v.one)                                \
  }
#define MEASURE_REAL(p, T)                                     \
  {                                                            \
    arguments<T> v(n);                                         \
    LINE(T, p##dot, 2, &n, v.x, &v.one, v.y, &v.one)           \
    LINE(T, p##rotm, 4, &n, v.x, &v.one, v.y, &v.one, v.param) \
  }
#define MEASURE_COMPLEX(p, T)    \
  {                              \
    arguments<T> v(n);           \
    LINE_COMPLEX_DOT(T, p##dotu) \
    LINE_COMPLEX_DOT(T, p##dotc) \
  }
#define MEASURE_REAL_RESULT(p, T, R)     \
  {                                      \
    arguments<T> v(n);                   \
    LINE(T, p##asum, 1, &n, v.x, &v.one) \
    LINE(T, p##nrm2, 1, &n, v.x, &v.one) \
  }
// Complex vectors with real factors: the argument types differ from those in MEASURE, so the real
// members of v are passed here.
#define MEASURE_REAL_FACTOR(p, T, R)                                  \
  {                                                                   \
    arguments<T> v(n);                                                \
    LINE(T, p##scal, 2, &n, &v.real_alpha, v.x, &v.one)               \
    LINE(T, p##rot, 4, &n, v.x, &v.one, v.y, &v.one, &v.c, &v.real_s) \
  }

int main(int argc, char** argv) {
  if (argc > 1) wanted = argv[1];
  for (const int64_t n : {1000, 10000000}) {
    {
      // The braces release these vectors before the operations allocate their own. A length of ten
      // million doubles means 80 MB for each vector.
      arguments<double> v(n);
      line<double>(
          "plain threaded copy", n, 2, [&] { copy(8 * n, v.x, v.y); },
          [&, theirs = rival<decltype(orvo_blas_dcopy)>("dcopy_")] { theirs(&n, v.x, &v.one, v.y, &v.one); });
    }
    ORVO_FOR_EACH_PRECISION(MEASURE)
    ORVO_FOR_EACH_REAL(MEASURE_REAL)
    ORVO_FOR_EACH_COMPLEX(MEASURE_COMPLEX)
    ORVO_FOR_EACH_REAL_RESULT(MEASURE_REAL_RESULT)
    ORVO_FOR_EACH_REAL_FACTOR(MEASURE_REAL_FACTOR)
    arguments<float> v(n);
    // Both take float vectors and accumulate in double. sdsdot has one more argument, a number
    // added to the product, for which alpha serves.
    LINE(float, dsdot, 2, &n, v.x, &v.one, v.y, &v.one)
    LINE(float, sdsdot, 2, &n, &v.alpha, v.x, &v.one, v.y, &v.one)
  }
}
