/*
 * Groups the nodes of an elimination tree into supernodes and cuts these into panels of limited
 * scalar width. Between two borders, find_supernodes goes from left to right, takes one run of
 * equal structure at a time and joins it to the one before if that stores few enough zeros. Its
 * list of first nodes, with the closing entry, is what cut_into_panels refines into a list of the
 * same form. A node is never split, however wide it is.
 */
#include "front/solver/analysis/supernodes.hpp"

#include <algorithm>
#include <numeric>

namespace orvo::solver {
namespace {

/// Consecutive nodes, and the entries of the factor that they really have
struct run_of_nodes {
  range nodes;
  int64_t width;  // in scalars
  int64_t entries;
};

/// The longest run from `first` on whose columns differ only by their diagonal entries
template <class I>
run_of_nodes fundamental_supernode(const column_tree<I>& tree, int64_t first, int64_t border) {
  // Counts 5, 4, 3 along a chain of parents make one run with 12 entries.
  run_of_nodes run{{first, first + 1}, tree.width[first], tree.count[first]};
  // k refers to the end of the run itself, so a break leaves it at the first node outside.
  for (int64_t& k = run.nodes.last; k < border; ++k) {
    if (tree.parent[k - 1] != k || tree.count[k - 1] != tree.count[k] + 1) break;
    run.width += tree.width[k];
    run.entries += tree.count[k];
  }
  return run;
}

/// Small supernodes cost more in overhead than zeros do in arithmetic.
template <class I>
bool worth_its_zeros(const column_tree<I>& tree, const run_of_nodes& run) {
  if (run.width <= 4) return true;
  const double allowed = run.width <= 16 ? 0.8 : run.width <= 48 ? 0.1 : 0.05;
  const auto nodes = static_cast<double>(run.nodes.size());
  // Joined columns all take the rows of the last one: 4 nodes with a last count of 3 store 6 + 12
  // = 18. With 15 real entries that is 3 zeros, allowed at width 8 (below 14.4) but not at 20
  // (1.8).
  const double stored = nodes * (nodes - 1) / 2 + nodes * tree.count[run.nodes.last - 1];
  return stored - run.entries < allowed * stored;
}

}  // namespace

template <class I>
array<I> find_supernodes(const column_tree<I>& tree, bool relax) {
  array<I> first_node;
  for (size_t b = 1; b < tree.borders.size(); ++b) {
    run_of_nodes child{};
    for (int64_t first = tree.borders[b - 1]; first < tree.borders[b]; first = child.nodes.last) {
      const run_of_nodes next = fundamental_supernode(tree, first, tree.borders[b]);
      const run_of_nodes joint{
          {child.nodes.first, next.nodes.last}, child.width + next.width, child.entries + next.entries};
      // The run before is empty at each border, which also keeps parent[-1] from being read.
      const bool is_parent = !child.nodes.empty() && next.nodes.holds(tree.parent[first - 1]);
      if (relax && is_parent && worth_its_zeros(tree, joint)) {
        child = joint;
      } else {
        first_node.push_back(static_cast<I>(first));
        child = next;
      }
    }
  }
  first_node.push_back(static_cast<I>(tree.size()));
  return first_node;
}

template <class I>
array<I> cut_into_panels(const array<I>& first_node, const array<I>& width, const array<int64_t>& heights,
                         const panel_limits& limits) {
  array<I> first_of_panel;
  first_of_panel.reserve(first_node.size());
  for (size_t s = 0; s + 1 < first_node.size(); ++s) {
    int64_t widest = limits.width;
    // A tall supernode gets narrower panels, but least_width bounds that, and limits.width bounds
    // both.
    if (!heights.empty()) widest = std::min(widest, std::max(limits.entries / heights[s], limits.least_width));
    int64_t rest = std::accumulate(width.begin() + first_node[s], width.begin() + first_node[s + 1], int64_t{0});
    for (I k = first_node[s]; rest > 0;) {
      // 300 columns, at most 128: 100 100 100
      const int64_t equal_share = ceil_div(rest, ceil_div(rest, widest));
      first_of_panel.push_back(k);
      // The first node is taken even if wider than `widest`, so `rest` always shrinks.
      int64_t taken = width[k++];
      while (taken < equal_share && taken + width[k] <= widest) taken += width[k++];
      rest -= taken;
    }
  }
  first_of_panel.push_back(first_node.back());
  return first_of_panel;
}

#define INSTANTIATE(I)                                            \
  template array<I> find_supernodes(const column_tree<I>&, bool); \
  template array<I> cut_into_panels(const array<I>&, const array<I>&, const array<int64_t>&, const panel_limits&);
INSTANTIATE(int32_t)
INSTANTIATE(int64_t)

}  // namespace orvo::solver
