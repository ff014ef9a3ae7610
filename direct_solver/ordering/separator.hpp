// The separator of a large graph, found by a group of threads: the graph is coarsened to a small one of the same shape,
// METIS separates that, and the separator is improved on every level on the way back. No result depends on the number
// of threads.
#pragma once

#include <span>

#include "core/direct_solver/ordering/ordering.hpp"
#include "core/range.hpp"
#include "core/serv/work_buffer.hpp"
#include "direct_solver/ordering/thread_group.hpp"

namespace orvo::pds {

/// A graph whose lists may have gaps between them; it owns nothing.
template <class I>
struct graph_view {
  int64_t size = 0;                           // vertices
  const I *first = nullptr, *last = nullptr;  // where each vertex's list begins and ends
  const I* neighbours = nullptr;
  const I* weights = nullptr;       // of the vertices
  const I* edge_weights = nullptr;  // beside neighbours; null: all are 1

  range list(int64_t v) const { return {first[v], last[v]}; }
  std::span<const I> neighbours_of(int64_t v) const { return {neighbours + first[v], neighbours + last[v]}; }
  I edge_weight(int64_t entry) const { return edge_weights ? edge_weights[entry] : 1; }
};

/// A smaller graph each of whose vertices stands for one or two of another graph
template <class I>
struct coarse_graph {
  work_buffer<I> vertex_of;  // each vertex of the other graph
  work_buffer<I> first, last, neighbours, weights, edge_weights;
  int64_t size = 0;

  graph_view<I> view() const {
    return {size, first.data(), last.data(), neighbours.data(), weights.data(), edge_weights.data()};
  }
};

/// Merges pairs of vertices along heavy edges; no pair is heavier than `heaviest`. False without memory
template <class I>
bool coarsen(const graph_view<I>& fine, int64_t heaviest, coarse_graph<I>& coarse, const thread_group& threads);

using side_label = uint8_t;  // a bisection_side

/// The weights of the sides and of the separator
struct side_weights {
  int64_t of[3] = {};

  int64_t separator() const { return of[in_separator]; }
  int64_t total() const { return of[left_side] + of[right_side] + of[in_separator]; }
  int64_t difference() const { return std::abs(of[left_side] - of[right_side]); }
};

/// A way to cut a graph
struct cut {
  work_buffer<side_label> sides;
  side_weights weights;

  cut() = default;
  explicit cut(int64_t size) : sides(size) {}
  explicit operator bool() const { return static_cast<bool>(sides); }
};

inline constexpr int most_trials = 8;

/// Makes a separator lighter, by moves near to it. `place` is work space, one entry for each vertex, all -1 before. The
/// threads share `trials` ways to break ties; the best result counts.
template <class I>
bool refine_separator(const graph_view<I>& graph, float balance, cut& found, I* place, int trials,
                      const thread_group& threads);

enum class cut_quality {
  none,      // the graph is of another kind
  doubtful,  // it has a waist elsewhere, or the level falls into pieces
  good,
  certain  // of a narrow graph; or one vertex of a tree, or none, as no component holds more than half of the graph
};

/// Cuts a graph at a level of a breadth-first search that starts on its rim. That is for long and thin graphs, and for
/// grids whose points have neighbours along the axes only: no separator is lighter, and none leaves parts of a better
/// shape. False without memory
template <class I>
bool cut_at_level(const graph_view<I>& graph, cut& found, cut_quality& quality);

/// Whether every component is many times as long as it is wide, so that minimum degree does as well as a dissection.
/// False without memory
template <class I>
bool look_for_narrow_levels(const graph_view<I>& graph, bool& narrow);

/// Cuts a graph into two parts of about equal weight, each smaller than the graph unless that is empty. The heavier one
/// has about `balance` times half the weight at most. The result depends on the graph alone.
template <class I>
ordering_status find_separator(const orvo_pds_metis_ctrl<I>& control, const graph_view<I>& graph, float balance,
                               cut& found, const thread_group& threads);

}  // namespace orvo::pds
