/*
 * Multiplies without packing the operands: a plan cuts the product into a grid of row blocks,
 * column blocks and layers of the depth, and a team works off the parts. With several layers the
 * products go to partial results first, which are added in a second pass after a barrier.
 */
#include "blas/level3/gemm/gemm.hpp"
#include "blas/level3/layered_product.hpp"
#include "blas/level3/other_cores/gemm_nocopy_plan.hpp"
#include "core/serv/work_buffer.hpp"

using orvo::range;

template <class T>
void omp_driver_nocopy(const level3_call<T>& call) {
  const int64_t m = call.c.rows, n = call.c.cols, k = call.a.cols, threads = call.info.num_threads;
  level3_call<T> own = call;
  own.info.compute_mode = mode_no_copy;
  own.choose_kernels();

  gemm_nocopy_grid grid = gemm_nocopy_plan<T>(own.info.cpu_code, threads, m, n, k);
  layered_product<T> product{own, grid.depth, m};
  orvo::work_buffer<T> partial;
  if (grid.depth > 1) {
    partial = orvo::work_buffer<T>(product.partial_size(), 4096);
    product.partial = partial.data();
    // Without memory for partial results, a new plan leaves the depth whole.
    if (!partial) grid = gemm_nocopy_plan<T>(own.info.cpu_code, threads, m, n, k, false);
  }

  orvo::run_team(grid.parts(), [&](int64_t thread, int64_t team) {
    // A smaller team than planned takes several parts each.
    const auto for_own_parts = [&](auto&& body) {
      for (int64_t p = thread; p < grid.parts(); p += team) {
        // Rows run fastest, then columns, then layers. In a grid of 2 x 3 x 2, part 9 is row block
        // 1, column block 1, layer 1.
        const int64_t i = p % grid.rows, j = p / grid.rows % grid.cols, layer = p / (grid.rows * grid.cols);
        body(orvo::nth_block(m, grid.block_m, i), orvo::nth_block(n, grid.block_n, j), layer);
      }
    };
    for_own_parts([&](range rows, range columns, int64_t layer) {
      product.multiply(rows, columns, orvo::nth_block(k, grid.block_k, layer), layer);
    });
    if (grid.depth == 1) return;
    // Adding needs products that other threads have computed.
    orvo::team_barrier(team);
    for_own_parts([&](range rows, range columns, int64_t layer) { product.add(rows, columns, layer); });
  });
}

// Real precisions only, as in gemm_by_plan, which calls this under the same condition.
template void omp_driver_nocopy(const level3_call<float>&);
template void omp_driver_nocopy(const level3_call<double>&);
