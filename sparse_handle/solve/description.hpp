// The matrix that a solve takes a descriptor for.
#pragma once

#include "sparse_handle/executor.hpp"

namespace orvo::handles {

constexpr bool has_whole_blocks(uint32_t format, uint32_t type) {
  return format == ORVO_SPARSE_BSR && is_block_type(type);
}

/// A diagonal, or else the triangle that the fill mode names
constexpr spblas::description solve_description(uint32_t format, orvo_sparse_descr d) {
  if (has_whole_blocks(format, d.type)) return whole_blocks(d);
  return described_as(d.type == ORVO_SPARSE_DIAGONAL ? spblas::matrix_type::d : spblas::matrix_type::t, d);
}

}  // namespace orvo::handles
