// P A Q = L U of a panel's diagonal block, with complete pivoting. The next pivot is sought while a column that has
// just been updated is still in the registers.
#include "core/direct_solver/kernels/pivots.hpp"

namespace orvo::pds {
namespace {

/// y -= x factor; returns the largest magnitude of the result.
template <class T>
real_of<T> subtract_and_measure(int64_t n, const T* __restrict x, T factor, T* __restrict y) {
  running_max<real_of<T>> largest;
  for (int64_t i = 0; i < n; ++i) {
    y[i] -= x[i] * factor;
    largest.include(magnitude(y[i]));
  }
  return largest.get();
}

/// The first column that holds the largest magnitude seen
template <class R>
struct best_column {
  int64_t column;
  R size = 0;

  void offer(int64_t j, R largest) {
    if (largest > size) *this = {j, largest};
  }
};

}  // namespace

template <class T, class I>
int64_t orvo_pds_getc2(int64_t n, T* a, int64_t lda, I* row_pivots, I* col_pivots, pivot_rule<real_of<T>> rule,
                       pivot_counts& counts) {
  const auto column = [&](int64_t j) { return a + j * lda; };
  no_interchanges(n, row_pivots);
  no_interchanges(n, col_pivots);
  best_column<real_of<T>> best{0};
  for (int64_t j = 0; j < n; ++j) best.offer(j, largest_magnitude(n, column(j)));

  for (int64_t k = 0; k < n; ++k) {
    T* const x = column(k);
    if (best.column != k) std::swap_ranges(x, x + n, column(best.column));
    // Measured again: the compiler may round the value that it stores otherwise than the one that it has measured.
    const int64_t row = k + position_of(largest_magnitude(n - k, x + k), n - k, x + k);
    if (row != k)
      for (int64_t j = 0; j < n; ++j) std::swap(column(j)[k], column(j)[row]);
    col_pivots[k] = static_cast<I>(best.column + 1);
    row_pivots[k] = static_cast<I>(row + 1);

    if (!make_usable(x[k], rule, counts)) return -1;
    const T reciprocal = T(1) / x[k];
    for (int64_t i = k + 1; i < n; ++i) x[i] *= reciprocal;
    best = {k + 1};
    for (int64_t j = k + 1; j < n; ++j)
      best.offer(j, subtract_and_measure(n - k - 1, x + k + 1, column(j)[k], column(j) + k + 1));
  }
  return 0;
}

#define INSTANTIATE(T, I) \
  template int64_t orvo_pds_getc2(int64_t, T*, int64_t, I*, I*, pivot_rule<real_of<T>>, pivot_counts&);
ORVO_PDS_FOR_EACH_TYPE(INSTANTIATE)

}  // namespace orvo::pds
