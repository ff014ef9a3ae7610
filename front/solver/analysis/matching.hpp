// The assignment of rows to columns with the least total cost. All numbers count from 0 here.
#pragma once

#include "front/solver/matrix.hpp"

namespace orvo::solver {

/// The edges of each row of a square matrix
template <class I>
struct cost_graph {
  struct edge {
    double cost;  // finite
    I column;
    I entry;  // where the matrix holds it; of no concern to the matching
  };
  array<I> start;
  array<edge> edges;

  int64_t size() const { return std::ssize(start) - 1; }
};

/// row_dual[i] + column_dual[j] is at most the cost of every edge (i, j), and equal to it for the matched ones.
template <class I>
struct matching {
  array<I> row_of_column;
  array<I> edge_of_row;
  array<double> row_dual, column_dual;
};

/// SINGULAR unless every row can be matched
template <class I>
matching<I> cheapest_matching(const cost_graph<I>& graph);

}  // namespace orvo::solver
