// The panels with their row lists, and who updates whom.
#include <algorithm>
#include <numeric>

#include "core/direct_solver/ready_queue.hpp"
#include "front/solver/analysis/steps.hpp"

namespace orvo::solver {
namespace {

/// For each supernode the nodes of its row list below its own ones, ascending. All from 0.
template <class I>
struct rows_below {
  // One number more than there are supernodes: the list of s ends where that of s + 1 starts.
  array<int64_t> start;
  array<I> places;

  std::span<const I> operator[](size_t s) const { return {places.data() + start[s], places.data() + start[s + 1]}; }
};

/// Row r belongs to the supernodes on the paths from its entries up to its own one. Row after row, that leaves every
/// list sorted.
template <class I>
rows_below<I> find_rows_below(const compressed_rows<I>& edges, const ordered_nodes<I>& nodes,
                              const array<I>& first_node) {
  struct supernode {
    int64_t next;  // free position in its list
    I parent, last_row;
  };
  const column_tree<I>& tree = nodes.tree;
  const I count = static_cast<I>(first_node.size() - 1);
  array<I> super_at(tree.size());
  // The supernode of each place in the order.
  for (I s = 0; s < count; ++s) std::fill(super_at.begin() + first_node[s], super_at.begin() + first_node[s + 1], s);

  rows_below<I> below;
  below.start.assign(count + 1, 0);
  array<supernode> supernodes(count);
  for (I s = 0; s < count; ++s) {
    const I last = first_node[s + 1] - 1;
    // The parent is the supernode that holds the tree parent of the last node. A root gets count,
    // which is larger than every supernode and so ends the climb below.
    supernodes[s] = {below.start[s], tree.parent[last] < 0 ? count : super_at[tree.parent[last]], -1};
    // The last node's count includes the node itself; the rest is what lies below the supernode.
    // The lists are filled without a bounds check, so these counts must match the structure
    // exactly.
    below.start[s + 1] = below.start[s] + tree.count[last] - 1;
  }
  below.places.resize(below.start.back());

  for (I r = 0; r < tree.size(); ++r) {
    const range neighbours = edges.row(nodes.node_at[r]);
    for (int64_t p = neighbours.first; p < neighbours.last; ++p) {
      const I k = nodes.place_of[edges.index[p] - 1];
      // Each edge is held both ways, so looking at the earlier neighbours alone meets it once.
      if (k > r) continue;
      // Climbs from the entry's supernode towards that of r. It stops early at a supernode that
      // already has r, since an earlier climb for this row went on from there. If k = 0 led
      // through supernodes 0, 2 and 3, a later k in supernode 1 with parent 2 adds only supernode
      // 1.
      for (I s = super_at[k]; s < super_at[r] && supernodes[s].last_row != r; s = supernodes[s].parent) {
        supernodes[s].last_row = r;
        below.places[supernodes[s].next++] = r;
      }
    }
  }
  return below;
}

/// The scalar rows of each supernode
template <class I>
array<int64_t> heights_of(const array<I>& first_node, const rows_below<I>& below, const array<I>& width) {
  array<int64_t> heights(first_node.size() - 1);
  for (size_t s = 0; s < heights.size(); ++s) {
    // Own nodes of widths 2 and 1 with a node of width 3 below make 6 rows. The sum starts as
    // int64_t so that it is not formed in I.
    heights[s] = std::accumulate(width.begin() + first_node[s], width.begin() + first_node[s + 1], int64_t{0});
    for (const I place : below[s]) heights[s] += width[place];
  }
  return heights;
}

/// Sets the caller's number of each column, and returns the first column of the node at each place, both from 1.
template <class I>
array<I> expand_nodes(const node_graph<I>& graph, const array<I>& node_at, array<I>& col_global_index) {
  array<I> first_column(node_at.size() + 1);
  if (!graph.grouped()) {
    col_global_index = from_one(node_at);
    // Without groups each node is one column, so the column number is the place plus 1.
    std::iota(first_column.begin(), first_column.end(), 1);
    return first_column;
  }
  col_global_index.reserve(graph.members.entries());
  first_column[0] = 1;
  for (size_t place = 0; place < node_at.size(); ++place) {
    const range members = graph.members.row(node_at[place]);
    // A node's members stay together and in their order. With node 1 = columns 1, 2 before node 0
    // = column 3, the numbers are 1, 2, 3 and the first columns 1, 3, 4.
    for (int64_t p = members.first; p < members.last; ++p) col_global_index.push_back(graph.members.index[p]);
    first_column[place + 1] = first_column[place] + static_cast<I>(members.size());
  }
  return first_column;
}

/// Calls visit(source, target, rows) for the sources in ascending order: the last `rows` of its list reach the target.
template <class I, class Visit>
void for_each_update(const analysis<I>& plan, Visit&& visit) {
  for (I s = 0; s < plan.num_supernodes; ++s) {
    const I* const end = plan.super_rows.data() + plan.super_rows_start[s + 1] - 1;
    const I* row = plan.super_rows.data() + plan.super_rows_start[s] - 1;
    // A panel's list begins with its own columns, which update no other panel, so they are
    // skipped.
    for (row += plan.super_first_col[s + 1] - plan.super_first_col[s]; row < end;) {
      const I target = plan.col_super[*row - 1] - 1;
      // All rows from here to the end count, not just those within the target. With panels of
      // columns 1-2, 3-4 and 5, and the list 1 to 5, the first panel visits the second with 3 rows
      // and the third with 1.
      visit(s, target, static_cast<I>(end - row));
      const I beyond = plan.super_first_col[target + 1];
      // Skips the other rows in the target, so that each pair is visited once. This needs an
      // ascending list.
      row = std::find_if(row, end, [=](I r) { return r >= beyond; });
    }
  }
}

}  // namespace

template <class I>
void list_rows(const node_graph<I>& graph, const ordered_nodes<I>& nodes, const analysis_parameters<I>& parameters,
               analysis<I>& plan) {
  const array<I>& width = nodes.tree.width;
  const array<I> first_node = find_supernodes(nodes.tree, true);
  const rows_below<I> below = find_rows_below(graph.edges, nodes, first_node);
  // Panels may be narrower than supernodes, and the heights to cut by are known only once the rows
  // below are.
  const array<I> first_of_panel =
      cut_into_panels(first_node, width, heights_of(first_node, below, width), parameters.panels);
  // Also fills col_global_index, from which plan.n is taken below.
  const array<I> first_column = expand_nodes(graph, nodes.node_at, plan.col_global_index);

  const I panels = static_cast<I>(first_of_panel.size() - 1);
  plan.n = std::ssize(plan.col_global_index);
  plan.num_supernodes = panels;
  plan.super_first_col.resize(panels + 1);
  // From places of nodes to columns; the last number is one past the last column.
  for (I p = 0; p <= panels; ++p) plan.super_first_col[p] = first_column[first_of_panel[p]];
  plan.col_super.reserve(plan.n);
  // Appends the panel's number for each of its columns: first columns 1, 3, 4 give 1, 1, 2.
  for (I p = 0; p < panels; ++p) plan.col_super.resize(plan.super_first_col[p + 1] - 1, p + 1);

  // A panel's list: the columns of its supernode from its own ones on, then all that lies below the supernode
  const auto for_each_run = [&](auto&& visit) {
    size_t s = 0;
    for (I p = 0; p < panels; ++p) {
      // Moves on when a panel opens the next supernode. Every supernode must therefore begin a
      // panel, or s would fall behind.
      if (first_of_panel[p] == first_node[s + 1]) ++s;
      // The later panels of a supernode are rows of the earlier ones. If columns 1 to 6 are cut at
      // 4, the first list starts with 1 to 6 and the second with 4 to 6, and both go on with the
      // same rows below.
      visit(p, plan.super_first_col[p], first_column[first_node[s + 1]]);
      for (const I place : below[s]) visit(p, first_column[place], first_column[place + 1]);
    }
  };
  plan.super_rows_start.assign(panels + 1, 0);
  plan.super_rows_start[0] = 1;
  // The lengths go one position late, so that the sum turns them into starts that count from 1.
  for_each_run([&](I p, I first, I last) { plan.super_rows_start[p + 1] += last - first; });
  std::partial_sum(plan.super_rows_start.begin(), plan.super_rows_start.end(), plan.super_rows_start.begin());
  plan.super_rows.resize(plan.super_rows_start.back() - 1);
  I* next = plan.super_rows.data();
  // The same runs in the same order as in the counting, so next needs no starts. Each list comes
  // out ascending, as the search for an entry's place and for_each_update require.
  for_each_run([&](I, I first, I last) {
    for (I column = first; column < last; ++column) *next++ = column;
  });
}

// Turns the row lists round: for each panel, the panels that update it. It reads the lists and
// col_super, so list_rows has to come first.
template <class I>
void list_updates(analysis<I>& plan) {
  const int64_t panels = plan.num_supernodes;
  plan.super_has_updates.assign(panels, 0);
  plan.super_parent.assign(panels, 0);
  for_each_update(plan, [&](I source, I target, I) {
    ++plan.super_has_updates[target];
    // The rows ascend, so the first target is the nearest one, and that is the parent. A panel
    // that updates nobody keeps 0.
    if (plan.super_parent[source] == 0) plan.super_parent[source] = target + 1;
  });
  // These starts count from 0, unlike those of the row lists.
  plan.update_start.assign(panels + 1, 0);
  for (int64_t s = 0; s < panels; ++s) plan.update_start[s + 1] = plan.update_start[s] + plan.super_has_updates[s];
  plan.update_super.resize(plan.update_start.back());
  plan.update_len.resize(plan.update_start.back());
  array<int64_t> next = plan.update_start;
  // Sources arrive in ascending order, so each target's list is ascending too. next is a copy,
  // which leaves update_start intact.
  for_each_update(plan, [&](I source, I target, I rows) {
    plan.update_super[next[target]] = source + 1;
    plan.update_len[next[target]++] = rows;
  });

  // The number of panels before the one with the first of the last rows. With n = 10, last_count =
  // 3 and col_super[7] = 5, it is 4.
  const int64_t before_last_rows = plan.last_count == 0 ? panels : plan.col_super[plan.n - plan.last_count] - 1;
  plan.super_order.resize(panels);
  std::iota(plan.super_order.begin(), plan.super_order.end(), 1);
  array<I> children(panels);
  pds::fill_ready_queue({1, before_last_rows + 1}, plan.super_parent.data(), plan.super_order.data(), children.data());
  // The plan keeps plain panel numbers, so any sign the queue has put on them is dropped.
  for (I& s : plan.super_order) s = std::abs(s);
}

#define INSTANTIATE(I)                                                                                                 \
  template void list_rows(const node_graph<I>&, const ordered_nodes<I>&, const analysis_parameters<I>&, analysis<I>&); \
  template void list_updates(analysis<I>&);
INSTANTIATE(int32_t)
INSTANTIATE(int64_t)

}  // namespace orvo::solver
