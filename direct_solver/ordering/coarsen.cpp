// A smaller graph of the same shape: vertices are matched along heavy edges, and each pair becomes one vertex.
//
// In each round every open vertex chooses its best open neighbour, and those that have chosen each other are matched.
// All vertices of a round choose at once, so the pairs don't depend on how the threads share them.
#include <algorithm>

#include "direct_solver/ordering/separator.hpp"
#include "services/split.hpp"

namespace orvo::pds {
namespace {

constexpr int rounds = 5;

/// The same for both ends of an edge, and different for any two edges of a vertex
uint32_t lot_of_edge(int64_t u, int64_t v) {
  const uint64_t spread = static_cast<uint64_t>(u + v + 1) * 0x9e3779b97f4a7c15;
  return static_cast<uint32_t>(((spread ^ (spread >> 32)) * 0xd6e8feb86659fd93) >> 32);
}

/// The open neighbour at the heaviest edge, of equals by lot; v itself if there is none
template <class I>
I best_partner(const graph_view<I>& graph, const I* partner, I v, int64_t heaviest) {
  I best = v;
  int64_t best_weight = 0;
  uint32_t best_lot = 0;
  const range list = graph.list(v);
  for (int64_t k = list.first; k < list.last; ++k) {
    const I u = graph.neighbours[k];
    if (partner[u] >= 0 || graph.weights[v] + graph.weights[u] > heaviest) continue;
    const int64_t weight = graph.edge_weight(k);
    if (weight < best_weight) continue;
    const uint32_t lot = lot_of_edge(u, v);
    if (weight == best_weight && lot <= best_lot) continue;
    best = u;
    best_weight = weight;
    best_lot = lot;
  }
  return best;
}

/// partner[v] = the vertex that v is matched with, or v
template <class I>
void match(const graph_view<I>& graph, int64_t heaviest, I* partner, I* choice, const thread_group& threads) {
  const auto share_loop = [&](auto&& turn) {
    threads.each([&](int64_t member) {
      const range mine = split_even(graph.size, threads.size(), member);
      for (I v = static_cast<I>(mine.first); v < mine.last; ++v) turn(v);
    });
  };
  share_loop([&](I v) {
    partner[v] = -1;
    choice[v] = -1;
  });
  for (int round = 0; round < rounds; ++round) {
    share_loop([&](I v) {
      // The best one stays the best while it is open.
      const bool settled = partner[v] >= 0 || (choice[v] >= 0 && partner[choice[v]] < 0);
      if (!settled) choice[v] = best_partner(graph, partner, v, heaviest);
    });
    share_loop([&](I v) {
      if (partner[v] < 0 && choice[choice[v]] == v) partner[v] = choice[v];
    });
  }
  share_loop([&](I v) {
    if (partner[v] < 0) partner[v] = v;
  });
}

/// Appends the list of a vertex to that of the coarse vertex `own`. found[u] = 1 + the place of coarse neighbour u.
template <class I>
I append_list(const graph_view<I>& fine, I v, const coarse_graph<I>& coarse, I own, I start, I end, I* found) {
  const range list = fine.list(v);
  for (int64_t k = list.first; k < list.last; ++k) {
    const I u = coarse.vertex_of[fine.neighbours[k]];
    if (u == own) continue;
    if (found[u] <= start) {
      coarse.neighbours[end] = u;
      coarse.edge_weights[end] = fine.edge_weight(k);
      found[u] = ++end;
    } else {
      coarse.edge_weights[found[u] - 1] += fine.edge_weight(k);
    }
  }
  return end;
}

}  // namespace

// A coarse vertex has the rank of its first vertex among all first ones. Its list begins where it would if no edge were
// merged with another.
template <class I>
bool coarsen(const graph_view<I>& fine, int64_t heaviest, coarse_graph<I>& coarse, const thread_group& threads) {
  struct share {
    I vertices, entries;
  };
  const int64_t n = fine.size, team = threads.size();
  const work_buffer<I> partner(n);
  const work_buffer<share> before(team + 1);
  coarse.vertex_of = work_buffer<I>(n);
  if (!partner || !before || !coarse.vertex_of) return false;
  match(fine, heaviest, partner.data(), coarse.vertex_of.data(), threads);

  const auto for_each_pair = [&](int64_t member, auto&& visit) {
    const range mine = split_even(n, team, member);
    for (I v = static_cast<I>(mine.first); v < mine.last; ++v)
      if (partner[v] >= v) visit(v, partner[v]);
  };
  const auto degree = [&](I v) { return fine.last[v] - fine.first[v]; };
  before[0] = {0, 0};
  threads.each([&](int64_t member) {
    share own{0, 0};
    for_each_pair(member, [&](I v, I u) {
      ++own.vertices;
      own.entries += degree(v) + (u == v ? 0 : degree(u));
    });
    before[member + 1] = own;
  });
  for (int64_t member = 0; member < team; ++member) {
    before[member + 1].vertices += before[member].vertices;
    before[member + 1].entries += before[member].entries;
  }

  coarse.size = before[team].vertices;
  coarse.first = work_buffer<I>(coarse.size);
  coarse.last = work_buffer<I>(coarse.size);
  coarse.weights = work_buffer<I>(coarse.size);
  coarse.neighbours = work_buffer<I>(before[team].entries);
  coarse.edge_weights = work_buffer<I>(before[team].entries);
  const auto found = work_buffer<I>::zeroed(team * coarse.size);
  if (!coarse.first || !coarse.last || !coarse.weights || !coarse.neighbours || !coarse.edge_weights || !found)
    return false;

  threads.each([&](int64_t member) {
    I c = before[member].vertices;
    for_each_pair(member, [&](I v, I u) { coarse.vertex_of[v] = coarse.vertex_of[u] = c++; });
  });
  threads.each([&](int64_t member) {
    I c = before[member].vertices, start = before[member].entries;
    for_each_pair(member, [&](I v, I u) {
      I* const own_found = &found[member * coarse.size];
      I end = append_list(fine, v, coarse, c, start, start, own_found);
      coarse.weights[c] = fine.weights[v];
      if (u != v) {
        end = append_list(fine, u, coarse, c, start, end, own_found);
        coarse.weights[c] += fine.weights[u];
      }
      coarse.first[c] = start;
      coarse.last[c++] = end;
      start += degree(v) + (u == v ? 0 : degree(u));
    });
  });
  return true;
}

#define INSTANTIATE(I) template bool coarsen(const graph_view<I>&, int64_t, coarse_graph<I>&, const thread_group&);
INSTANTIATE(int32_t)
INSTANTIATE(int64_t)

}  // namespace orvo::pds
