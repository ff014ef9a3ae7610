// A staircase of reflectors applied one by one, or in blocks. The slot of a block holds Y, then Z, both with as many
// rows as the block acts on (fewer than 2 nb), then a vector of nb elements.
#include "core/lapack/band/staircase.hpp"

#include "core/blas/level2.hpp"
#include "core/blas/level3.hpp"

using namespace orvo;

template <class T>
void orvo_lapack_xlaeh2(const staircase<T>& stairs, matrix_view<T> c, T* work) {
  for (int64_t block = stairs.blocks() - 1; block >= 0; --block)
    for (int64_t j = stairs.members(block).first; j < stairs.members(block).last; ++j) {
      // C -= tau (C v) v^H
      const matrix_view<T> part = c.columns(stairs.span(j));
      const T* v = stairs.v + j + j % stairs.nb * stairs.ldv;
      orvo_blas_xgemv('N', part.rows, part.cols, T(1), part.data, part.ld, v, 1, T(0), work, 1);
      orvo_blas_xgerc(part.rows, part.cols, -stairs.tau[j], work, 1, v, 1, part.data, part.ld);
    }
}

template <class T>
void orvo_lapack_laewyc(const staircase<T>& stairs, int64_t block, T* slot) {
  const range members = stairs.members(block);
  const int64_t rows = stairs.block_span(block).size();
  const int64_t count = members.size();
  const matrix_view<T> y{slot, rows, count, rows};
  const matrix_view<T> z{slot + rows * count, rows, count, rows};
  T* products = slot + 2 * rows * count;
  std::fill(slot, products, T(0));
  for (int64_t i = 0; i < count; ++i) {
    const int64_t j = members.first + i;
    const int64_t length = stairs.span(j).size();
    const T* v = stairs.v + j + i * stairs.ldv;
    for (int64_t k = 0; k < length; ++k) {
      y(i + k, i) = v[k];
      z(i + k, i) = -stairs.tau[j] * v[k];
    }
    if (i == 0) continue;
    // (I + Z Y^H) (I + z v^H) = I + Z Y^H + (z + Z Y^H z) v^H
    orvo_blas_xgemv('C', length, i, T(1), y.at(i, 0), rows, z.at(i, i), 1, T(0), products, 1);
    orvo_blas_xgemv('N', i + length, i, T(1), z.data, rows, products, 1, T(1), z.at(0, i), 1);
  }
}

template <class T>
void orvo_lapack_laewyi(const staircase<T>& stairs, int64_t block, const T* slot, matrix_view<T> c, T* work) {
  if (c.rows <= 0) return;
  const matrix_view<T> part = c.columns(stairs.block_span(block));
  const int64_t count = stairs.members(block).size();
  const T* y = slot;
  const T* z = slot + part.cols * count;
  orvo_blas_xgemm('N', 'N', c.rows, count, part.cols, T(1), part.data, c.ld, z, part.cols, T(0), work, c.rows);
  orvo_blas_xgemm('N', 'C', c.rows, part.cols, count, T(1), work, c.rows, y, part.cols, T(1), part.data, c.ld);
}

#define INSTANTIATE(p, T)                                                    \
  template void orvo_lapack_xlaeh2(const staircase<T>&, matrix_view<T>, T*); \
  template void orvo_lapack_laewyc(const staircase<T>&, int64_t, T*);        \
  template void orvo_lapack_laewyi(const staircase<T>&, int64_t, const T*, matrix_view<T>, T*);
ORVO_FOR_EACH_PRECISION(INSTANTIATE)
