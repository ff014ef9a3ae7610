// Substitution with a triangular or diagonal matrix in compressed rows.
#include <array>

#include "core/registers.hpp"
#include "core/spblas/csr/csr.hpp"
#include "core/spblas/late_quotient.hpp"
#include "core/spblas/panels.hpp"

namespace orvo::spblas {

/// Substitution along some rows of A. Where op leaves A as it is, row i of C takes what is known from the rows before:
///   c_i = (c_i - sum of a_ij c_j) / a_ii
/// Where op transposes A, it hands its own share on:
///   c_i = c_i / a_ii,  c_j -= a_ij c_i
template <bool transposed, int panel_index, class T, class I>
void csr_solve_panel(orvo_spblas_kernel_code code, const orvo_spblas_csr_arrays<T, I>& a, range rows, bool backwards,
                     T* c, ptrdiff_t ldc) {
  constexpr panel cols = panels<T>[panel_index];
  constexpr int width = cols.width;
  const bool conj = code.op == operation::c || code.op == operation::s;
  const auto value = [&](int64_t p) { return conj ? conjugate(a.val[p]) : a.val[p]; };
  const int64_t side = code.tri == triangle::u ? -1 : 0;  // as in the products
  const bool triangular = code.type == matrix_type::t, reads_diagonal = code.diag == diagonal::n;

  for (int64_t step = 0; step < rows.size(); ++step) {
    const int64_t i = backwards ? rows.last - 1 - step : rows.first + step;
    const range entries{a.begin(i), a.end(i)};
    T x[width], on_diagonal = T(0);
    for (int q = 0; q < width; ++q) x[q] = c[cols.at(i, q, ldc)];

    if (!transposed || reads_diagonal)
      for (int64_t p = entries.first; p < entries.last; ++p) {
        const int64_t j = int64_t{a.indx[p]} - a.base, distance = j - i;
        if (distance == 0)
          on_diagonal += value(p);
        else if (!transposed && (distance ^ side) < 0)
          for (int q = 0; q < width; ++q) x[q] -= value(p) * c[cols.at(j, q, ldc)];
      }
    if (reads_diagonal)
      for (int q = 0; q < width; ++q) x[q] /= on_diagonal;
    for (int q = 0; q < width; ++q) c[cols.at(i, q, ldc)] = x[q];

    if (transposed && triangular)
      for (int64_t p = entries.first; p < entries.last; ++p) {
        const int64_t j = int64_t{a.indx[p]} - a.base, distance = j - i;
        if (distance != 0 && (distance ^ side) < 0)
          for (int q = 0; q < width; ++q) c[cols.at(j, q, ldc)] -= value(p) * x[q];
      }
  }
}

// --- one vector and a triangle

/// Whether the columns of a row ascend. They are compared in groups, the last of which reaches back into the rows
/// before: the processor would guess wrong where a loop over single ones ends.
template <class T, class I>
[[gnu::always_inline]] inline bool ascends(const orvo_spblas_csr_arrays<T, I>& a, range row) {
  constexpr int64_t size = lane_count<I>;
  static constexpr auto counts = [] {  // from place n on: a register whose last n lanes are ones
    std::array<I, 2 * size> c{};
    std::fill(c.begin() + size, c.end(), I(-1));
    return c;
  }();
  const auto falls = [&](int64_t p) { return load_lanes<I>(a.indx + p) > load_lanes<I>(a.indx + p + 1); };
  lanes<I> any{};
  range pairs{row.first, row.last - 1};  // each by its first column
  for (; pairs.size() > size; pairs.last -= size) any |= falls(pairs.last - size);
  if (pairs.empty()) return true;
  if (pairs.last - size < std::max<int64_t>(a.begin(0), 0))  // nothing before
    return std::is_sorted(a.indx + row.first, a.indx + row.last);
  any |= falls(pairs.last - size) & load_lanes<I>(&counts[pairs.size()]);
  const auto words = (lanes<int64_t>)any;
  int64_t bits = 0;
  for (int64_t k = 0; k < lane_count<int64_t>; ++k) bits |= words[k];
  return bits == 0;
}

/// The same substitution. A row whose columns ascend, as in most matrices, is read only up to the diagonal: many hold
/// both triangles of a factorization. The entries next to the diagonal come last, as they need what the rows just
/// before have given.
template <bool transposed, bool lower, class T, class I>
void csr_solve_vector(orvo_spblas_kernel_code code, const orvo_spblas_csr_arrays<T, I> a, T* c) {
  constexpr bool backwards = lower == transposed;
  constexpr int64_t inwards = lower ? 1 : -1;
  const bool conj = code.op == operation::c || code.op == operation::s, reads_diagonal = code.diag == diagonal::n;
  const auto value = [&](int64_t p) { return conj ? conjugate(a.val[p]) : a.val[p]; };

  for (int64_t step = 0; step < a.rows; ++step) {
    const int64_t i = backwards ? a.rows - 1 - step : step;
    const range row{a.begin(i), std::max(a.begin(i), a.end(i))};  // the pointers of an empty one may lie anywhere
    if (!ascends(a, row)) {
      csr_solve_panel<transposed, 0>(code, a, {i, i + 1}, backwards, c, 0);
      continue;
    }
    const int64_t outermost = lower ? row.first : row.last - 1, behind = lower ? row.last : row.first - 1;
    const auto in_triangle = [&](int64_t p) { return p != behind && (lower ? a.column(p) < i : a.column(p) > i); };
    T x = c[i];
    int64_t p = outermost;
    if (!transposed)
      for (; in_triangle(p); p += inwards) x -= value(p) * c[a.column(p)];
    if (reads_diagonal) {
      if (transposed)
        while (in_triangle(p)) p += inwards;
      T on_diagonal = T(0);
      for (; p != behind && a.column(p) == i; p += inwards) on_diagonal += value(p);
      x = late_quotient(x, on_diagonal);
    }
    c[i] = x;
    if (transposed)
      for (p = outermost; in_triangle(p); p += inwards) c[a.column(p)] -= value(p) * x;
  }
}

}  // namespace orvo::spblas

template <class T, class I>
void orvo_spblas_csr_smout_par(orvo_spblas_kernel_code code, const orvo_spblas_csr_arrays<T, I>& a,
                               orvo::spblas::dense<T> c, int64_t n) {
  using namespace orvo::spblas;
  if (is_identity(code)) return;
  // The transposed loop without its second half serves a diagonal matrix.
  const bool transposed = code.type == matrix_type::d || !row_local(code);
  const bool backwards = (code.tri == triangle::u) != transposed;
  if (n == 1 && c.row_step == 1 && code.type == matrix_type::t) {
    const bool lower = code.tri == triangle::l;
    return (transposed ? lower ? csr_solve_vector<true, true, T, I> : csr_solve_vector<true, false, T, I>
            : lower ? csr_solve_vector<false, true, T, I>
                       : csr_solve_vector<false, false, T, I>)(code, a, c.data);
  }
  const bool neighbours = c.column_step == 1;
  const ptrdiff_t ldc = neighbours ? c.row_step : c.column_step;
  for_each_panel<T>(
      {0, a.rows}, backwards, n, neighbours, [&](int64_t i) { return a.end(i) - a.begin(i); },
      [&]<int index>(orvo::range some, int64_t column) {
        (transposed ? csr_solve_panel<true, index, T, I>
                    : csr_solve_panel<false, index, T, I>)(code, a, some, backwards, c.at(0, column), ldc);
      });
}

#define ORVO_INSTANTIATE_CSR_SOLVE(T, I)                                                                \
  template void orvo_spblas_csr_smout_par(orvo_spblas_kernel_code, const orvo_spblas_csr_arrays<T, I>&, \
                                          orvo::spblas::dense<T>, int64_t);
ORVO_SPBLAS_FOR_EACH_MATRIX(ORVO_INSTANTIATE_CSR_SOLVE)
