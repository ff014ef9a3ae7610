#include "core/spblas/dia.hpp"

#include <algorithm>

namespace orvo::spblas {
namespace {

/// A diagonal of op(A). For some rows i it holds
///   op(A)(i, i + shift) = val[i + position], perhaps conjugated or negated
struct band {
  int64_t shift, position;
  range rows;
  bool conj, negate;
};

/// Calls visit(band) for each diagonal that a stored one gives rise to. Diagonals of ones are left to the caller.
template <class T, class I, class Visit>
void for_each_band(orvo_spblas_kernel_code code, const orvo_spblas_dia_arrays<T, I>& a, Visit&& visit) {
  const entry_rule rule = rule_of(code);
  const bool general = code.type == matrix_type::g, square = !general && code.type != matrix_type::t;
  const int64_t order = std::min(a.rows, a.cols);
  const int64_t rows = square ? order : a.rows, cols = square ? order : a.cols;
  for (int64_t d = 0; d < a.ndiag; ++d) {
    const int64_t offset = a.idiag[d], start = d * a.lval;
    if (!general && offset == 0) {
      if (code.diag == diagonal::n) visit(band{0, start, {0, order}, conjugates_diagonal(code), false});
      continue;
    }
    if (!general && (offset < 0) != (code.tri == triangle::l)) continue;
    const range stored{std::max<int64_t>(0, -offset), std::min(rows, cols - offset)};
    if (rule.gather) visit(band{offset, start, stored, rule.conj_gather, false});
    if (rule.scatter)
      visit(band{-offset,
                 start - offset,
                 {stored.first + offset, stored.last + offset},
                 rule.conj_scatter,
                 rule.negate_scatter});
  }
}

/// out += or -= values x, element by element
template <bool conj, class T>
void add_products(int64_t n, bool negate, const T* __restrict values, const T* __restrict x, T* __restrict out) {
  const real_of<T> sign = negate ? -1 : 1;
  for (int64_t i = 0; i < n; ++i) out[i] += sign * (conj ? conjugate(values[i]) : values[i]) * x[i];
}

/// The share of one band in out = y(some rows); x and y are whole columns
template <class T>
void add_band(const T* val, const band& d, range some, bool negate, const T* x, T* out) {
  const range rows = overlap(d.rows, some);
  if (rows.empty()) return;
  (d.conj ? add_products<true, T> : add_products<false, T>)(rows.size(), negate != d.negate,
                                                            val + rows.first + d.position, x + rows.first + d.shift,
                                                            out + (rows.first - some.first));
}

}  // namespace
}  // namespace orvo::spblas

using namespace orvo::spblas;
using orvo::conjugate;
using orvo::range;

template <class T, class I>
void orvo_spblas_dia_mmout_par(orvo_spblas_kernel_code code, const orvo_spblas_dia_arrays<T, I>& a, range rows, T alpha,
                               dense<const T> b, T beta, dense<T> c, int64_t n) {
  // The sums of so many rows stay in the first cache while all diagonals pass over them, and these in the second one
  // while all columns do.
  constexpr int64_t most = 8192 / sizeof(T);
  const int64_t ones = code.diag == diagonal::u ? std::min(a.rows, a.cols) : 0;
  in_blocks(rows, most, [&](range some) {
    for (int64_t j = 0; j < n; ++j) {
      const T* x = b.at(0, j);
      T sum[most] = {};
      for (int64_t i = some.first; i < std::min(some.last, ones); ++i) sum[i - some.first] = x[i];
      for_each_band(code, a, [&](const band& d) { add_band(a.val, d, some, false, x, sum); });
      T* y = c.at(some.first, j);
      if (beta == T(0))
        for (int64_t i = 0; i < some.size(); ++i) y[i] = alpha * sum[i];
      else
        for (int64_t i = 0; i < some.size(); ++i) y[i] = alpha * sum[i] + beta * y[i];
    }
  });
}

template <class T, class I>
void orvo_spblas_dia_smout_par(orvo_spblas_kernel_code code, const orvo_spblas_dia_arrays<T, I>& a, dense<T> c,
                               int64_t n) {
  if (is_identity(code)) return;
  // Bands that reach back over a whole block take part as in a product, before the block is solved; the nearer ones
  // are subtracted row by row. When there are too many near ones the blocks become shorter.
  constexpr int64_t longest = 512, most_near = 32;
  int64_t length = longest, near_bands;
  band near[most_near];
  const auto is_near = [&](const band& d) { return d.shift != 0 && std::abs(d.shift) < length; };
  for (;; length /= 2) {
    near_bands = 0;
    for_each_band(code, a, [&](const band& d) {
      if (!is_near(d)) return;
      if (near_bands < most_near) near[near_bands] = d;
      ++near_bands;
    });
    if (near_bands <= most_near) break;
  }

  const bool backwards = (code.tri == triangle::u) != transposed(code);
  const int64_t blocks = orvo::ceil_div(a.rows, length);
  for (int64_t step = 0; step < blocks; ++step) {
    const int64_t first = (backwards ? blocks - 1 - step : step) * length;
    const range some{first, std::min(first + length, a.rows)};
    T on_diagonal[longest];
    std::fill_n(on_diagonal, some.size(), T(code.diag == diagonal::u ? 1 : 0));
    for_each_band(code, a, [&](const band& d) {
      for (int64_t i = some.first; d.shift == 0 && i < some.last; ++i)
        on_diagonal[i - some.first] += d.conj ? conjugate(a.val[i + d.position]) : a.val[i + d.position];
    });

    for (int64_t j = 0; j < n; ++j) {
      T* y = c.at(0, j);
      for_each_band(code, a, [&](const band& d) {
        if (d.shift != 0 && !is_near(d)) add_band(a.val, d, some, true, y, y + some.first);
      });
      for (int64_t s = 0; s < some.size(); ++s) {
        const int64_t i = backwards ? some.last - 1 - s : some.first + s;
        T x = y[i];
        for (const band* d = near; d < near + near_bands; ++d)
          if (d->rows.holds(i))
            x -= (d->conj ? conjugate(a.val[i + d->position]) : a.val[i + d->position]) * y[i + d->shift];
        y[i] = x / on_diagonal[i - some.first];
      }
    }
  }
}

#define ORVO_INSTANTIATE(T, I)                                                                                    \
  template void orvo_spblas_dia_mmout_par(orvo_spblas_kernel_code, const orvo_spblas_dia_arrays<T, I>&, range, T, \
                                          dense<const T>, T, dense<T>, int64_t);                                  \
  template void orvo_spblas_dia_smout_par(orvo_spblas_kernel_code, const orvo_spblas_dia_arrays<T, I>&, dense<T>, \
                                          int64_t);
ORVO_SPBLAS_FOR_EACH_MATRIX(ORVO_INSTANTIATE)
