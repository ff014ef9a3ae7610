// Rank-k and rank-2k updates of one triangle, older generation. An operation tells how to update a diagonal block and
// how to update a rectangle beside the diagonal; the schemes below only decide who does which.
#include "blas/level3/gemm/gemm.hpp"
#include "blas/level3/other_cores/drivers_v1.hpp"
#include "blas/level3/other_cores/drivers_v1_plan.hpp"
#include "core/blas/gemm/gemmt.hpp"
#include "core/blas/level3.hpp"
#include "core/serv/work_buffer.hpp"
#include "orvo/serv.h"
#include "services/reproducibility.hpp"
#include "services/team.hpp"

using orvo::range;
using orvo::real_of;

namespace {

/// The sequential product, or the one that opens a region of its own
template <class T>
using product = void(char, char, int64_t, int64_t, int64_t, T, const T*, int64_t, const T*, int64_t, T, T*, int64_t);

/// An operand of which the update takes some rows of op(A): rows of a plain matrix, columns of a transposed one
template <class T>
struct slices {
  const T* first;
  int64_t ld;
  bool plain;
  // Row i of op(A) starts at element i of a plain matrix and at column i of a transposed one: with
  // ld 10, at(3) is first + 3 or first + 30.
  const T* at(int64_t i) const { return first + (plain ? i : i * ld); }
};

// Both members apply beta to the part of C they write. A scheme must therefore reach each element
// of the triangle exactly once: one reached twice is scaled twice, one left out keeps its old
// value.
template <class Triangle, class Rectangle>
struct operation {
  Triangle triangle;    // (range): the diagonal block of these rows and columns
  Rectangle rectangle;  // (product, rows, columns)
};

/// Diagonal block and all that lies beside it in these columns
template <class Operation>
void update_columns(const Operation& op, bool upper, int64_t n, range columns) {
  if (columns.empty()) return;
  op.triangle(columns);
  // For n = 10 and columns {4, 6} these are rows 0 to 3 in the upper triangle, 6 to 9 in the
  // lower. The product is the sequential one, because the callers are already inside a team.
  op.rectangle(orvo_blas_xgemm, upper ? range{0, columns.first} : range{columns.last, n}, columns);
}

// Columns of a triangle differ in height, so each thread takes a block from either end: in a team
// of 4, thread 1 has blocks 1 and 6 of 0 to 7. Threads write only columns of their own and need no
// barrier.
template <class Operation>
void update_in_pairs(const Operation& op, bool upper, int64_t n, int64_t threads) {
  orvo::run_team(threads, [&](int64_t thread, int64_t team) {
    const int64_t blocks = 2 * team;
    update_columns(op, upper, n, split_block_columns(upper, n, blocks, thread));
    update_columns(op, upper, n, split_block_columns(upper, n, blocks, blocks - 1 - thread));
  });
}

// Two phases: first the diagonal blocks side by side, one for each thread, then the rectangles one
// after the other. The second phase stays outside the team, since its product opens a region of
// its own.
template <class Operation>
void update_in_panels(const Operation& op, bool upper, int64_t n, int64_t threads) {
  int64_t blocks = 1;
  orvo::run_team(threads, [&](int64_t thread, int64_t team) {
    // The team may be smaller than `threads`, and the second phase must cut n exactly as the first
    // did, or blocks and rectangles would overlap or leave gaps. One thread writes the number, and
    // it is read after the region.
    if (thread == 0) blocks = team;
    const range block = orvo::split_tail(n, team, thread);
    if (!block.empty()) op.triangle(block);
  });
  // The last block has nothing beyond it. With 3 blocks, step 0 joins block 0 to blocks 1 and 2,
  // and step 1 joins block 1 to block 2.
  for (int64_t i = 0; i < blocks - 1; ++i) {
    const range block = orvo::split_tail(n, blocks, i), rest{block.last, n};
    if (block.empty()) continue;
    if (upper)
      op.rectangle(orvo_blas_gemm, block, rest);
    else
      op.rectangle(orvo_blas_gemm, rest, block);
  }
}

// Any scheme but pairs and panels ends in one sequential call for the whole triangle, so `depth`
// has to be dealt with before.
template <class Operation>
void run_scheme(const Operation& op, rank_k_scheme_v1 scheme, bool upper, int64_t n, int64_t threads) {
  if (scheme == rank_k_scheme_v1::pairs)
    update_in_pairs(op, upper, n, threads);
  else if (scheme == rank_k_scheme_v1::panels)
    update_in_panels(op, upper, n, threads);
  else
    op.triangle({0, n});
}

/// One result for every thread but the first, which works in C; then all are added in the order of the slices. False:
/// no memory, nothing done
template <class T>
bool syrk_by_depth(char uplo, char trans, int64_t n, int64_t k, T alpha, slices<T> a, T beta, T* c, int64_t ldc,
                   int64_t threads) {
  // Sized by the threads asked for, while the loops below count the team that came: a smaller one
  // leaves the tail unused.
  orvo::work_buffer<T> results((threads - 1) * n * n);
  if (orvo_serv_check_ptr(results.data()) != 0) return false;
  const bool upper = orvo::upper(uplo) == 'U';
  orvo::run_team(threads, [&](int64_t thread, int64_t team) {
    const range depth = orvo::split_tail(k, team, thread);
    // Depth runs across the direction of slices::at: over the columns of a plain matrix, the rows
    // of a transposed one. With ld 10 and depth.first 3 the part begins at offset 30 or 3.
    const T* part = a.first + depth.first * (a.plain ? a.ld : 1);
    // Only the first thread passes beta, so C is scaled once. A thread without any depth must make
    // its call all the same, because the sum below reads its result.
    if (thread == 0)
      orvo_blas_xsyrk(uplo, trans, n, depth.size(), alpha, part, a.ld, beta, c, ldc);
    else
      orvo_blas_xsyrk(uplo, trans, n, depth.size(), alpha, part, a.ld, T(0), &results[(thread - 1) * n * n], n);
    // The sum reads every result and writes columns of C that the first thread may still be
    // updating, so nobody goes on before all are done.
    orvo::team_barrier(team);
    const range columns = orvo::split_triangle(upper, n, team, thread);
    for (int64_t j = columns.first; j < columns.last; ++j)
      for (int64_t other = 0; other < team - 1; ++other) {
        // Result `other` comes from thread other + 1 and has leading dimension n: for n = 100,
        // column 3 of result 1 begins at (100 + 3) * 100 = 10300.
        const T* result = &results[(other * n + j) * n];
        for (int64_t i = upper ? 0 : j; i < (upper ? j + 1 : n); ++i) c[i + j * ldc] += result[i];
      }
  });
  return true;
}

/// syrk, or herk when R is the real type of a complex T
template <class T, class R>
void rank_k(char uplo, char trans, int64_t n, int64_t k, R alpha, const T* a, int64_t lda, R beta, T* c, int64_t ldc,
            void (*kernel)(char, char, int64_t, int64_t, R, const T*, int64_t, R, T*, int64_t)) {
  // With nothing to add, C stays as it is only if beta is 1. Any other beta goes on, since C must
  // still be scaled.
  if (n <= 0 || ((alpha == R(0) || k <= 0) && beta == R(1))) return;
  // syrk takes the plain transpose even for a complex T; only herk, where R differs from T,
  // conjugates.
  constexpr char transposed = std::is_same_v<T, R> ? 'T' : 'C';
  const bool upper = orvo::upper(uplo) == 'U', plain = orvo::upper(trans) == 'N';
  const slices<T> rows{a, lda, plain};
  // The block of C starts on the diagonal: r.first = 3 and ldc = 10 give offset 33, row 3 of
  // column 3.
  const auto triangle = [=](range r) {
    kernel(uplo, trans, r.size(), k, alpha, rows.at(r.first), lda, beta, c + r.first * (ldc + 1), ldc);
  };
  const auto rectangle = [=](product<T>* multiply, range r, range s) {
    if (r.empty()) return;
    multiply(trans, plain ? transposed : 'N', r.size(), s.size(), k, alpha, rows.at(r.first), lda, rows.at(s.first),
             lda, beta, c + r.first + s.first * ldc, ldc);
  };

  const int64_t budget = orvo::thread_budget(ORVO_DOMAIN_BLAS);
  using enum rank_k_scheme_v1;
  rank_k_scheme_v1 scheme = syrk_scheme_v1<T>(orvo_serv_cpu_detect(), orvo::reproduces_before_avx(), n, k, budget);
  // Real types only: syrk_by_depth calls the syrk kernel, which does not conjugate and would be
  // wrong for herk.
  if constexpr (!orvo::is_complex<T>)
    if (scheme == depth) {
      if (syrk_by_depth(uplo, trans, n, k, alpha, rows, beta, c, ldc, budget)) return;
      // No memory for the results. Pairs cut n into two blocks a thread, so this asks for 4
      // columns a block on average: with a budget of 16, n = 127 runs alone and 128 in pairs.
      scheme = n < 8 * budget ? alone : pairs;
    }
  run_scheme(operation{triangle, rectangle}, scheme, upper, n, budget);
}

/// syr2k, or her2k when R is the real type of a complex T
template <class T, class R>
void rank_2k(char uplo, char trans, int64_t n, int64_t k, T alpha, const T* a, int64_t lda, const T* b, int64_t ldb,
             R beta, T* c, int64_t ldc,
             void (*kernel)(char, char, int64_t, int64_t, T, const T*, int64_t, const T*, int64_t, R, T*, int64_t)) {
  if (n <= 0 || ((alpha == T(0) || k <= 0) && beta == R(1))) return;
  // True for a complex syr2k as well: the type of beta tells it from her2k.
  constexpr bool symmetric = std::is_same_v<T, R>;
  const bool upper = orvo::upper(uplo) == 'U', plain = orvo::upper(trans) == 'N';
  const slices<T> rows_a{a, lda, plain}, rows_b{b, ldb, plain};
  const auto triangle = [=](range r) {
    kernel(uplo, trans, r.size(), k, alpha, rows_a.at(r.first), lda, rows_b.at(r.first), ldb, beta,
           c + r.first * (ldc + 1), ldc);
  };
  const auto rectangle = [=](product<T>* multiply, range r, range s) {
    if (r.empty()) return;
    const char second = !plain ? 'N' : symmetric ? 'T' : 'C';
    T* block = c + r.first + s.first * ldc;
    // beta goes into the first product alone. The second adds to its outcome with factor 1 and so
    // must come after it.
    multiply(trans, second, r.size(), s.size(), k, alpha, rows_a.at(r.first), lda, rows_b.at(s.first), ldb, beta, block,
             ldc);
    // A and B change places. For her2k this term is the mirror image of the first, which needs the
    // conjugate factor: 2 - 3i where alpha is 2 + 3i.
    multiply(trans, second, r.size(), s.size(), k, symmetric ? alpha : orvo::conjugate(alpha), rows_b.at(r.first), ldb,
             rows_a.at(s.first), lda, T(1), block, ldc);
  };

  const int64_t budget = orvo::thread_budget(ORVO_DOMAIN_BLAS);

  const rank_k_scheme_v1 scheme =
      syr2k_scheme_v1<T>(orvo_serv_cpu_detect(), orvo::reproduces_any_or_avx(), upper, plain, n, k, budget);
  run_scheme(operation{triangle, rectangle}, scheme, upper, n, budget);
}

}  // namespace

// Each thread takes one range of columns, with its diagonal block and the rectangle beside it; no
// scheme is chosen. k <= 0 is not turned away, as C may still need scaling.
template <class T>
void orvo_blas_gemmt_omp_driver_v1(char uplo, char transa, char transb, int64_t n, int64_t k, T alpha, const T* a,
                                   int64_t lda, const T* b, int64_t ldb, T beta, T* c, int64_t ldc) {
  if (n <= 0) return;
  const bool upper = orvo::upper(uplo) == 'U';
  // Columns of op(B) lie as rows of op(A) do in the opposite case, hence the inverted flag: for a
  // plain B with ldb 10, at(3) is b + 30.
  const slices<T> rows{a, lda, orvo::upper(transa) == 'N'}, columns{b, ldb, orvo::upper(transb) != 'N'};
  const auto triangle = [=](range r) {
    orvo_blas_xgemmt(uplo, transa, transb, r.size(), k, alpha, rows.at(r.first), lda, columns.at(r.first), ldb, beta,
                     c + r.first * (ldc + 1), ldc);
  };
  const auto rectangle = [=](product<T>* multiply, range r, range s) {
    if (r.empty()) return;
    multiply(transa, transb, r.size(), s.size(), k, alpha, rows.at(r.first), lda, columns.at(s.first), ldb, beta,
             c + r.first + s.first * ldc, ldc);
  };
  orvo::run_team(orvo::thread_budget(ORVO_DOMAIN_BLAS), [&](int64_t thread, int64_t team) {
    update_columns(operation{triangle, rectangle}, upper, n, orvo::split_triangle(upper, n, team, thread));
  });
}

template <class T>
void orvo_blas_syrk_omp_driver_v1(char uplo, char trans, int64_t n, int64_t k, T alpha, const T* a, int64_t lda, T beta,
                                  T* c, int64_t ldc) {
  rank_k<T, T>(uplo, trans, n, k, alpha, a, lda, beta, c, ldc, orvo_blas_xsyrk);
}

template <class T>
void orvo_blas_herk_omp_driver_v1(char uplo, char trans, int64_t n, int64_t k, real_of<T> alpha, const T* a,
                                  int64_t lda, real_of<T> beta, T* c, int64_t ldc) {
  // The real R makes rank_k choose 'C' for the second factor. alpha and beta are real too, since a
  // complex one would spoil the Hermitian form.
  rank_k<T, real_of<T>>(uplo, trans, n, k, alpha, a, lda, beta, c, ldc, orvo_blas_xherk);
}

template <class T>
void orvo_blas_syr2k_omp_driver_v1(char uplo, char trans, int64_t n, int64_t k, T alpha, const T* a, int64_t lda,
                                   const T* b, int64_t ldb, T beta, T* c, int64_t ldc) {
  rank_2k<T, T>(uplo, trans, n, k, alpha, a, lda, b, ldb, beta, c, ldc, orvo_blas_xsyr2k);
}

template <class T>
void orvo_blas_her2k_omp_driver_v1(char uplo, char trans, int64_t n, int64_t k, T alpha, const T* a, int64_t lda,
                                   const T* b, int64_t ldb, real_of<T> beta, T* c, int64_t ldc) {
  rank_2k<T, real_of<T>>(uplo, trans, n, k, alpha, a, lda, b, ldb, beta, c, ldc, orvo_blas_xher2k);
}

#define INSTANTIATE(p, T)                                                                                            \
  template void orvo_blas_gemmt_omp_driver_v1(char, char, char, int64_t, int64_t, T, const T*, int64_t, const T*,    \
                                              int64_t, T, T*, int64_t);                                              \
  template void orvo_blas_syrk_omp_driver_v1(char, char, int64_t, int64_t, T, const T*, int64_t, T, T*, int64_t);    \
  template void orvo_blas_syr2k_omp_driver_v1(char, char, int64_t, int64_t, T, const T*, int64_t, const T*, int64_t, \
                                              T, T*, int64_t);
// Kept apart because these drivers take real factors and are instantiated for complex types alone.
#define INSTANTIATE_HERMITIAN(p, T)                                                                                   \
  template void orvo_blas_herk_omp_driver_v1(char, char, int64_t, int64_t, real_of<T>, const T*, int64_t, real_of<T>, \
                                             T*, int64_t);                                                            \
  template void orvo_blas_her2k_omp_driver_v1(char, char, int64_t, int64_t, T, const T*, int64_t, const T*, int64_t,  \
                                              real_of<T>, T*, int64_t);
ORVO_FOR_EACH_PRECISION(INSTANTIATE)
ORVO_FOR_EACH_COMPLEX(INSTANTIATE_HERMITIAN)
