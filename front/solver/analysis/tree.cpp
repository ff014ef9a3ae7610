// The elimination tree of the first order, its counts, and the final order: an equivalent one (with the same fill) in
// which the columns of a supernode follow each other and the domains of the dissection are ranges.
#include <numeric>

#include "direct_solver/shared_loop.hpp"
#include "front/solver/analysis/layer_calls.hpp"
#include "front/solver/analysis/steps.hpp"

namespace orvo::solver {
namespace {

/// Liu's algorithm, with path compression. The threads share the leaves of the dissection, which no edge joins; the
/// separators follow.
template <class I>
array<I> elimination_tree(const compressed_rows<I>& edges, const dissected<I>& order, const array<I>& place_of,
                          int64_t leaves, int64_t threads) {
  const I n = static_cast<I>(edges.size());
  array<I> parent(n, -1), ancestor(n, -1);
  const auto join_row = [&](I r) {
    const range neighbours = edges.row(order.node_at[r]);
    for (int64_t p = neighbours.first; p < neighbours.last; ++p) {
      for (I k = place_of[edges.index[p] - 1]; k >= 0 && k < r;) {
        const I next = std::exchange(ancestor[k], r);
        if (next < 0) parent[k] = r;
        k = next;
      }
    }
  };
  pds::shared_loop(leaves, std::min(threads, leaves), [&](int64_t leaf) {
    for (I r = 0; r < n; ++r)
      if (order.domain_at[r] == leaf) join_row(r);
  });
  for (I r = 0; r < n; ++r)
    if (order.domain_at[r] >= leaves) join_row(r);
  return parent;
}

template <class I>
void count_with_the_layer(const compressed_rows<I>& edges, const I* perm, const I* inverse, const I* parent,
                          I* counts) {
  const I n = static_cast<I>(edges.size());
  array<I> row_counts(n);
  int64_t total;
  I status;
  symbolic_calls<I>::counts(&n, edges.start.data(), edges.index.data(), perm, inverse, parent, &total,
                            row_counts.data(), counts, nullptr, &status);
  require(status == 0, ORVO_SOLVER_NO_MEMORY);
}

/// The first `free` places in a postorder that puts each node's tallest child last, where it can join its parent's
/// supernode; the others stay. Parents come after their children, so two sweeps do it without a search.
template <class I>
array<I> postorder(const array<I>& parent, const array<I>& count, I free) {
  const I forest = free;  // stands above all roots
  const auto above = [&](I k) { return parent[k] < 0 || parent[k] >= free ? forest : parent[k]; };
  array<I> size(free + 1, 1), tallest(free + 1, -1);
  for (I k = 0; k < free; ++k) {
    const I p = above(k);
    size[p] += size[k];
    if (tallest[p] < 0 || count[k] >= count[tallest[p]]) tallest[p] = k;
  }

  array<I> order(parent.size()), place(free + 1), room_below(free + 1);
  std::iota(order.begin() + free, order.end(), free);
  const auto settle = [&](I k, I at) {
    place[k] = at;
    room_below[k] = at - (tallest[k] < 0 ? 0 : size[tallest[k]]);
  };
  settle(forest, free);
  for (I k = free - 1; k >= 0; --k) {
    const I p = above(k);
    if (k == tallest[p]) {
      settle(k, place[p] - 1);
    } else {
      settle(k, room_below[p] - 1);
      room_below[p] -= size[k];
    }
    order[place[k]] = k;
  }
  return order;
}

}  // namespace

template <class I>
ordered_nodes<I> in_postorder_by_domain(const dissected<I>& first, const array<I>& parent, const array<I>& count,
                                        const array<I>& width, int64_t leaves, I free) {
  const I n = static_cast<I>(parent.size());
  // A stable sort of the postorder by domain. A parent lies in its child's domain or in one above, so it stays behind.
  ordered_nodes<I> nodes;
  nodes.domain_start.assign(2 * leaves, 0);
  for (const I domain : first.domain_at) ++nodes.domain_start[domain + 1];
  std::partial_sum(nodes.domain_start.begin(), nodes.domain_start.end(), nodes.domain_start.begin());
  array<I> next = nodes.domain_start, moved_to(n);
  for (const I k : postorder(parent, count, free)) moved_to[k] = next[first.domain_at[k]]++;

  column_tree<I>& tree = nodes.tree;
  for (array<I>* some : {&nodes.node_at, &nodes.place_of, &tree.parent, &tree.count, &tree.width}) some->resize(n);
  for (I k = 0; k < n; ++k) {
    const I place = moved_to[k], node = first.node_at[k];
    nodes.node_at[place] = node;
    nodes.place_of[node] = place;
    tree.parent[place] = parent[k] < 0 ? -1 : moved_to[parent[k]];
    tree.count[place] = count[k];
    tree.width[place] = width[node];
  }
  tree.borders = nodes.domain_start;
  tree.borders.insert(tree.borders.end() - 1, free);
  return nodes;
}

template <class I>
ordered_nodes<I> order_nodes(node_graph<I>& graph, const analysis_parameters<I>& parameters, int64_t leaves) {
  const I n = static_cast<I>(graph.size());
  const dissected<I> first = first_order(graph, parameters, leaves);
  const I free = n - static_cast<I>(parameters.last_rows.size());
  const array<I> first_place = inverse_of(first.node_at);
  array<I> parent = elimination_tree(graph.edges, first, first_place, leaves, parameters.threads);
  array<I> count(n, 0);
  const column_counter<I> counter = parameters.count_columns ? parameters.count_columns : count_with_the_layer<I>;
  counter(graph.edges, from_one(first.node_at).data(), from_one(first_place).data(), from_one(parent).data(),
          count.data());
  for (I k = free; parameters.dense_last_rows && k < n; ++k) {
    parent[k] = k + 1 < n ? k + 1 : -1;
    count[k] = n - k;
  }

  return in_postorder_by_domain(first, parent, count, graph.width, leaves, free);
}

#define INSTANTIATE(copy, I)                                                                              \
  template ordered_nodes<I> in_postorder_by_domain(const dissected<I>&, const array<I>&, const array<I>&, \
                                                   const array<I>&, int64_t, I);                          \
  template ordered_nodes<I> order_nodes(node_graph<I>&, const analysis_parameters<I>&, int64_t);
ORVO_PDS_FOR_EACH_INDEX(INSTANTIATE)

}  // namespace orvo::solver
