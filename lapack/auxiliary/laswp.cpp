// laswp: a sequence of row interchanges. The threads divide the columns.
#include "core/lapack/auxiliary.hpp"
#include "lapack/auxiliary/auxiliary.hpp"
#include "lapack/frame.hpp"

using namespace orvo;

namespace {

/// Up to so many columns the sequential kernel gets the call, unchecked.
constexpr int64_t few_columns = 128;
// Counted from 1 in the argument list n, a, lda, k1, k2, ipiv, incx.
constexpr int64_t position_of_ipiv = 6;

struct laswp_plan {
  int64_t threads;
  int64_t granule;  // columns
};

// Complex data uses the budget for any forward incx. Real data is divided only for incx = 1, and
// then among all OpenMP threads: there the budget has merely decided that the call isn't
// sequential. Otherwise one thread does the whole.
template <class T>
laswp_plan plan_laswp(int64_t incx, int64_t budget) {
  if constexpr (is_complex<T>)
    return {incx > 0 ? budget : 1, 16};
  else
    return {incx == 1 ? omp_get_max_threads() : 1, 1};
}

// The number of rows isn't an argument, so lda is the only upper bound at hand. An empty range k1
// > k2 passes without reading ipiv.
bool pivots_are_rows(int64_t lda, int64_t k1, int64_t k2, const int64_t* ipiv, int64_t incx) {
  for (int64_t i = k1; i <= k2; ++i) {
    const int64_t partner = ipiv[pivot_position(i, k1, incx) - 1];
    if (partner < 1 || partner > lda) return false;
  }
  return true;
}

}  // namespace

template <class T>
void orvo_lapack_laswp(int64_t n, T* a, int64_t lda, int64_t k1, int64_t k2, const int64_t* ipiv, int64_t incx) {
  const double elements = static_cast<double>(n) * (k2 - k1 + 1);
  const double microseconds = elements / interchange_speed.of<T>() + microseconds_from_memory(elements * sizeof(T));
  const int64_t budget = n <= few_columns ? 1 : lapack_budget(microseconds);
  // This comes before any look at incx or the pivots, which the kernel gets as they are.
  if (budget == 1) return orvo_lapack_xlaswp(n, a, lda, k1, k2, ipiv, incx);
  if (incx == 0) return;
  // Checked once before the team starts, so a refused call leaves the matrix untouched.
  if (!pivots_are_rows(lda, k1, k2, ipiv, incx)) {
    refuse<T>("LASWP", position_of_ipiv);
    return;
  }

  const laswp_plan plan = plan_laswp<T>(incx, budget);
  lapack_region(plan.threads, [&](int64_t thread, int64_t team) {
    // The interchanges must run in sequence within a column, but columns don't affect each other.
    // So each thread applies the full sequence to its own columns, and the result doesn't depend
    // on the team.
    const range columns = split_granules(n, plan.granule, team, thread);
    orvo_lapack_xlaswp(columns.size(), a + columns.first * lda, lda, k1, k2, ipiv, incx);
  });
}

#define EXPORT(p, T)                                                                                            \
  template void orvo_lapack_laswp(int64_t, T*, int64_t, int64_t, int64_t, const int64_t*, int64_t);             \
  void orvo_lapack_##p##laswp(const int64_t* n, T* a, const int64_t* lda, const int64_t* k1, const int64_t* k2, \
                              const int64_t* ipiv, const int64_t* incx) {                                       \
    orvo_lapack_laswp(*n, a, *lda, *k1, *k2, ipiv, *incx);                                                      \
  }
ORVO_FOR_EACH_PRECISION(EXPORT)
