// The sequential steps of nested dissection, and the two records that they work on. Vertices count from 0.
// Every step returns an ordering_status, and holds no memory after a failure that its graphs don't own.
#pragma once

#include <cstddef>
#include <utility>

#include "core/serv/services.hpp"

/// The parameters of an ordering. Its offsets are an interface.
template <class I>
struct orvo_pds_metis_ctrl {
  I coarsening_target = 100;
  I debug_level = 0;  // bit 0: keep the timers
  I matching_type = 3;
  I initial_partitioning_type = 1;
  I refinement_type = 2;
  I spare_a = 0;
  float spare_b = 0;
  I operation_type = 4;  // 3 and 4 both find a vertex separator
  I pruning_factor = -1;
  I separator_tries = 1;
  I ordering_flags = 1;
  void* work_space[sizeof(I) == 8 ? 8 : 7] = {};  // not needed: each step allocates for itself
  double timers[16] = {};
};

/// A graph without loops, each edge in both lists. Its offsets are an interface.
template <class I>
struct orvo_pds_metis_graph {
  I* storage = nullptr;             // owns xadj, weights and adjncy
  I* refinement_storage = nullptr;  // owns side and separator
  I vertex_count = 0;
  I edge_count = 0;  // the length of adjncy
  I* xadj = nullptr;
  I* weights = nullptr;
  void* spare_a = nullptr;
  I* adjncy = nullptr;
  void* spare_b[2] = {};
  I* label = nullptr;  // each vertex's number in the top graph; owned
  void* spare_c = nullptr;
  I spare_d[2] = {};
  // after a bisection
  I* side = nullptr;  // of each vertex, a pds::bisection_side
  void* spare_e = nullptr;
  I separator_count = 0;
  void* spare_f = nullptr;
  I* separator = nullptr;
  void* spare_g[10] = {};
};

static_assert(sizeof(orvo_pds_metis_ctrl<int64_t>) == 280 && sizeof(orvo_pds_metis_ctrl<int32_t>) == 232);
static_assert(offsetof(orvo_pds_metis_ctrl<int64_t>, ordering_flags) == 0x50);
static_assert(offsetof(orvo_pds_metis_ctrl<int32_t>, ordering_flags) == 0x28);
static_assert(sizeof(orvo_pds_metis_graph<int64_t>) == 232 && sizeof(orvo_pds_metis_graph<int32_t>) == 216);
static_assert(offsetof(orvo_pds_metis_graph<int64_t>, weights) == 0x28);
static_assert(offsetof(orvo_pds_metis_graph<int32_t>, weights) == 0x20);
static_assert(offsetof(orvo_pds_metis_graph<int64_t>, label) == 0x50);
static_assert(offsetof(orvo_pds_metis_graph<int32_t>, label) == 0x48);
static_assert(offsetof(orvo_pds_metis_graph<int64_t>, separator_count) == 0x80);
static_assert(offsetof(orvo_pds_metis_graph<int32_t>, separator_count) == 0x70);
static_assert(offsetof(orvo_pds_metis_graph<int64_t>, separator) == 0x90);
static_assert(offsetof(orvo_pds_metis_graph<int32_t>, separator) == 0x80);

namespace orvo::pds {

enum ordering_status : int { ordered = 0, ordering_failed = -1, ordering_no_memory = -2, ordering_too_large = -3 };
enum bisection_side : int { left_side = 0, right_side = 1, in_separator = 2 };

inline constexpr int compression_flag = 1, components_flag = 2;  // of ordering_flags
inline constexpr int total_timer = 0, separator_timer = 6;
/// A part of at most so many vertices is ordered by minimum degree.
inline constexpr int minimum_degree_limit = 200;
/// Merging alike vertices pays if less than this share of them remains.
inline constexpr double useful_compression = 0.85;

/// A graph record that releases its arrays
template <class I>
struct owned_graph : orvo_pds_metis_graph<I> {
  owned_graph() = default;
  owned_graph(const owned_graph&) = delete;
  owned_graph& operator=(const owned_graph&) = delete;
  ~owned_graph() { consume(); }

  /// Takes over the arrays of `other`.
  void take(orvo_pds_metis_graph<I>& other) {
    consume();
    static_cast<orvo_pds_metis_graph<I>&>(*this) = other;
    other.storage = nullptr;
    other.refinement_storage = nullptr;
    other.label = nullptr;
  }
  void consume() {
    orvo_serv_free(std::exchange(this->storage, nullptr));
    orvo_serv_free(std::exchange(this->refinement_storage, nullptr));
    orvo_serv_free(std::exchange(this->label, nullptr));
  }
  /// Room for so many vertices and list entries; false without memory
  bool allocate(int64_t vertices, int64_t edges) {
    consume();
    this->storage = static_cast<I*>(orvo_serv_malloc((2 * vertices + 1 + edges) * sizeof(I), 64));
    this->label = static_cast<I*>(orvo_serv_malloc(vertices * sizeof(I), 64));
    if (!this->storage || !this->label) return false;
    this->vertex_count = static_cast<I>(vertices);
    this->edge_count = static_cast<I>(edges);
    this->xadj = this->storage;
    this->weights = this->xadj + vertices + 1;
    this->adjncy = this->weights + vertices;
    return true;
  }
};

/// A caller's graph
template <class I>
struct adjacency {
  int64_t n;
  const I* xadj;
  const I* adjncy;

  int64_t degree(int64_t v) const { return xadj[v + 1] - xadj[v]; }
  /// The same for alike vertices, and hardly ever for others
  uint64_t key(int64_t v) const {
    uint64_t sum = scrambled(v);
    for (I k = xadj[v]; k < xadj[v + 1]; ++k) sum += scrambled(adjncy[k]);
    return sum;
  }

 private:
  /// Spreads a number over 64 bits, so that sums of different sets hardly ever agree
  static uint64_t scrambled(uint64_t v) {
    v = (v + 1) * 0x9e3779b97f4a7c15;
    return (v ^ (v >> 32)) * 0xd6e8feb86659fd93;
  }
};

/// The whole graph, with weights 1
template <class I>
ORVO_CORE_API ordering_status orvo_pds_metis_setupgraph(adjacency<I> whole, owned_graph<I>& graph);

/// The graph without the vertices of more than `factor` times the mean degree. kept_first (n entries) lists the
/// vertices of `graph`, then the others.
template <class I>
ORVO_CORE_API ordering_status orvo_pds_metis_prunegraph(adjacency<I> whole, float factor, owned_graph<I>& graph,
                                                        I* kept_first);

/// Merges vertices that have the same neighbours and are neighbours themselves: vertex v of `graph` stands for
/// members[start[v]] to members[start[v + 1] - 1]. If that doesn't pay, `graph` is the whole one.
template <class I>
ORVO_CORE_API ordering_status orvo_pds_metis_compressgraph(adjacency<I> whole, owned_graph<I>& graph, I* start,
                                                           I* members);

/// Whether METIS's adapter is installed. Without it a graph that METIS would have to cut isn't ordered.
ORVO_CORE_API bool has_metis();

/// Finds a separator, so that the heavier part has about `balance` times half the weight at most. Both parts are
/// smaller than the graph, unless that is empty. The result depends on the graph and the trial's number alone, not on
/// the thread or the time.
template <class I>
ORVO_CORE_API ordering_status orvo_pds_metis_mlevelnodebisectionmultiple(const orvo_pds_metis_ctrl<I>& control,
                                                                         owned_graph<I>& graph, float balance,
                                                                         int trial = 0);

/// One part of a bisected graph
template <class I>
ORVO_CORE_API ordering_status orvo_pds_metis_splitgraphorder(const owned_graph<I>& graph, bisection_side side,
                                                             owned_graph<I>& part);

/// Gives the vertices of a graph of at most minimum_degree_limit the numbers just below `last`, in order[label].
template <class I>
ORVO_CORE_API void orvo_pds_metis_mmdorder(const owned_graph<I>& graph, I* order, int64_t last);

/// The same for a graph of any size, by approximate degrees. `operations`, if wanted, are the multiplications of an
/// LDL^T in this order.
template <class I>
ORVO_CORE_API ordering_status orvo_pds_amdorder(const owned_graph<I>& graph, I* order, int64_t last,
                                                double* operations = nullptr);

}  // namespace orvo::pds
