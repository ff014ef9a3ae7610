// The LU factorization as the rest of the library calls it, and the schemes behind it.
#pragma once

#include <optional>

#include "core/blas/refused.hpp"
#include "core/lapack/lu.hpp"
#include "core/lapack/schedule/panel_graph.hpp"

/// A = P L U: the exported routine with scalars by value; returns its info.
template <class T>
int64_t orvo_lapack_getrf(int64_t m, int64_t n, T* a, int64_t lda, int64_t* ipiv);

/// The look-ahead scheme, which needs no memory: for when the panel graph got none. `offset` is the column of A in the
/// whole matrix, for reports of progress.
template <class T>
orvo::lu_result orvo_lapack_getrf_ib(orvo::matrix_view<T> a, int64_t* ipiv, int64_t threads, int64_t offset = 0);

namespace orvo {

constexpr int64_t refused_by_getrf(int64_t m, int64_t n, int64_t lda) {
  if (m < 0) return 1;
  if (n < 0) return 2;
  return is_short(lda, m) ? 4 : 0;
}

/// The scheme of teams on a panel graph
struct lu_plan {
  int64_t threads;
  int64_t team_size;
  int64_t nb;
  bool first_panel_by_team;
};

/// The panels that are applied together, when the first k of n columns are eliminated in panels of nb. The first one
/// goes alone, so that there is work while the first group is factored, and so do those near the end, where everybody
/// waits for the next panel. Larger groups were slower at every order: more of their panels are applied one by one.
///   n = k = 1000, nb = 24, 8 threads: 42 panels -> 0 | 1 2 | ... | 19 20 | 21 | 22 | ... | 41
constexpr source_groups group_panels(int64_t n, int64_t k, int64_t nb, int64_t threads) {
  constexpr int64_t size = 2, first = 1;
  const int64_t alone_at_end = 5 * threads / 2;
  const int64_t last = std::min((k - 1) / nb, ceil_div(n, nb) - alone_at_end);
  if (last - first < size) return {};
  return {first, last - (last - first) % size, size};
}

/// Eliminates k columns, k > nb; with pivoting, and k = min(m, n), unless ipiv is null. Without memory it returns
/// nothing, and has touched nothing.
template <class T>
std::optional<lu_result> factor_in_teams(const lu_plan& plan, matrix_view<T> a, int64_t k, int64_t* ipiv);

/// The threads that factor the first panel: not all, since they meet at every column, and of larger teams whole fours:
///   threads  1 2 3 4 5 8 10 80  ->  1 1 2 3 4 4 8 72
constexpr int64_t first_panel_team(int64_t threads) {
  if (threads <= 4) return std::max<int64_t>(threads - 1, 1);
  return std::min<int64_t>((threads - 1) / 4 * 4, 72);
}

/// The size of the teams without pivoting, by min(m, n)
constexpr int64_t getrfnpi_team_size(int64_t order, int64_t threads) {
  if (order < 2500) return 1;
  return order > 4500 && order < 16500 && threads > 8 ? 4 : 2;
}

}  // namespace orvo
