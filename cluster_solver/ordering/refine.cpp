// The refinement of a separator. A pass moves separator vertices to one side, the greatest gain first; each move pulls
// the vertex's neighbours on the other side into the separator. It goes on through losses, and keeps the best prefix of
// its moves. The gain of a vertex is its weight less that of its neighbours on the other side, and only grows in a
// pass.
#include <limits>

#include "cluster_solver/ordering/graph.hpp"

namespace orvo::cluster {
namespace {

template <class I>
class separator_pass {
 public:
  /// The moves that a pass keeps, and by how much they make the separator lighter
  struct outcome {
    int64_t moves = 0, gain = 0;
  };

  explicit separator_pass(const whole_graph<I>& graph)
      : graph_(graph), n_(graph.nvtxs), memory_(5 * n_ + 1), marks_(2 * n_) {}
  explicit operator bool() const { return memory_ && marks_; }

  side lighter_side(const side* part) const {
    int64_t weight[3] = {};
    for (int64_t v = 0; v < n_; ++v) weight[part[v]] += graph_.vwgt[v];
    return weight[side_0] <= weight[side_2] ? side_0 : side_2;
  }

  /// Tries up to most_moves + 1 moves to side `to`, on a copy of `part`.
  outcome refine_separator(const side* part, side to, int64_t most_moves) {
    constexpr double tolerable = 0.58;  // the heavier side's share of both
    start(part, to);
    outcome best, now;
    double best_balance = balance(), now_balance = 0;
    int64_t best_weight = weight_[separator];
    while (now.moves <= most_moves) {
      const I v = select();
      if (v < 0 || (now_balance > tolerable && now_balance > best_balance && gain()[v] <= 0)) break;
      now.gain += gain()[v];
      log()[now.moves++] = v;
      move(v);
      now_balance = balance();
      if ((weight_[separator] < best_weight && now_balance < tolerable) ||
          (weight_[separator] <= best_weight && now_balance < best_balance)) {
        best = now;
        best_balance = now_balance;
        best_weight = weight_[separator];
      }
    }
    return best;
  }

  /// Makes the moves that the last pass kept.
  void apply(outcome kept, side* part) const {
    for (const I v : std::span(log(), kept.moves)) {
      part[v] = to_;
      for (const I u : graph_.neighbours(v))
        if (part[u] != to_) part[u] = separator;
    }
  }

 private:
  static constexpr int8_t just_pulled = -1;    // a label
  enum : int8_t { losing, gaining, neutral };  // the list in which a vertex counts
  static constexpr int64_t lowest = std::numeric_limits<int64_t>::min();

  /// Vertices in the order of their arrival
  struct queue {
    I* vertices;
    int64_t next = 0, end = 0;
  };

  I* gain() const { return &memory_[0]; }
  I* log() const { return &memory_[n_]; }
  I* next_loser() const { return &memory_[4 * n_]; }  // a linked list whose head is entry n; -1 ends it
  int8_t* label() const { return &marks_[0]; }
  int8_t* list_of() const { return &marks_[n_]; }

  double balance() const {
    return static_cast<double>(std::max(weight_[side_0], weight_[side_2])) /
           static_cast<double>(weight_[side_0] + weight_[side_2]);
  }

  void start(const side* part, side to) {
    to_ = to;
    from_ = opposite(to);
    gainers_ = {&memory_[2 * n_]};
    neutrals_ = {&memory_[3 * n_]};
    last_loser_ = static_cast<I>(n_);
    next_loser()[n_] = -1;
    least_loss_ = lowest;
    std::fill_n(list_of(), n_, losing);
    std::copy_n(part, n_, label());
    int64_t on_0 = 0, on_2 = 0;
    for (int64_t v = 0; v < n_; ++v) {
      on_0 += part[v] == side_0 ? graph_.vwgt[v] : 0;
      on_2 += part[v] == side_2 ? graph_.vwgt[v] : 0;
    }
    weight_[side_0] = on_0;
    weight_[side_2] = on_2;
    weight_[separator] = 0;

    for (I v = 0; v < n_; ++v) {
      if (part[v] != separator) continue;
      weight_[separator] += graph_.vwgt[v];
      I around[3] = {};
      for (const I u : graph_.neighbours(v)) around[part[u]] += graph_.vwgt[u];
      gain()[v] = graph_.vwgt[v] - around[from_];
      // One that gains nothing waits only if it would lose more the other way.
      if (gain()[v] > 0 || around[from_] < around[to_]) enter(v);
    }
  }

  /// Puts a vertex that is in no list into that of its gain.
  void enter(I v) {
    if (gain()[v] < 0) {
      next_loser()[std::exchange(last_loser_, v)] = v;
      next_loser()[v] = -1;
    }
    note_gain(v);
  }

  void note_gain(I v) {
    if (gain()[v] < 0) {
      least_loss_ = std::max<int64_t>(least_loss_, gain()[v]);
      return;
    }
    const int8_t list = gain()[v] > 0 ? gaining : neutral;
    queue& waiting = list == gaining ? gainers_ : neutrals_;
    if (std::exchange(list_of()[v], list) != list) waiting.vertices[waiting.end++] = v;
  }

  /// The next vertex to move, or -1
  I select() {
    if (gainers_.next < gainers_.end) return gainers_.vertices[gainers_.next++];
    while (neutrals_.next < neutrals_.end)
      if (const I v = neutrals_.vertices[neutrals_.next++]; list_of()[v] == neutral) return v;

    // The first of the least loss; that can't be less than least_loss_. Those that have left the list are unlinked.
    I chosen = -1;
    int64_t chosen_gain = lowest;
    I* const next = next_loser();
    for (I before = static_cast<I>(n_), v = next[before]; v >= 0; v = next[before]) {
      if (label()[v] != separator || list_of()[v] != losing) {
        next[before] = next[v];
        if (v == last_loser_) last_loser_ = before;
        continue;
      }
      if (gain()[v] > chosen_gain) {
        chosen = v;
        chosen_gain = gain()[v];
        if (chosen_gain >= least_loss_) break;
      }
      before = v;
    }
    least_loss_ = chosen_gain;
    return chosen;
  }

  void move(I v) {
    const I* vwgt = graph_.vwgt;
    int8_t* const part = label();
    part[v] = static_cast<int8_t>(to_);
    weight_[to_] += vwgt[v];
    weight_[separator] -= vwgt[v];
    for (const I u : graph_.neighbours(v)) {
      if (part[u] != from_) continue;
      part[u] = just_pulled;
      weight_[from_] -= vwgt[u];
      weight_[separator] += vwgt[u];
    }
    for (const I u : graph_.neighbours(v)) {
      if (part[u] != just_pulled) continue;
      gain()[u] = vwgt[u];
      for (const I w : graph_.neighbours(u)) {
        if (part[w] == from_) gain()[u] -= vwgt[w];
        if (part[w] != separator) continue;
        gain()[w] += vwgt[u];
        note_gain(w);
      }
    }
    for (const I u : graph_.neighbours(v)) {
      if (part[u] != just_pulled) continue;
      part[u] = separator;
      enter(u);
    }
  }

  const whole_graph<I>& graph_;
  const int64_t n_;
  work_buffer<I> memory_;
  work_buffer<int8_t> marks_;
  side to_ = side_0, from_ = side_2;
  int64_t weight_[3] = {};  // by class
  queue gainers_{}, neutrals_{};
  I last_loser_ = 0;
  int64_t least_loss_ = lowest;  // no negative gain is greater
};

}  // namespace

// The better of a pass to each side, then two passes to whichever side is lighter
template <class I>
bool refine_bisection(const whole_graph<I>& graph, side* part) {
  separator_pass<I> pass(graph), rival(graph);
  if (!pass || !rival) return false;
  int64_t most_moves = graph.nvtxs / 6;
  const auto to_0 = pass.refine_separator(part, side_0, most_moves);
  const auto to_2 = rival.refine_separator(part, side_2, most_moves);
  if (to_0.gain >= to_2.gain)
    pass.apply(to_0, part);
  else
    rival.apply(to_2, part);
  if (most_moves == 1) return true;

  for (int round = 0; round < 2; ++round) {
    const auto kept = pass.refine_separator(part, pass.lighter_side(part), most_moves);
    pass.apply(kept, part);
    most_moves = std::max<int64_t>(kept.moves, 1);
  }
  return true;
}

#define INSTANTIATE(I) template bool refine_bisection(const whole_graph<I>&, side*);
ORVO_CPDS_FOR_EACH_WIDTH(INSTANTIATE)

}  // namespace orvo::cluster
