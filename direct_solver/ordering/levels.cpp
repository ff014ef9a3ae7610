// A separator from the levels of a breadth-first search: no edge passes over a level. Of a tree one vertex will do.
// Where a graph isn't connected, as with fixed unknowns, the largest component is cut if it has more than half of the
// weight, and the others go whole to the side that is lighter so far.
#include <algorithm>
#include <numeric>

#include "direct_solver/ordering/separator.hpp"

namespace orvo::pds {
namespace {

constexpr int most_searches = 6;

/// A graph is narrow if it is so many times as long as its widest level. A level then is a good cut, however many edges
/// lie within it, and for the larger number minimum degree does as well as a dissection.
constexpr int64_t narrow_for_cuts = 8, narrow_for_minimum_degree = 16;
bool is_narrow(int64_t widest, int64_t size, int64_t times) { return times * widest * widest <= size; }

template <class I>
class level_search {
 public:
  explicit level_search(const graph_view<I>& graph) : graph_(graph), found_(graph.size), level_(graph.size) {}
  explicit operator bool() const { return found_ && level_; }

  /// Finds the root's component. It gives up, and returns false, where many edges lie within the levels, unless these
  /// are narrow. From somewhere in the middle they are twice as wide as from the far end.
  bool run(I root) {
    std::fill_n(level_.data(), graph_.size, -1);
    widest_ = 0;
    reached_ = reach(root, 0, until::many_edges_within);
    return reached_ > 0;
  }

  /// Whether every component has narrow levels
  bool all_narrow() {
    std::fill_n(level_.data(), graph_.size, -1);
    for (I root = 0, first = 0; root < graph_.size; ++root) {
      if (level_[root] >= 0) continue;
      widest_ = 0;
      const I end = reach(root, first, until::wide);
      if (end < 0) return false;
      for (I k = first; k < end; ++k) level_[found_[k]] = -1;
      widest_ = 0;
      reach(found_[end - 1], first, until::all_found);
      if (!is_narrow(widest_, graph_.size, narrow_for_minimum_degree)) return false;
      first = end;
    }
    return true;
  }

  /// A vertex of the component that has the most. The search is lost.
  I in_largest_component() {
    std::fill_n(level_.data(), graph_.size, -1);
    I best = 0;
    for (I root = 0, first = 0, most = 0; root < graph_.size; ++root) {
      if (level_[root] >= 0) continue;
      const I end = reach(root, first, until::all_found);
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
    const I end = reach(v, reached_, until::all_found);
    return {found_.data() + reached_, found_.data() + end};
  }

  /// Searches again from the far end while that leads deeper. False if a search gives up.
  bool run_from_rim() {
    for (I before = -1, searches = 1; depth() > before && searches < most_searches; ++searches) {
      before = depth();
      if (!run(farthest())) return false;
    }
    return true;
  }

  std::span<const I> found() const { return {found_.data(), static_cast<size_t>(reached_)}; }
  bool found_all() const { return reached_ == graph_.size; }
  I level(I v) const { return level_[v]; }
  I depth() const { return level_[found().back()]; }

  bool found_narrow() const { return is_narrow(widest_, reached_, narrow_for_cuts); }

  /// Whether the component has no cycle
  bool found_tree() const {
    int64_t entries = 0;
    for (const I v : found()) entries += graph_.list(v).size();
    return entries == 2 * int64_t{reached_ - 1};
  }

  /// The vertex of a tree without which no part has more than half of its `total` weight. `below` is all 0 before.
  I center_of_tree(int64_t total, I* below) const {
    I k = reached_ - 1;
    for (; k > 0; --k) {
      const I v = found_[k];
      below[v] += graph_.weights[v];
      if (2 * int64_t{below[v]} >= total) break;
      for (const I u : graph_.neighbours_of(v))
        if (level_[u] < level_[v]) below[u] += below[v];
    }
    return found_[k];
  }

  /// As if only these had been found
  void restart_from(std::span<const I> some) {
    std::fill_n(level_.data(), graph_.size, -1);
    for (const I v : some) level_[v] = 0;
    reached_ = static_cast<I>(std::ranges::copy(some, found_.data()).out - found_.data());
  }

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

  enum class until { all_found, many_edges_within, wide };

  /// Lists a component in found_ from `first` on, and returns the end, or -1 if it gives up before.
  I reach(I root, I first, until giving_up) {
    I end = first;
    found_[end++] = root;
    level_[root] = 0;
    int64_t edges_within = 0;
    I level = -1;
    for (I k = first; k < end; ++k) {
      if (level_[found_[k]] > level) {
        ++level;
        widest_ = std::max<I>(widest_, end - k);  // The whole level is found, and nothing of the next one.
        if (giving_up == until::wide && !is_narrow(widest_ / 2, graph_.size, narrow_for_minimum_degree)) return -1;
      }
      for (const I u : graph_.neighbours_of(found_[k])) {
        if (level_[u] == level) ++edges_within;
        if (level_[u] >= 0) continue;
        level_[u] = level + 1;
        found_[end++] = u;
      }
      if (giving_up == until::many_edges_within && edges_within > most_within + k / 16 &&
          !is_narrow(widest_ / 2, graph_.size, narrow_for_cuts))
        return -1;
    }
    return end;
  }

  const graph_view<I>& graph_;
  work_buffer<I> found_, level_;
  I reached_ = 0;
  I widest_ = 0;
};

/// What the weights of the levels tell
template <class I>
struct level_weights {
  I middle = -1;     // the level at which half of the weight is reached
  int64_t lightest;  // weight of a level between a fifth and four fifths
};

template <class I>
level_weights<I> weigh_levels(const graph_view<I>& graph, const level_search<I>& search, int64_t total) {
  const std::span<const I> found = search.found();
  level_weights<I> result{.lightest = total};
  int64_t reached = 0;
  for (size_t k = 0; k < found.size();) {
    const I level = search.level(found[k]);
    int64_t weight = 0;
    for (; k < found.size() && search.level(found[k]) == level; ++k) weight += graph.weights[found[k]];
    reached += weight;
    if (result.middle < 0 && 2 * reached >= total) result.middle = level;
    if (5 * reached >= total && 5 * (reached - weight) <= 4 * total)
      result.lightest = std::min(result.lightest, weight);
  }
  return result;
}

/// Gives vertices their sides, going by a search.
template <class I>
struct side_dealer {
  const graph_view<I>& graph;
  level_search<I>& search;
  cut& result;

  void put(I v, side_label side) {
    result.sides[v] = side;
    result.weights.of[side] += graph.weights[v];
  }

  /// Components that the search hasn't found go whole to the side that is lighter so far.
  void deal_others() {
    for (I v = 0; v < graph.size; ++v) {
      if (search.level(v) >= 0) continue;
      const side_label lighter = result.weights.of[left_side] <= result.weights.of[right_side] ? left_side : right_side;
      for (const I u : search.other_component(v)) put(u, lighter);
    }
  }

  /// Takes these vertices out, and deals the components that are left.
  void separate_by(std::span<const I> separator) {
    search.restart_from(separator);
    for (const I v : separator) put(v, in_separator);
    deal_others();
  }

  /// Cuts the component that the search has found at this level, and deals the others.
  void separate_at(I middle) {
    for (const I v : search.found()) {
      const I level = search.level(v);
      // A vertex that leads to no higher level need not stay.
      const auto leads_up = [&](I u) { return search.level(u) > level; };
      side_label side = level < middle ? left_side : right_side;
      if (level == middle) side = std::ranges::any_of(graph.neighbours_of(v), leads_up) ? in_separator : left_side;
      put(v, side);
    }
    deal_others();
  }
};

/// The quality of a cut at the middle level. The search is lost.
template <class I>
cut_quality judge(const side_weights& weights, const level_weights<I>& levels, level_search<I>& search) {
  // Around a hub, nearly everything may lie in one level.
  if (2 * weights.difference() > weights.total() || weights.separator() == 0) return cut_quality::none;
  const bool has_a_waist = 2 * levels.lightest < weights.separator();
  if (has_a_waist) return cut_quality::doubtful;
  if (search.found_narrow()) return cut_quality::certain;
  return search.connected(levels.middle) ? cut_quality::good : cut_quality::doubtful;
}

}  // namespace

template <class I>
bool cut_at_level(const graph_view<I>& graph, cut& found, cut_quality& quality) {
  level_search<I> search(graph);
  if (!search) return false;
  quality = cut_quality::none;
  found.weights = {};
  if (graph.size < 2 || !search.run(0)) return true;
  if (!search.found_all() && !search.run(search.in_largest_component())) return true;

  side_dealer<I> sides{graph, search, found};
  int64_t total = 0;  // weight of the component
  for (const I v : search.found()) total += graph.weights[v];
  const int64_t whole = std::accumulate(graph.weights, graph.weights + graph.size, int64_t{0});
  if (2 * total <= whole) {
    sides.separate_by({});
    quality = cut_quality::certain;
    return true;
  }
  if (search.found_tree()) {
    const auto below = work_buffer<I>::zeroed(graph.size);
    if (!below) return false;
    const I center = search.center_of_tree(total, below.data());
    sides.separate_by({&center, 1});
    quality = cut_quality::certain;
    return true;
  }

  if (!search.run_from_rim()) return true;
  const level_weights<I> levels = weigh_levels(graph, search, total);
  sides.separate_at(levels.middle);
  quality = judge(found.weights, levels, search);
  return true;
}

template <class I>
bool look_for_narrow_levels(const graph_view<I>& graph, bool& narrow) {
  level_search<I> search(graph);
  narrow = search && search.all_narrow();
  return static_cast<bool>(search);
}

#define INSTANTIATE(I)                                                  \
  template bool cut_at_level(const graph_view<I>&, cut&, cut_quality&); \
  template bool look_for_narrow_levels(const graph_view<I>&, bool&);
INSTANTIATE(int32_t)
INSTANTIATE(int64_t)

}  // namespace orvo::pds
