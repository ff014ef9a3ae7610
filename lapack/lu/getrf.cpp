// getrf and getrfnpi: the LU factorization of a dense matrix, with and without pivoting. The entries choose a road:
//
//   small, or one thread       the sequential kernel
//   tall                       one panel, whose rows all threads divide
//   otherwise                  teams on a panel graph (team_loop.cpp)
//   without memory for that    the look-ahead scheme (getrf_lookahead.cpp); without pivoting, the sequential kernel
#include "core/blas/gemm/gemm_services.hpp"
#include "core/lapack/team/lu_panel.hpp"
#include "core/serv/reproducibility.hpp"
#include "lapack/frame.hpp"
#include "lapack/lu/lu.hpp"

using namespace orvo;

namespace {

/// Up to this size not even the budget is asked for.
constexpr int64_t small_order = 16;
/// With fewer columns to eliminate getrfnpi stays on one thread.
constexpr int64_t least_threaded_nfact = 1000;

constexpr int64_t refused_by_getrfnpi(int64_t m, int64_t n, int64_t nfact, int64_t lda) {
  if (m < 0) return 1;
  if (n < 0) return 2;
  // Elimination cannot go beyond the shorter side, so nfact lies between 0 and min(m, n).
  if (nfact < 0 || nfact > std::min(m, n)) return 3;
  return is_short(lda, m) ? 5 : 0;
}

// The more threads, the sooner a matrix counts as tall: with 4 threads 36 / 4 = 9, so m must
// exceed 27 n, and from 19 threads on 3 n is enough. The max keeps the factor from falling to 0
// above 36 threads.
constexpr bool is_tall(int64_t m, int64_t n, int64_t threads) { return m > 3 * std::max<int64_t>(36 / threads, 1) * n; }

// Small panels get a smaller team. A 1500 by 100 matrix of doubles on 16 threads has m + n = 1600
// and is given 2 * 6 = 12 of them.
template <class T>
constexpr int64_t tall_team(int64_t m, int64_t n, int64_t threads) {
  constexpr int64_t few = std::is_same_v<T, std::complex<double>> ? 12 : 6;
  if (m + n < 1000) return std::min(threads, few);
  if (m + n < 2000) return std::min(threads, 2 * few);
  return threads;
}

template <class T>
lu_result factor_as_one_panel(matrix_view<T> a, int64_t* ipiv, int64_t threads) {
  // The block and the barrier are shared by the whole team and live on this stack frame. The
  // result is read from the block only after the region has ended.
  orvo_lapack_panel_team_block<T> block;
  barrier_cell cell;
  lapack_region(threads, [&](int64_t thread, int64_t team) {
    orvo_lapack_getrf_local_team(block, {thread, team, &cell}, a, ipiv, thread, 0);
  });
  return block.result;
}

template <class T>
lu_result factor_on_graph(const lu_plan& plan, matrix_view<T> a, int64_t* ipiv) {
  const std::optional<lu_result> result = factor_in_teams(plan, a, std::min(a.rows, a.cols), ipiv);
  // The look-ahead scheme starts over on the same a, so factor_in_teams may return an empty result
  // only while the matrix is still as it was given.
  return result ? *result : orvo_lapack_getrf_ib(a, ipiv, plan.threads);
}

/// LU on a panel graph, whose panels are factored by teams of a tuned size; a tall matrix is one panel for one team.
template <class T>
lu_result orvo_lapack_getrf_int(matrix_view<T> a, int64_t* ipiv, int64_t threads, int64_t nb) {
  const int64_t m = a.rows, n = a.cols;
  if (is_tall(m, n, threads)) return factor_as_one_panel(a, ipiv, tall_team<T>(m, n, threads));
  const int64_t team_size = tuned<T>(ispec::team_size, "GETRF", m, n, threads);
  return factor_on_graph({.threads = threads, .team_size = team_size, .nb = nb, .first_panel_by_team = true}, a, ipiv);
}

/// Reproducibility off, automatic, or for AVX2
bool may_use_teams() {
  // In the other reproducibility modes factor still uses the panel graph, but with teams of one
  // thread.
  const int mode = orvo_serv_cbwr_get(1);
  return orvo_blas_get_kernel_api_version() > 1 &&
         (mode == reproduce_off || mode == reproduce_automatic || mode == reproduce_avx2);
}

template <class T>
lu_result factor(matrix_view<T> a, int64_t* ipiv) {
  const int64_t m = a.rows, n = a.cols;
  const auto sequential = [&] { return lu_result{orvo_lapack_xgetrf(m, n, a.data, a.ld, ipiv)}; };
  // The cheap tests come first, so that a small matrix never pays for asking the budget. The
  // crossover here is the number of columns up to which one thread is the choice.
  if (std::max(m, n) <= small_order || tuned<T>(ispec::crossover, "GETRF", m, n) >= n) return sequential();
  const int64_t threads = lapack_budget(lu_microseconds<T>(m, n, std::min(m, n)));
  if (threads == 1) return sequential();
  // The second crossover depends on the number of threads. Up to it the look-ahead scheme is
  // called directly, not just as the way out when the graph fails.
  if (tuned<T>(ispec::crossover, "GETRF", m, n, threads) >= n) return orvo_lapack_getrf_ib(a, ipiv, threads);

  const int64_t nb = tuned<T>(ispec::block_size, "GETRF", m, n, threads);
  // A block as wide as the shorter side would make the whole matrix one panel and leave no update
  // to share out.
  if (nb <= 1 || nb >= std::min(m, n)) return sequential();
  if (may_use_teams()) return orvo_lapack_getrf_int(a, ipiv, threads, nb);
  return factor_on_graph({.threads = threads, .team_size = 1, .nb = nb, .first_panel_by_team = false}, a, ipiv);
}

template <class T>
int64_t orvo_lapack_getrfnpi(int64_t m, int64_t n, int64_t nfact, T* a, int64_t lda) {
  if (const int64_t position = refused_by_getrfnpi(m, n, nfact, lda)) return refuse<T>("GETRFNPI", position);
  if (nfact >= least_threaded_nfact) {
    const int64_t threads = lapack_budget(lu_microseconds<T>(m, n, nfact)), order = std::min(m, n);
    const int64_t nb = tuned<T>(ispec::block_size, "GETRF", m, n, threads);
    // The graph needs several panels: nb must be less than nfact, and the shorter side longer than
    // two blocks. With nfact = 1000 and a square matrix of order 1000, nb = 500 would fail the
    // second test. If any condition fails, the sequential kernel takes the call.
    if (threads > 1 && nb > 1 && nb < nfact && order > 2 * nb && processor_class() == team_processor_class) {
      const lu_plan plan = {
          .threads = threads, .team_size = getrfnpi_team_size(order, threads), .nb = nb, .first_panel_by_team = false};
      // The null in place of ipiv asks for elimination without interchanges. An empty result falls
      // through to the sequential kernel, which needs a unchanged.
      if (const auto result = factor_in_teams<T>(plan, {a, m, n, lda}, nfact, nullptr)) return result->zero_pivot;
    }
  }
  return orvo_lapack_xgetrfnpi(m, n, nfact, a, lda);
}

}  // namespace

template <class T>
int64_t orvo_lapack_getrf(int64_t m, int64_t n, T* a, int64_t lda, int64_t* ipiv) {
  if (const int64_t position = refused_by_getrf(m, n, lda)) return refuse<T>("GETRF", position);
  // An empty matrix is a success, and ipiv is not written.
  if (m == 0 || n == 0) return 0;
  const lu_result result = factor<T>({a, m, n, lda}, ipiv);
  // A stop takes precedence over a zero pivot, as the factorization is then incomplete. Otherwise
  // 0 means that no pivot was zero.
  return result.stopped ? ORVO_LAPACK_STOPPED : result.zero_pivot;
}

// The explicit instantiation lets other sources link to the getrf template, whose body is only
// here. The one for getrfnpi is local to this source and is reached through its exported names.
#define EXPORT(p, T)                                                                                                 \
  template int64_t orvo_lapack_getrf(int64_t, int64_t, T*, int64_t, int64_t*);                                       \
  void orvo_lapack_##p##getrf(const int64_t* m, const int64_t* n, T* a, const int64_t* lda, int64_t* ipiv,           \
                              int64_t* info) {                                                                       \
    *info = orvo_lapack_getrf(*m, *n, a, *lda, ipiv);                                                                \
  }                                                                                                                  \
  void orvo_lapack_##p##getrfnpi(const int64_t* m, const int64_t* n, const int64_t* nfact, T* a, const int64_t* lda, \
                                 int64_t* info) {                                                                    \
    *info = orvo_lapack_getrfnpi(*m, *n, *nfact, a, *lda);                                                           \
  }
ORVO_FOR_EACH_PRECISION(EXPORT)
