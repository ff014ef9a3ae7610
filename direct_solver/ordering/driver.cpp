// The solver's fill-reducing ordering: the graph is made smaller (dense vertices pruned, or alike ones merged),
// dissected, and the result and its range table are told in the caller's vertices again.
#include <algorithm>
#include <atomic>

#include "core/serv/work_buffer.hpp"
#include "direct_solver/ordering/dissection.hpp"
#include "direct_solver/shared_loop.hpp"
#include "orvo/pds_analysis.h"

namespace orvo::pds {
namespace {

constexpr float balance = 1.1f;

// iperm[v] is the new number of vertex v, and perm is the inverse. Until the last step perm is
// only scratch space. ranges has 4 * domains entries, two for each of its 2 * domains pairs.
template <class I>
struct ordering_result {
  I* perm;
  I* iperm;
  I* ranges;
  int64_t domains;
};

template <class I>
void shift(I* numbers, int64_t count, I by, int64_t threads) {
  constexpr int64_t least_share = 1 << 16;
  // Each full 65536 numbers allow one more thread, so 200000 numbers ask for 3 at most.
  shared_loop(count, std::min(threads, count / least_share), [=](int64_t i) { numbers[i] += by; });
}

template <class I>
orvo_pds_metis_ctrl<I> control_from(const I* options) {
  orvo_pds_metis_ctrl<I> control;
  // A zero in the first option keeps the defaults, and the other options are not read.
  if (options[0] == 0) return control;
  control.matching_type = options[1];
  control.initial_partitioning_type = options[2];
  control.refinement_type = options[3];
  control.debug_level = options[4];
  control.ordering_flags = options[5];
  control.pruning_factor = options[6];
  control.separator_tries = std::max<I>(options[7], 1);
  return control;
}

/// A leaf without vertices becomes an empty pair just above those before it, and no pair passes the `count` numbers.
template <class I>
void complete_ranges(I* ranges, int64_t domains, int64_t count) {
  I highest = 0;
  for (I* pair = ranges; pair < ranges + 2 * domains; pair += 2) {
    if (pair[0] == -1) {
      // First above last means empty: after leaves that end at number 5, the pair is (6, 5).
      pair[0] = highest + 1;
      pair[1] = highest;
    } else {
      highest = std::max(highest, pair[1]);
    }
  }
  // This pass covers the separators' pairs too. With a count of 10, an empty leaf behind number 9
  // has got (10, 9) and becomes (9, 8), still empty. Unused pairs hold -1 and stay as they are.
  for (I* pair = ranges; pair < ranges + 4 * domains; pair += 2) {
    if (std::max(pair[0], pair[1]) < count) continue;
    --pair[0];
    --pair[1];
  }
}

/// The pruned vertices take the last numbers, in the top separator or in the only leaf.
template <class I>
void undo_pruning(const ordering_result<I>& result, int64_t n, int64_t kept, const I* kept_first) {
  if (kept == n) return;
  // The loop below writes iperm at the caller's vertices and would overwrite numbers it has yet to
  // read, so it reads them from a copy.
  std::copy_n(result.iperm, kept, result.perm);
  // With n = 10 and 8 kept, the vertices at places 8 and 9 of kept_first simply get the numbers 8
  // and 9.
  for (int64_t i = 0; i < n; ++i) result.iperm[kept_first[i]] = i < kept ? result.perm[i] : static_cast<I>(i);
  // The top separator has pair domains + 1, which is pair 5 for four leaves. If it is unused or
  // empty, it now begins at the first pruned number.
  I* top = result.ranges + (result.domains == 1 ? 0 : 2 * (result.domains + 1));
  if (top[0] < 0 || top[0] > top[1]) top[0] = static_cast<I>(kept);
  top[1] = static_cast<I>(n - 1);
}

/// The members of a merged vertex take consecutive numbers.
template <class I>
void undo_compression(const ordering_result<I>& result, int64_t n, int64_t merged, const I* start, const I* members) {
  I* const at_place = result.perm;
  // The order must be inverted completely before the next loop, which overwrites iperm with
  // numbers of the caller's vertices.
  for (I v = 0; v < merged; ++v) at_place[result.iperm[v]] = v;
  I number = 0;
  for (int64_t place = 0; place < merged; ++place)
    for (I k = start[at_place[place]]; k < start[at_place[place] + 1]; ++k) result.iperm[members[k]] = number++;

  // If the merged vertices at places 0, 1, 2 have 2, 3 and 1 members, their first numbers are 0, 2
  // and 5, and place 3 gives n = 6. The pair (1, 2) thus becomes (2, 5), and an empty pair (2, 1)
  // becomes (5, 4), which is still empty.
  const auto first_number = [&](int64_t place) {
    return place == merged ? static_cast<I>(n) : result.iperm[members[start[at_place[place]]]];
  };
  for (I* pair = result.ranges; pair < result.ranges + 4 * result.domains; pair += 2) {
    if (pair[0] < 0) continue;
    pair[0] = first_number(pair[0]);
    pair[1] = first_number(pair[1] + 1) - 1;
  }
}

/// Whether so many vertices seem to be alike that merging them will pay. Few matrices have any.
template <class I>
bool merging_may_pay(adjacency<I> whole, uint64_t* key, int64_t threads) {
  std::atomic<int64_t> alike{0};
  run_team(std::min(threads, whole.n / 10'000), [&](int64_t t, int64_t team) {
    const range mine = split_even(whole.n, team, t);
    for (int64_t v = mine.first; v < mine.last; ++v) key[v] = whole.key(v);
    // A neighbour's key may come from another thread's share, so all keys must be there before any
    // are compared.
    team_barrier(team);
    int64_t found = 0;
    for (int64_t v = mine.first; v < mine.last; ++v) {
      // Only a lower neighbour counts, so of four adjacent vertices with equal keys three are
      // found, and n - alike estimates the size after merging.
      const auto is_like_v = [&](I u) { return u < v && key[u] == key[v]; };
      if (std::any_of(whole.adjncy + whole.xadj[v], whole.adjncy + whole.xadj[v + 1], is_like_v)) ++found;
    }
    alike += found;
  });
  return static_cast<double>(whole.n - alike) < useful_compression * static_cast<double>(whole.n);
}

template <class I>
ordering_status order_graph(orvo_pds_metis_ctrl<I>& control, adjacency<I> whole, const ordering_result<I>& result,
                            int64_t threads) {
  const int64_t n = whole.n;
  const bool pruning = control.pruning_factor > 0;
  // Pruning takes precedence; the two reductions are never combined.
  bool compressing = !pruning && (control.ordering_flags & compression_flag) != 0;
  if (compressing) {
    const work_buffer<uint64_t> key(n);
    if (!key) return ordering_no_memory;
    compressing = merging_may_pay(whole, key.data(), threads);
  }
  work_buffer<I> vertices, start;  // of the whole graph, in the order of the reduced one
  graph_part<I> top;
  // This stands if a buffer below can't be had, since the reduction is then not called.
  ordering_status status = ordering_no_memory;
  if (pruning) {
    vertices = work_buffer<I>(n);
    const auto factor = static_cast<float>(0.1 * control.pruning_factor);
    if (vertices) status = orvo_pds_metis_prunegraph(whole, factor, top.graph, vertices.data());
  } else if (compressing) {
    vertices = work_buffer<I>(n);
    start = work_buffer<I>(n + 1);
    if (vertices && start) status = orvo_pds_metis_compressgraph(whole, top.graph, start.data(), vertices.data());
  } else {
    status = orvo_pds_metis_setupgraph(whole, top.graph);
  }
  if (status) return status;

  const int64_t reduced = top.graph.vertex_count;
  // With n = 1000 and 400 merged vertices, a single try becomes two.
  if (compressing && n > 2 * reduced && control.separator_tries == 1) control.separator_tries = 2;

  // Every bisection takes the components apart anyway; to ask for that only puts the whole graph into the first leaf.
  const bool by_components = (control.ordering_flags & components_flag) != 0;
  top.place = by_components ? part_place{reduced, 0, 1, -1} : part_place{reduced, 0, result.domains, result.domains};
  // The limit follows the leaves of `top`, not those of the caller: by components there is one,
  // and the limit is the whole reduced graph.
  const dissection<I> job{result.iperm, result.ranges, balance, largest_piece(reduced, top.place.domains)};
  status = dissect_in_groups(control, job, top, threads);
  if (status) return status;

  // The ranges are completed while they still count reduced vertices; the undo steps then
  // translate them.
  complete_ranges(result.ranges, result.domains, reduced);
  if (pruning) undo_pruning(result, n, reduced, vertices.data());
  if (compressing && reduced < n) undo_compression(result, n, reduced, start.data(), vertices.data());
  // Only now is perm free to take its result, as both undo steps use it as scratch space.
  for (I v = 0; v < n; ++v) result.perm[result.iperm[v]] = v;
  return ordered;
}

template <class I>
void nested_dissection(int64_t n, I* xadj, I* adjncy, bool from_one, const I* options, I* perm, I* iperm,
                       int64_t threads, I* ranges, I* domains, I* error) {
  // Six requested domains become 8 leaves, and zero or less becomes 1. The caller's ranges must
  // have room for four entries per rounded leaf, here 32.
  const auto leaves = static_cast<int64_t>(std::bit_ceil(static_cast<uint64_t>(std::max<I>(*domains, 1))));
  // -1 marks a pair that no part has recorded, and the later steps test for it.
  std::fill_n(ranges, 4 * leaves, -1);
  orvo_pds_metis_ctrl<I> control = control_from(options);
  control.timers[total_timer] = -omp_get_wtime();

  const int64_t edges = xadj[n] - xadj[0];
  const auto shift_graph = [&](I by) {
    shift(xadj, n + 1, by, threads);
    shift(adjncy, edges, by, threads);
  };
  // The caller's own arrays are changed in place and shifted back before the status is looked at,
  // so they are restored after a failure too. Nobody else may use them meanwhile.
  if (from_one) shift_graph(-1);
  const ordering_status status = order_graph<I>(control, {n, xadj, adjncy}, {perm, iperm, ranges, leaves}, threads);
  if (from_one) shift_graph(1);
  // error is written only on failure, and domains only on success.
  if (status) {
    *error = status;
    return;
  }

  *domains = static_cast<I>(leaves);
  if (from_one) {
    shift<I>(perm, n, 1, threads);
    shift<I>(iperm, n, 1, threads);
    // Unused pairs turn from -1 into 0 here.
    shift<I>(ranges, 4 * leaves, 1, 1);
  }
  control.timers[total_timer] += omp_get_wtime();
  if (control.debug_level & 1) orvo_serv_format_print(0, "Ordering: %.3f s\n", 1, control.timers[total_timer]);
}

}  // namespace

// Any numbering other than 1 is taken as counting from zero.
#define EXPORT(copy, I)                                                                                              \
  extern "C" ORVO_API void orvo_pds_##copy##metis_nodend_zovuvod_zep(                                                \
      const I* n, I* xadj, I* adjncy, const I* numbering, const I* options, I* perm, I* iperm, const I* threads,     \
      I* ranges, I* domains, I* error) {                                                                             \
    nested_dissection<I>(*n, xadj, adjncy, *numbering == 1, options, perm, iperm, *threads, ranges, domains, error); \
  }
ORVO_PDS_FOR_EACH_INDEX(EXPORT)

}  // namespace orvo::pds
