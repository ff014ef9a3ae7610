// Products whose depth is divided: each thread, or group of threads, takes a layer of it, and the results are added up.
#include "blas/level3/gemm/gemm.hpp"
#include "blas/level3/layered_product.hpp"
#include "blas/level3/shared_panel.hpp"
#include "blas/level3/split.hpp"
#include "blas/level3/traits.hpp"

using orvo::range;
using orvo::thread_group;

template <class T>
void omp_parallel_ksplit(level3_call<T>& own) {
  using traits = level3_traits<T>;
  const auto& [params, a, b, c, info, kernels, shares] = own;
  const thread_group team = orvo::first_group(info);

  // Thread t has block (i, j) of C and one layer of the depth.
  const int64_t blocks = info.grid_rows * info.grid_cols, layers = info.grid_depth;
  const int64_t i = team.member % info.grid_rows, j = team.member % blocks / info.grid_rows,
                layer = team.member / blocks;
  const range rows = gemm_partition_1d(c.rows, info.grid_rows, i, divide_even, 1);
  const range columns = gemm_partition_1d(c.cols, info.grid_cols, j, divide_even, 1);
  const range depth = orvo::split_remainder_first(a.cols, layers, layer);
  // Few rows lie close together: with room for more, wide partial matrices would take many times the memory they need.
  const int64_t ld = c.rows < traits::partial_ld_unit / 2
                         ? orvo::round_up(c.rows, 64 / sizeof(T))
                         : orvo::round_up(c.rows, traits::partial_ld_unit) + traits::partial_ld_extra;
  layered_product<T> product{own, layers, ld};
  if (layers == 1) return product.multiply(rows, columns, depth, 0);

  void*& memory = own.group_panels().memory;
  if (team.member == 0) memory = orvo_serv_allocate(product.partial_size() * sizeof(T), 4096);
  team.barrier();
  product.partial = static_cast<T*>(memory);
  if (!product.partial) {
    if (team.member != 0) return;
    orvo::warn_no_memory<T>("GEMM");
    return own.run_kernel();
  }
  const bool whole_layers = blocks == 1 && own.params.op == blas_op::gemm;
  if (!whole_layers || !product.multiply_together(orvo::gemm_part::all)) product.multiply(rows, columns, depth, layer);
  team.barrier();
  product.add(rows, columns, layer);
  team.barrier();
  if (team.member == 0) orvo_serv_deallocate(memory);
}

#define INSTANTIATE(p, T) template void omp_parallel_ksplit(level3_call<T>&);
ORVO_FOR_EACH_PRECISION(INSTANTIATE)
