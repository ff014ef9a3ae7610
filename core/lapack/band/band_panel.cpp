/*
 * Factors a panel as QL or QR and writes its reflectors out as explicit matrices. The
 * factorization has to come first, since the vectors are read from the factored panel; Y starts as
 * a copy of V and is then multiplied by the triangular factor in place.
 */
#include "core/lapack/band/band_panel.hpp"

#include "core/blas/level3.hpp"
#include "core/lapack/qr/qr.hpp"

using namespace orvo;

template <class T>
void orvo_lapack_syrb2_vectors(const band_panel<T>& panel) {
  const int64_t m = panel.v.rows;
  const int64_t k = panel.v.cols;
  for (int64_t j = 0; j < k; ++j) {
    // With m = 5 and k = 2 the ones stand in rows 3 and 4 in the upper form, in rows 0 and 1 in
    // the lower one.
    const int64_t unit = panel.upper ? m - k + j : j;
    const range zeros = panel.upper ? range{unit + 1, m} : range{0, unit};
    T* const v = panel.v.at(0, j);
    std::copy_n(panel.a.at(0, panel.first_reflector() + j), m, v);
    std::fill(v + zeros.first, v + zeros.last, T(0));
    v[unit] = T(1);
    std::copy_n(v, m, panel.y.at(0, j));
  }
}

template <class T>
void orvo_lapack_syrb2(const band_panel<T>& panel) {
  const matrix_view<T> t = panel.t, y = panel.y;
  if (panel.upper)
    orvo_lapack_xgeqlf_pf(panel.a, panel.reflector_tau(), t.data, t.ld);
  else
    orvo_lapack_xgeqrf_pf(panel.a, panel.reflector_tau(), t.data, t.ld);
  orvo_lapack_syrb2_vectors(panel);
  // The triangular factor is lower for QL and upper for QR.
  orvo_blas_xtrmm('R', panel.upper ? 'L' : 'U', 'N', 'N', y.rows, y.cols, T(1), t.data, t.ld, y.data, y.ld);
}

#define INSTANTIATE(p, T)                                \
  template void orvo_lapack_syrb2(const band_panel<T>&); \
  template void orvo_lapack_syrb2_vectors(const band_panel<T>&);
ORVO_FOR_EACH_REAL(INSTANTIATE)
