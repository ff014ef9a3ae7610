// The first bisection of the coarsest graph: side 0 grows from a vertex on the rim, level by level, until it has half
// the weight. A graph that falls into many small components is dealt out in whole ones.
#include <numeric>

#include "cluster_solver/ordering/level_structure.hpp"

namespace orvo::cluster {
namespace {

template <class I>
struct component {
  I root;         // its vertex of least degree, the lowest of equals
  I first, size;  // where its vertices stand among those of all
  I weight;
};

template <class I>
class components {
 public:
  explicit components(int64_t n) : vertices_(n), list_(n) {}
  explicit operator bool() const { return vertices_ && list_; }

  std::span<component<I>> all() const { return {list_.data(), count_}; }
  std::span<const I> vertices_of(const component<I>& one) const {
    return {&vertices_[one.first], &vertices_[one.first + one.size]};
  }

  void find(const whole_graph<I>& graph, side* reached) {
    std::fill_n(reached, graph.nvtxs, 0);
    I end = 0;
    for (I seed = 0; seed < graph.nvtxs; ++seed) {
      if (reached[seed]) continue;
      component<I>& one = list_[count_++] = {seed, end, 0, 0};
      vertices_[end++] = seed;
      reached[seed] = 1;
      for (; one.first + one.size < end; ++one.size) {
        const I v = vertices_[one.first + one.size];
        one.weight += graph.vwgt[v];
        if (std::pair(graph.degree(v), v) < std::pair(graph.degree(one.root), one.root)) one.root = v;
        for (const I u : graph.neighbours(v))
          if (!std::exchange(reached[u], 1)) vertices_[end++] = u;
      }
    }
  }

 private:
  work_buffer<I> vertices_;
  work_buffer<component<I>> list_;
  size_t count_ = 0;
};

/// A vertex whose search goes deep and has a light middle level: those of the last level of the best root so far are
/// tried, but no two neighbours. `rim` and `tried` are work arrays.
template <class I>
I pseudo_peripheral_root(const whole_graph<I>& graph, level_structure<I>& search, I root, I* rim, side* tried) {
  // Where the matching has stalled, as on a star, the last level may be most of a large graph.
  int64_t tries_left = graph.nvtxs > 1000 ? 32 : graph.nvtxs;
  const I* level = search.levels();
  std::fill_n(tried, graph.nvtxs, 0);
  tried[root] = 1;
  search.search_from(root);
  int64_t depth = search.depth(), weight = std::count(level, level + graph.nvtxs, depth / 2);
  std::copy_n(level, graph.nvtxs, rim);
  const auto open = [&](I v) { return rim[v] == depth && !tried[v]; };

  for (I v = 0; v < graph.nvtxs && depth > 0 && tries_left > 0; ++v) {
    if (!open(v)) continue;
    I candidate = v;
    for (const I u : graph.neighbours(v))
      if (open(u) && graph.degree(u) < graph.degree(candidate)) candidate = u;
    for (const I u : graph.neighbours(candidate))
      if (open(u)) tried[u] = 1;
    tried[candidate] = 1;
    --tries_left;

    search.search_from(candidate);
    const int64_t separator_weight = search.balance_level_separator();
    if (search.depth() > depth || (search.depth() == depth && separator_weight < weight)) {
      root = candidate;
      depth = search.depth();
      weight = separator_weight;
      std::copy_n(level, graph.nvtxs, rim);
      v = -1;  // from the start again
    }
  }
  return root;
}

/// The root of a component that is heavy enough to be cut, or -1. One of a third to two thirds of the weight is about a
/// side by itself, and needs no better root.
template <class I>
I select_bfs_root(const whole_graph<I>& graph, const components<I>& pieces, int64_t total_weight,
                  level_structure<I>& search, I* rim, side* tried) {
  const component<I>* chosen = nullptr;
  for (const component<I>& one : pieces.all()) {
    if (one.size == 1 || 3 * int64_t{one.weight} <= total_weight) continue;
    if (!chosen || std::pair(graph.degree(one.root), one.root) < std::pair(graph.degree(chosen->root), chosen->root))
      chosen = &one;
  }
  if (!chosen) return -1;
  if (3 * int64_t{chosen->weight} < 2 * total_weight) return chosen->root;
  return pseudo_peripheral_root(graph, search, chosen->root, rim, tried);
}

/// The heaviest first, each to the lighter side
template <class I>
void deal_components(const components<I>& pieces, side* part) {
  std::ranges::sort(pieces.all(), [](const component<I>& a, const component<I>& b) {
    return std::pair(b.weight, a.root) < std::pair(a.weight, b.root);
  });
  int64_t weight[3] = {};
  for (const component<I>& one : pieces.all()) {
    const side lighter = weight[side_0] <= weight[side_2] ? side_0 : side_2;
    weight[lighter] += one.weight;
    for (const I v : pieces.vertices_of(one)) part[v] = lighter;
  }
}

/// Side 0 takes level 0, and then vertices by level and number until it has more than `half`.
template <class I>
void split_levels_by_weight(const whole_graph<I>& graph, const level_structure<I>& search, int64_t half,
                            I* level_weight, side* part) {
  const I* level = search.levels();
  std::fill_n(level_weight, search.depth() + 1, 0);
  for (I v = 0; v < graph.nvtxs; ++v)
    if (level[v] >= 0) level_weight[level[v]] += graph.vwgt[v];
  int64_t taken = level_weight[0], cut = 1;
  while (cut <= search.depth() && taken + level_weight[cut] <= half) taken += level_weight[cut++];

  for (I v = 0; v < graph.nvtxs; ++v) {
    part[v] = level[v] >= 0 && level[v] < cut ? side_0 : side_2;
    if (level[v] != cut || taken > half) continue;
    part[v] = side_0;
    taken += graph.vwgt[v];
  }
}

}  // namespace

template <class I>
bool initial_bisection(const whole_graph<I>& graph, side* part) {
  components<I> pieces(graph.nvtxs);
  level_structure<I> search(graph);
  const work_buffer<I> work(graph.nvtxs);
  if (!pieces || !search || !work) return false;

  const int64_t total_weight = std::accumulate(graph.vwgt, graph.vwgt + graph.nvtxs, int64_t{0});
  pieces.find(graph, part);
  const I root = select_bfs_root(graph, pieces, total_weight, search, work.data(), part);
  if (root < 0) {
    deal_components(pieces, part);
    return true;
  }
  search.search_from(root);
  search.balance_level_separator();
  split_levels_by_weight(graph, search, total_weight / 2, work.data(), part);
  return true;
}

#define INSTANTIATE(I) template bool initial_bisection(const whole_graph<I>&, side*);
ORVO_CPDS_FOR_EACH_WIDTH(INSTANTIATE)

}  // namespace orvo::cluster
