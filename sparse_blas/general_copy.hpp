// A transposed, symmetric or triangular matrix written out as a general one. Threads can divide the rows of a product
// with it, where else they would add into each other's elements: from some columns on that repays the copy.
#pragma once

#include "core/sparse_handle/handle.hpp"

namespace orvo::spblas {

/// g = op(A), where the code tells what op(A) is. False without memory, where A has entries beyond op(A), or where
/// op(A) isn't made of whole blocks.
template <class T, class I>
bool general_copy(int64_t threads, orvo_spblas_kernel_code code, const orvo_spblas_bsr_arrays<T, I>& a,
                  handles::new_rows<T, I>& g);

}  // namespace orvo::spblas
