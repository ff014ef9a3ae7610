// Cholesky factorization in full storage, A = L L^H or U^H U, as a graph of tasks on squares of the triangle.
//
//     F            F  the leading square, factored first by this routine itself, on all threads if it is large
//     s d          s  solved with the diagonal square above it, after the updates from the squares on its left
//     s s d        d  factored, after those updates
#include "core/lapack/cholesky/cholesky.hpp"
#include "core/lapack/schedule/tile_graph.hpp"
#include "lapack/cholesky/cholesky.hpp"
#include "lapack/cholesky/tiled_matrix.hpp"
#include "lapack/frame.hpp"

using namespace orvo;

namespace {

/// Whole tiles of nb columns: at most `longest` columns, at most half of all tiles, at least one. With nb < n that is
/// less than n, so the recursion on the leading square ends.                           n 1000, nb 32, longest 100 -> 96
constexpr int64_t square_side(int64_t n, int64_t nb, int64_t longest) {
  return nb * std::max<int64_t>(1, std::min(longest / nb, ceil_div(n, nb) / 2));
}

template <class T>
int64_t run_tasks(const tiled_matrix<T>& a, tile_graph& graph, int64_t threads) {
  int64_t info = 0;  // the diagonal squares are factored one after the other, and none after one that fails
  lapack_region(threads, [&](int64_t thread, int64_t) {
    while (const std::optional<tile_task> task = graph.take()) {
      if (task->step < task->column) {
        a.update(*task);
      } else if (task->row > task->column) {
        a.solve(*task);
      } else if (const int64_t failure = a.factor(task->column, thread)) {
        info = failure;
        graph.stop();
      }
      graph.commit(*task);
    }
  });
  return info;
}

template <class T>
bool takes_threads(char uplo, int64_t n) {
  return n >= orvo_lapack_ilaenv(ispec::crossover, routine_name<T>("POTRF"), {&uplo, 1}, n, -1, -1, -1);
}

template <class T>
int64_t factor(char uplo, int64_t n, T* a, int64_t lda, int64_t threads) {
  const auto block_size = [&](int64_t kind) {
    return orvo_lapack_ilaenv(ispec::block_size, routine_name<T>("POTRF"), {&uplo, 1}, n, threads, kind, -1);
  };
  const int64_t nb = threads == 1 ? n : block_size(-1);
  if (nb <= 1 || nb >= n) return orvo_lapack_xpotrf(uplo, n, a, lda);

  const int64_t side = square_side(n, nb, block_size(-3));
  tile_graph graph(ceil_div(n, side));
  if (!graph) return orvo_lapack_xpotrf(uplo, n, a, lda);
  if (const int64_t info = factor(uplo, side, a, lda, takes_threads<T>(uplo, side) ? threads : 1)) return info;
  return run_tasks(tiled_matrix<T>{upper(uplo) == 'U', {a, n, n, lda}, side}, graph, threads);
}

}  // namespace

template <class T>
int64_t orvo_lapack_potrf(char uplo, int64_t n, T* a, int64_t lda) {
  if (const int64_t position = refused_by_potrf(uplo, n, lda)) return refuse<T>("POTRF", position);
  if (n == 0) return 0;
  const int64_t threads =
      takes_threads<T>(uplo, n) ? lapack_budget(cholesky_beside_lu * lu_microseconds<T>(n, n, n)) : 1;
  return factor(uplo, n, a, lda, threads);
}

#define EXPORT(p, T)                                                                                         \
  template int64_t orvo_lapack_potrf(char, int64_t, T*, int64_t);                                            \
  void orvo_lapack_##p##potrf(const char* uplo, const int64_t* n, T* a, const int64_t* lda, int64_t* info) { \
    *info = orvo_lapack_potrf(*uplo, *n, a, *lda);                                                           \
  }
ORVO_FOR_EACH_PRECISION(EXPORT)
