// The panel of a step that reduces a full symmetric matrix to a band: Q R in the lower form, Q L in the upper one.
#pragma once

#include "core/lapack/basics.hpp"

namespace orvo {

/// A panel has k = min(rows, columns) reflectors: in its first columns, in the upper form in its last ones.
template <class T>
struct band_panel {
  bool upper;
  matrix_view<T> a;
  T* tau;               // one element for each column of the panel; those without a reflector are not written
  matrix_view<T> v, y;  // Q = I - Y V^T; both have k columns
  matrix_view<T> t;     // scratch of order k, for the triangular factor

  int64_t first_reflector() const { return upper ? a.cols - v.cols : 0; }
  T* reflector_tau() const { return tau + first_reflector(); }
};

}  // namespace orvo

/// Factors the panel, and forms V and Y = V T.
template <class T>
ORVO_CORE_API void orvo_lapack_syrb2(const orvo::band_panel<T>& panel);

/// Writes the vectors of a factored panel, with their ones and zeros, both to V and to Y.
template <class T>
ORVO_CORE_API void orvo_lapack_syrb2_vectors(const orvo::band_panel<T>& panel);
