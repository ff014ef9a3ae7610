// Exact minimum degree for the small parts of a dissection, on the elimination graph as a matrix of bits.
#include <algorithm>
#include <array>
#include <bit>
#include <limits>

#include "core/direct_solver/ordering/ordering.hpp"

namespace orvo::pds {
namespace {

// A set of vertices below minimum_degree_limit, one bit for each: vertex 70 is bit 6 of words[1].
struct vertex_set {
  std::array<uint64_t, ceil_div(minimum_degree_limit, 64)> words{};

  void insert(int v) { words[v / 64] |= uint64_t{1} << (v % 64); }
  void erase(int v) { words[v / 64] &= ~(uint64_t{1} << (v % 64)); }
  void join(const vertex_set& other) {
    for (size_t i = 0; i < words.size(); ++i) words[i] |= other.words[i];
  }
  int size() const {
    int sum = 0;
    for (const uint64_t word : words) sum += std::popcount(word);
    return sum;
  }
  template <class Visit>
  void for_each(Visit&& visit) const {
    // The loop walks a copy of each word and clears its lowest set bit each time, so vertices come
    // in ascending order.
    for (int i = 0; i < std::ssize(words); ++i)
      for (uint64_t rest = words[i]; rest != 0; rest &= rest - 1) visit(64 * i + std::countr_zero(rest));
  }
};

/// Degree and vertex in one number, so that the search is a plain minimum
constexpr uint16_t priority(int degree, int v) { return static_cast<uint16_t>(degree * 256 + v); }
// Degree 3 and vertex 5 give 773, and 773 % 256 is 5 again. Among equal degrees the lowest vertex
// wins.
constexpr int vertex_of(uint16_t priority) { return priority % 256; }
constexpr uint16_t eliminated = std::numeric_limits<uint16_t>::max();
// Keeps vertex numbers below 256 and each priority below `eliminated`.
static_assert(minimum_degree_limit < 255);

}  // namespace

template <class I>
void orvo_pds_metis_mmdorder(const owned_graph<I>& graph, I* order, int64_t last) {
  const int n = static_cast<int>(graph.vertex_count);
  std::array<vertex_set, minimum_degree_limit> neighbours;
  std::array<uint16_t, round_up(minimum_degree_limit, 16)> priorities;
  // Entries from n on keep this value, so the search can run over the whole array and still never
  // pick them.
  priorities.fill(eliminated);
  for (int v = 0; v < n; ++v) {
    for (I k = graph.xadj[v]; k < graph.xadj[v + 1]; ++k) neighbours[v].insert(static_cast<int>(graph.adjncy[k]));
    priorities[v] = priority(neighbours[v].size(), v);
  }

  for (int64_t number = last - n; number < last; ++number) {
    uint16_t least = eliminated;
    for (const uint16_t candidate : priorities) least = std::min(least, candidate);
    const int v = vertex_of(least);
    order[graph.label[v]] = static_cast<I>(number);
    // No live vertex's set holds v after this round, so no later update brings it back.
    priorities[v] = eliminated;
    // Its neighbours become a clique.
    neighbours[v].for_each([&](int u) {
      neighbours[u].join(neighbours[v]);
      // The set of v contains u, so the join has just made u its own neighbour.
      neighbours[u].erase(u);
      neighbours[u].erase(v);
      priorities[u] = priority(neighbours[u].size(), u);
    });
  }
}

template void orvo_pds_metis_mmdorder(const owned_graph<int32_t>&, int32_t*, int64_t);
template void orvo_pds_metis_mmdorder(const owned_graph<int64_t>&, int64_t*, int64_t);

}  // namespace orvo::pds
