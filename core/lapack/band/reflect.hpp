// One short reflector H = I - tau v v^H on small blocks: the steps of every bulge chase.
#pragma once

#include "core/lapack/basics.hpp"

namespace orvo {

template <class T>
struct short_reflector {
  T* v;  // with its leading 1 in place
  int64_t length, inc;
  T tau;
  T beta;  // what the leading element of the vector becomes
};

/// Turns a piece x of a column into the reflector with H^H x = (beta, 0, ...), or one of a row into that with
/// x H = (beta, 0, ...). beta is real.
template <class T>
ORVO_CORE_API short_reflector<T> reflector_in_place(bool of_row, T* x, int64_t length, int64_t inc);
/// C = H^H C; work has an element for each column of C.
template <class T>
ORVO_CORE_API void reflect_rows(const short_reflector<T>& h, matrix_view<T> c, T* work);
/// C = C H; work has an element for each row of C.
template <class T>
ORVO_CORE_API void reflect_columns(const short_reflector<T>& h, matrix_view<T> c, T* work);
/// A = H^H A H in one triangle of a Hermitian matrix; work is as long as v.
template <class T>
ORVO_CORE_API void reflect_both_sides(const short_reflector<T>& h, char uplo, T* a, int64_t lda, T* work);

}  // namespace orvo
