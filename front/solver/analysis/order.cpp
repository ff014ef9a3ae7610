// The order in which the dissection eliminates the nodes, around what direct_solver/ordering/ decides: which nodes stay
// out of it, come first, or follow another.
//
//   the last rows              stay out, and join the last domain
//   nodes of few neighbours    come first, where they are many; only the rest is dissected
//   followers                  come directly behind their leaders
//   postponed columns          are one node, which comes last
#include <algorithm>
#include <numeric>
#include <span>

#include "core/direct_solver/ordering/ordering.hpp"
#include "front/solver/analysis/layer_calls.hpp"
#include "front/solver/analysis/steps.hpp"

namespace orvo::solver {
namespace {

/// A few very long lists, as of an arrow, would slow every bisection and spoil it.
template <class I>
bool has_dense_node(const compressed_rows<I>& edges) {
  const double limit = 10 * std::sqrt(static_cast<double>(edges.size()));
  for (int64_t v = 0; v < edges.size(); ++v)
    if (edges.row(v).size() > limit) return true;
  return false;
}

template <class I>
dissected<I> dissect(compressed_rows<I>& edges, int64_t leaves, const analysis_parameters<I>& parameters) {
  constexpr I ten_times_the_mean = 100;
  constexpr int64_t nodes_a_thread = pds::minimum_degree_limit;
  const I n = static_cast<I>(edges.size());
  const bool prunes = has_dense_node(edges);
  if (parameters.dissect_large && !prunes && n >= parameters.many_nodes) return parameters.dissect_large(edges);
  dissected<I> result{array<I>(n), array<I>(n)};
  if (n == 0) return result;

  const I options[8] = {prunes ? 1 : 0, 3, 1, 2, 0, pds::compression_flag, ten_times_the_mean, 1};
  const I from_one = 1;
  const I team = static_cast<I>(std::clamp<int64_t>(n / nodes_a_thread, 1, parameters.threads));
  I domains = static_cast<I>(leaves), error = 0;
  array<I> inverse(n), ranges(4 * leaves);
  symbolic_calls<I>::ordering(&n, edges.start.data(), edges.index.data(), &from_one, options, result.node_at.data(),
                              inverse.data(), &team, ranges.data(), &domains, &error);
  require(error != pds::ordering_too_large, ORVO_SOLVER_TOO_LARGE);
  require(error == 0 || pds::has_metis(), ORVO_SOLVER_NOT_INSTALLED);
  require(error == 0, ORVO_SOLVER_NO_MEMORY);

  for (I& node : result.node_at) --node;
  const array<int64_t> pairs = pairs_of_domains(leaves);
  for (I domain = 0; domain < std::ssize(pairs); ++domain) {
    const I* const pair = &ranges[2 * pairs[domain]];
    for (I place = std::max<I>(pair[0], 1); place <= pair[1]; ++place) result.domain_at[place - 1] = domain;
  }
  return result;
}

/// The last rows stay out of the dissection, and join its last domain.
template <class I>
dissected<I> dissect_before_last_rows(node_graph<I>& graph, const analysis_parameters<I>& parameters, int64_t leaves) {
  if (parameters.last_rows.empty()) return dissect(graph.edges, leaves, parameters);
  const int64_t n = graph.size();
  array<I> renamed(n, 0), others;
  for (const int64_t row : parameters.last_rows) {
    require_argument(0 <= row && row < n && renamed[row] == 0, "last_rows must be different rows, from 0 to n - 1");
    renamed[row] = -1;
  }
  others.reserve(n);
  for (I v = 0; v < n; ++v) {
    if (renamed[v] < 0) continue;
    renamed[v] = static_cast<I>(others.size());
    others.push_back(v);
  }

  compressed_rows<I> edges = subgraph(graph.edges, renamed, std::ssize(others), parameters.threads);
  dissected<I> result = dissect(edges, leaves, parameters);
  for (I& node : result.node_at) node = others[node];
  result.node_at.insert(result.node_at.end(), parameters.last_rows.begin(), parameters.last_rows.end());
  result.domain_at.resize(n, static_cast<I>(2 * leaves - 2));
  return result;
}

template <class I>
std::span<const I> neighbours_of(const compressed_rows<I>& edges, I v) {
  const range row = edges.row(v);
  return {edges.index.data() + row.first, static_cast<size_t>(row.size())};
}

/// The lists of the nodes that remain without the light ones, whose neighbours are now neighbours of each other. Each
/// node still has its old number, and may be listed several times.
template <class I>
compressed_rows<I> eliminate(const compressed_rows<I>& edges, const array<uint8_t>& light) {
  compressed_rows<I> remaining;
  remaining.start = {1};
  remaining.index.reserve(edges.index.size());
  for (I v = 0; v < edges.size(); ++v) {
    if (!light[v]) {
      for (const I u : neighbours_of(edges, v)) {
        if (!light[u - 1]) remaining.index.push_back(u);
        for (const I beyond : neighbours_of(edges, u - 1))
          if (light[u - 1] && beyond != v + 1) remaining.index.push_back(beyond);
      }
    }
    remaining.start.push_back(static_cast<I>(remaining.index.size() + 1));
  }
  return remaining;
}

/// Columns with at most three neighbours, as most variables of a linear program, go first, and only the rest is
/// dissected: the k edges of such a node make room for at most k (k - 1) / 2 new ones, which is no more.
template <class I>
dissected<I> dissect_behind_light_nodes(node_graph<I>& graph, const analysis_parameters<I>& parameters,
                                        int64_t leaves) {
  constexpr size_t most_neighbours = 3;
  const I n = static_cast<I>(graph.size());
  array<uint8_t> light(n, 0);
  array<I> renamed(n, -1), others;
  for (I v = 0; v < n; ++v) {
    const std::span<const I> neighbours = neighbours_of(graph.edges, v);
    light[v] = graph.leader[v] < 0 && !neighbours.empty() && neighbours.size() <= most_neighbours &&
               std::ranges::none_of(neighbours, [&](I u) { return light[u - 1] != 0; });
    if (light[v]) continue;
    renamed[v] = static_cast<I>(others.size());
    others.push_back(v);
  }
  const double share = 1 - static_cast<double>(others.size()) / n;
  if (share < 0.4) return dissect(graph.edges, leaves, parameters);

  compressed_rows<I> edges = subgraph(eliminate(graph.edges, light), renamed, std::ssize(others), parameters.threads);
  const dissected<I> rest = dissect(edges, leaves, parameters);

  // A light node comes directly before the first of its neighbours.
  const array<I> place_of = inverse_of(rest.node_at);
  array<I> light_before(n, -1), next_light(n, -1);
  for (I v = 0; v < n; ++v) {
    if (!light[v]) continue;
    const auto place = [&](I u) { return place_of[renamed[u - 1]]; };
    const I first = *std::ranges::min_element(neighbours_of(graph.edges, v), {}, place) - 1;
    next_light[v] = std::exchange(light_before[first], v);
  }
  dissected<I> order;
  order.node_at.reserve(n);
  order.domain_at.reserve(n);
  for (size_t place = 0; place < others.size(); ++place) {
    const I node = others[rest.node_at[place]];
    for (I v = light_before[node]; v >= 0; v = next_light[v]) order.node_at.push_back(v);
    order.node_at.push_back(node);
    order.domain_at.resize(order.node_at.size(), rest.domain_at[place]);
  }
  return order;
}

/// Moves each node that comes before its leader directly behind it, into the leader's domain. That is its own one or
/// one above, as they are neighbours.
template <class I>
void put_followers_behind(const array<I>& leader, dissected<I>& order) {
  const I n = static_cast<I>(leader.size());
  const array<I> place_of = inverse_of(order.node_at);
  const auto is_early = [&](I node) { return leader[node] >= 0 && place_of[node] < place_of[leader[node]]; };
  array<I> early_follower(n, -1);
  for (I node = 0; node < n; ++node)
    if (is_early(node)) early_follower[leader[node]] = node;

  dissected<I> mended;
  mended.node_at.reserve(n);
  mended.domain_at.reserve(n);
  for (I place = 0; place < n; ++place) {
    const I node = order.node_at[place];
    if (is_early(node)) continue;
    for (const I next : {node, early_follower[node]}) {
      if (next < 0) continue;
      mended.node_at.push_back(next);
      mended.domain_at.push_back(order.domain_at[place]);
    }
  }
  order = std::move(mended);
}

/// The node of the postponed columns has the highest number, and joins the last domain.
template <class I>
void put_postponed_last(int64_t leaves, dissected<I>& order) {
  const I node = static_cast<I>(order.node_at.size() - 1);
  const auto place = std::ranges::find(order.node_at, node) - order.node_at.begin();
  order.node_at.erase(order.node_at.begin() + place);
  order.domain_at.erase(order.domain_at.begin() + place);
  order.node_at.push_back(node);
  order.domain_at.push_back(static_cast<I>(2 * leaves - 2));
}

void append_separators(array<int64_t>& pairs, int64_t pair, int64_t leaves_below) {
  if (leaves_below == 1) return;
  append_separators(pairs, pair + 1, leaves_below / 2);
  append_separators(pairs, pair + leaves_below / 2, leaves_below / 2);
  pairs.push_back(pair);
}

}  // namespace

array<int64_t> pairs_of_domains(int64_t leaves) {
  array<int64_t> pairs(leaves);
  pairs.reserve(2 * leaves);
  std::iota(pairs.begin(), pairs.end(), 0);
  append_separators(pairs, leaves + 1, leaves);
  return pairs;
}

template <class I>
dissected<I> first_order(node_graph<I>& graph, const analysis_parameters<I>& parameters, int64_t leaves) {
  dissected<I> order;
  if (graph.leader.empty()) {
    order = dissect_before_last_rows(graph, parameters, leaves);
  } else {
    order = dissect_behind_light_nodes(graph, parameters, leaves);  // there are no last rows
    put_followers_behind(graph.leader, order);
  }
  if (!parameters.postponed.empty()) put_postponed_last(leaves, order);
  return order;
}

#define INSTANTIATE(copy, I) template dissected<I> first_order(node_graph<I>&, const analysis_parameters<I>&, int64_t);
ORVO_PDS_FOR_EACH_INDEX(INSTANTIATE)

}  // namespace orvo::solver
