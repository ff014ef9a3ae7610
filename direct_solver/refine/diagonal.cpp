// The division of a block of vectors by a diagonal, after a look for zeros on it.
#include <algorithm>

#include "core/direct_solver/vectors.hpp"
#include "direct_solver/refine/refine.hpp"
#include "orvo/pds_refine.h"

namespace orvo::pds {
namespace {

// Divides the columns of a block of vectors by one diagonal, shared by a team of threads, but only
// once the whole diagonal has been found free of zeros. The exported routines pack their arguments
// into a job for the division, which reports the place of the first zero and returns how many
// entries stand before it. The real routine counts signs over just those entries; the complex one
// ignores the count and can divide by conjugates.
struct division {
  int64_t n, nrhs, threads;
  bool wanted, copy_back, by_conjugate;
};

/// Returns the number of entries of d before its first zero, and divides only if that is n.
template <class T, class I>
int64_t divide(const division& job, const T* d, T* x, T* y, I* error) {
  const int64_t n = std::max<int64_t>(job.n, 0);
  // For d = (4, 0, 7) this gives 1, so error becomes -2, the zero's place counted from 1, and x
  // and y stay untouched. A NaN is not equal to zero and does not stop the search.
  const int64_t nonzeros = std::find(d, d + n, T(0)) - d;
  *error = static_cast<I>(nonzeros == n ? 0 : -(nonzeros + 1));
  if (nonzeros < n || !job.wanted) return nonzeros;

  run_team(job.threads, [&](int64_t t, int64_t team) {
    // A thread keeps to the same rows in every column, so no two threads write the same entry of
    // y.
    const range mine = split_even(n, team, t);
    for (int64_t j = 0; j < job.nrhs; ++j)
      for (int64_t i = mine.first; i < mine.last; ++i)
        y[j * n + i] = quotient(x[j * n + i], job.by_conjugate ? conjugate(d[i]) : d[i]);
  });
  if (job.copy_back) orvo_pds_pvmovxy(n * job.nrhs, y, x);
  return n;
}

/// What is not a number counts as negative.
template <class R, class I>
void count_signs(const R* d, int64_t count, I* positive, I* negative) {
  *positive = static_cast<I>(std::count_if(d, d + count, [](R entry) { return entry > 0; }));
  *negative = static_cast<I>(count - *positive);
}

}  // namespace

// A switch is on only when it is exactly 1. The division runs before the signs are counted,
// because its result is the count's argument.
#define EXPORT(copy, R, C, I)                                                                                          \
  extern "C" ORVO_API void orvo_pds_##copy##diag_zovuvod(                                                              \
      const I* n, const I* nrhs, const void*, const void*, const R* d, R* x, R* y, I* error, const I* copy_back,       \
      const I* wanted, const I* threads, I* positive, I* negative) {                                                   \
    const division job{*n, *nrhs, *threads, *wanted == 1, *copy_back == 1, false};                                     \
    count_signs(d, divide(job, d, x, y, error), positive, negative);                                                   \
  }                                                                                                                    \
  extern "C" ORVO_API void orvo_pds_##copy##c_diag_zovuvod(const I* n, const I* nrhs, const void*, const void*,        \
                                                           const C* d, C* x, C* y, I* error, const I* copy_back,       \
                                                           const I* wanted, const I* threads, const I* by_conjugate) { \
    divide({*n, *nrhs, *threads, *wanted == 1, *copy_back == 1, *by_conjugate == 1}, d, x, y, error);                  \
  }
ORVO_PDS_FOR_EACH_COPY(EXPORT)

}  // namespace orvo::pds
