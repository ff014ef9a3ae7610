// Single blocks as small dense matrices. Kernels are written once for blocks; for order 1 the loops over them vanish.
#pragma once

#include "core/sparse_handle/handle.hpp"

namespace orvo::handles {

/// body(b), where b is the order of the blocks: a constant if it is 1
template <class Body>
decltype(auto) with_block_size(int64_t b, Body&& body) {
  if (b == 1) return body(std::integral_constant<int64_t, 1>());
  return body(b);
}

template <class T>
dense<T> block_at(T* data, int64_t b, bool by_rows) {
  return by_rows ? dense<T>{data, b, 1} : dense<T>{data, 1, b};
}
template <class T, class I>
dense<const T> block_at(const block_rows<T, I>& a, int64_t p, int64_t b) {
  return block_at(a.val + p * b * b, b, a.blocks_by_rows);
}
template <class T, class I>
dense<T> block_at(const new_rows<T, I>& c, int64_t p, int64_t b) {
  return block_at(c.values.data() + p * b * b, b, c.blocks_by_rows);
}

template <class T>
dense<T> transpose(dense<T> x) {
  return {x.data, x.column_step, x.row_step};
}

/// Calls body(i, j) for the elements of a block of order b.
template <class Size, class Body>
void for_each_in_block(Size b, Body&& body) {
  for (int64_t i = 0; i < b; ++i)
    for (int64_t j = 0; j < b; ++j) body(i, j);
}

template <class T, class Size>
void copy_block(Size b, dense<const T> from, dense<T> to, bool conjugated = false) {
  for_each_in_block(b, [&](int64_t i, int64_t j) { to(i, j) = conjugated ? conjugate(from(i, j)) : from(i, j); });
}

}  // namespace orvo::handles
