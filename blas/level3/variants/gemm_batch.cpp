// Many independent products in one call, as whole products or in columns
#include "blas/level3/variants/gemm_batch.hpp"

#include <algorithm>
#include <atomic>

#include "blas/level3/gemm/gemm.hpp"
#include "blas/level3/level3.hpp"
#include "blas/level3/speed.hpp"
#include "blas/level3/split.hpp"
#include "core/blas/gemm/gemm_blocked.hpp"
#include "core/blas/level3.hpp"
#include "core/blas/refused.hpp"
#include "core/prefetch.hpp"
#include "core/serv/work_buffer.hpp"
#include "orvo/blas.h"
#include "orvo/serv.h"

template <class T>
using gemm_function = void(char, char, int64_t, int64_t, int64_t, T, const T*, int64_t, const T*, int64_t, T, T*,
                           int64_t);

/// I is the type of the caller's integers.
template <class T, class I>
struct gemm_batch {
  const char *transa, *transb;
  const I *m, *n, *k;
  const T* alpha;
  const T* const* a;
  const I* lda;
  const T* const* b;
  const I* ldb;
  const T* beta;
  T* const* c;
  const I* ldc;
  int64_t groups;
  const I* group_size;

  double work(int64_t g) const { return static_cast<double>(m[g]) * n[g] * k[g]; }
  /// The products of group g that have a result
  int64_t count(int64_t g) const { return m[g] > 0 && n[g] > 0 && group_size[g] > 0 ? group_size[g] : 0; }
  /// Into how many column pieces each product of group g is cut; one that the kernel refuses stays whole
  int64_t pieces(const gemm_batch_weight& weight, int64_t threads, int64_t g) const {
    if (orvo::refused_by_gemm(transa[g], transb[g], m[g], n[g], k[g], lda[g], ldb[g], ldc[g])) return 1;
    return gemm_batch_pieces(weight, threads, work(g), n[g]);
  }
  /// Small matrices end before the processor has noticed that they are read one after the other. So those of the next
  /// product are fetched during this one.
  void fetch(int64_t g, int64_t product) const {
    const auto fetch_matrix = [](const T* x, int64_t ld, int64_t columns) {
      constexpr int64_t line = 64 / sizeof(T);
      const int64_t size = ld * columns;
      if (size <= 128 * line)
        for (int64_t i = 0; i < size; i += line) orvo::prefetch(x + i);
    };
    fetch_matrix(a[product], lda[g], orvo::upper(transa[g]) == 'N' ? k[g] : m[g]);
    fetch_matrix(b[product], ldb[g], orvo::upper(transb[g]) == 'N' ? n[g] : k[g]);
    fetch_matrix(c[product], ldc[g], n[g]);
  }
  /// Products of group g that have one B: it is packed once for all. False, and nothing done, otherwise,
  /// and where the core's packed kernel doesn't win.
  bool multiply_with_one_b(int64_t g, orvo::range products) const {
    constexpr int64_t largest = (1 << 20) / sizeof(T);  // packing a larger B hardly counts
    const T* const common = b[products.first];
    if (products.size() < 2 ||
        std::any_of(b + products.first + 1, b + products.last, [=](auto* x) { return x != common; }))
      return false;
    if (orvo::refused_by_gemm(transa[g], transb[g], m[g], n[g], k[g], lda[g], ldb[g], ldc[g])) return false;
    auto product = orvo::choose_gemm_in_blocks<T>(orvo::gemm_part::all, transa[g], transb[g], m[g], n[g], k[g],
                                                  alpha[g], nullptr, lda[g], common, ldb[g], beta[g]);
    if (!product || product->panels_of_b(n[g], k[g]) > largest) return false;
    const orvo::work_buffer<T> panels(product->panels_of_b(n[g], k[g]));
    if (!panels) return false;
    product->pack_b(n[g], k[g], panels.data());
    for (int64_t i = products.first; i < products.last; ++i) {
      product->a.source.x = a[i];
      product->multiply({0, m[g]}, {0, n[g]}, {0, k[g]}, beta[g], c[i], ldc[g]);
    }
    return true;
  }
  /// Some columns of C of one product of group g
  void multiply(gemm_function<T>* gemm, int64_t g, int64_t product, orvo::range columns) const {
    const int64_t b_step = orvo::upper(transb[g]) == 'N' ? ldb[g] : 1;
    gemm(transa[g], transb[g], m[g], columns.size(), k[g], alpha[g], a[product], lda[g],
         b[product] + columns.first * b_step, ldb[g], beta[g], c[product] + columns.first * ldc[g], ldc[g]);
  }
};

/// `threaded` computes a product that is alone, `sequential` each of many.
template <class T, class I>
static void gemm_batch_internal(const gemm_batch<T, I>& batch, gemm_function<T>* threaded,
                                gemm_function<T>* sequential) {
  if (batch.groups == 1 && batch.group_size[0] == 1) return batch.multiply(threaded, 0, 0, {0, batch.n[0]});

  if (batch.groups < 1) return;

  gemm_batch_weight weight;
  for (int64_t g = 0; g < batch.groups; ++g) weight.add(batch.work(g), batch.count(g));
  const double multiply_adds = 64.0 * static_cast<double>(weight.length);
  const int64_t threads = orvo::thread_budget(ORVO_DOMAIN_BLAS, level3_microseconds<T>(gemm_speed, multiply_adds));
  std::atomic<int64_t> taken{0};  // pieces beyond those with which the threads begin
  orvo::run_team(threads, [&](int64_t thread, int64_t team) {
    // The pieces that a thread gets follow each other, so it goes through the groups once.
    int64_t g = 0, product = 0, start = 0;  // the first product of group g, and where it begins
    for (int64_t p = thread; p < gemm_batch_piece_count(team);
         p = team + taken.fetch_add(1, std::memory_order_relaxed)) {
      const orvo::range piece = gemm_batch_piece(weight.length, team, p);
      while (g < batch.groups) {
        const int64_t n = batch.n[g], pieces = batch.pieces(weight, threads, g);
        const int64_t length = weight.length_of(batch.work(g) / pieces), tasks = batch.count(g) * pieces;
        const orvo::range own = gemm_batch_tasks(piece, start, length, tasks);
        const bool done = pieces == 1 && !own.empty() && sequential == orvo_blas_xgemm<T> &&
                          batch.multiply_with_one_b(g, {product + own.first, product + own.last});
        for (int64_t task = done ? own.last : own.first; task < own.last; ++task) {
          if (pieces == 1 && task + 1 < own.last) batch.fetch(g, product + task + 1);
          batch.multiply(sequential, g, product + task / pieces,
                         gemm_partition_1d(n, pieces, task % pieces, divide_even, 1));
        }
        if (start + length * tasks > piece.last) break;
        start += length * tasks;
        product += std::max<int64_t>(batch.group_size[g++], 0);
      }
    }
  });
}

#define EXPORT(name, T, threaded, sequential)                                                                          \
  void orvo_blas_##name##_batch(const char* transa, const char* transb, const void* m, const void* n, const void* k,   \
                                const T* alpha, const T* const* a, const void* lda, const T* const* b,                 \
                                const void* ldb, const T* beta, T* const* c, const void* ldc, const void* group_count, \
                                const void* group_size, int32_t int32) {                                               \
    const auto run = [&]<class I>(I) {                                                                                 \
      const auto integers = [](const void* x) { return static_cast<const I*>(x); };                                    \
      gemm_batch_internal<T, I>({transa, transb, integers(m), integers(n), integers(k), alpha, a, integers(lda), b,    \
                                 integers(ldb), beta, c, integers(ldc), *integers(group_count), integers(group_size)}, \
                                threaded, sequential);                                                                 \
    };                                                                                                                 \
    if (int32) return run(int32_t());                                                                                  \
    run(int64_t());                                                                                                    \
  }
#define EXPORT_GEMM(p, T) EXPORT(p##gemm, T, orvo_blas_gemm, orvo_blas_xgemm)
#define EXPORT_GEMM3M(p, T) EXPORT(p##gemm3m, T, orvo_blas_gemm3m, orvo_blas_xgemm3m)
ORVO_FOR_EACH_PRECISION(EXPORT_GEMM)
ORVO_FOR_EACH_COMPLEX(EXPORT_GEMM3M)
