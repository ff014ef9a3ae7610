// A separator from the levels of a breadth-first search: no edge passes over a level. Where a graph isn't connected, as
// with fixed unknowns, the largest component is cut, and the others go whole to the side that is lighter so far.
#include <algorithm>

#include "direct_solver/ordering/separator.hpp"

namespace orvo::pds {
namespace {

constexpr int most_searches = 6;

template <class I>
class level_search {
 public:
  explicit level_search(const graph_view<I>& graph) : graph_(graph), found_(graph.size), level_(graph.size) {}
  explicit operator bool() const { return found_ && level_; }

  /// Finds the root's component. It gives up, and returns false, where many edges lie within the levels.
  bool run(I root) {
    std::fill_n(level_.data(), graph_.size, -1);
    reached_ = reach(root, 0, true);
    return reached_ > 0;
  }

  /// A vertex of the component that has the most. The search is lost.
  I in_largest_component() {
    std::fill_n(level_.data(), graph_.size, -1);
    I best = 0;
    for (I root = 0, first = 0, most = 0; root < graph_.size; ++root) {
      if (level_[root] >= 0) continue;
      const I end = reach(root, first, false);
      if (end - first > most) {
        best = root;
        most = end - first;
      }
      first = end;
    }
    return best;
  }

  /// The component of a vertex that has no level, -1, and gets one now
  std::span<const I> other_component(I v) {
    const I end = reach(v, reached_, false);
    return {found_.data() + reached_, found_.data() + end};
  }

  std::span<const I> found() const { return {found_.data(), static_cast<size_t>(reached_)}; }
  bool found_all() const { return reached_ == graph_.size; }
  I level(I v) const { return level_[v]; }
  I depth() const { return level_[found().back()]; }

  /// Whether the vertices of a level are connected by way of the next level. The search is lost.
  bool connected(I level) {
    const auto has_level = [&](I v) { return level_[v] == level; };
    int64_t unreached = std::ranges::count_if(found(), has_level);
    I* end = found_.data();
    const auto reach = [&](I v) {
      if (level_[v] != level && level_[v] != level + 1) return;
      if (level_[v] == level) --unreached;
      level_[v] = -1;
      *end++ = v;
    };
    reach(*std::ranges::find_if(found(), has_level));
    for (const I* next = found_.data(); next < end; ++next) std::ranges::for_each(graph_.neighbours_of(*next), reach);
    return unreached == 0;
  }

  /// The vertex of the last level with the fewest neighbours
  I farthest() const {
    const auto degree = [&](I v) { return graph_.last[v] - graph_.first[v]; };
    I best = found().back();
    for (int64_t k = reached_ - 2; k >= 0 && level_[found_[k]] == depth(); --k)
      if (degree(found_[k]) < degree(best)) best = found_[k];
    return best;
  }

 private:
  static constexpr int64_t most_within = 100;

  /// Lists a component in found_ from `first` on, and returns the end, or -1 if it gives up.
  I reach(I root, I first, bool may_give_up) {
    I end = first;
    found_[end++] = root;
    level_[root] = 0;
    int64_t edges_within = 0;
    for (I k = first; k < end; ++k) {
      const I level = level_[found_[k]];
      for (const I u : graph_.neighbours_of(found_[k])) {
        if (level_[u] == level) ++edges_within;
        if (level_[u] >= 0) continue;
        level_[u] = level + 1;
        found_[end++] = u;
      }
      if (may_give_up && edges_within > most_within + k / 16) return -1;
    }
    return end;
  }

  const graph_view<I>& graph_;
  work_buffer<I> found_, level_;
  I reached_ = 0;
};

}  // namespace

template <class I>
bool cut_at_level(const graph_view<I>& graph, cut& found, bool& doubtful) {
  level_search<I> search(graph);
  if (!search) return false;
  found.weights = {};
  if (graph.size < 2 || !search.run(0)) return true;
  if (!search.found_all() && !search.run(search.in_largest_component())) return true;
  for (I depth = -1, searches = 1; search.depth() > depth && searches < most_searches; ++searches) {
    depth = search.depth();
    if (!search.run(search.farthest())) return true;
  }

  int64_t total = 0, whole = 0;
  for (const I v : search.found()) total += graph.weights[v];
  for (int64_t v = 0; v < graph.size; ++v) whole += graph.weights[v];
  if (2 * total <= whole) return true;  // Whole components balance each other.

  // The level at which half of the weight is reached, and the lightest one between a fifth and four fifths
  I middle = -1;
  int64_t reached = 0, lightest = total;
  for (size_t k = 0; k < search.found().size();) {
    const I level = search.level(search.found()[k]);
    int64_t weight = 0;
    for (; k < search.found().size() && search.level(search.found()[k]) == level; ++k)
      weight += graph.weights[search.found()[k]];
    reached += weight;
    if (middle < 0 && 2 * reached >= total) middle = level;
    if (5 * reached >= total && 5 * (reached - weight) <= 4 * total) lightest = std::min(lightest, weight);
  }

  for (const I v : search.found()) {
    const I level = search.level(v);
    // A vertex that leads to no higher level need not stay.
    const auto leads_up = [&](I u) { return search.level(u) > level; };
    side_label side = level < middle ? left_side : right_side;
    if (level == middle) side = std::ranges::any_of(graph.neighbours_of(v), leads_up) ? in_separator : left_side;
    found.sides[v] = side;
    found.weights.of[side] += graph.weights[v];
  }
  for (I v = 0; v < graph.size; ++v) {
    if (search.level(v) >= 0) continue;
    const side_label lighter = found.weights.of[left_side] <= found.weights.of[right_side] ? left_side : right_side;
    for (const I u : search.other_component(v)) {
      found.sides[u] = lighter;
      found.weights.of[lighter] += graph.weights[u];
    }
  }
  // Around a hub, nearly everything may lie in one level.
  if (2 * found.weights.difference() > found.weights.total()) found.weights = {};
  doubtful = 2 * lightest < found.weights.separator() || !search.connected(middle);
  return true;
}

#define INSTANTIATE(I) template bool cut_at_level(const graph_view<I>&, cut&, bool&);
INSTANTIATE(int32_t)
INSTANTIATE(int64_t)

}  // namespace orvo::pds
