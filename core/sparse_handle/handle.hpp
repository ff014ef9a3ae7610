// The life of a handle: made around arrays, given hints, destroyed with all that hangs on it.
#pragma once

#include "core/sparse_handle/records.hpp"

namespace orvo::handles {

/// What a handle says of itself; `entries` counts blocks in BSR.
struct matrix_shape {
  uint32_t value_type, format;
  int64_t rows, cols, entries;
};

/// A handle that refers to the arrays of `plain` and doesn't own them; null without memory
template <class I>
ORVO_CORE_API handle<I>* make_handle(const matrix_shape& shape, const format_block<I>& plain);

/// Appends a hint without a kernel; false without memory.
template <class I>
ORVO_CORE_API bool add_hint(handle<I>& a, hint_list list, uint32_t op, orvo_sparse_descr descr, uint32_t layout);

/// Each of these releases one thing, if the handle has it.
template <class I>
ORVO_CORE_API void release_transposed(handle<I>& a);
template <class I>
ORVO_CORE_API void release_cache(handle<I>& a);
template <class I>
ORVO_CORE_API void release_slices(handle<I>& a);

template <class I>
ORVO_CORE_API void destroy_handle(handle<I>* a);

/// Compressed rows that the library makes, apart from their arrays
template <class I>
struct rows_shape {
  int64_t rows, cols;
  I base;
  int64_t block_size = 1;
  bool blocks_by_rows = true;

  format_block<I> around(I* start, I* index, void* values) const {
    return {0,     static_cast<I>(rows), base, static_cast<I>(block_size), !blocks_by_rows, start, start + 1, index,
            values};
  }
};

/// A new handle that owns three arrays from the core's allocator. Gives a status; without memory it releases them.
template <class T, class I>
int own_arrays(uint32_t format, const rows_shape<I>& shape, I* start, I* index, T* values, orvo_sparse** made) {
  handle<I>* a = make_handle({value_type_of<T>, format, shape.rows, shape.cols, start[shape.rows] - shape.base},
                             shape.around(start, index, values));
  if (!a) {
    orvo_serv_free(start);
    orvo_serv_free(index);
    orvo_serv_free(values);
    return ORVO_SPARSE_ALLOCATION_FAILED;
  }
  a->owned = 1;
  *made = opaque(a);
  return ORVO_SPARSE_OK;
}

/// Three new arrays of compressed rows, released unless they are handed over
template <class T, class I>
struct new_rows : rows_shape<I> {
  work_buffer<I> start, index;
  work_buffer<T> values;

  explicit new_rows(const rows_shape<I>& shape = {}) : rows_shape<I>(shape) {}

  bool allocate_starts() { return static_cast<bool>(start = work_buffer<I>(this->rows + 1)); }
  /// False also when they are more than the index type I counts.
  bool allocate_entries(int64_t entries) {
    int64_t numbers;
    if (!fits<I>(entries + this->base) ||
        __builtin_mul_overflow(entries, this->block_size * this->block_size, &numbers))
      return false;
    index = work_buffer<I>(entries);
    values = work_buffer<T>(numbers);
    return index && values;
  }

  /// Where the rows start must be known by now.
  int64_t begin(int64_t row) const { return int64_t{start[row]} - this->base; }
  int64_t entries() const { return begin(this->rows); }
  block_rows<T, I> view() const {
    return view_of<T>(this->around(start.data(), index.data(), values.data()), this->cols);
  }

  void hand_over(I** start_out, I** index_out, T** values_out) {
    *start_out = start.release();
    *index_out = index.release();
    *values_out = values.release();
  }
  int hand_over(uint32_t format, orvo_sparse** made) {
    return own_arrays(format, *this, start.release(), index.release(), values.release(), made);
  }
};

}  // namespace orvo::handles
