/*
 * Multiplies C by the reflectors from the right, blocks from last to first but reflectors in
 * ascending order within a block, each as a product C v and a rank-one update.
 */
#include "core/lapack/band/laeh2.hpp"

#include "core/blas/level2.hpp"

using namespace orvo;

template <class T>
void orvo_lapack_xlaeh2(const staircase<T>& stairs, matrix_view<T> c, T* work) {
  for (int64_t block = stairs.blocks() - 1; block >= 0; --block)
    for (int64_t j = stairs.members(block).first; j < stairs.members(block).last; ++j) {
      // C -= tau (C v) v^H
      const matrix_view<T> part = c.columns(stairs.span(j));
      // With nb = 3, reflector 4 begins at row 4 of column 1.
      const T* v = stairs.v + j + j % stairs.nb * stairs.ldv;
      orvo_blas_xgemv('N', part.rows, part.cols, T(1), part.data, part.ld, v, 1, T(0), work, 1);
      orvo_blas_xgerc(part.rows, part.cols, -stairs.tau[j], work, 1, v, 1, part.data, part.ld);
    }
}

#define INSTANTIATE(p, T) template void orvo_lapack_xlaeh2(const staircase<T>&, matrix_view<T>, T*);
ORVO_FOR_EACH_PRECISION(INSTANTIATE)
