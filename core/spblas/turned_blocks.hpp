// Blocks of the dense operands on their way between the caller's memory and the cache, where they may lie the other
// way round.
#pragma once

#include "core/spblas/views.hpp"
#include "core/uninitialized.hpp"

/// Copies `rows` rows of n columns from a B that lies by columns to rows of n neighbours, and asks for the next as
/// many.
template <class T>
ORVO_CORE_API void orvo_spblas_turn_rows(orvo::spblas::dense<const T> b, int64_t rows, int64_t n, T* to);

/// C = block + beta C for `rows` rows of n columns; a block by rows may go to a C by columns. `stream` writes past the
/// caches, which saves reading C: for beta zero, and the thread calls orvo_spblas_end_streams before others look at C.
template <class T>
ORVO_CORE_API void orvo_spblas_store_block(orvo::spblas::dense<const T> block, int64_t rows, int64_t n, T beta,
                                           orvo::spblas::dense<T> c, bool stream);
ORVO_CORE_API void orvo_spblas_end_streams();
