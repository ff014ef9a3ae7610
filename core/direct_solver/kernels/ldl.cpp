// L D L^T (or L D L^H) of a panel's diagonal block, column by column. LAPACK's routines would do, but for the small
// pivots that must be raised and counted.
#include "core/direct_solver/kernels/pivots.hpp"

namespace orvo::pds {
namespace {

/// The lower triangle of a symmetric or Hermitian block, and the steps of its elimination
template <class T>
struct symmetric_block {
  using R = real_of<T>;
  bool hermitian;
  int64_t n;
  T* a;
  int64_t lda;

  T& operator()(int64_t i, int64_t j) const { return a[i + j * lda]; }
  T* column(int64_t j) const { return a + j * lda; }
  T mirror(T x) const { return mirrored(hermitian, x); }
  /// Rounding leaves imaginary parts on a Hermitian diagonal, which don't count.
  T diagonal(int64_t i) const { return hermitian ? T(std::real((*this)(i, i))) : (*this)(i, i); }
  bool has_inertia() const { return hermitian || !is_complex<T>; }

  /// Exchanges rows and columns i <= j; columns before `from` stay as they are.
  void interchange(int64_t i, int64_t j, int64_t from) const {
    if (i == j) return;
    const symmetric_block& A = *this;
    for (int64_t c = from; c < i; ++c) std::swap(A(i, c), A(j, c));
    std::swap(A(i, i), A(j, j));
    for (int64_t c = i + 1; c < j; ++c) {
      const T below = A(c, i);
      A(c, i) = mirror(A(j, c));
      A(j, c) = mirror(below);
    }
    A(j, i) = mirror(A(j, i));
    std::swap_ranges(column(i) + j + 1, column(i) + n, column(j) + j + 1);
  }

  /// Eliminates column k with the pivot on its diagonal.
  bool eliminate_one(int64_t k, pivot_rule<R> rule, pivot_counts& counts) const {
    T pivot = diagonal(k);
    if (!make_usable(pivot, rule, counts)) return false;
    if (has_inertia()) ++(std::real(pivot) > 0 ? counts.positive : counts.negative);
    T* __restrict x = column(k);
    x[k] = pivot;
    const T reciprocal = T(1) / pivot;
    for (int64_t j = k + 1; j < n; ++j) {
      // A(j:, j) -= A(j:, k) L(j, k)'
      const T l = x[j] * reciprocal;
      const T factor = mirror(l);
      T* __restrict y = column(j);
      for (int64_t i = j; i < n; ++i) y[i] -= x[i] * factor;
      x[j] = l;
    }
    return true;
  }

  /// Eliminates columns k and k + 1 with their 2 x 2 block, which has one eigenvalue of each sign.
  bool eliminate_two(int64_t k, R threshold, pivot_counts& counts) const {
    T* __restrict x1 = column(k);
    T* __restrict x2 = column(k + 1);
    x1[k] = diagonal(k);
    x2[k + 1] = diagonal(k + 1);
    if (!is_finite(x1[k]) || !is_finite(x1[k + 1]) || !is_finite(x2[k + 1])) return false;
    if (has_inertia()) {
      ++counts.positive;
      ++counts.negative;
    }
    // The first diagonal entry is smaller than the one beside it, so one eigenvalue is small, or both are.
    const R small = std::abs(threshold);
    if (magnitude(x1[k + 1]) < small) counts.perturbed += magnitude(x2[k + 1]) < small ? 2 : 1;

    const pair_inverse<T> inverse(hermitian, x1[k], x1[k + 1], x2[k + 1]);
    for (int64_t j = k + 2; j < n; ++j) {
      const T l1 = inverse.first(x1[j], x2[j]);
      const T l2 = inverse.second(x1[j], x2[j]);
      const T factor1 = mirror(l1);
      const T factor2 = mirror(l2);
      T* __restrict y = column(j);
      for (int64_t i = j; i < n; ++i) y[i] -= x1[i] * factor1 + x2[i] * factor2;
      x1[j] = l1;
      x2[j] = l2;
    }
    return true;
  }
};

/// A pivot of `size` columns, whose last one is to be exchanged with `row`
struct pivot_choice {
  int64_t size, row;
};

template <class T>
pivot_choice choose_bunch_kaufman(const symmetric_block<T>& A, int64_t k, pivot_rule<real_of<T>> rule) {
  using R = real_of<T>;
  constexpr R alpha = R(0.6403882032022076);  // (1 + sqrt 17) / 8 bounds the growth best
  const int64_t below = A.n - k - 1;
  const R own = magnitude(A.diagonal(k));
  const R column_max = largest_magnitude(below, A.column(k) + k + 1);
  // A column that is small throughout has its diagonal raised.
  if (!(own < alpha * column_max) || column_max < least_pivot(rule)) return {1, k};

  const int64_t r = k + 1 + position_of(column_max, below, A.column(k) + k + 1);
  R row_max = largest_magnitude(A.n - r - 1, A.column(r) + r + 1);
  for (int64_t c = k; c < r; ++c) row_max = std::max(row_max, magnitude(A(r, c)));
  if (own >= alpha * column_max * (column_max / row_max)) return {1, k};
  if (magnitude(A.diagonal(r)) >= alpha * row_max) return {1, r};
  return {2, r};
}

}  // namespace

template <class T, class I>
int64_t orvo_pds_sytf2(bool hermitian, int64_t n, T* a, int64_t lda, I* pivots, pivot_rule<real_of<T>> rule,
                       pivot_counts& counts) {
  const symmetric_block<T> A{hermitian, n, a, lda};
  no_interchanges(n, pivots);
  for (int64_t k = 0; k < n;) {
    const auto [size, row] = choose_bunch_kaufman(A, k, rule);
    A.interchange(k + size - 1, row, k);
    if (size == 1) {
      pivots[k] = static_cast<I>(row + 1);
      if (!A.eliminate_one(k, rule, counts)) return -1;
    } else {
      std::fill_n(pivots + k, 2, static_cast<I>(-(row + 1)));
      if (!A.eliminate_two(k, rule.threshold, counts)) return -1;
    }
    k += size;
  }
  return 0;
}

template <class T, class I>
int64_t orvo_pds_getf2(bool hermitian, int64_t n, T* a, int64_t lda, I* pivots, pivot_rule<real_of<T>> rule,
                       pivot_counts& counts) {
  const symmetric_block<T> A{hermitian, n, a, lda};
  no_interchanges(n, pivots);
  for (int64_t k = 0; k < n; ++k) {
    int64_t best = k;
    for (int64_t i = k + 1; i < n; ++i)
      if (magnitude(A.diagonal(i)) > magnitude(A.diagonal(best))) best = i;
    A.interchange(k, best, 0);
    pivots[k] = static_cast<I>(best + 1);
    if (!A.eliminate_one(k, rule, counts)) return -1;
  }
  return 0;
}

#define INSTANTIATE(T, I)                                                                                 \
  template int64_t orvo_pds_sytf2(bool, int64_t, T*, int64_t, I*, pivot_rule<real_of<T>>, pivot_counts&); \
  template int64_t orvo_pds_getf2(bool, int64_t, T*, int64_t, I*, pivot_rule<real_of<T>>, pivot_counts&);
ORVO_PDS_FOR_EACH_TYPE(INSTANTIATE)

}  // namespace orvo::pds
