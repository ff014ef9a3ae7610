// The levels of a breadth-first search, and the peeling that makes its middle level a better separator.
#pragma once

#include "cluster_solver/ordering/graph.hpp"

namespace orvo::cluster {

template <class I>
class level_structure {
 public:
  explicit level_structure(const whole_graph<I>& graph)
      : graph_(graph),
        levels_(graph.nvtxs),
        found_(graph.nvtxs),
        starts_(graph.nvtxs + 2),
        is_waiting_(work_buffer<bool>::zeroed(graph.nvtxs)),
        has_sunk_(work_buffer<bool>::zeroed(graph.nvtxs)),
        sunk_(graph.nvtxs),
        waiting_(graph.nvtxs),
        looked_at_(graph.nvtxs) {}
  explicit operator bool() const {
    return levels_ && found_ && starts_ && is_waiting_ && has_sunk_ && sunk_ && waiting_ && looked_at_;
  }

  /// Each vertex's distance from the root; 0 where the search doesn't reach
  I* levels() const { return levels_.data(); }
  int64_t depth() const { return depth_; }
  std::span<const I> vertices_of(int64_t level) const { return {&found_[starts_[level]], &found_[starts_[level + 1]]}; }

  void search_from(I root) {
    std::fill_n(levels(), graph_.nvtxs, -1);
    levels_[root] = 0;
    found_[0] = root;
    I end = 1;
    depth_ = -1;
    for (I k = 0; k < end; ++k) {
      const I v = found_[k];
      if (levels_[v] > depth_) starts_[++depth_] = k;
      for (const I u : graph_.neighbours(v)) {
        if (levels_[u] >= 0) continue;
        levels_[u] = levels_[v] + 1;
        found_[end++] = u;
      }
    }
    starts_[depth_ + 1] = end;
    if (end < graph_.nvtxs) std::replace(levels(), levels() + graph_.nvtxs, I(-1), I(0));
  }

  /// A vertex that leads to no higher level need not stay on its own: it sinks, and others may follow. Pass k lets that
  /// happen on the levels from m + k down to m - 1, m being the middle one, and stands unless it leaves the weights
  /// below and above m less equal. Returns the weight of level m. Levels may fall below 0.
  int64_t balance_level_separator() {
    middle_ = depth_ / 2;
    weights now;
    for (I v = 0; v < graph_.nvtxs; ++v) now.at(levels_[v] - middle_) += graph_.vwgt[v];
    weights best = now;
    for (const I v : vertices_of(middle_))
      if (!leads_up(v)) best.move(graph_.vwgt[v], 0, -1);

    for (int64_t top = middle_; top < depth_; ++top) {
      peel(top, now);
      const bool stands = now.ratio() >= best.ratio();
      for (const sunken& one : std::span(sunk_.data(), std::exchange(sunk_count_, 0))) {
        has_sunk_[one.vertex] = false;
        if (!stands) levels_[one.vertex] = one.former_level;
      }
      if (!stands) break;
      best = now;
    }
    return best.middle;
  }

 private:
  struct weights {
    int64_t low = 0, middle = 0, high = 0;

    int64_t& at(int64_t above_middle) {
      if (above_middle == 0) return middle;
      return above_middle < 0 ? low : high;
    }
    void move(int64_t weight, int64_t from, int64_t to) {
      at(from) -= weight;
      at(to) += weight;
    }
    double ratio() const {
      return static_cast<double>(std::min(low, high) + 1) / static_cast<double>(std::max(low, high) + 1);
    }
  };

  struct sunken {
    I vertex, former_level;
  };

  bool leads_up(I v) const {
    return std::ranges::any_of(graph_.neighbours(v), [&](I u) { return levels_[u] > levels_[v]; });
  }

  /// One pass. The passes before have left nothing to sink below level `top`, so only those vertices are looked at that
  /// have just sunk, or lost a neighbour above them.
  void peel(int64_t top, weights& now) {
    for (const I v : vertices_of(top)) look_at(v);
    for (int64_t level = top; level >= middle_ - 1; --level) {
      const bool is_new = top == middle_ && level == middle_ - 1 && level >= 0;  // no pass has been here
      if (is_new)
        for (const I v : vertices_of(level)) look_at(v);
      if (waiting_count_ == 0 && top > middle_) return;
      std::swap(waiting_, looked_at_);
      for (const I v : std::span(looked_at_.data(), std::exchange(waiting_count_, 0))) {
        is_waiting_[v] = false;
        if (!leads_up(v)) sink(v, now);
      }
    }
  }

  /// The vertex waits for its turn, on the next level that the pass comes to.
  void look_at(I v) {
    if (!std::exchange(is_waiting_[v], true)) waiting_[waiting_count_++] = v;
  }

  void sink(I v, weights& now) {
    const I level = levels_[v]--;
    if (!std::exchange(has_sunk_[v], true)) sunk_[sunk_count_++] = {v, level};
    now.move(graph_.vwgt[v], level - middle_, level - 1 - middle_);
    if (level < middle_) return;
    look_at(v);
    for (const I u : graph_.neighbours(v))
      if (levels_[u] == level - 1) look_at(u);
  }

  const whole_graph<I>& graph_;
  int64_t depth_ = 0, middle_ = 0;
  work_buffer<I> levels_;  // of the vertices
  work_buffer<I> found_;   // the vertices in the order of the search; each level begins at its entry of `starts_`
  work_buffer<I> starts_;

  // Of one pass
  work_buffer<bool> is_waiting_, has_sunk_;
  work_buffer<sunken> sunk_;
  work_buffer<I> waiting_, looked_at_;
  int64_t sunk_count_ = 0, waiting_count_ = 0;
};

}  // namespace orvo::cluster
