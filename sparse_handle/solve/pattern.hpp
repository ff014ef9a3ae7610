// What the plans of a triangular solve read.
#pragma once

#include "core/sparse_handle/records.hpp"

namespace orvo::handles {

/// A square pattern with sorted rows. `positions` are those of the diagonal.
template <class I>
struct solve_pattern {
  const format_block<I>& rows;
  const I* positions;
  spblas::triangle side;
};

}  // namespace orvo::handles
