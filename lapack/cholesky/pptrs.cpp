// Solves A X = B with a packed Cholesky factor F: forwards with L or U^H, then backwards with L^H or U. The threads
// share out blocks of the columns of B. With many columns each copies the factor, panel by panel, to full storage for
// the matrix-matrix kernels; with few, or without memory, it substitutes with the packed columns themselves.
#include "core/blas/level1.hpp"
#include "core/blas/level3.hpp"
#include "core/lapack/cholesky/packed.hpp"
#include "core/lapack/solves.hpp"
#include "lapack/frame.hpp"

using namespace orvo;

namespace {

constexpr int64_t refused_by_pptrs(char uplo, int64_t n, int64_t nrhs, int64_t ldb) {
  if (!is_uplo(uplo)) return 1;
  if (n < 0) return 2;
  if (nrhs < 0) return 3;
  return is_short(ldb, n) ? 6 : 0;
}

/// X(rows) = op(F)(rows, rows)^-1 B(rows), then B(rest) -= op(F)(rest, rows) X(rows). `rest` lies next to `rows`.
template <class T>
void solve_rows(packed_matrix<const T> f, char trans, range rows, range rest, matrix_view<T> b, T* panel) {
  const range both = hull(rows, rest);
  const bool tall = trans == 'N';
  const int64_t ld = tall ? both.size() : rows.size();
  orvo_lapack_ppunpack(f, tall ? both : rows, tall ? rows : both, panel, ld);
  const auto part = [&](range r) { return panel + (r.first - both.first) * (tall ? 1 : ld); };

  T* x = b.at(rows.first, 0);
  orvo_blas_xtrsm('L', f.upper ? 'U' : 'L', trans, 'N', rows.size(), b.cols, T(1), part(rows), ld, x, b.ld);
  if (rest.empty()) return;
  orvo_blas_xgemm(trans, 'N', rest.size(), b.cols, rows.size(), T(-1), part(rest), ld, x, b.ld, T(1),
                  b.at(rest.first, 0), b.ld);
}

/// `panel` has n nb elements.
template <class T>
void solve_by_panels(packed_matrix<const T> f, matrix_view<T> b, int64_t nb, T* panel) {
  in_blocks({0, f.n}, nb, [&](range rows) { solve_rows(f, f.upper ? 'C' : 'N', rows, {rows.last, f.n}, b, panel); });
  for (int64_t last = f.n; last > 0; last -= nb) {
    const range rows{std::max<int64_t>(0, last - nb), last};
    solve_rows(f, f.upper ? 'N' : 'C', rows, {0, rows.first}, b, panel);
  }
}

/// The step of a substitution with op(F) that uses column j of F
template <class T>
void substitute_column(packed_matrix<const T> f, char trans, int64_t j, matrix_view<T> b) {
  const range others = f.upper ? range{0, j} : range{j + 1, f.n};
  const T* column = &f(j, j) + (others.first - j);
  for (int64_t c = 0; c < b.cols; ++c) {
    T* x = b.at(0, c);
    if (trans == 'C') {
      x[j] = (x[j] - orvo_blas_xdotc(others.size(), column, 1, x + others.first, 1)) / conjugate(f(j, j));
    } else if (x[j] != T(0)) {
      x[j] /= f(j, j);
      orvo_blas_xaxpy(others.size(), -x[j], column, 1, x + others.first, 1);
    }
  }
}

template <class T>
void solve_by_columns(packed_matrix<const T> f, matrix_view<T> b) {
  for (int64_t j = 0; j < f.n; ++j) substitute_column(f, f.upper ? 'C' : 'N', j, b);
  for (int64_t j = f.n - 1; j >= 0; --j) substitute_column(f, f.upper ? 'N' : 'C', j, b);
}

/// solve(thread, block) for the blocks of nb columns of B, a run of them for each thread
template <class T, class Solve>
void in_column_blocks(matrix_view<T> b, int64_t nb, int64_t threads, Solve&& solve) {
  lapack_region(threads, [&](int64_t thread, int64_t team) {
    in_blocks(split_granules(b.cols, nb, team, thread), nb, [&](range columns) { solve(thread, b.columns(columns)); });
  });
}

template <class T>
int64_t orvo_lapack_pptrs(char uplo, int64_t n, int64_t nrhs, const T* ap, T* b, int64_t ldb) {
  if (const int64_t position = refused_by_pptrs(uplo, n, nrhs, ldb)) return refuse<T>("PPTRS", position);
  if (n == 0 || nrhs == 0) return 0;
  const int64_t threads = lapack_budget<T>(packed_solve_speed, static_cast<double>(n) * n * nrhs);
  if (threads == 1 || n <= tuned<T>(ispec::crossover, "PPTRS", n, nrhs)) {
    orvo_lapack_xpptrs(uplo, n, nrhs, ap, b, ldb);
    return 0;
  }

  const packed_matrix<const T> f{upper(uplo) == 'U', n, ap};
  const matrix_view<T> all{b, n, nrhs, ldb};
  const routine_name<T> name("PPTRS");
  constexpr int64_t few_columns = 8;  // of a thread: copying the factor takes longer than they do
  const int64_t nb = orvo_lapack_ilaenv(ispec::block_size, name, "Memory", n, nrhs, threads, 0);
  if (const auto work = nrhs > few_columns * threads ? work_buffer<T>(threads * n * nb) : work_buffer<T>())
    in_column_blocks(all, nb, threads, [&](int64_t thread, matrix_view<T> block) {
      solve_by_panels(f, block, nb, work.data() + thread * n * nb);
    });
  else
    in_column_blocks(all, orvo_lapack_ilaenv(ispec::block_size, name, "No Memory", n, nrhs, threads, -1), threads,
                     [&](int64_t, matrix_view<T> block) { solve_by_columns(f, block); });
  return 0;
}

}  // namespace

#define EXPORT(p, T)                                                                                      \
  void orvo_lapack_##p##pptrs(const char* uplo, const int64_t* n, const int64_t* nrhs, const T* ap, T* b, \
                              const int64_t* ldb, int64_t* info) {                                        \
    *info = orvo_lapack_pptrs(*uplo, *n, *nrhs, ap, b, *ldb);                                             \
  }
ORVO_FOR_EACH_PRECISION(EXPORT)
