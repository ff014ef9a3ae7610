#include "front/solver/analysis/weak_columns.hpp"

#include <algorithm>
#include <array>
#include <numeric>
#include <utility>

namespace orvo::solver {
namespace {

/// Neighbours on a cycle of the matching, which share a large entry
template <class I>
struct column_group {
  std::array<I, 3> columns;
  int size = 0;
  int follower = -1;  // of a pair, the weak column whose partner is strong
};

/// Calls visit(group) for each pair of which one column is weak at least, and for each column that is left alone. A
/// weak one left over at the end of its cycle makes the last pair a triple.
template <class I, class Visit>
void for_each_group(const matched_columns<I>& matched, Visit&& visit) {
  const I n = static_cast<I>(matched.row.size());
  const auto is_weak = [&](I j) { return matched.diagonal[j] <= matched.weak; };
  array<uint8_t> seen(n, 0);
  for (I first = 0; first < n; ++first) {
    column_group<I> group;
    for (I j = first; !seen[j]; j = matched.row[j]) {
      seen[j] = 1;
      const bool makes_pair = group.size == 1 && (is_weak(j) || is_weak(group.columns[0]));
      const bool left_over = group.size == 2 && is_weak(j) && matched.row[j] == first;
      if (group.size > 0 && !makes_pair && !left_over) {
        visit(group);
        group = {};
      }
      group.columns[group.size++] = j;
      const bool one_is_strong = makes_pair && is_weak(j) != is_weak(group.columns[0]);
      group.follower = !one_is_strong ? -1 : is_weak(j) ? 1 : 0;
    }
    if (group.size > 0) visit(group);
  }
}

/// Whether most followers would be eliminated before their leaders, as they have hardly more neighbours: the pressures
/// of a flow, the adjoint states of a control problem. Moving them all would spoil the order.
template <class I>
bool most_come_early(const matched_columns<I>& matched, const compressed_rows<I>& edges) {
  int64_t followers = 0, early = 0;
  for_each_group(matched, [&](const column_group<I>& group) {
    if (group.follower < 0) return;
    const auto neighbours = [&](int k) { return edges.row(group.columns[k]).size(); };
    ++followers;
    if (neighbours(group.follower) <= neighbours(1 - group.follower) + 1) ++early;
  });
  return early > 0.9 * followers;
}

/// The entries that have no mirror image
struct one_sided_entries {
  int64_t count = 0;
  array<uint8_t> touched;  // the rows and columns that hold them
};

template <class I>
one_sided_entries find_one_sided(const compressed_rows<I>& pattern) {
  one_sided_entries found{0, array<uint8_t>(pattern.size(), 0)};
  for (I i = 0; i < pattern.size(); ++i) {
    for (int64_t p = pattern.row(i).first; p < pattern.row(i).last; ++p) {
      const I j = pattern.index[p] - 1;
      const range row = pattern.row(j);
      const auto entries = pattern.index.begin();
      if (std::binary_search(entries + row.first, entries + row.last, i + 1)) continue;
      ++found.count;
      found.touched[i] = found.touched[j] = 1;
    }
  }
  return found;
}

}  // namespace

template <class I>
array<I> place_rows(const compressed_rows<I>& pattern, bool all_move, matched_columns<I>& matched) {
  const I n = static_cast<I>(pattern.size());
  const one_sided_entries one_sided = find_one_sided(pattern);
  all_move = all_move || 2 * one_sided.count > pattern.entries() - n;
  // The pivot that a column gets from its partner is sure only if both sides of the matrix are alike there. Where they
  // differ, rows also move for a diagonal entry that is only small: the growth of such pivots multiplies.
  constexpr double alike = 0.5, small = 0.01;
  const auto is_weak = [&](I j) { return matched.diagonal[j] <= matched.weak; };
  // Two weak ones that have only each other would share a node, and each get the other's neighbours.
  const auto is_weak_pair = [&](I j) { return is_weak(matched.row[j]) && matched.row[matched.row[j]] == j; };
  const auto lacks_pivot = [&](I j) {
    const bool sides_differ = matched.mirrored[j] < alike || one_sided.touched[j];
    return (sides_differ && matched.diagonal[j] <= small) || (is_weak(j) && is_weak_pair(j));
  };
  array<I> rows(n, -1);
  for (I first = 0; first < n; ++first) {
    if (rows[first] >= 0) continue;
    bool moves = all_move;
    I j = first;
    do {
      rows[j] = j;
      moves = moves || lacks_pivot(j);
      j = matched.row[j];
    } while (j != first);
    if (!moves) continue;
    do {
      rows[j] = std::exchange(matched.row[j], j);
      matched.diagonal[j] = 1;
      j = rows[j];
    } while (j != first);
  }
  return rows;
}

template <class I>
void provide_pivots(const matched_columns<I>& matched, bool symmetric, int64_t threads, node_graph<I>& graph) {
  const I n = static_cast<I>(matched.row.size());
  // An LU has no inertia that a raised pivot would make unsure.
  const bool together = symmetric && most_come_early(matched, graph.edges);
  array<I> leader(n, -1), node_of(n);
  compressed_rows<I> members;
  members.index.reserve(n);
  for_each_group(matched, [&](const column_group<I>& group) {
    const bool follows = !together && group.follower >= 0;
    if (follows) leader[group.columns[group.follower]] = group.columns[1 - group.follower];
    for (int k = 0; k < group.size; ++k) {
      if (k == 0 || follows) members.start.push_back(static_cast<I>(members.index.size() + 1));
      node_of[group.columns[k]] = static_cast<I>(members.start.size() - 1);
      members.index.push_back(group.columns[k] + 1);
    }
  });
  members.start.push_back(n + 1);

  const bool has_followers = std::ranges::count(leader, -1) < n;
  if (members.size() == n) {
    if (has_followers) graph.leader = std::move(leader);
    return;
  }
  if (has_followers) graph.leader.assign(members.size(), -1);
  for (I j = 0; j < n; ++j)
    if (leader[j] >= 0) graph.leader[node_of[j]] = node_of[leader[j]];
  graph.edges = subgraph(graph.edges, node_of, members.size(), threads);
  graph.members = std::move(members);
}

template <class I>
void postpone(std::span<const I> columns, int64_t threads, node_graph<I>& graph) {
  const I n = static_cast<I>(graph.size());
  if (!graph.grouped()) {
    graph.members.start.resize(n + 1);
    std::iota(graph.members.start.begin(), graph.members.start.end(), 1);
    graph.members.index.assign(graph.members.start.begin(), graph.members.start.end() - 1);
  }
  array<uint8_t> chosen(graph.members.entries(), 0), joins(n, 0);
  for (const I column : columns) chosen[column] = 1;
  const auto members_of = [&](I v) {
    const range row = graph.members.row(v);
    return std::span(graph.members.index).subspan(row.first, row.size());
  };
  for (I v = 0; v < n; ++v) joins[v] = std::ranges::any_of(members_of(v), [&](I column) { return chosen[column - 1]; });
  for (I v = 0; v < std::ssize(graph.leader); ++v)
    if (graph.leader[v] >= 0 && joins[graph.leader[v]]) joins[v] = 1;

  // The other nodes keep their order.
  array<I> renamed(n);
  compressed_rows<I> members;
  members.start = {1};
  for (const bool last : {false, true}) {
    for (I v = 0; v < n; ++v) {
      if ((joins[v] != 0) != last) continue;
      renamed[v] = static_cast<I>(members.size());
      members.index.insert(members.index.end(), members_of(v).begin(), members_of(v).end());
      if (!last) members.start.push_back(static_cast<I>(members.index.size() + 1));
    }
  }
  members.start.push_back(static_cast<I>(members.index.size() + 1));

  array<I> leader(graph.leader.empty() ? 0 : members.size(), -1);
  for (I v = 0; v < std::ssize(graph.leader); ++v)
    if (!joins[v] && graph.leader[v] >= 0) leader[renamed[v]] = renamed[graph.leader[v]];
  graph.leader = std::move(leader);
  graph.edges = subgraph(graph.edges, renamed, members.size(), threads);
  graph.members = std::move(members);
}

#define INSTANTIATE(I)                                                                \
  template array<I> place_rows(const compressed_rows<I>&, bool, matched_columns<I>&); \
  template void postpone(std::span<const I>, int64_t, node_graph<I>&);                \
  template void provide_pivots(const matched_columns<I>&, bool, int64_t, node_graph<I>&);
INSTANTIATE(int32_t)
INSTANTIATE(int64_t)

}  // namespace orvo::solver
