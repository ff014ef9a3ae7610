// How the columns of a matrix are cut into panels.
#pragma once

#include "core/range.hpp"
#include "core/types.hpp"

namespace orvo {

/// A first panel of its own width, since nothing can be done beside it, and then equal ones:
///   30 columns, first 4, width 8 -> 4 8 8 8 2
struct orvo_lapack_nb_dist {
  int64_t columns, first_width, width;

  constexpr int64_t offset(int64_t panel) const {
    return panel == 0 ? 0 : std::min(columns, first_width + (panel - 1) * width);
  }
  /// The panel that holds a column
  constexpr int64_t panel_of(int64_t column) const {
    return column < first_width ? 0 : 1 + (column - first_width) / width;
  }
  constexpr int64_t count() const { return panel_of(columns - 1) + 1; }
  constexpr range columns_of(range panels) const { return {offset(panels.first), offset(panels.last)}; }
  constexpr range columns_of(int64_t panel) const { return columns_of({panel, panel + 1}); }
};

}  // namespace orvo
