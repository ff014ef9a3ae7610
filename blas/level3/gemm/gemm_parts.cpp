// The product where threads are best off with the core's own packed kernels: one part of C for each, as equal as its
// tiles allow. Parts packed in common would have to travel between the cores, which takes longer than packing them
// twice.
//
// A thread that is done helps a slower one (services/shared_lines.hpp): it takes over some rows of its part, or some
// columns if the part is wide. The steps are the blocks of the depth, for one block of columns after the other.
#include "blas/level3/gemm/gemm.hpp"
#include "blas/level3/gemm/gemm_grid.hpp"
#include "core/blas/gemm/gemmger.hpp"

using orvo::line_plan;
using orvo::line_task;
using orvo::range;

template <class T>
bool omp_parallel_parts(const level3_call<T>& own, const orvo::gemm_kernel<T>& kernel, const orvo::gemm_operand<T>& a,
                        const orvo::gemm_operand<T>& b, int64_t k) {
  const auto& c = own.c;
  const T beta = own.params.beta;
  const gemm_parts parts(own.info.num_threads, c.rows, c.cols, k, kernel.rows, kernel.columns);
  const int64_t height = parts.rows(0).size(), width = parts.columns(0).size();  // of the largest part
  // In multiply-adds of real numbers on each thread: below, all are done before anyone could help.
  constexpr double worth_sharing = 2e6;
  const double work = (orvo::is_complex<T> ? 4.0 : 1.0) * height * width * k;
  if (work < worth_sharing || std::min({height, width, k}) < 8) return false;

  // A thread takes one block of the product at a time: that is what it packs, and what there is room for.
  constexpr int64_t taken_bytes = 128 << 10;
  orvo::gemm_blocks sizes = orvo::choose_gemm_blocks(kernel, height, width, k);
  const int64_t taken = taken_bytes / sizeof(T) / sizes.depth;
  const bool is_wide = height <= 2 * sizes.rows && width > 2 * height;
  if (is_wide) {
    sizes.rows = orvo::round_up(height, kernel.rows);
    sizes.columns = orvo::round_up(taken, kernel.columns);
  } else {
    sizes.rows = orvo::round_up(taken, kernel.rows);
  }
  const orvo::gemm_in_blocks<T> product{kernel, sizes, a, b, own.params.alpha};
  orvo::packed_blocks<T> packed(product);
  // C(i, j) = alpha A(i, l) B(l, j) + C(i, j)
  const auto multiply = [&](range i, range j, int64_t l) {
    T* const block = c.base + i.first + j.first * c.ld;
    if (l == 0 && beta != T(0)) orvo_blas_gemm_mscale(i.size(), j.size(), beta, block, c.ld);
    packed.multiply(i, j, orvo::nth_block(k, sizes.depth, l), {.c = block, .ld = c.ld, .add = l > 0 || beta != T(0)});
  };

  const int64_t depth_steps = orvo::ceil_div(k, sizes.depth);
  if (is_wide) {
    const line_plan plan{depth_steps, kernel.columns, sizes.columns};
    const auto columns_of = [&](int64_t t) { return parts.columns(t); };
    orvo::work_off(own.shares, own.info.thread_id, plan, columns_of,
                   [&](const line_task& task) { multiply(parts.rows(task.origin), task.lines, task.step); });
  } else {
    const int64_t column_blocks = orvo::ceil_div(width, sizes.columns);
    const line_plan plan{depth_steps * column_blocks, kernel.rows, sizes.rows};
    const auto rows_of = [&](int64_t t) { return parts.rows(t); };
    orvo::work_off(own.shares, own.info.thread_id, plan, rows_of, [&](const line_task& task) {
      const range columns = parts.columns(task.origin);
      const range j = orvo::nth_block(columns.size(), sizes.columns, task.step / depth_steps);
      multiply(task.lines, j.moved_by(columns.first), task.step % depth_steps);
    });
  }
  return true;
}

#define INSTANTIATE(p, T)                                                                                            \
  template bool omp_parallel_parts(const level3_call<T>&, const orvo::gemm_kernel<T>&, const orvo::gemm_operand<T>&, \
                                   const orvo::gemm_operand<T>&, int64_t);
ORVO_FOR_EACH_PRECISION(INSTANTIATE)
