#include "core/direct_solver/panel_map.hpp"

namespace orvo::pds {
namespace {

/// Cuts `panels` into `pieces` runs of about equal stored entries and calls take(piece, run) for each, in order.
template <class I, class Take>
void cut_by_entries(range panels, int64_t pieces, const I* super_first_col, const int64_t* l_col_start, Take&& take) {
  const auto entries_before = [&](int64_t s) { return l_col_start[super_first_col[s - 1] - 1]; };
  const int64_t start = panels.empty() ? 0 : entries_before(panels.first);
  const int64_t total = panels.empty() ? 0 : entries_before(panels.last) - start;
  int64_t first = panels.first;
  for (int64_t piece = 0; piece < pieces; ++piece) {
    // A panel goes to the piece that holds its middle.
    const int64_t end = start + total * (piece + 1) / pieces;
    int64_t last = first;
    while (last < panels.last && entries_before(last) + entries_before(last + 1) <= 2 * end) ++last;
    take(piece, range{first, last});
    first = last;
  }
}

}  // namespace

template <class I>
void orvo_pds_new_pdist_calc(const I* tree, int64_t leaves, const I* super_first_col, const int64_t* l_col_start,
                             I* panel_bounds) {
  const int64_t levels = level_count(leaves);
  for (int64_t level = 0; level < levels; ++level) {
    const int64_t group = int64_t{1} << level;
    for (int64_t member = 0; member < leaves; member += group) {
      const range node = orvo_pds_get_ddist_bounds(tree, leaves, member, level);
      cut_by_entries(node, group, super_first_col, l_col_start, [&](int64_t piece, range panels) {
        store_pair(panel_bounds, (member + piece) * levels + level, panels);
      });
    }
  }
}

template void orvo_pds_new_pdist_calc(const int32_t*, int64_t, const int32_t*, const int64_t*, int32_t*);
template void orvo_pds_new_pdist_calc(const int64_t*, int64_t, const int64_t*, const int64_t*, int64_t*);

}  // namespace orvo::pds
