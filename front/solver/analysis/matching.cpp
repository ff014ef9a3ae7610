// Shortest augmenting paths, after Duff and Koster, "On algorithms for permuting large entries to the diagonal of a
// sparse matrix" (2001). Most rows find a free column at once. From each of the others Dijkstra's search runs over the
// reduced costs, which are never negative, to the nearest free column; the duals then move so that this stays true.
#include "front/solver/analysis/matching.hpp"

#include <algorithm>
#include <limits>
#include <random>

namespace orvo::solver {
namespace {

constexpr double unreached = std::numeric_limits<double>::infinity();

template <class I>
class matcher {
 public:
  explicit matcher(const cost_graph<I>& graph) : graph_(graph), n_(graph.size()) {
    m_.row_of_column.assign(n_, -1);
    m_.edge_of_row.assign(n_, -1);
    m_.row_dual.assign(n_, unreached);
    m_.column_dual.assign(n_, unreached);
  }

  matching<I> run() {
    start_duals();
    array<I> free_rows = match_at_no_cost();
    if (free_rows.empty()) return std::move(m_);

    // In the matrix's own order each row may displace the one before it through the same long row, as in an arrow with
    // a falling diagonal. In a random order that happens about log n times.
    std::minstd_rand random;
    for (size_t i = 1; i < free_rows.size(); ++i) std::swap(free_rows[i], free_rows[random() % (i + 1)]);
    columns_.assign(n_, {});
    for (const I row : free_rows) augment(row);
    return std::move(m_);
  }

 private:
  struct column_state {
    double distance = unreached;
    I from_row = -1, by_edge = -1;
  };
  using candidate = std::pair<double, I>;  // distance, column

  double reduced_cost(I row, I e) const {
    return graph_.edges[e].cost - m_.row_dual[row] - m_.column_dual[graph_.edges[e].column];
  }

  void assign(I row, I e) {
    m_.edge_of_row[row] = e;
    m_.row_of_column[graph_.edges[e].column] = row;
  }

  /// Afterwards every row and every column has an edge of reduced cost 0.
  void start_duals() {
    for (I i = 0; i < n_; ++i) {
      double& least = m_.row_dual[i];
      for (I e = graph_.start[i]; e < graph_.start[i + 1]; ++e) least = std::min(least, graph_.edges[e].cost);
      for (I e = graph_.start[i]; e < graph_.start[i + 1]; ++e) {
        double& dual = m_.column_dual[graph_.edges[e].column];
        dual = std::min(dual, graph_.edges[e].cost - least);
      }
    }
    require(std::ranges::count(m_.row_dual, unreached) + std::ranges::count(m_.column_dual, unreached) == 0,
            ORVO_SOLVER_SINGULAR);
  }

  /// Takes edges of reduced cost 0, the diagonal ones first, and returns the rows that are left.
  array<I> match_at_no_cost() {
    const auto try_row = [&](I i, bool diagonal_only) {
      for (I e = graph_.start[i]; e < graph_.start[i + 1] && m_.edge_of_row[i] < 0; ++e) {
        const I j = graph_.edges[e].column;
        if ((j == i || !diagonal_only) && m_.row_of_column[j] < 0 && reduced_cost(i, e) <= 0) assign(i, e);
      }
    };
    for (I i = 0; i < n_; ++i) try_row(i, true);
    array<I> free_rows;
    for (I i = 0; i < n_; ++i) {
      try_row(i, false);
      if (m_.edge_of_row[i] < 0) free_rows.push_back(i);
    }
    return free_rows;
  }

  /// Offers the columns of a row that lies at `distance`. Those that are no farther are settled at once.
  void scan(I row, double distance) {
    for (I e = graph_.start[row]; e < graph_.start[row + 1] && distance < shortest_; ++e) {
      const I j = graph_.edges[e].column;
      const double offered = distance + std::max(reduced_cost(row, e), 0.0);
      column_state& column = columns_[j];
      if (offered >= shortest_ || offered >= column.distance) continue;
      if (column.distance == unreached) touched_.push_back(j);
      column = {offered, row, e};
      if (m_.row_of_column[j] < 0) {
        shortest_ = offered;
        nearest_free_ = j;
      } else if (offered == distance) {
        settled_.push_back(j);
      } else {
        heap_.emplace_back(offered, j);
        std::ranges::push_heap(heap_, std::greater{});
      }
    }
  }

  /// Settles the nearest column of the heap; false if none is nearer than a free one.
  bool settle_next() {
    while (!heap_.empty() && heap_.front().first < shortest_) {
      std::ranges::pop_heap(heap_, std::greater{});
      const auto [distance, j] = heap_.back();
      heap_.pop_back();
      if (distance != columns_[j].distance) continue;  // it was offered for less since
      settled_.push_back(j);
      return true;
    }
    return false;
  }

  void augment(I root) {
    shortest_ = unreached;
    scan(root, 0);
    for (size_t next = 0; next < settled_.size() || settle_next(); ++next)
      scan(m_.row_of_column[settled_[next]], columns_[settled_[next]].distance);
    require(shortest_ != unreached, ORVO_SOLVER_SINGULAR);

    m_.row_dual[root] += shortest_;
    for (const I j : settled_) {
      const double slack = shortest_ - columns_[j].distance;
      m_.column_dual[j] -= slack;
      m_.row_dual[m_.row_of_column[j]] += slack;
    }
    for (I j = nearest_free_; j >= 0;) {
      const I row = columns_[j].from_row;
      const I given_up = row == root ? -1 : graph_.edges[m_.edge_of_row[row]].column;
      assign(row, columns_[j].by_edge);
      j = given_up;
    }

    for (const I j : touched_) columns_[j].distance = unreached;
    touched_.clear();
    settled_.clear();
    heap_.clear();
  }

  const cost_graph<I>& graph_;
  const int64_t n_;
  matching<I> m_;

  // one search
  array<column_state> columns_;
  array<I> touched_, settled_;
  array<candidate> heap_;
  double shortest_ = unreached;  // to a free column, so far
  I nearest_free_ = -1;
};

}  // namespace

template <class I>
matching<I> cheapest_matching(const cost_graph<I>& graph) {
  return matcher<I>(graph).run();
}

template matching<int32_t> cheapest_matching(const cost_graph<int32_t>&);
template matching<int64_t> cheapest_matching(const cost_graph<int64_t>&);

}  // namespace orvo::solver
