// Forward and backward substitution in plain loops over the panels of a factor: the oracle of the solves.
#pragma once

#include <vector>

#include "core/direct_solver/kernels/pivots.hpp"

namespace orvo::test {

/// One panel with its diagonal block in explicit form: A11(rows, columns) = L11 D U11
template <class T, class I>
struct explicit_panel {
  pds::factor_form form;
  pds::panel_view<T, I> view;
  // Declared before l11, whose size is computed from it.
  int64_t w;
  std::vector<int64_t> rows, columns;  // of x: its own in pivoted order, then those below
  std::vector<T> l11;

  explicit_panel(pds::factor_form f, const pds::panel_view<T, I>& panel)
      : form(f), view(panel), w(panel.width), l11(w * w) {
    for (int64_t position = 0; position < view.list.length; ++position)
      for (int64_t i = 0; i < view.list.size(position); ++i) rows.push_back(view.list.first_scalar(position) + i);
    columns = rows;
    // Copies the lower triangle only, since what lies above it may be U or unset.
    for (int64_t j = 0; j < w; ++j) std::copy(&view.l[j + j * view.ldl], &view.l[w + j * view.ldl], &l11[j + j * w]);
    // Cholesky keeps its stored diagonal and follows no interchanges; in the other forms the
    // stored diagonal belongs to D or U, and that of L is 1.
    if (form.shape == pds::factor_shape::cholesky) return;
    for (int64_t j = 0; j < w; ++j) l11[j + j * w] = 1;
    // The storage leaves earlier columns of a Bunch-Kaufman panel unexchanged, so each exchange is
    // carried back into them; rows and l11 then share one order.
    pds::for_each_interchange(w, view.pivots, [&](int64_t pivot, int64_t i, int64_t other) {
      std::swap(rows[i], rows[other]);
      for (int64_t j = 0; j < pivot && form.shape == pds::factor_shape::bunch_kaufman; ++j)
        std::swap(l11[i + j * w], l11[other + j * w]);
    });
    // A negative record marks a 2 x 2 pivot, whose entry under the diagonal belongs to D and is
    // zero in L.
    for (int64_t j = 0; j < w; ++j)
      if (view.pivots[j] < 0) {
        l11[j + 1 + j * w] = 0;
        ++j;
      }
    if (form.has_u())
      pds::for_each_interchange(w, view.col_pivots,
                                [&](int64_t, int64_t j, int64_t other) { std::swap(columns[j], columns[other]); });
    else
      columns = rows;
  }

  T stored(int64_t i, int64_t j) const { return view.l[i + j * view.ldl]; }
  T l(int64_t i, int64_t j) const { return i < w ? l11[i + j * w] : stored(i, j); }
  T u(int64_t i, int64_t j) const {
    // Without a stored U its rows are the columns of L, mirrored.
    if (!form.has_u()) return pds::mirrored(form.hermitian, l(j, i));
    return j < w ? stored(i, j) : view.u[j - w + i * view.ldu];
  }
};

/// Solves A x = b in the factor's order.
template <class T, class I>
std::vector<T> plain_substitution(pds::factor_form form, const pds::panel_layout<T, I>& layout, std::vector<T> b) {
  // Here y is kept in pivoted order and x in the order of A; b is a copy that takes the updates.
  std::vector<T> y(b.size()), x(b.size());
  for (int64_t s = 1; s <= layout.structure.num_supernodes; ++s) {
    const explicit_panel<T, I> p(form, layout(s));
    T* own = &y[p.view.first_scalar];
    for (int64_t j = 0; j < p.w; ++j) {
      own[j] = b[p.rows[j]] / p.l(j, j);
      for (int64_t i = j + 1; i < p.view.height; ++i) b[p.rows[i]] -= p.l(i, j) * own[j];
    }
    for (int64_t j = 0; j < p.w && form.has_d(); ++j) {
      if (p.view.pivots[j] > 0) {
        own[j] /= p.stored(j, j);
        continue;
      }
      // Solves the 2 x 2 pivot by Cramer's rule. With 1 and 2 on the diagonal, 3 beside it and y =
      // (4, 5), the determinant is -7 and both results are 1.
      const T first = p.stored(j, j), second = p.stored(j + 1, j + 1);
      const T below = p.stored(j + 1, j), above = pds::mirrored(form.hermitian, below);
      const T determinant = first * second - above * below, y1 = own[j], y2 = own[j + 1];
      own[j] = (second * y1 - above * y2) / determinant;
      own[j + 1] = (first * y2 - below * y1) / determinant;
      ++j;
    }
  }
  // Runs backwards, because the rows below a panel belong to later panels, whose x must be known.
  // Writing through columns undoes the interchanges.
  for (int64_t s = layout.structure.num_supernodes; s >= 1; --s) {
    const explicit_panel<T, I> p(form, layout(s));
    for (int64_t i = p.w - 1; i >= 0; --i) {
      T rest = y[p.view.first_scalar + i];
      for (int64_t j = i + 1; j < p.view.height; ++j) rest -= p.u(i, j) * x[p.columns[j]];
      x[p.columns[i]] = rest / p.u(i, i);
    }
  }
  return x;
}

}  // namespace orvo::test
