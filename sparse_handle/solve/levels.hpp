// The rows of a triangle grouped in levels: level(i) = 1 + the highest level among the rows that row i needs.
//
//   x . . . .      level 0: rows 0 2
//   x x . . .      level 1: rows 1 4
//   . . x . .      level 2: row 3
//   . x x x .
//   . . x . x
#pragma once

#include "sparse_handle/solve/pattern.hpp"

namespace orvo::handles {

/// A pattern in three arrays, with its transpose
template <class I>
struct triangle_pattern : solve_pattern<I> {
  const I *transposed_start, *transposed_index;  // with the same base; in any order
};

/// Stores a complete analysis in the slot, or nothing; returns a status.
template <class I>
int analyse_levels(const triangle_pattern<I>& pattern, level_analysis<I>*& slot);

}  // namespace orvo::handles
