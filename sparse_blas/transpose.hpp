// Compressed rows transposed. The rows of the result are sorted, and repeated entries keep their order.
#pragma once

#include "core/sparse_handle/handle.hpp"

namespace orvo::spblas {

/// Arrays with room for a transpose; with null values only the pattern is made.
template <class T, class I>
struct row_arrays {
  I base;
  I *start, *index;
  T* values;
};

/// Each block is transposed too, and keeps its layout. Returns a status; one thread needs no memory.
template <class T, class I>
int transpose_into(int64_t threads, const orvo_spblas_bsr_arrays<T, I>& a, bool conjugated, const row_arrays<T, I>& t);

/// The same into new arrays with the base of A
template <class T, class I>
int transposed_copy(int64_t threads, const orvo_spblas_bsr_arrays<T, I>& a, bool conjugated,
                    handles::new_rows<T, I>& t);

}  // namespace orvo::spblas
