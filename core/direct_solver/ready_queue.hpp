// An order in which the panels of a range of the elimination tree can be handed to threads.
#pragma once

#include <cstdint>
#include <cstdlib>

#include "core/range.hpp"

namespace orvo::pds {

/// Fills the positions `panels` (from 1) of `queue`: first the panels without a child in the range, ascending and
/// negated, then every other one as soon as its last child has been placed. `children` is work space at the same
/// positions. The parents 3 3 5 5 0 give -1 -2 -4 3 5.
template <class I, class Count>
void fill_ready_queue(range panels, const I* super_parent, I* queue, Count* children) {
  for (int64_t s = panels.first; s < panels.last; ++s) children[s - 1] = 0;
  int64_t free = panels.first;
  for (int64_t s = panels.first; s < panels.last; ++s) {
    const int64_t parent = super_parent[s - 1];
    if (panels.holds(parent)) ++children[parent - 1];
    if (children[s - 1] == 0) queue[free++ - 1] = static_cast<I>(-s);
  }
  for (int64_t position = panels.first; position < panels.last; ++position) {
    const I parent = super_parent[std::abs(queue[position - 1]) - 1];
    if (panels.holds(parent) && --children[parent - 1] == 0) queue[free++ - 1] = parent;
  }
}

}  // namespace orvo::pds
