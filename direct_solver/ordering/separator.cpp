// The cut of one graph. A grid is cut at a level of a breadth-first search, unless there may be a better way. That is
// METIS's; a large graph it sees only after the group has coarsened it.
#include "direct_solver/ordering/separator.hpp"

#include <algorithm>
#include <numeric>

#include "services/split.hpp"

namespace orvo::pds {
namespace {

// Tries a level cut first and, where that may not be the lightest, a second cut by METIS, and
// keeps the lighter one. Candidates travel as `cut` objects, which hold a side label for each
// vertex and the weights of the sides, so they can be compared without another pass over the
// graph. Up to 20,000 vertices, METIS gets the graph directly. Above that, the graph shrinks
// recursively, the small one is cut, and its labels are carried back and refined at each level.
constexpr int64_t large_graph = 20'000, coarse_enough = 4'900;  // vertices
constexpr int trials = 4, refinements = 2;
constexpr auto no_memory = ordering_no_memory;

// Packs the lists end to end, because `xadj` has one offset for each vertex and can't express
// gaps: lists of 2 and 3 neighbours give 0, 2, 5. The first pass only counts, to size the
// allocation. Edge weights are not carried over.
template <class I>
bool copy_graph(const graph_view<I>& graph, owned_graph<I>& copy) {
  int64_t entries = 0;
  for (int64_t v = 0; v < graph.size; ++v) entries += graph.list(v).size();
  if (!copy.allocate(graph.size, entries)) return false;
  I* end = copy.adjncy;
  for (int64_t v = 0; v < graph.size; ++v) {
    copy.xadj[v] = static_cast<I>(end - copy.adjncy);
    copy.weights[v] = graph.weights[v];
    end = std::ranges::copy(graph.neighbours_of(v), end).out;
  }
  copy.xadj[graph.size] = static_cast<I>(end - copy.adjncy);
  return true;
}

// Each call hands METIS a copy of its own, so several trials can run at once on the same graph.
template <class I>
ordering_status cut_by_metis(const orvo_pds_metis_ctrl<I>& control, const graph_view<I>& graph, float balance,
                             int trial, cut& found) {
  owned_graph<I> copy;
  found = cut(graph.size);
  if (!found || !copy_graph(graph, copy)) return no_memory;
  const ordering_status status = orvo_pds_metis_mlevelnodebisectionmultiple(control, copy, balance, trial);
  if (status) return status;
  // The label doubles as the index into the weights, which start at zero in a new cut.
  for (int64_t v = 0; v < graph.size; ++v) {
    found.sides[v] = static_cast<side_label>(copy.side[v]);
    found.weights.of[found.sides[v]] += graph.weights[v];
  }
  return ordered;
}

/// The lightest of several separators from METIS
template <class I>
ordering_status cut_coarsest(const orvo_pds_metis_ctrl<I>& control, const graph_view<I>& graph, float balance,
                             cut& found, const thread_group& threads) {
  cut results[trials];
  ordering_status status[trials];
  // Trials are dealt out by number: with 3 threads, member 0 runs trials 0 and 3. With more than 4
  // threads, the rest have nothing to do.
  threads.each([&](int64_t member) {
    for (int64_t trial = member; trial < trials; trial += threads.size())
      status[trial] = cut_by_metis(control, graph, balance, static_cast<int>(trial), results[trial]);
  });
  for (const ordering_status one : status)
    if (one) return one;
  // The first of equally light cuts wins, so it doesn't matter which thread finished first.
  found = std::move(*std::ranges::min_element(results, {}, [](const cut& one) { return one.weights.separator(); }));
  return ordered;
}

// The recursion ends at 4,900 vertices, or earlier if a step removes less than a tenth of them.
template <class I>
ordering_status cut_coarsened(const orvo_pds_metis_ctrl<I>& control, const graph_view<I>& graph, float balance,
                              cut& found, const thread_group& threads) {
  if (graph.size <= coarse_enough) return cut_coarsest(control, graph, balance, found, threads);
  const int64_t total = std::accumulate(graph.weights, graph.weights + graph.size, int64_t{0});
  coarse_graph<I> coarse;
  // The cap keeps a merged vertex light against the whole: 49,000 vertices of weight 1 allow pairs
  // of up to 3 * 49,000 / 4,900 = 30.
  if (!coarsen(graph, std::max<int64_t>(3 * total / coarse_enough, 2), coarse, threads)) return no_memory;
  // A star, for one, has hardly any pairs.
  if (10 * coarse.size > 9 * graph.size) return cut_coarsest(control, graph, balance, found, threads);

  cut coarse_cut;
  if (const ordering_status status = cut_coarsened(control, coarse.view(), balance, coarse_cut, threads)) return status;
  found = cut(graph.size);
  if (!found) return no_memory;
  // Each vertex takes the side of its coarse vertex, so the weights carry over, provided a coarse
  // vertex weighs as much as those it stands for.
  found.weights = coarse_cut.weights;
  I* const vertex_of = coarse.vertex_of.data();
  threads.each([&](int64_t member) {
    const range mine = split_even(graph.size, threads.size(), member);
    // Reading an entry also resets it to -1. That turns the map into the work space
    // refine_separator needs below, without a second array.
    for (int64_t v = mine.first; v < mine.last; ++v) found.sides[v] = coarse_cut.sides[std::exchange(vertex_of[v], -1)];
  });
  return refine_separator(graph, balance, found, vertex_of, refinements, threads) ? ordered : no_memory;
}

/// Cuts a graph at a level if it is a grid, and tells whether that will do: moves can't make the separator much
/// lighter.
template <class I>
bool cut_grid(const graph_view<I>& graph, float balance, cut& found, bool& will_do, const thread_group& threads) {
  constexpr double as_light = 0.98, light_enough = 0.95;
  auto quality = cut_quality::none;
  found = cut(graph.size);
  if (!found || !cut_at_level(graph, found, quality)) return false;
  will_do = quality == cut_quality::certain;
  // A weight of zero tells find_separator that there is no level cut to compare with.
  if (quality == cut_quality::none) found.weights = {};
  if (will_do || quality == cut_quality::none) return true;
  const auto weight = static_cast<double>(found.weights.separator());

  // Refinement works on a copy, so the level's own cut survives if the gain is too small.
  cut refined(graph.size);
  const work_buffer<I> place(graph.size);
  if (!refined || !place) return false;
  std::copy_n(found.sides.data(), graph.size, refined.sides.data());
  std::fill_n(place.data(), graph.size, -1);
  refined.weights = found.weights;
  if (!refine_separator(graph, balance, refined, place.data(), 1, threads)) return false;
  const auto refined_weight = static_cast<double>(refined.weights.separator());
  // The parts keep their better shape if little is lost.
  if (refined_weight < as_light * weight) found = std::move(refined);
  // From a good level of weight 100, a refined 96 is taken and ends the search. A refined 94 is
  // taken too, but METIS then gets its turn. At 99 the level itself stays and will do.
  will_do = quality == cut_quality::good && refined_weight >= light_enough * weight;
  return true;
}

}  // namespace

template <class I>
ordering_status find_separator(const orvo_pds_metis_ctrl<I>& control, const graph_view<I>& graph, float balance,
                               cut& found, const thread_group& threads) {
  bool will_do = false;
  if (!cut_grid(graph, balance, found, will_do, threads)) return no_memory;
  if (will_do) return ordered;
  cut other;
  const ordering_status status = graph.size > large_graph ? cut_coarsened(control, graph, balance, other, threads)
                                                          : cut_by_metis(control, graph, balance, 0, other);
  const int64_t weight = found.weights.separator();
  // On a tie the level's cut stays. If METIS failed, the returned status says so, whatever `found`
  // then holds.
  if (weight == 0 || other.weights.separator() < weight) found = std::move(other);
  return status;
}

// The header only declares the template, so both index widths are instantiated here for other
// files to link against.
#define INSTANTIATE(I)                                                                                      \
  template ordering_status find_separator(const orvo_pds_metis_ctrl<I>&, const graph_view<I>&, float, cut&, \
                                          const thread_group&);
INSTANTIATE(int32_t)
INSTANTIATE(int64_t)

}  // namespace orvo::pds
