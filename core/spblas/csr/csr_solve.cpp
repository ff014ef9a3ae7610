// Substitution with a triangular or diagonal matrix in compressed rows.
#include "core/spblas/csr/csr.hpp"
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

}  // namespace orvo::spblas

template <class T, class I>
void orvo_spblas_csr_smout_par(orvo_spblas_kernel_code code, const orvo_spblas_csr_arrays<T, I>& a,
                               orvo::spblas::dense<T> c, int64_t n) {
  using namespace orvo::spblas;
  if (is_identity(code)) return;
  // The transposed loop without its second half serves a diagonal matrix.
  const bool transposed = code.type == matrix_type::d || !row_local(code);
  const bool backwards = (code.tri == triangle::u) != transposed;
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
