// Products with an operand that was packed before (core/blas/gemm/gemm_pack.hpp has the two forms). A plain one goes to
// the general product. One in panels brings its own plan: a task for each tile of C and layer of the depth.
#include "core/blas/gemm/gemm_pack.hpp"

#include <new>

#include "blas/level3/gemm/gemm.hpp"
#include "blas/level3/layered_product.hpp"
#include "blas/level3/shared_panel.hpp"
#include "blas/level3/variants/gemm_pack_plan.hpp"
#include "core/blas/level3.hpp"
#include "core/blas/refused.hpp"
#include "core/serv/work_buffer.hpp"
#include "orvo/blas.h"
#include "orvo/serv.h"

using orvo::range;
using orvo::upper;

namespace {

/// Where row `first` of op(A), or column `first` of op(B), begins in the panel that has this range of the depth
template <class T>
T* panel_at(const orvo_blas_panels_header& header, range depth, int64_t first) {
  T* const panels = reinterpret_cast<T*>(const_cast<orvo_blas_panels_header*>(&header + 1));
  return panels + depth.first * header.padded_extent + first * depth.size();
}

/// The call in the core's records, with its kernels
template <class T>
level3_call<T> describe(const char& transa, const char& transb, const gemm_shape& s, T alpha, const T* a, int64_t lda,
                        const T* b, int64_t ldb, T beta, T* c, int64_t ldc, int64_t budget) {
  level3_call<T> call({blas_op::gemm, nullptr, nullptr, nullptr, &transa, &transb, alpha, beta},
                      orvo_blas_describe(a, s.m, s.k, lda, transa), orvo_blas_describe(b, s.k, s.n, ldb, transb),
                      orvo_blas_describe_plain(c, s.m, s.n, ldc, 0), budget);
  call.choose_kernels();
  return call;
}

// --- pack

template <class T>
void orvo_blas_gemm_pack(char identifier, char trans, const gemm_shape& shape, T alpha, const T* x, int64_t ldx,
                         T* packed) {
  const bool is_a = upper(identifier) == 'A';
  if (!is_a && upper(identifier) != 'B') return;
  if (orvo_blas_get_kernel_api_version() != 2 || std::min({shape.m, shape.n, shape.k}) < 1)
    return orvo_blas_xgemm_pack(identifier, trans, shape.m, shape.n, shape.k, alpha, x, ldx, packed);

  const level3_call<T> call = describe<T>(trans, trans, shape, alpha, x, ldx, x, ldx, T(1), nullptr, shape.m,
                                          orvo::largest_budget(ORVO_DOMAIN_BLAS));
  const orvo_blas_kernel_map& map = call.kernels.map;
  orvo_blas_gemm_buffers<T> sizes;
  orvo_blas_gemm_initialize_buffers(call.a, call.b, map, sizes);
  const int64_t extent = is_a ? shape.m : shape.n;
  const auto& header =
      *new (packed) orvo_blas_panels_header{.tiling = gemm_pack_partition_v2(shape, map, sizes, call.info.max_threads),
                                            .padded_extent = orvo::round_up(extent, is_a ? map.round_m : map.round_n),
                                            .operand = is_a ? 0 : 1};

  orvo::in_blocks({0, shape.k}, header.tiling.block_k, [&](range depth) {
    const auto panel = orvo_blas_describe_plain(panel_at<T>(header, depth, 0), depth.size(), extent, depth.size(), 0);
    if (is_a)
      call.kernels.copy_a(call.a.view(0, depth.first, extent, depth.size()), panel, alpha, 0);
    else
      call.kernels.copy_b(call.b.view(depth.first, 0, depth.size(), extent), panel, alpha, 0);
  });
}

// --- compute

/// An operand of a product, after a plain packed one has given way to the matrix in it
template <class T>
struct operand {
  char trans;
  const T* data;
  int64_t ld;
  const orvo_blas_panels_header* panels = nullptr;  // not null: `trans` and `ld` only pass the checks

  operand(char letter, const T* x, int64_t ldx, int64_t rows, int64_t orvo_blas_pack_header::*packed_ld)
      : trans(letter), data(x), ld(ldx) {
    if (upper(letter) != 'P') return;
    trans = 'N';
    const auto& header = *reinterpret_cast<const orvo_blas_pack_header*>(x);
    if (header.form == orvo_blas_pack_form::panels) {
      panels = reinterpret_cast<const orvo_blas_panels_header*>(x);
      ld = std::max<int64_t>(rows, 1);
    } else {
      data += header.offset;
      ld = header.*packed_ld;
    }
  }
};

/// One task: a tile of C in one layer, block after block. The kernel takes an operand that isn't packed where it lies.
template <class T>
void gemm_compute_task_v2(const layered_product<T>& product, const operand<T>& a, const operand<T>& b,
                          const orvo_blas_pack_tiling& tiling, range rows, range columns, range depth, int64_t layer) {
  const level3_call<T>& call = product.call;
  orvo::in_blocks(rows, tiling.block_m, [&](range i) {
    orvo::in_blocks(columns, tiling.block_n, [&](range j) {
      const auto c = product.target(i, j, layer);
      auto params = call.params;
      if (layer > 0) params.beta = T(0);
      orvo::in_blocks(depth, tiling.block_k, [&](range l) {
        // C(i, j) = A(i, l) B(l, j) + beta C(i, j)
        const auto a_block =
            a.panels ? orvo_blas_describe(panel_at<T>(*a.panels, l, i.first), i.size(), l.size(), l.size(), 'T')
                     : call.a.view(i.first, l.first, i.size(), l.size());
        const auto b_block =
            b.panels ? orvo_blas_describe(panel_at<T>(*b.panels, l, j.first), l.size(), j.size(), l.size(), 'N')
                     : call.b.view(l.first, j.first, l.size(), j.size());
        call.kernels.kernel(params, a_block, b_block, &c, nullptr, &call.kernels);
        params.beta = T(1);
      });
    });
  });
}

template <class T>
void gemm_omp_compute_driver_v2(const level3_call<T>& call, const operand<T>& a, const operand<T>& b) {
  const int64_t m = call.c.rows, n = call.c.cols, k = call.a.cols;
  orvo_blas_pack_tiling tiling = (b.panels ? b.panels : a.panels)->tiling;
  layered_product<T> product{call, orvo::ceil_div(k, tiling.tile_k), m};
  orvo::work_buffer<T> partial;
  if (product.layers > 1) {
    partial = orvo::work_buffer<T>(product.partial_size(), 4096);
    product.partial = partial.data();
    if (!partial) {  // each task takes the whole depth
      orvo::warn_no_memory<T>("GEMM");
      product.layers = 1;
      tiling.tile_k = k;
    }
  }

  const int64_t down = orvo::ceil_div(m, tiling.tile_m);
  const int64_t tiles = down * orvo::ceil_div(n, tiling.tile_n);
  const int64_t tasks = tiles * product.layers;
  const auto tile = [](int64_t total, int64_t size, int64_t i) {
    return range{i * size, std::min(total, (i + 1) * size)};
  };
  const int64_t threads = gemm_num_threads<T>(call.info.cpu_code, call.info.max_threads, {m, n, k});
  orvo::run_team(std::min(threads, tasks), [&](int64_t thread, int64_t team) {
    const auto for_own_tasks = [&](auto&& body) {
      for (int64_t t = thread; t < tasks; t += team)
        body(tile(m, tiling.tile_m, t % down), tile(n, tiling.tile_n, t % tiles / down), t / tiles);
    };
    for_own_tasks([&](range rows, range columns, int64_t layer) {
      gemm_compute_task_v2(product, a, b, tiling, rows, columns, tile(k, tiling.tile_k, layer), layer);
    });
    if (product.layers == 1) return;
    orvo::team_barrier(team);
    for_own_tasks([&](range rows, range columns, int64_t layer) { product.add(rows, columns, layer); });
  });
}

template <class T>
void orvo_blas_gemm_compute(char transa, char transb, const gemm_shape& s, const T* x, int64_t ldx, const T* y,
                            int64_t ldy, T beta, T* c, int64_t ldc) {
  if (s.m < 1 || s.n < 1) return;
  const operand<T> a(transa, x, ldx, s.m, &orvo_blas_pack_header::lda);
  const operand<T> b(transb, y, ldy, s.k, &orvo_blas_pack_header::ldb);
  const bool multiplies = s.k > 0 && !orvo::refused_by_gemm(a.trans, b.trans, s.m, s.n, s.k, a.ld, b.ld, ldc);
  if (multiplies && (a.panels || b.panels))
    gemm_omp_compute_driver_v2(describe(a.trans, b.trans, s, T(1), a.data, a.ld, b.data, b.ld, beta, c, ldc,
                                        orvo::thread_budget(ORVO_DOMAIN_BLAS)),
                               a, b);
  else
    orvo_blas_gemm(a.trans, b.trans, s.m, s.n, s.k, T(1), a.data, a.ld, b.data, b.ld, beta, c, ldc);
}

}  // namespace

#define EXPORT(p, T)                                                                                                 \
  void orvo_blas_##p##gemm_pack(const char* identifier, const char* trans, const int64_t* m, const int64_t* n,       \
                                const int64_t* k, const T* alpha, const T* x, const int64_t* ldx, T* packed) {       \
    orvo_blas_gemm_pack(*identifier, trans ? *trans : 'N', {*m, *n, *k}, *alpha, x, *ldx, packed);                   \
  }                                                                                                                  \
  void orvo_blas_##p##gemm_compute(const char* transa, const char* transb, const int64_t* m, const int64_t* n,       \
                                   const int64_t* k, const T* a, const int64_t* lda, const T* b, const int64_t* ldb, \
                                   const T* beta, T* c, const int64_t* ldc) {                                        \
    orvo_blas_gemm_compute(*transa, *transb, {*m, *n, *k}, a, *lda, b, *ldb, *beta, c, *ldc);                        \
  }
ORVO_FOR_EACH_REAL(EXPORT)
