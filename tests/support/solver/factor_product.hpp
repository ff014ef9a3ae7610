// The direct solver's factor, multiplied out.
#pragma once

#include "front/solver/analysis/analysis.hpp"
#include "tests/support/solver/sparse_system.hpp"

namespace orvo::test {

/// One panel's share of the matrix is left D right^T, with the interchanges undone.
template <class T, class I>
struct panel_product {
  using wide = std::complex<double>;
  // The share at (i, j) is the sum of left(i, k) d(k, m) right(j, m) over k and m. `right` is kept
  // untransposed, with one row for each row of the panel.
  matrix<wide> left, d, right;

  panel_product(pds::factor_form form, const pds::panel_view<T, I>& p)
      : left(p.height, p.width), d(p.width, p.width), right(p.height, p.width) {
    const int64_t w = p.width;
    const auto stored = [&](int64_t i, int64_t j) { return wide(p.l[i + j * p.ldl]); };
    const auto mirror = [&](wide x) { return form.hermitian ? std::conj(x) : x; };
    left.fill(0);
    d.fill(0);
    right.fill(0);
    for (int64_t j = 0; j < w; ++j) {
      for (int64_t i = j; i < p.height; ++i) left(i, j) = stored(i, j);
      // Except for Cholesky the stored diagonal belongs to D or U, and L has ones there.
      if (form.shape != pds::factor_shape::cholesky) left(j, j) = 1;
      d(j, j) = form.has_d() ? stored(j, j) : 1;
    }
    // The pivots from the last one. Only Bunch-Kaufman has left the columns before a pivot in place.
    for (int64_t k = w - 1; k >= 0; --k) {
      const int64_t last = k;
      // A negative pivot marks a 2 by 2 block of D, met at its second column. With pivots[3] = -3,
      // `last` is 3 and k becomes 2: stored(3, 2) belongs to D and is cleared in L, then rows 3
      // and 2 change places. The loop goes on with column 1.
      if (p.pivots[k] < 0) {
        --k;
        d(last, k) = stored(last, k);
        d(k, last) = mirror(stored(last, k));
        left(last, k) = 0;
      }
      for (int64_t j = form.shape == pds::factor_shape::bunch_kaufman ? k : 0; j < w; ++j)
        std::swap(left(last, j), left(std::abs(p.pivots[last]) - 1, j));
    }

    for (int64_t j = 0; j < w; ++j) {
      if (!form.has_u()) {
        // `left` already has its interchanges undone, so they must not be undone again here.
        for (int64_t i = 0; i < p.height; ++i) right(i, j) = mirror(left(i, j));
        continue;
      }
      // The first w rows are the triangle of U, stored from the diagonal of the L panel upwards;
      // the rest comes from p.u. With w = 4, row 6 is row 2 of p.u.
      for (int64_t i = j; i < p.height; ++i) right(i, j) = i < w ? stored(j, i) : wide(p.u[i - w + j * p.ldu]);
      for (int64_t k = w - 1; k >= 0; --k) std::swap(right(k, j), right(p.col_pivots[k] - 1, j));
    }
  }
};

/// Entry (i, j) of what has been factored
template <class T, class I>
T permuted_and_scaled(const sparse_system<T>& a, const solver::analysis<I>& plan, const solver::scaling<T>& scales,
                      int64_t i, int64_t j) {
  const auto& order = plan.scalar_order.empty() ? plan.col_global_index : plan.scalar_order;
  const int64_t column = order[j] - 1;
  // Both lists count from 1: with order[i] = 5 and perm_q[4] = 2 the row is 1, counted from 0.
  const int64_t row = plan.perm_q.empty() ? order[i] - 1 : plan.perm_q[order[i] - 1] - 1;
  const auto& scale = scales.scale;
  if (scale.empty()) return a.at(row, column);
  // The first n factors are for the columns. An unsymmetric plan has those for the rows behind
  // them; otherwise one set serves both sides.
  return a.at(row, column) * scale[column] * scale[plan.unsymmetric ? a.n() + row : row];
}

/// Whether the product of a factor is entry(i, j), up to rounding. The pivots of Cholesky must say "no interchange".
template <class T, class I, class Entry>
::testing::AssertionResult multiplies_out(pds::factor_form form, const pds::panel_layout<T, I>& layout, Entry&& entry) {
  using wide = std::complex<double>;
  const int64_t n = pds::first_scalar_of(layout.structure, layout.structure.n + 1);
  matrix<wide> product(n, n);
  // Sums the magnitudes of the terms. Terms may cancel, so the rounding error is measured against
  // this and not against the entry itself.
  matrix<double> size(n, n);
  product.fill(0);
  size.fill(0);
  for (int64_t s = 1; s <= layout.structure.num_supernodes; ++s) {
    const pds::panel_view<T, I> panel = layout(s);
    const panel_product<T, I> part(form, panel);
    std::vector<int64_t> rows;
    for (int64_t p = 0; p < panel.list.length; ++p)
      for (int64_t i = 0; i < panel.list.size(p); ++i) rows.push_back(panel.list.first_scalar(p) + i);
    for (int64_t k = 0; k < panel.width; ++k)
      for (int64_t m = 0; m < panel.width; ++m)
        for (int64_t j = 0; j < panel.height && part.d(k, m) != 0.0; ++j)
          for (int64_t i = 0; i < panel.height; ++i) {
            const wide term = part.left(i, k) * part.d(k, m) * part.right(j, m);
            product(rows[i], rows[j]) += term;
            size(rows[i], rows[j]) += magnitude(term);
          }
  }
  for (int64_t j = 0; j < n; ++j)
    for (int64_t i = 0; i < n; ++i) {
      const wide expected = entry(i, j);
      // The negated comparison makes a NaN fail too. Where no term fell, the size is 0 and the
      // expected entry must be exactly 0.
      if (!(magnitude(product(i, j) - expected) <= 100 * epsilon<T> * size(i, j)))
        return ::testing::AssertionFailure()
               << "(" << i << ", " << j << "): " << product(i, j) << " is not " << expected;
    }
  return ::testing::AssertionSuccess();
}

}  // namespace orvo::test
