// Cholesky factorization in packed storage, one block of columns after the other; each takes its updates from all
// blocks before it. With work memory the blocks pass through full storage, where the matrix-matrix kernels reach them:
//
//     x
//     P P D        the calling thread: D -= P P^H, and factors D
//     Q Q C        the team, in chunks of rows: C = (C - Q P^H) D^-H
//     Q Q C
//
// The upper triangle is the mirror image. Without work memory the vector kernels run on the packed columns themselves.
#include "blas/level3/level3.hpp"
#include "core/blas/level1.hpp"
#include "core/blas/level3.hpp"
#include "core/lapack/cholesky/cholesky.hpp"
#include "core/lapack/cholesky/packed.hpp"
#include "lapack/frame.hpp"

using namespace orvo;

namespace {

constexpr int64_t refused_by_pptrf(char uplo, int64_t n) {
  if (!is_uplo(uplo)) return 1;
  return n < 0 ? 2 : 0;
}

/// Some rows of L, or columns of U, from their beginning to the end of the current block, copied to full storage
template <class T>
struct stripe {
  packed_matrix<T> a;
  range own, block;
  T* data;
  int64_t ld;

  stripe(packed_matrix<T> matrix, range own_, range block_, T* space)
      : a(matrix), own(own_), block(block_), data(space), ld(a.upper ? block.last : own.size()) {
    const range all{0, block.last};
    orvo_lapack_ppunpack(a, a.upper ? all : own, a.upper ? own : all, data, ld);
  }
  /// Where it crosses the current block
  T* crossing() const { return data + (a.upper ? block.first : block.first * ld); }
  void pack_crossing() const { orvo_lapack_pppack(a, a.upper ? block : own, a.upper ? own : block, crossing(), ld); }
};

/// D -= P P^H = L L^H; returns the info within the block.
template <class T>
int64_t factor_diagonal_block(const stripe<T>& p) {
  const char uplo = p.a.upper ? 'U' : 'L';
  const char trans = p.a.upper ? 'C' : 'N';
  if constexpr (is_complex<T>)
    orvo_blas_herk(uplo, trans, p.own.size(), p.block.first, -1, p.data, p.ld, 1, p.crossing(), p.ld);
  else
    orvo_blas_syrk(uplo, trans, p.own.size(), p.block.first, T(-1), p.data, p.ld, T(1), p.crossing(), p.ld);
  return orvo_lapack_xpotrf(uplo, p.own.size(), p.crossing(), p.ld);
}

/// C = (C - Q P^H) D^-H
template <class T>
void solve_chunk(const stripe<T>& p, const stripe<T>& q) {
  const int64_t width = p.own.size();
  const int64_t count = q.own.size();
  const int64_t depth = p.block.first;
  if (p.a.upper) {
    orvo_blas_xgemm('C', 'N', width, count, depth, T(-1), p.data, p.ld, q.data, q.ld, T(1), q.crossing(), q.ld);
    orvo_blas_xtrsm('L', 'U', 'C', 'N', width, count, T(1), p.crossing(), p.ld, q.crossing(), q.ld);
  } else {
    orvo_blas_xgemm('N', 'C', count, width, depth, T(-1), q.data, q.ld, p.data, p.ld, T(1), q.crossing(), q.ld);
    orvo_blas_xtrsm('R', 'L', 'C', 'N', count, width, T(1), p.crossing(), p.ld, q.crossing(), q.ld);
  }
  q.pack_crossing();
}

/// `work` has n nb elements for the diagonal block's stripe, and as many for each thread.
template <class T>
int64_t factor_through_stripes(packed_matrix<T> a, int64_t nb, T* work, int64_t threads) {
  for (int64_t j = 0; j < a.n; j += nb) {
    const range block{j, std::min(a.n, j + nb)};
    const stripe<T> diagonal(a, block, block, work);
    if (const int64_t info = factor_diagonal_block(diagonal)) return j + info;
    if (asked_to_stop<T>("PPTRF", 0, block.last)) return ORVO_LAPACK_STOPPED;
    if (block.last < a.n)
      lapack_region(threads, [&](int64_t thread, int64_t team) {
        const range own = split_granules(a.n - block.last, 8, team, thread).moved_by(block.last);
        in_blocks(own, nb, [&](range chunk) {
          solve_chunk(diagonal, stripe<T>(a, chunk, block, work + (thread + 1) * a.n * nb));
        });
      });
    diagonal.pack_crossing();
  }
  return 0;
}

/// Brings what column k of the factor contributes into column j > k.
template <class T>
void apply_column(packed_matrix<T> a, int64_t k, int64_t j) {
  if (a.upper)  // U(k, j) = (A(k, j) - U(:k, k)^H U(:k, j)) / U(k, k)
    a(k, j) = (a(k, j) - orvo_blas_xdotc(k, &a(0, k), 1, &a(0, j), 1)) / std::real(a(k, k));
  else  // A(j:, j) -= L(j:, k) conj(L(j, k))
    orvo_blas_xaxpy(a.n - j, -conjugate(a(j, k)), &a(j, k), 1, &a(j, j), 1);
}

/// The last step of column j. A pivot that is not positive stays on the diagonal, and the result is false.
template <class T>
bool take_root(packed_matrix<T> a, int64_t j) {
  real_of<T> pivot = std::real(a(j, j));
  if (a.upper) pivot -= std::real(orvo_blas_xdotc(j, &a(0, j), 1, &a(0, j), 1));
  a(j, j) = pivot;
  if (pivot <= 0) return false;
  const real_of<T> root = std::sqrt(pivot);
  a(j, j) = root;
  if (!a.upper) orvo_blas_xscal(a.n - j - 1, 1 / root, &a(j, j) + 1, 1);
  return true;
}

/// The team applies all columns before the block to it, then the calling thread finishes it.
template <class T>
int64_t factor_columns(packed_matrix<T> a, range block, int64_t threads) {
  lapack_region(threads, [&](int64_t thread, int64_t team) {
    const range own = split_even(block.size(), team, thread);
    for (int64_t k = 0; k < block.first; ++k)
      for (int64_t j = own.first; j < own.last; ++j) apply_column(a, k, block.first + j);
  });
  for (int64_t j = block.first; j < block.last; ++j) {
    for (int64_t k = block.first; k < j; ++k) apply_column(a, k, j);
    if (!take_root(a, j)) return j + 1;
  }
  return 0;
}

template <class T>
int64_t factor_in_place(packed_matrix<T> a, int64_t nb, int64_t threads) {
  constexpr int64_t short_columns = 128;  // at the end of a lower triangle: not worth a team
  const int64_t shared = a.upper ? a.n : std::max<int64_t>(0, a.n - short_columns);
  for (int64_t j = 0; j < shared; j += nb)
    if (const int64_t info = factor_columns(a, {j, std::min(shared, j + nb)}, threads)) return info;
  return factor_columns(a, {shared, a.n}, 1);
}

template <class T>
int64_t orvo_lapack_pptrf(char uplo, int64_t n, T* ap) {
  if (const int64_t position = refused_by_pptrf(uplo, n)) return refuse<T>("PPTRF", position);
  if (n == 0) return 0;
  if (n <= tuned<T>(ispec::crossover, "PPTRF", -1)) return orvo_lapack_xpptrf(uplo, n, ap);
  // Every block column waits for its diagonal block, and a team takes narrower ones than one thread.
  const double regions = n / 8.0;
  const int64_t threads = lapack_budget(packed_cholesky_beside_lu * lu_microseconds<T>(n, n, n), regions);

  const packed_matrix<T> a{upper(uplo) == 'U', n, ap};
  const auto block_size = [&](std::string_view option) {
    return orvo_lapack_ilaenv(ispec::block_size, routine_name<T>("PPTRF"), option, n, threads, -1, -1);
  };
  const int64_t nb = block_size("Memory");
  const int64_t stripes = nb < n ? threads + 1 : 1;
  if (const work_buffer<T> work{stripes * n * nb}) return factor_through_stripes(a, nb, work.data(), threads);
  return factor_in_place(a, block_size("No Memory"), threads);
}

}  // namespace

#define EXPORT(p, T)                                                                      \
  void orvo_lapack_##p##pptrf(const char* uplo, const int64_t* n, T* ap, int64_t* info) { \
    *info = orvo_lapack_pptrf(*uplo, *n, ap);                                             \
  }
ORVO_FOR_EACH_PRECISION(EXPORT)
