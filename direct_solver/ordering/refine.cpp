// The refinement of a separator, after Fiduccia and Mattheyses. A pass moves separator vertices to one side, the
// greatest gain first; each move pulls the vertex's neighbours on the other side into the separator. It goes on through
// losses, and keeps the best prefix of its moves. Only a band around the separator takes part.
//
// The threads try several sequences of passes, which break ties differently; the best result counts.
#include <algorithm>

#include "direct_solver/ordering/separator.hpp"

namespace orvo::pds {
namespace {

constexpr int band_width = 3, most_rounds = 10;

/// The separator and what is near to it, in numbers of its own: first the separator
template <class I>
struct separator_band {
  work_buffer<I> vertices, start, neighbours, weights;
  work_buffer<side_label> sides;
  /// in_separator for a vertex that may go to any side, or the only side that it may go to, as it has neighbours there
  /// beyond the band
  work_buffer<side_label> home;
  int64_t size = 0, separator_size = 0;

  std::span<const I> neighbours_of(int64_t v) const { return {&neighbours[start[v]], &neighbours[start[v + 1]]}; }

  bool find(const graph_view<I>& graph, const side_label* side_of, I* place) {
    vertices = work_buffer<I>(graph.size);
    if (!vertices) return false;
    for (I v = 0; v < graph.size; ++v) {
      if (side_of[v] != in_separator) continue;
      place[v] = static_cast<I>(size);
      vertices[size++] = v;
    }
    separator_size = size;
    int64_t entries = 0;
    for (int64_t layer = 0, first = 0; layer <= band_width; ++layer) {
      const int64_t end = size;
      for (; first < end; ++first) {
        entries += graph.last[vertices[first]] - graph.first[vertices[first]];
        if (layer == band_width) continue;
        for (const I u : graph.neighbours_of(vertices[first])) {
          if (place[u] >= 0) continue;
          place[u] = static_cast<I>(size);
          vertices[size++] = u;
        }
      }
    }
    start = work_buffer<I>(size + 1);
    neighbours = work_buffer<I>(entries);
    weights = work_buffer<I>(size);
    sides = work_buffer<side_label>(size);
    home = work_buffer<side_label>(size);
    if (!start || !neighbours || !weights || !sides || !home) return false;
    I end = 0;
    for (int64_t i = 0; i < size; ++i) {
      const I v = vertices[i];
      start[i] = end;
      weights[i] = graph.weights[v];
      sides[i] = side_of[v];
      home[i] = in_separator;
      for (const I u : graph.neighbours_of(v)) {
        if (place[u] >= 0)
          neighbours[end++] = place[u];
        else
          home[i] = side_of[u];
      }
    }
    start[size] = end;
    return true;
  }
};

template <class I>
class refinement {
 public:
  refinement(const separator_band<I>& band, const side_weights& weights, float balance, uint32_t ties)
      : band_(band),
        weights_(weights),
        heaviest_(static_cast<int64_t>(balance * static_cast<double>(weights.total()) / 2)),
        ties_(ties),
        sides_(band.size),
        gain_(band.size),
        log_(2 * band.size),
        heap_(band.size + band.start[band.size]) {}
  explicit operator bool() const { return sides_ && gain_ && log_ && heap_; }

  cut run() {
    std::copy_n(band_.sides.data(), band_.size, sides_.data());
    side_label to = weights_.of[left_side] <= weights_.of[right_side] ? left_side : right_side;
    if (ties_ & 1) to = 1 - to;
    for (int round = 0; round < most_rounds; ++round) {
      const bool better = pass(to);
      if (!pass(1 - to) && !better) break;
    }
    cut result;
    result.sides = std::move(sides_);
    result.weights = weights_;
    return result;
  }

 private:
  struct candidate {
    int64_t gain;
    uint32_t lot;
    I vertex;
    bool operator<(const candidate& other) const { return gain != other.gain ? gain < other.gain : lot < other.lot; }
  };

  void enter(I v) {
    const uint32_t lot = static_cast<uint32_t>(v) * 0x9e3779b1 ^ ties_;
    heap_[heap_size_++] = {gain_[v], lot, v};
    std::push_heap(&heap_[0], &heap_[heap_size_]);
  }

  /// Puts a separator vertex forward, unless it may not go there.
  void propose(I v, side_label to) {
    if (band_.home[v] == in_separator || band_.home[v] == to) enter(v);
  }

  /// Moves to one side; returns whether the separator got better.
  bool pass(side_label to) {
    const side_label from = 1 - to;
    const int64_t patience = std::min<int64_t>(2 * band_.separator_size, 300);
    heap_size_ = 0;
    int64_t moves = 0, best_moves = 0, log_size = 0, best_log = 0;
    side_weights best = weights_;
    for (I v = 0; v < band_.size; ++v) {
      if (sides_[v] != in_separator) continue;
      gain_[v] = band_.weights[v];
      for (const I u : band_.neighbours_of(v))
        if (sides_[u] == from) gain_[v] -= band_.weights[u];
      propose(v, to);
    }
    while (heap_size_ > 0) {
      std::pop_heap(&heap_[0], &heap_[heap_size_--]);
      const candidate next = heap_[heap_size_];
      const I v = next.vertex;
      if (sides_[v] != in_separator || next.gain != gain_[v]) continue;
      if (weights_.of[to] + band_.weights[v] > heaviest_) continue;
      log_[log_size++] = v;
      sides_[v] = to;
      weights_.of[to] += band_.weights[v];
      weights_.of[in_separator] -= band_.weights[v];
      for (const I u : band_.neighbours_of(v)) {
        if (sides_[u] != from) continue;
        log_[log_size++] = u;
        sides_[u] = in_separator;
        weights_.of[from] -= band_.weights[u];
        weights_.of[in_separator] += band_.weights[u];
        gain_[u] = band_.weights[u];
        for (const I w : band_.neighbours_of(u)) {
          if (sides_[w] == from) gain_[u] -= band_.weights[w];
          if (sides_[w] != in_separator) continue;
          gain_[w] += band_.weights[u];
          propose(w, to);
        }
        propose(u, to);
      }
      ++moves;
      if (std::pair(weights_.separator(), weights_.difference()) < std::pair(best.separator(), best.difference())) {
        best = weights_;
        best_moves = moves;
        best_log = log_size;
      } else if (moves - best_moves > 3 * patience ||
                 (moves - best_moves > patience && weights_.separator() > 1.1 * best.separator())) {
        break;
      }
    }
    // A vertex that went to `to` came from the separator, and one that is there now from the other side.
    while (log_size > best_log) {
      side_label& side = sides_[log_[--log_size]];
      side = side == to ? side_label{in_separator} : from;
    }
    weights_ = best;
    return best_log > 0;
  }

  const separator_band<I>& band_;
  side_weights weights_;
  const int64_t heaviest_;
  const uint32_t ties_;
  work_buffer<side_label> sides_;
  work_buffer<I> gain_, log_;
  work_buffer<candidate> heap_;
  int64_t heap_size_ = 0;
};

}  // namespace

template <class I>
bool refine_separator(const graph_view<I>& graph, float balance, cut& found, I* place, int trials,
                      const thread_group& threads) {
  separator_band<I> band;
  if (!band.find(graph, found.sides.data(), place)) return false;
  if (band.separator_size == 0) return true;
  cut results[most_trials];
  threads.each([&](int64_t member) {
    for (int64_t trial = member; trial < trials; trial += threads.size()) {
      refinement<I> one(band, found.weights, balance, static_cast<uint32_t>(trial) * 0x6487ed51);
      if (one) results[trial] = one.run();
    }
  });
  const cut* best = results;
  for (const cut& one : std::span(results, trials)) {
    if (!one) return false;
    if (std::pair(one.weights.separator(), one.weights.difference()) <
        std::pair(best->weights.separator(), best->weights.difference()))
      best = &one;
  }
  found.weights = best->weights;
  for (int64_t i = 0; i < band.size; ++i) found.sides[band.vertices[i]] = best->sides[i];
  return true;
}

#define INSTANTIATE(I) template bool refine_separator(const graph_view<I>&, float, cut&, I*, int, const thread_group&);
INSTANTIATE(int32_t)
INSTANTIATE(int64_t)

}  // namespace orvo::pds
