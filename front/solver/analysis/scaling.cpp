// With the costs -log2 |a(i,j)| the cheapest matching has the largest product of moduli, and its duals u and v are the
// exponents of scales under which no entry is above 1 and the matched ones are 1:  |a(i,j)| 2^u(i) 2^v(j) <= 1.
#include "front/solver/analysis/scaling.hpp"

#include <algorithm>
#include <limits>
#include <numeric>
#include <queue>

#include "core/direct_solver/factor.hpp"
#include "front/solver/analysis/matching.hpp"

namespace orvo::solver {
namespace {

/// Beyond this exponent the product of two scales leaves the range of the type.
template <class R>
constexpr double largest_exponent = sizeof(R) == sizeof(double) ? 511 : 63;
/// Pivots below the square root of eps are taken for small. Those of the symmetric kinds keep a larger distance from
/// that, so that their inertia is sure.
constexpr double weak_in_symmetric = 1e-4, weak_in_general = 1e-6;
/// The scales are kept until the largest scaled modulus is so many times the least matched one.
constexpr double greatest_drift = 16;

template <class T>
double modulus(T x) {
  return std::min<double>(std::abs(x), std::numeric_limits<real_of<T>>::max());
}

/// The nonzero entries, of one triangle with their mirror images
template <class T, class I>
cost_graph<I> costs_of(const checked_matrix<T, I>& a) {
  const bool mirrored = a.one_triangle();
  const auto for_each_nonzero = [&](auto&& visit) {
    for (I i = 0; i < a.n; ++i)
      for (I p = a.rows.start[i] - 1; p < a.rows.start[i + 1] - 1; ++p)
        if (a.values[p] != T(0)) visit(i, a.rows.index[p] - 1, p);
  };

  cost_graph<I> graph;
  graph.start.assign(a.n + 1, 0);
  for_each_nonzero([&](I i, I j, I) {
    ++graph.start[i + 1];
    if (mirrored && i != j) ++graph.start[j + 1];
  });
  std::partial_sum(graph.start.begin(), graph.start.end(), graph.start.begin());
  graph.edges.resize(graph.start.back());
  array<I> next = graph.start;
  for_each_nonzero([&](I i, I j, I p) {
    const double cost = -std::log2(modulus(a.values[p]));
    graph.edges[next[i]++] = {cost, j, p};
    if (mirrored && i != j) graph.edges[next[j]++] = {cost, i, p};
  });
  return graph;
}

/// The matching leaves to the rows all the scale that it can. A large entry that stands alone then makes the rest of
/// its row tiny, but not the rest of its column: A x = b is none the worse for it, while A^T x = b loses that row. So
/// row i and column i meet halfway, as those of a symmetric matrix do.
template <class I>
void share_scales(const cost_graph<I>& graph, matching<I>& found) {
  const I n = static_cast<I>(graph.size());
  // From the duals of each row to those of its column: the whole way, of which half keeps half of every slack.
  array<double> shift(n);
  for (I i = 0; i < n; ++i) shift[i] = found.column_dual[i] - found.row_dual[i];

  // No entry (i, j) gets above 1 if row i shifts by at most its slack more than the row that is matched to j. Else that
  // row follows. Followers go on with the largest shift first, as in Dijkstra's search, so that each does so once.
  using follower = std::pair<double, I>;
  std::priority_queue<follower, array<follower>> followers;
  const auto take_along = [&](I i) {
    for (I e = graph.start[i]; e < graph.start[i + 1]; ++e) {
      const I j = graph.edges[e].column, k = found.row_of_column[j];
      const double slack = std::max(graph.edges[e].cost - found.row_dual[i] - found.column_dual[j], 0.0);
      if (shift[i] - slack <= shift[k]) continue;
      shift[k] = shift[i] - slack;
      followers.emplace(shift[k], k);
    }
  };
  for (I i = 0; i < n; ++i) take_along(i);
  while (!followers.empty()) {
    const auto [size, i] = followers.top();
    followers.pop();
    if (size == shift[i]) take_along(i);
  }

  for (I j = 0; j < n; ++j) {
    const I i = found.row_of_column[j];
    found.row_dual[i] += shift[i] / 2;
    found.column_dual[j] -= shift[i] / 2;
  }
}

/// A row with a single entry gives its unknown a value, as boundary conditions do. If another entry of that column
/// became the pivot, rounding would blur the value, and where A is singular no correction would undo that. So the
/// others get smaller by a margin. For A^T x = b the same holds of a column with a single entry.
template <class I>
void favour_single_entries(const cost_graph<I>& graph, matching<I>& found) {
  constexpr double margin = 4;
  const I n = static_cast<I>(graph.size());
  array<I> in_column(n, 0);
  for (const auto& edge : graph.edges) ++in_column[edge.column];
  for (I j = 0; j < n; ++j) {
    const I i = found.row_of_column[j];
    const bool alone_in_row = graph.start[i + 1] - graph.start[i] == 1;
    const bool alone_in_column = in_column[j] == 1;
    if (alone_in_row == alone_in_column) continue;
    const double shift = alone_in_row ? margin : -margin;
    found.row_dual[i] += shift;
    found.column_dual[j] -= shift;
  }
}

template <class I>
matched_columns<I> describe(const cost_graph<I>& graph, const matching<I>& found, double weak) {
  const I n = static_cast<I>(graph.size());
  matched_columns<I> columns{found.row_of_column, array<double>(n, 0), array<double>(n, 0), weak};
  for (I j = 0; j < n; ++j) {
    for (I e = graph.start[j]; e < graph.start[j + 1]; ++e) {
      const I i = graph.edges[e].column;
      if (i != j && i != columns.row[j]) continue;
      const double scaled = std::exp2(found.row_dual[j] + found.column_dual[i] - graph.edges[e].cost);
      if (i == columns.row[j]) columns.mirrored[j] = scaled;
      if (i == j) columns.diagonal[j] = scaled;
    }
  }
  return columns;
}

/// Symmetric: the mean of both duals. Else the columns' and then the rows', which may trade any constant: they are
/// given the same middle.
array<double> exponents_of(const array<double>& rows, const array<double>& columns, bool symmetric) {
  const size_t n = rows.size();
  array<double> exponents(symmetric ? n : 2 * n);
  if (symmetric) {
    for (size_t i = 0; i < n; ++i) exponents[i] = (rows[i] + columns[i]) / 2;
    return exponents;
  }
  const auto middle = [](const array<double>& some) {
    const auto [least, greatest] = std::ranges::minmax(some);
    return (least + greatest) / 2;
  };
  const double traded = (middle(rows) - middle(columns)) / 2;
  for (size_t i = 0; i < n; ++i) {
    exponents[i] = columns[i] + traded;
    exponents[n + i] = rows[i] - traded;
  }
  return exponents;
}

/// Along a chain of entries the exponents add up: a harmless band can reach any size.
template <class R>
bool fit_the_type(const array<double>& exponents) {
  return std::ranges::all_of(exponents, [](double e) { return std::abs(e) <= largest_exponent<R>; });
}

struct modulus_bounds {
  double largest = 0;
  double least_matched = std::numeric_limits<double>::infinity();

  /// |re| + |im| is cheaper than the modulus and never less.
  template <class T>
  void include(T x, double scale) {
    if (magnitude(x) * scale > largest) largest = std::max(largest, modulus(x) * scale);
  }
};

template <class T, class I>
modulus_bounds scaled_bounds(const checked_matrix<T, I>& a, const scaling<T>& scales) {
  const real_of<T>* const column_scale = scales.scale.data();
  const real_of<T>* const row_scale = a.one_triangle() ? column_scale : column_scale + a.n;
  modulus_bounds bounds;
  for (int64_t i = 0; i < a.n; ++i) {
    for (int64_t p = a.rows.row(i).first; p < a.rows.row(i).last; ++p) {
      const double scale = double{row_scale[i]} * column_scale[a.rows.index[p] - 1];
      bounds.include(a.values[p], scale);
      if (scales.matched[p]) bounds.least_matched = std::min(bounds.least_matched, modulus(a.values[p]) * scale);
    }
  }
  return bounds;
}

}  // namespace

template <class T, class I>
matched_columns<I> match_and_scale(const checked_matrix<T, I>& a, scaling<T>& scales) {
  using real = real_of<T>;
  const cost_graph<I> graph = costs_of(a);
  matching<I> found = cheapest_matching(graph);
  array<double> exponents = exponents_of(found.row_dual, found.column_dual, a.one_triangle());
  if (!a.one_triangle()) {
    // What would take the scales out of the range of the type is left out.
    for (const auto choose_duals : {share_scales<I>, favour_single_entries<I>}) {
      const array<double> row_dual = found.row_dual;
      const array<double> column_dual = found.column_dual;
      choose_duals(graph, found);
      array<double> chosen = exponents_of(found.row_dual, found.column_dual, false);
      if (fit_the_type<real>(chosen)) {
        exponents = std::move(chosen);
      } else {
        found.row_dual = row_dual;
        found.column_dual = column_dual;
      }
    }
  }
  array<uint8_t> matched(a.rows.entries(), 0);
  for (const I e : found.edge_of_row) matched[graph.edges[e].entry] = 1;

  array<real> scale(exponents.size(), 1);
  if (fit_the_type<real>(exponents))
    for (size_t i = 0; i < scale.size(); ++i) scale[i] = std::ldexp(real{1}, static_cast<int>(std::rint(exponents[i])));

  scales.scale = std::move(scale);
  scales.matched = std::move(matched);
  const double weak = a.one_triangle() ? weak_in_symmetric : weak_in_general;
  const double small = std::sqrt(std::numeric_limits<real>::epsilon());
  return describe(graph, found, std::max(weak, small));
}

template <class T, class I>
real_of<T> follow_values(const checked_matrix<T, I>& a, scaling<T>& scales) {
  modulus_bounds bounds;
  if (!scales.wanted) {
    for (const T value : a.values) bounds.include(value, 1);
    return static_cast<real_of<T>>(bounds.largest);
  }
  if (!scales.scale.empty()) bounds = scaled_bounds(a, scales);
  // Values that all grow or shrink together don't drift apart, but the old scales may take them out of the type's
  // range.
  constexpr double eps = std::numeric_limits<real_of<T>>::epsilon();
  const bool in_range = eps <= bounds.largest && bounds.largest <= 1 / eps;
  if (!in_range || bounds.largest > greatest_drift * bounds.least_matched) {
    match_and_scale(a, scales);
    bounds = scaled_bounds(a, scales);
  }
  return static_cast<real_of<T>>(bounds.largest);
}

#define INSTANTIATE(T, I)                                                                \
  template matched_columns<I> match_and_scale(const checked_matrix<T, I>&, scaling<T>&); \
  template real_of<T> follow_values(const checked_matrix<T, I>&, scaling<T>&);
ORVO_PDS_FOR_EACH_TYPE(INSTANTIATE)

}  // namespace orvo::solver
