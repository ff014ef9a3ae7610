// The levels of a breadth-first search, and the peeling that makes its middle level a better separator.
#pragma once

#include "cluster_solver/ordering/graph.hpp"

namespace orvo::cluster {

template <class I>
class level_structure {
 public:
  explicit level_structure(const whole_graph<I>& graph) : graph_(graph), memory_(arrays * graph.nvtxs + 2) {}
  explicit operator bool() const { return static_cast<bool>(memory_); }

  /// Each vertex's distance from the root; 0 where the search doesn't reach
  I* levels() const { return array(0); }
  int64_t depth() const { return depth_; }
  std::span<const I> vertices_of(int64_t level) const {
    return {queue() + starts()[level], queue() + starts()[level + 1]};
  }

  void search_from(I root) {
    I *const level = levels(), *const found = queue();
    std::fill_n(level, graph_.nvtxs, -1);
    level[root] = 0;
    found[0] = root;
    I end = 1;
    depth_ = -1;
    for (I k = 0; k < end; ++k) {
      const I v = found[k];
      if (level[v] > depth_) starts()[++depth_] = k;
      for (const I u : graph_.neighbours(v)) {
        if (level[u] >= 0) continue;
        level[u] = level[v] + 1;
        found[end++] = u;
      }
    }
    starts()[depth_ + 1] = end;
    if (end < graph_.nvtxs) std::replace(level, level + graph_.nvtxs, I(-1), I(0));
  }

  /// A vertex that leads to no higher level need not stay on its own: it sinks, and others may follow. Pass k lets that
  /// happen on the levels from m + k down to m - 1, m being the middle one, and stands unless it leaves the weights
  /// below and above m less equal. Returns the weight of level m. Levels may fall below 0.
  int64_t balance_level_separator() {
    middle_ = depth_ / 2;
    weights now;
    for (I v = 0; v < graph_.nvtxs; ++v) now.at(levels()[v] - middle_) += graph_.vwgt[v];
    weights best = now;
    for (const I v : vertices_of(middle_))
      if (!leads_up(v)) best.move(graph_.vwgt[v], 0, -1);

    std::fill_n(state(), graph_.nvtxs, 0);
    for (int64_t top = middle_; top < depth_; ++top) {
      const int64_t moved = peel(top, now);
      const bool stands = now.ratio() >= best.ratio();
      for (int64_t k = 0; k < moved; ++k) {
        state()[sunk()[k]] = 0;
        if (!stands) levels()[sunk()[k]] = former_levels()[k];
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

  static constexpr int arrays = 8;
  static constexpr I waits = 1, has_sunk = 2;  // bits of a vertex's state
  I* array(int k) const { return &memory_[k * graph_.nvtxs]; }
  I* queue() const { return array(1); }  // the vertices as the search found them
  I* state() const { return array(2); }
  I* sunk() const { return array(3); }  // in this pass, and the levels that they came from
  I* former_levels() const { return array(4); }
  I* waiting(int turn) const { return array(5 + turn); }  // to be looked at: on this level, and on the next in turn
  I* starts() const { return array(7); }                  // of each level in the queue

  bool leads_up(I v) const {
    const I* level = levels();
    return std::ranges::any_of(graph_.neighbours(v), [&](I u) { return level[u] > level[v]; });
  }

  /// One pass. The passes before have left nothing to sink below level `top`, so only those vertices are looked at that
  /// have just sunk, or lost a neighbour above them. Returns how many have sunk.
  int64_t peel(int64_t top, weights& now) {
    I *const level = levels(), *current = waiting(0), *next = waiting(1);
    int64_t next_count = 0, moved = 0;
    const auto look_at = [&](I v) {
      if ((state()[v] & waits) == 0) next[next_count++] = v;
      state()[v] |= waits;
    };
    for (const I v : vertices_of(top)) look_at(v);

    for (int64_t l = top; l >= middle_ - 1; --l) {
      if (top == middle_ && l == middle_ - 1 && l >= 0)
        for (const I v : vertices_of(l)) look_at(v);
      if (next_count == 0 && top > middle_) break;
      std::swap(current, next);
      for (const I v : std::span(current, std::exchange(next_count, 0))) {
        state()[v] &= ~waits;
        if (leads_up(v)) continue;
        if ((state()[v] & has_sunk) == 0) {
          state()[v] |= has_sunk;
          sunk()[moved] = v;
          former_levels()[moved++] = level[v];
        }
        --level[v];
        now.move(graph_.vwgt[v], l - middle_, l - 1 - middle_);
        if (l < middle_) continue;
        look_at(v);
        for (const I u : graph_.neighbours(v))
          if (level[u] == l - 1) look_at(u);
      }
    }
    return moved;
  }

  const whole_graph<I>& graph_;
  work_buffer<I> memory_;
  int64_t depth_ = 0, middle_ = 0;
};

}  // namespace orvo::cluster
