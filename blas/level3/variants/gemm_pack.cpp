// Products with an operand that was packed before (core/blas/gemm/gemm_pack.hpp has the two forms). A plain one goes to
// the general product. One in panels is multiplied as it lies: a task for each tile of C and layer of the depth. Each
// task packs its part of the other operand for itself: panels packed in common would have to travel between the cores.
#include "core/blas/gemm/gemm_pack.hpp"

#include <new>

#include "blas/level3/gemm/gemm.hpp"
#include "blas/level3/layered_product.hpp"
#include "blas/level3/shared_panel.hpp"
#include "blas/level3/speed.hpp"
#include "blas/level3/variants/gemm_pack_plan.hpp"
#include "core/blas/gemm/gemm_blocked.hpp"
#include "core/blas/level3.hpp"
#include "core/blas/refused.hpp"
#include "core/serv/work_buffer.hpp"
#include "orvo/blas.h"
#include "orvo/serv.h"

using orvo::nth_block;
using orvo::range;
using orvo::upper;

namespace {

// --- pack

template <class T>
void orvo_blas_gemm_pack(char identifier, char trans, const gemm_shape& shape, T alpha, const T* x, int64_t ldx,
                         T* packed) {
  // With any other identifier, `packed` stays as it was.
  const bool is_a = upper(identifier) == 'A';
  if (!is_a && upper(identifier) != 'B') return;
  // Without a kernel of this interface the operand gets the plain form. So does a small product:
  // 100 x 100 x 100 is 1e6 multiply-adds, below the 6e6 from which panels pay, but 200 x 200 x 200
  // is 8e6.
  const auto* const kernel = orvo_blas_get_kernel_api_version() == 2 ? orvo::choose_gemm_kernel<T>() : nullptr;
  if (!kernel || !gemm_pack_takes_panels<T>(is_a, shape, kernel->rows))
    return orvo_blas_xgemm_pack(identifier, trans, shape.m, shape.n, shape.k, alpha, x, ldx, packed);

  // A is cut into strips of rows and B into strips of columns, as wide as the kernel takes them.
  const int64_t extent = is_a ? shape.m : shape.n, strip = is_a ? kernel->rows : kernel->columns;
  // The header lies at the start of the caller's memory and tells the compute call how to read the
  // rest. Alpha is only noted here and not multiplied into the panels; the compute call applies
  // it. The last strip is filled up: 100 rows in strips of 16 take the room of 112.
  const auto& header = *new (packed) orvo_blas_panels_header{
      .tiling = gemm_pack_partition_v2(shape, *kernel, orvo::largest_budget(ORVO_DOMAIN_BLAS)),
      .padded_extent = orvo::round_up(extent, strip),
      .strip = strip,
      .alpha = alpha,
      .operand = is_a ? 0 : 1};
  // Counted in elements, so the size of the header has to be a multiple of that of T.
  T* const panels = packed + sizeof header / sizeof(T);
  const auto source =
      is_a ? orvo::gemm_source<T>::rows_of(x, ldx, trans) : orvo::gemm_source<T>::columns_of(x, ldx, trans);
  // The depth is cut into blocks of block_k, which lie one after the other, each with all its
  // strips. operand::in_matrices relies on this order.
  orvo::pack_in_panels(is_a ? kernel->pack_a : kernel->pack_b, source, extent, header.padded_extent, shape.k,
                       header.tiling.block_k, panels);
}

// --- compute

/// An operand of a product. If it was packed in the plain form, this is the matrix behind the header.
template <class T>
struct operand {
  // For a packed operand this becomes 'N', because the letter 'P' means nothing to the kernels and
  // checks that get it later.
  char trans;
  const T* data;
  int64_t ld;
  T alpha = 1;                                      // a factor of the product
  const orvo_blas_panels_header* panels = nullptr;  // not null: `data` is the first, `trans` and `ld` only pass checks

  // `rows` are those of the operand when it isn't transposed: m for A, k for B. `packed_ld`
  // selects the field of the plain header that holds this operand's leading dimension.
  operand(char letter, const T* x, int64_t ldx, int64_t rows, int64_t orvo_blas_pack_header::*packed_ld)
      : trans(letter), data(x), ld(ldx) {
    if (upper(letter) != 'P') return;
    trans = 'N';
    const auto& header = *reinterpret_cast<const orvo_blas_pack_header*>(x);
    // The form is read before it is known which header this is, so both kinds must keep it in the
    // same place.
    if (header.form == orvo_blas_pack_form::panels) {
      panels = reinterpret_cast<const orvo_blas_panels_header*>(x);
      alpha = static_cast<T>(panels->alpha);
      data += sizeof *panels / sizeof(T);
      // The smallest leading dimension that the argument check accepts for an untransposed matrix
      // of so many rows.
      ld = std::max<int64_t>(rows, 1);
    } else {
      alpha = static_cast<T>(header.alpha);
      data += header.offset;
      ld = header.*packed_ld;
    }
  }
  // A plain operand suits every kernel, since it is packed only during the product.
  bool suits(int64_t strip) const { return !panels || panels->strip == strip; }
  // The number of the strip that begins at `first`. A plain operand counts as a single strip,
  // number 0.
  int64_t strip_at(int64_t first) const { return panels ? first / panels->strip : 0; }

  // Panels go to the kernel as they lie, and `source` is then ignored; a plain operand is
  // described by it and packed by each task.
  orvo::gemm_operand<T> for_kernel(const orvo::gemm_source<T>& source) const {
    if (panels) return {.panels = data, .padded_extent = panels->padded_extent};
    return {source};
  }

  /// Runs body(extent, depth, trans, x, ld) for each plain matrix in it: for itself, or for the strips of its panels,
  /// which have their columns or rows in memory one after the other.
  template <class Body>
  void in_matrices(int64_t extent, int64_t k, Body&& body) const {
    // A strip of A holds its rows side by side for each step of the depth, which is a matrix
    // stored by columns, so 'N'. A strip of B holds its columns that way, so it is a transposed
    // matrix. With strips of 8, a padded extent of 104 and full blocks of 256, the strip from row
    // 16 in the second block begins at 256 * 104 + 16 * 256 = 30720. A last strip with fewer rows
    // still has the full strip as its leading dimension.
    if (!panels) return body(range{0, extent}, range{0, k}, trans, data, ld);
    orvo::in_blocks({0, k}, panels->tiling.block_k, [&](range depth) {
      orvo::in_blocks({0, extent}, panels->strip, [&](range strip) {
        body(strip, depth, panels->operand == 0 ? 'N' : 'T',
             data + depth.first * panels->padded_extent + strip.first * depth.size(), panels->strip);
      });
    });
  }
};

// Multiplies panels that fit the present kernel. C is cut into tiles and, where it is too small
// for the team, the depth into layers too. Each layer makes its own sum for a tile, and the sums
// are added in a second pass.
template <class T>
void gemm_omp_compute_driver_v2(const gemm_shape& s, const orvo::gemm_kernel<T>& kernel, T alpha, const operand<T>& a,
                                const operand<T>& b, T beta, T* c, int64_t ldc) {
  const double microseconds = level3_microseconds<T>(gemm_speed, static_cast<double>(s.m) * s.n * s.k);
  const int64_t budget = orvo::thread_budget(ORVO_DOMAIN_BLAS, microseconds);
  const int64_t threads = gemm_num_threads<T>(orvo_serv_cpu_detect(), budget, s);
  // The tiles follow from the threads of this call, not from those assumed at packing. The depth
  // of a block has to be the one in the panels. tile_k is a multiple of it, so each layer begins
  // where a block of the panels begins.
  orvo_blas_pack_tiling tiling = gemm_pack_partition_v2(s, kernel, threads);
  const orvo::gemm_in_blocks<T> product{kernel,
                                        {tiling.block_m, tiling.block_n, tiling.block_k},
                                        a.for_kernel(orvo::gemm_source<T>::rows_of(a.data, a.ld, a.trans)),
                                        b.for_kernel(orvo::gemm_source<T>::columns_of(b.data, b.ld, b.trans)),
                                        alpha};
  const level3_call<T> call({blas_op::gemm, nullptr, nullptr, nullptr, &a.trans, &b.trans, alpha, beta}, {}, {},
                            orvo_blas_describe_plain(c, s.m, s.n, ldc, 0), budget);
  layered_product<T> layered{call, orvo::ceil_div(s.k, tiling.tile_k), s.m};
  orvo::work_buffer<T> partial;
  // Tasks of different layers work on the same tile of C at the same time, so they can't all write
  // to C itself.
  if (layered.layers > 1) {
    partial = orvo::work_buffer<T>(layered.partial_size(), 4096);
    layered.partial = partial.data();
    if (!partial) {  // each task takes the whole depth
      orvo::warn_no_memory<T>("GEMM");
      layered.layers = 1;
      tiling.tile_k = s.k;
    }
  }

  // Tasks count down the tiles of a column first, then across the columns, then through the
  // layers. With 4 tiles down, 2 across and 2 layers there are 16 tasks, and task 13 has tile 1
  // down (13 % 4), tile 1 across (13 % 8 / 4) and layer 1 (13 / 8).
  const int64_t down = orvo::ceil_div(s.m, tiling.tile_m);
  const int64_t tiles = down * orvo::ceil_div(s.n, tiling.tile_n);
  const int64_t tasks = tiles * layered.layers;
  orvo::run_team(std::min(threads, tasks), [&](int64_t thread, int64_t team) {
    // Both passes deal the tasks in the same fixed way, every team-th one to a thread.
    const auto for_own_tasks = [&](auto&& body) {
      for (int64_t t = thread; t < tasks; t += team)
        body(nth_block(s.m, tiling.tile_m, t % down), nth_block(s.n, tiling.tile_n, t % tiles / down), t / tiles);
    };
    // Only layer 0 brings in beta, so the old C counts once. The other layers start from zero,
    // whatever their memory held.
    for_own_tasks([&](range rows, range columns, int64_t layer) {
      const auto target = layered.target(rows, columns, layer);
      product.multiply(rows, columns, nth_block(s.k, tiling.tile_k, layer), layer > 0 ? T(0) : beta, target.base,
                       target.ld);
    });
    // The layers of a tile may come from different threads, so no sum is added before all are
    // complete. With one layer there is nothing to add.
    if (layered.layers == 1) return;
    orvo::team_barrier(team);
    for_own_tasks([&](range rows, range columns, int64_t layer) { layered.add(rows, columns, layer); });
  });
}

/// The same for panels that were packed for other kernels than this processor or reproducibility mode has now: each
/// strip is a small matrix.
template <class T>
void multiply_strips(const gemm_shape& s, T alpha, const operand<T>& a, const operand<T>& b, T beta, T* c,
                     int64_t ldc) {
  const int64_t threads = gemm_num_threads<T>(orvo_serv_cpu_detect(), orvo::thread_budget(ORVO_DOMAIN_BLAS), s);
  orvo::run_team(threads, [&](int64_t thread, int64_t team) {
    // Every thread walks through all pairs of strips and computes those whose numbers add up to
    // its own, modulo the team: strips 2 and 3 in a team of 4 go to thread 1. A pair has the same
    // thread at every depth, so no two threads write to the same part of C.
    a.in_matrices(s.m, s.k, [&](range rows, range depth_a, char transa, const T* x, int64_t ldx) {
      b.in_matrices(s.n, s.k, [&](range columns, range depth_b, char transb, const T* y, int64_t ldy) {
        // The operands may be cut at different depths. Blocks of 256 in A and 384 in B, with k =
        // 600, give the parts 0-256, 256-384, 384-512 and 512-600.
        const range depth = orvo::overlap(depth_a, depth_b);
        if (depth.empty() || (a.strip_at(rows.first) + b.strip_at(columns.first)) % team != thread) return;
        // x and y begin at the depth of their own block, so only the distance from there is
        // skipped.
        const auto a_part = orvo::gemm_source<T>::rows_of(x, ldx, transa).from(0, depth.first - depth_a.first);
        const auto b_part = orvo::gemm_source<T>::columns_of(y, ldy, transb).from(0, depth.first - depth_b.first);
        // The part at depth 0 comes first for each pair of strips and applies beta; the later ones
        // add to its result.
        orvo_blas_xgemm(transa, transb, rows.size(), columns.size(), depth.size(), alpha, a_part.x, ldx, b_part.x, ldy,
                        depth.first == 0 ? beta : T(1), c + rows.first + columns.first * ldc, ldc);
      });
    });
  });
}

// Reads the headers, if there are any, and selects the path: the general product, the panels as
// they lie, or strip by strip.
template <class T>
void orvo_blas_gemm_compute(char transa, char transb, const gemm_shape& s, const T* x, int64_t ldx, const T* y,
                            int64_t ldy, T beta, T* c, int64_t ldc) {
  if (s.m < 1 || s.n < 1) return;
  const operand<T> a(transa, x, ldx, s.m, &orvo_blas_pack_header::lda);
  const operand<T> b(transb, y, ldy, s.k, &orvo_blas_pack_header::ldb);
  // The compute call has no alpha of its own; each packed operand brings the one it was packed
  // with, and a plain one counts as 1.
  const T alpha = a.alpha * b.alpha;
  // Panels get into the general product only when k < 1, which leaves just beta to apply, or when
  // the arguments are refused. In neither case are they read as a matrix.
  if ((!a.panels && !b.panels) || s.k < 1 || orvo::refused_by_gemm(a.trans, b.trans, s.m, s.n, s.k, a.ld, b.ld, ldc))
    return orvo_blas_gemm(a.trans, b.trans, s.m, s.n, s.k, alpha, a.data, a.ld, b.data, b.ld, beta, c, ldc);
  // The kernel is chosen anew, and one with other strip widths than the panels can't read them. An
  // alpha of zero takes the path by strips too.
  const auto* const kernel = orvo::choose_gemm_kernel<T>();
  if (kernel && alpha != T(0) && a.suits(kernel->rows) && b.suits(kernel->columns))
    gemm_omp_compute_driver_v2(s, *kernel, alpha, a, b, beta, c, ldc);
  else
    multiply_strips(s, alpha, a, b, beta, c, ldc);
}

}  // namespace

// When packing, a null `trans` stands for 'N'. The compute call needs both letters, with 'P' for
// an operand that was packed.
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
