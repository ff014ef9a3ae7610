// Sequential products and triangular solves with a matrix in compressed rows.
#pragma once

#include "core/prefetch.hpp"
#include "core/range.hpp"
#include "core/registers.hpp"
#include "core/spblas/kernel_code.hpp"
#include "core/spblas/views.hpp"

/// What some rows of A contribute to C = alpha op(A) B + beta C; B and C have n columns, A is `a` as the code
/// reads it.
///
/// When row_local(code), these rows of C are computed and written, no others, and of a B that lies by rows only the
/// rows that they need are read. All other codes add to C, anywhere, and leave beta to the caller: contributions of
/// different rows may be added in any order and into any number of copies.
///
/// `stream` is that of orvo_spblas_store_block, for products of which kernel_streams holds.
template <class T, class I>
ORVO_CORE_API void orvo_spblas_csr_mmout_par(orvo_spblas_kernel_code code, const orvo_spblas_csr_arrays<T, I>& a,
                                             orvo::range rows, T alpha, orvo::spblas::dense<const T> b, T beta,
                                             orvo::spblas::dense<T> c, int64_t n, bool stream = false);

/// C = op(A)^-1 C for n columns of C, where A is square and the type of `code` is t or d. A zero or missing diagonal
/// entry divides by zero.
template <class T, class I>
ORVO_CORE_API void orvo_spblas_csr_smout_par(orvo_spblas_kernel_code code, const orvo_spblas_csr_arrays<T, I>& a,
                                             orvo::spblas::dense<T> c, int64_t n);

namespace orvo::spblas {

/// Whether the kernel can write n columns past the caches itself: it fills whole registers, and so whole cache lines.
template <class T>
bool kernel_streams(orvo_spblas_kernel_code code, bool by_rows, int64_t n) {
  constexpr int64_t size = pack<T>::size;
  return code.type == matrix_type::g && (!by_rows || n == size || n == 2 * size || n % (4 * size) == 0);
}

inline constexpr int64_t entries_ahead = 512;

/// Asks for entries some rows further on: by itself the processor reads ahead only up to the end of a page.
template <class T, class I>
void prefetch_entries(const orvo_spblas_csr_arrays<T, I>& a, int64_t p) {
  prefetch(a.val + p + entries_ahead);
  prefetch(a.indx + p + 2 * entries_ahead);
}

/// Asks for the entries that this misses when a kernel is going to begin at p.
template <class T, class I>
void prefetch_jump(const orvo_spblas_csr_arrays<T, I>& a, int64_t p) {
  for (int64_t k = 0; k < entries_ahead; k += 8) {
    prefetch<cache_level::second>(a.val + p + k);
    prefetch<cache_level::second>(a.indx + p + 2 * k);
  }
}

/// From the smallest to the largest of some indices, counted from 0
template <class I>
range index_window(const I* indx, range entries, I base) {
  if (entries.empty()) return {0, 0};
  I smallest = indx[entries.first], largest = smallest;
  for (int64_t p = entries.first + 1; p < entries.last; ++p) {
    smallest = std::min(smallest, indx[p]);
    largest = std::max(largest, indx[p]);
  }
  return {int64_t{smallest} - base, int64_t{largest} - base + 1};
}

/// The columns between which the entries of some rows lie
template <class T, class I>
range column_window(const orvo_spblas_csr_arrays<T, I>& a, range rows) {
  if (rows.empty()) return {0, 0};
  if (a.three_arrays()) return index_window(a.indx, {a.begin(rows.first), a.end(rows.last - 1)}, a.base);
  range window{0, 0};
  for (int64_t i = rows.first; i < rows.last; ++i)
    window = hull(window, index_window(a.indx, {a.begin(i), a.end(i)}, a.base));
  return window;
}

}  // namespace orvo::spblas
