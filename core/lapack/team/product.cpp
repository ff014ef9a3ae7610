/*
 * Splits the product by the rows of C: each member reads its own rows of A and all of B, and
 * writes only its own rows of C.
 */
#include "core/lapack/team/product.hpp"

#include "core/lapack/blocks.hpp"
#include "core/lapack/test_seam.h"

using namespace orvo;

template <class T>
int orvo_blas_xgemm_internal_team(product_mode mode, int64_t, const team_member& member, matrix_view<const T> a,
                                  matrix_view<const T> b, matrix_view<T> c) {
  // The other modes have nothing to do here and succeed, except for one that the test seam can
  // name to make it refuse.
  if (mode != product_mode::multiply)
    return static_cast<int64_t>(mode) == orvo_lapack_seam.refused_product_mode ? 1 : 0;
  const range rows = member.share({0, c.rows});
  subtract_product<T>(a.block(rows, {0, a.cols}), b, c.block(rows, {0, c.cols}));
  return 0;
}

#define INSTANTIATE(p, T)                                                                                     \
  template int orvo_blas_xgemm_internal_team(product_mode, int64_t, const team_member&, matrix_view<const T>, \
                                             matrix_view<const T>, matrix_view<T>);
ORVO_FOR_EACH_PRECISION(INSTANTIATE)
