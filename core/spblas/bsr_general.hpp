// Blocks of a general matrix times several dense columns: the product that is asked for most, with loops of its own.
#pragma once

#include "core/range.hpp"
#include "core/spblas/views.hpp"

namespace orvo::spblas {

/// Some block rows of C = alpha A B + beta C, or with conj(A), for n columns. `stream` is that of
/// orvo_spblas_store_block, for a C that lies by rows.
template <class T, class I>
void multiply_general_blocks(const orvo_spblas_bsr_arrays<T, I>& a, bool conj, range rows, T alpha, dense<const T> b,
                             T beta, dense<T> c, int64_t n, bool stream);

}  // namespace orvo::spblas
