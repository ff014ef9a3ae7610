// Graphs for the tests of orderings and analyses, and their elimination done the slow way. All numbers count from 0.
#pragma once

#include <algorithm>
#include <cstdint>
#include <random>
#include <set>
#include <vector>

namespace orvo::test {

struct graph {
  std::vector<std::set<int>> neighbours;

  explicit graph(int n) : neighbours(n) {}
  int size() const { return static_cast<int>(neighbours.size()); }
  void join(int u, int v) {
    if (u == v) return;
    neighbours[u].insert(v);
    neighbours[v].insert(u);
  }
};

/// Each point has `unknowns` vertices, which are neighbours of each other and of those of the next points.
inline graph grid_graph(int nx, int ny, int nz = 1, int unknowns = 1) {
  graph g(nx * ny * nz * unknowns);
  const auto join_points = [&](int p, int q) {
    for (int i = 0; i < unknowns * unknowns; ++i) g.join(p * unknowns + i / unknowns, q * unknowns + i % unknowns);
  };
  for (int p = 0; p < nx * ny * nz; ++p) {
    join_points(p, p);
    if (p % nx + 1 < nx) join_points(p, p + 1);
    if (p / nx % ny + 1 < ny) join_points(p, p + nx);
    if (p / nx / ny + 1 < nz) join_points(p, p + nx * ny);
  }
  return g;
}

inline graph random_graph(int n, int edges, unsigned seed = 1) {
  graph g(n);
  std::minstd_rand random(seed);
  for (int e = 0; e < edges; ++e) {
    const int u = static_cast<int>(random() % n);
    g.join(u, static_cast<int>(random() % n));
  }
  return g;
}

inline graph random_tree(int n) {
  graph g(n);
  std::minstd_rand random(1);
  for (int v = 1; v < n; ++v) g.join(v, static_cast<int>(random() % v));
  return g;
}

/// Random links, most of which end at a few hubs: the smaller its number, the more a vertex has.
inline graph graph_of_hubs(int n, int edges) {
  graph g(n);
  std::minstd_rand random(1);
  for (int e = 0; e < edges; ++e) {
    int hub = n;
    for (int draw = 0; draw < 3; ++draw) hub = static_cast<int>(random() % hub) + 1;
    g.join(hub - 1, static_cast<int>(random() % n));
  }
  return g;
}

inline graph with_hub(graph g, int hub) {
  for (int v = 0; v < g.size(); ++v) g.join(hub, v);
  return g;
}

inline graph side_by_side(graph g, const graph& other, int copies = 1) {
  for (int copy = 0; copy < copies; ++copy) {
    const int first = g.size();
    g.neighbours.resize(first + other.size());
    for (int v = 0; v < other.size(); ++v)
      for (const int u : other.neighbours[v]) g.join(first + u, first + v);
  }
  return g;
}

enum class listed { neighbours, with_diagonal, upper_triangle };

template <class I>
struct graph_lists {
  std::vector<I> start, index;

  graph_lists(const graph& g, int base, listed which = listed::neighbours) : start{static_cast<I>(base)} {
    for (int v = 0; v < g.size(); ++v) {
      std::set<int> row = g.neighbours[v];
      if (which != listed::neighbours) row.insert(v);
      for (const int u : row)
        if (which != listed::upper_triangle || u >= v) index.push_back(u + base);
      start.push_back(static_cast<I>(index.size() + base));
    }
  }
};

/// The rows below the diagonal in each column of the factor, with vertex v at place_of[v] - base
template <class I>
std::vector<std::set<int>> eliminate(const graph& g, const std::vector<I>& place_of, int base = 0) {
  std::vector<std::set<int>> below(g.size());
  for (int v = 0; v < g.size(); ++v)
    for (const int u : g.neighbours[v])
      if (place_of[u] > place_of[v]) below[place_of[v] - base].insert(static_cast<int>(place_of[u] - base));
  for (const std::set<int>& rows : below)
    if (!rows.empty()) below[*rows.begin()].insert(std::next(rows.begin()), rows.end());
  return below;
}

template <class Numbers>
bool is_permutation_from(Numbers numbers, int base) {
  std::sort(numbers.begin(), numbers.end());
  for (int64_t i = 0; i < std::ssize(numbers); ++i)
    if (numbers[i] != i + base) return false;
  return true;
}

}  // namespace orvo::test
