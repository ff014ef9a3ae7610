// Sequential copies and transpositions of matrices with a stride in each dimension
#pragma once

#include "core/types.hpp"

/// B = alpha op(A). A has rows x cols elements; in ordering 'R' element (i, j) of a matrix lies at i ld + j stride, in
/// ordering 'C' at i stride + j ld. trans is 'N', 'T', 'R' (conjugated) or 'C' (conjugated and transposed). A factor of
/// 0 stores zeros whatever A holds.
template <class T>
ORVO_CORE_API void orvo_trans_omatcopy2_seq(char ordering, char trans, int64_t rows, int64_t cols, T alpha, const T* a,
                                            int64_t lda, int64_t stridea, T* b, int64_t ldb, int64_t strideb);
