// Nested dissection: a separator gets the highest numbers of its graph, the right part those below, the left part the
// lowest; both parts are ordered in the same way, small ones by minimum degree.
//
// The first levels are recorded in the range table, 2 D pairs (first, last) of numbers. For D = 4:
//
//                 pair 5
//          pair 6        pair 7              pair 4 is not used
//       pair 0  pair 1  pair 2  pair 3
//
// A part that is small already above the leaves stands in the pair of its separator.
#pragma once

#include <algorithm>
#include <atomic>
#include <bit>
#include <mutex>

#include "core/direct_solver/ordering/ordering.hpp"
#include "direct_solver/ordering/thread_group.hpp"

namespace orvo::pds {

template <class I>
class part_list;

/// What all parts of one ordering share. They write different entries of the two arrays.
template <class I>
struct dissection {
  I* order;  // the new number of each vertex of the top graph
  I* ranges;
  float balance;
  int64_t largest_piece;          // that may be ordered by minimum degree
  part_list<I>* parts = nullptr;  // takes the parts that a group has divided down to single threads
};

/// A team gets several pieces for each leaf: the columns of one form a long chain in the elimination tree, in which
/// every thread would wait for another one.
constexpr int64_t largest_piece(int64_t vertices, int64_t domains) {
  constexpr int64_t pieces_a_leaf = 32;
  return domains <= 1 ? vertices : vertices / (pieces_a_leaf * domains);
}

/// Where a part stands in the numbering and in the range table
struct part_place {
  int64_t last = 0;  // its vertices get the numbers just below this one
  int64_t first_leaf = 0;
  int64_t domains = 0;          // leaves at and below it; 0 below the leaves
  int64_t separator_base = -1;  // its separator goes to the pair after this one, if this is positive
};

template <class I>
struct graph_part {
  owned_graph<I> graph;
  part_place place;

  bool small() const { return graph.vertex_count <= minimum_degree_limit; }
};

/// The parts that wait for a thread. Their order doesn't depend on who orders them, or when.
template <class I>
class part_list {
 public:
  /// Takes over a part; false if the list is full.
  bool add(graph_part<I>& part) {
    const std::lock_guard guard(mutex_);
    if (count_ == most_parts) return false;
    move(part, parts_[count_++]);
    ++unfinished_;
    return true;
  }

  /// Hands out the largest part, for which finish is to be called; false when none is left and none can come.
  bool take(graph_part<I>& part) {
    bool taken = false;
    spin_wait([&] {
      if (status_ != ordered || unfinished_ == 0) return true;
      if (count_ > 0) taken = take_largest(part);
      return taken;
    });
    return taken;
  }

  /// After a failure no more parts are handed out.
  void finish(ordering_status status) {
    if (status) status_ = status;
    --unfinished_;
  }
  ordering_status status() const { return status_; }

 private:
  static constexpr int most_parts = 256;

  static void move(graph_part<I>& from, graph_part<I>& to) {
    to.graph.take(from.graph);
    to.place = from.place;
  }
  bool take_largest(graph_part<I>& part) {
    const std::lock_guard guard(mutex_);
    if (count_ == 0) return false;
    const auto size = [](const graph_part<I>& one) { return one.graph.vertex_count; };
    graph_part<I>& largest = *std::ranges::max_element(parts_, parts_ + count_, {}, size);
    move(largest, part);
    if (graph_part<I>& last = parts_[--count_]; &last != &largest) move(last, largest);
    return true;
  }

  std::mutex mutex_;
  graph_part<I> parts_[most_parts];
  std::atomic<int> count_{0}, unfinished_{0};
  std::atomic<ordering_status> status_{ordered};
};

/// How far the recursion may fork: while `multiplier`, which doubles from level to level, is below `threads`
struct nesting {
  int64_t multiplier = 1;
  int64_t threads = 1;
};

/// One level: bisects `whole`, numbers and records its separator, makes the two parts and consumes it. A graph without
/// a good cut may be ordered as a whole; the parts then stay empty.
template <class I>
ordering_status bisect(orvo_pds_metis_ctrl<I>& control, const dissection<I>& job, graph_part<I>& whole,
                       graph_part<I>& left, graph_part<I>& right, const thread_group& threads);

/// Orders a graph, which it bisects however small it is.
template <class I>
ordering_status dissect(orvo_pds_metis_ctrl<I>& control, const dissection<I>& job, graph_part<I>& whole,
                        const thread_group& threads, nesting nested = {});

/// Orders a part by minimum degree, if that is as good as a dissection and the threads need no smaller pieces:
/// a small one, one that is long and thin, or one with hardly any cycles. `done` tells whether it was.
template <class I>
ordering_status order_by_minimum_degree(const dissection<I>& job, graph_part<I>& part, bool& done);

/// Orders a part by minimum degree or by dissect.
template <class I>
ordering_status order_part(orvo_pds_metis_ctrl<I>& control, const dissection<I>& job, graph_part<I>& part,
                           const thread_group& threads, nesting nested = {});

/// The threads that share the top of a dissection: every `stride`-th one of the team works.
struct group_plan {
  int64_t workers, stride;

  constexpr int64_t team() const { return workers * stride; }
  constexpr bool operator==(const group_plan&) const = default;
};

constexpr group_plan plan_groups(int64_t threads) {
  constexpr int64_t most_workers = 32, spread_from = 128, spread = 4;
  const auto workers = static_cast<int64_t>(std::bit_floor(static_cast<uint64_t>(threads)));
  return {workers < most_workers ? workers : most_workers, threads >= spread_from ? spread : 1};
}

/// The same ordering as dissect, by one region of threads
template <class I>
ordering_status dissect_in_groups(const orvo_pds_metis_ctrl<I>& control, const dissection<I>& job, graph_part<I>& whole,
                                  int64_t threads);

}  // namespace orvo::pds
