// Compressed rows transposed. The rows of the result are sorted, and repeated entries keep their order.
#pragma once

#include "core/sparse_handle/handle.hpp"
#include "sparse_blas/team.hpp"

namespace orvo::spblas {

/// Arrays with room for a transpose; with null values only the pattern is made.
template <class T, class I>
struct row_arrays {
  I base;
  I *start, *index;
  T* values;
};

/// Whether A stays near the diagonal, but for an eighth of its entries, going by the rows of a few
template <class T, class I>
bool near_diagonal(const orvo_spblas_csr_arrays<T, I>& a) {
  constexpr int64_t samples = 16;
  const int64_t near = a.cols / 32;
  int64_t far_rows = 0;
  for (int64_t k = 1; k < samples; ++k) {
    const int64_t border = balanced_border(a, samples, k);
    const auto is_far = [&](int64_t i) {
      if (i < 0 || i >= a.rows || a.row(i).empty()) return false;
      const int64_t own = i * a.cols / a.rows;
      return a.column(a.row(i).first) < own - near || a.column(a.row(i).last - 1) > own + near;
    };
    if (is_far(border - 1) || is_far(border)) ++far_rows;
  }
  return 8 * far_rows < samples;
}

/// Each block is transposed too, and keeps its layout. `for_a_team` tells that a team reads the transpose at once: it
/// would have to fetch it from the cache of a single thread that wrote it. Returns a status; one thread needs no
/// memory.
template <class T, class I>
int transpose_into(int64_t threads, const orvo_spblas_bsr_arrays<T, I>& a, bool conjugated, const row_arrays<T, I>& t,
                   bool for_a_team = false);

/// The same into new arrays with the base of A
template <class T, class I>
int transposed_copy(int64_t threads, const orvo_spblas_bsr_arrays<T, I>& a, bool conjugated, handles::new_rows<T, I>& t,
                    bool for_a_team = false);

}  // namespace orvo::spblas
