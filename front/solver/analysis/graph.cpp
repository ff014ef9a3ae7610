/*
 * Turns the pattern of the matrix into the undirected graph that the ordering works on. graph_of
 * first settles which rows move, then builds the edges, either directly from one triangle or by
 * mirroring a general pattern in mapped_graph. Both ways end in without_diagonal, which relies on
 * every diagonal entry being there. Pivot groups and postponed columns are worked in afterwards,
 * and the widths come last because they depend on the final nodes. subgraph uses the same mapping
 * to renumber a graph or leave nodes out.
 */
#include "front/solver/analysis/graph.hpp"

#include <algorithm>
#include <numeric>

#include "front/solver/analysis/layer_calls.hpp"
#include "front/solver/analysis/weak_columns.hpp"

namespace orvo::solver {
namespace {

/// The graph of a pattern that holds its diagonal: an upper triangle, or a whole symmetric one
template <class I>
compressed_rows<I> without_diagonal(const compressed_rows<I>& pattern, bool one_triangle, int64_t threads) {
  constexpr int64_t least_share = 1 << 16;
  const I n = static_cast<I>(pattern.size());
  // One thread for each full 65536 entries, within 1 and threads, which must be at least 1. 200000
  // entries give 3 if that many are allowed.
  const I team = static_cast<I>(std::clamp<int64_t>(pattern.entries() / least_share, 1, threads));
  const I sequential = team == 1 ? 1 : 0;
  const I triangle = one_triangle ? 1 : 0;
  compressed_rows<I> graph;
  graph.start.resize(n + 1);
  // Taking off n assumes one diagonal entry in each row. A triangle's other entries appear in the
  // lists of both their ends: 7 entries on 4 nodes leave 3, which need 6 places.
  graph.index.resize((pattern.entries() - n) * (one_triangle ? 2 : 1));
  array<I> work(one_triangle && !sequential ? 2 * int64_t{n} + 2 : 0);
  symbolic_calls<I>::adjacency(&n, nullptr, nullptr, &team, &sequential, pattern.start.data(), pattern.index.data(),
                               nullptr, graph.start.data(), graph.index.data(), work.data(), &triangle);
  return graph;
}

/// The graph of B + B^T + I on `count` nodes, where entry (i, j) of the pattern is (row_node(i), column_node(j)) of B.
/// These count from 0; a negative one drops the entry. A pattern that is `symmetric` as it stands needs no mirroring.
template <class I, class RowNode, class ColumnNode>
compressed_rows<I> mapped_graph(const compressed_rows<I>& pattern, bool symmetric, int64_t count, RowNode row_node,
                                ColumnNode column_node, int64_t threads) {
  // Runs twice, to count and then to fill, so row_node and column_node must give the same answers
  // both times.
  const auto for_each_entry = [&](auto&& visit) {
    // Gives every node its loop, whatever the pattern holds, as without_diagonal expects. Loops
    // from the pattern itself are skipped below, so that none is added twice.
    for (I v = 0; v < count; ++v) visit(v, v);
    for (I i = 0; i < pattern.size(); ++i) {
      const I u = row_node(i);
      for (int64_t p = pattern.row(i).first; u >= 0 && p < pattern.row(i).last; ++p) {
        const I v = column_node(pattern.index[p] - 1);
        if (v < 0 || v == u) continue;
        visit(u, v);
        if (!symmetric) visit(v, u);
      }
    }
  };
  array<I> next(count + 1, 0);
  for_each_entry([&](I u, I) { ++next[u + 1]; });
  std::partial_sum(next.begin(), next.end(), next.begin());
  compressed_rows<I> whole;
  whole.index.resize(next.back());
  // Filling moves next[u] from the start of row u to its end, which is also the start of row u +
  // 1. The loop below depends on this.
  for_each_entry([&](I u, I v) { whole.index[next[u]++] = v + 1; });

  // Each row now ends at next[u], and may hold a node several times.
  array<I> seen_in(count, -1);
  whole.start.resize(count + 1);
  whole.start[0] = 1;
  I kept = 0, p = 0;
  for (I u = 0; u < count; ++u) {
    // Compacts in place. kept never passes p, so nothing unread is overwritten, and p runs on from
    // row to row. seen_in holds the last row that had the node, so it needs no clearing. Rows 1,
    // 2, 2 and 2, 1 become 1, 2 and 2, 1, with starts 1, 3, 5.
    for (; p < next[u]; ++p)
      if (std::exchange(seen_in[whole.index[p] - 1], u) != u) whole.index[kept++] = whole.index[p];
    whole.start[u + 1] = kept + 1;
  }
  return without_diagonal(whole, false, threads);
}

template <class I>
array<I> lengths_between(const array<I>& starts) {
  // For n nodes starts has n + 1 numbers; it must not be empty, as the size is unsigned.
  array<I> lengths(starts.size() - 1);
  for (size_t i = 0; i < lengths.size(); ++i) lengths[i] = starts[i + 1] - starts[i];
  return lengths;
}

}  // namespace

template <class I>
node_graph<I> graph_of(const matrix_pattern<I>& a, matched_columns<I> matched,
                       const analysis_parameters<I>& parameters) {
  const int64_t threads = parameters.threads;
  const compressed_rows<I>& pattern = a.merged ? a.merged->rows : a.rows;
  const int64_t n = pattern.size();
  const auto same = [](I i) { return i; };
  // An empty matching counts as sorted, so it is treated like one that lies on the diagonal.
  const bool all_on_diagonal = std::ranges::is_sorted(matched.row);

  node_graph<I> graph;
  if (a.kind == ORVO_SOLVER_GENERAL && !all_on_diagonal)
    graph.row_at = place_rows(pattern, parameters.move_all_rows, matched);
  // A sorted permutation moves nothing. Clearing it lets an empty row_at mean just that, here and
  // for later readers.
  if (std::ranges::is_sorted(graph.row_at)) graph.row_at.clear();
  if (a.one_triangle()) {
    graph.edges = without_diagonal(pattern, true, threads);
  } else if (graph.row_at.empty()) {
    graph.edges = mapped_graph(pattern, false, n, same, same, threads);
  } else {
    // For row_at = 2, 0, 1 this is 1, 2, 0: an entry in row 0 and column 2 then joins nodes 1 and
    // 2.
    const array<I> place_of_row = inverse_of(graph.row_at);
    graph.edges = mapped_graph(
        pattern, false, n, [&](I i) { return place_of_row[i]; }, same, threads);
  }
  // matched is tested afresh, since all_on_diagonal dates from before place_rows was handed it.
  if (!std::ranges::is_sorted(matched.row)) provide_pivots(matched, a.one_triangle(), threads, graph);
  if (!parameters.postponed.empty()) postpone(parameters.postponed, threads, graph);

  // Must follow the two steps above, which receive the graph and can regroup its nodes. A group is
  // as wide as it has members.
  if (graph.grouped())
    graph.width = lengths_between(graph.members.start);
  else if (a.merged)
    graph.width = lengths_between(a.merged->block_start);
  else
    graph.width.assign(n, static_cast<I>(a.block_size));
  return graph;
}

// The edges already go both ways, so nothing is mirrored. Repeated neighbours are welcome, as
// mapped_graph drops them; the lists from eliminate have some.
template <class I>
compressed_rows<I> subgraph(const compressed_rows<I>& edges, const array<I>& renamed, int64_t count, int64_t threads) {
  const auto node = [&](I v) { return renamed[v]; };
  return mapped_graph(edges, true, count, node, node, threads);
}

#define INSTANTIATE(copy, I)                                                                                    \
  template node_graph<I> graph_of(const matrix_pattern<I>&, matched_columns<I>, const analysis_parameters<I>&); \
  template compressed_rows<I> subgraph(const compressed_rows<I>&, const array<I>&, int64_t, int64_t);
ORVO_PDS_FOR_EACH_INDEX(INSTANTIATE)

}  // namespace orvo::solver
