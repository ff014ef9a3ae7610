// The argument blocks of the kernels that apply one factored panel to the panels that a card holds.
#pragma once

#include "core/types.hpp"

namespace orvo {

/// "orvo_lapack_?getrf_worker", on the buffers: the columns; the pivots; for the solve, L and the rows of U; for the
/// update, L, U and C
struct hybrid_getrf_args {
  struct {
    int64_t columns, rows, depth, ldl, ldu, ldc;
  } update;  // C -= L U
  struct {
    int64_t rows, columns, ldl, ldu;
  } solve;  // U = L^-1 U
  struct {
    int64_t columns, ld, k1, k2, pivots, rows;
  } swap;  // the interchanges k1 to k2, from 1, of so many pivots
};
static_assert(sizeof(hybrid_getrf_args) == 128);

/// "orvo_lapack_?larfb_worker": C = (I - V T V^H)^H C, on the buffers V, T, C and scratch
struct hybrid_larfb_args {
  int64_t m, n, k, ldv, ldt, ldc, ldwork;
};

/// "?potrf_worker": S = beta S - F G^H for each panel of the blocks cursor to started - 1, from its diagonal down; G is
/// the rows of the factored panel F that lie beside it. The buffers: F and the sums S, side by side, both from the
/// first row of block `cursor`; the first panels of all blocks; their sizes.
/// "?spffrt_worker": S = beta S - F (G D)^T, with two more buffers: the diagonal D, and a square of scratch.
template <class T>
struct hybrid_accumulate_args {
  int64_t cursor, started, nb, rows, factor_ld, sum_ld;
  T beta;
};

}  // namespace orvo
