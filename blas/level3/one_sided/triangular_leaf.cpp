#include <atomic>
#include <optional>

#include "blas/level3/one_sided/triangular.hpp"
#include "blas/level3/shared_panel.hpp"
#include "blas/level3/split.hpp"
#include "core/blas/gemm/gemm_blocked.hpp"
#include "core/lapack/auxiliary.hpp"
#include "core/serv/work_buffer.hpp"

using orvo::line_task;
using orvo::range;

namespace {

/// B = op(A) B with A on the left. The team packs one piece of op(A) after the other, and each thread multiplies its
/// own columns of B by it.
template <class T>
void multiply_together(const triangular_call<T>& own, const orvo::thread_group& team,
                       const orvo_blas_gemm_buffers<T>& shared, const orvo_blas_gemm_buffers<T>& mine) {
  const auto &a = own.a, &b = own.b;
  const auto& kernels = own.kernels;
  const auto rows_by_block = [&](range i, range r, bool on_diagonal) {
    const auto a_panel = team.pack_a(a.view(i.first, r.first, i.size(), r.size()), shared.a_panel, T(1), kernels);
    for_each_block({0, b.cols}, mine.panel_n, true, [&](range j) {
      const auto b_panel = mine.b_panel.view(0, 0, r.size(), j.size());
      const auto result = b.view(i.first, j.first, i.size(), j.size());
      kernels.copy_b(b.view(r.first, j.first, r.size(), j.size()), b_panel, T(1), 0);
      if (on_diagonal)
        kernels.triangle_piece(T(1), a_panel, b_panel, T(0), result, i.first - r.first);
      else
        kernels.block_kernel(T(1), a_panel, b_panel, T(1), result, nullptr);
    });
  };
  // Blocks of B, and the rows within a block, are overwritten only when nothing needs them any more.
  own.walk(!own.forward, [&](range r) {
    for_each_block(own.reached_from(r), shared.panel_m, true, [&](range i) { rows_by_block(i, r, false); });
    for_each_block(r, shared.panel_m, !own.forward, [&](range i) { rows_by_block(i, r, true); });
  });
}

template <class T>
void omp_leaf_worker(triangular_call<T> own) {
  const orvo::thread_group team = orvo::first_group(own.info);
  auto& shared = own.group_panels();
  orvo_blas_gemm_buffers<T> mine;
  std::atomic_ref<int32_t> failed = own.failed();
  const auto allocate = [&](orvo_blas_gemm_buffers<T>& buffers, int32_t kind) {
    orvo_blas_gemm_initialize_buffers(own.a, own.b, own.kernels.map, buffers);
    buffers.panel_kind = kind;
    buffers.allocate(buffers);
    if (!buffers.memory) failed = 1;
  };
  if (team.member == 0) allocate(shared, panel_of_a);
  allocate(mine, panel_of_b);
  team.barrier();
  if (failed) {
    if (team.member == 0) orvo::warn_no_memory<T>("TRMM");
    own.kernels.fallback(own.params, own.a, own.b, nullptr);
  } else {
    if (own.params.alpha != T(1)) own.kernels.scale_c(own.b, own.params.alpha);
    multiply_together(own, team, shared, mine);
  }
  mine.release(mine);
  team.barrier();
  if (team.member == 0) shared.release(shared);
}

/// Whether threads help each other (share_right_hand_sides). Small triangles are done before anyone could. With many
/// right-hand sides it is quicker to take some of them through the whole triangle than all of them through a block. The
/// multiply leaves the small triangles on the diagonal to OpenBLAS, which only in double precision costs no more than
/// is gained.
template <class T>
bool helps_each_other(const triangular_call<T>& own) {
  constexpr int64_t least_order = 480, largest_order = 1 << 16, least_share = 48;
  const int64_t order = own.order(), share = own.right_hand_sides() / own.info.num_threads;
  return order >= least_order && order <= largest_order && share >= least_share && share <= order / 3 &&
         (own.params.op == blas_op::trsm || std::is_same_v<T, double>);
}

/// The right-hand sides are the lines of services/shared_lines.hpp. They go through two steps for each block r on the
/// diagonal of A, here of a solve; a multiply takes them the other way round:
///
///   X(r) = op(A)(r, r)^-1 B(r)          by the sequential routine, always for the same right-hand sides at a time,
///                                       because it may round differently for others
///   B(rest) -= op(A)(rest, r) X(r)      op(A)(rest, r) stays packed while the thread's right-hand sides go by
template <class T>
void share_right_hand_sides(const triangular_call<T>& own, const orvo::gemm_kernel<T>& kernel) {
  constexpr int64_t unit = orvo::pick<T>(32, 16, 16, 16), taken = 64;
  const auto &a = own.a, &b = own.b;
  const bool left = own.left, solves = own.params.op == blas_op::trsm;
  // Each block goes past all of B once. With A on the right that is many short pieces of columns, so blocks are deeper.
  const int64_t block_size = left ? 4 * unit : 192;
  const int64_t order = own.order(), blocks = orvo::ceil_div(order, block_size);

  const auto &first = left ? a : b, &second = left ? b : a;
  const orvo::gemm_blocks sizes{.rows = orvo::round_up(left ? order : taken, kernel.rows),
                                .columns = orvo::round_up(left ? taken : order, kernel.columns),
                                .depth = block_size};
  const orvo::gemm_in_blocks<T> product{kernel,
                                        sizes,
                                        {orvo::gemm_source<T>::rows_of(first.base, first.ld, first.trans())},
                                        {orvo::gemm_source<T>::columns_of(second.base, second.ld, second.trans())},
                                        solves ? T(-1) : T(1)};
  std::optional<orvo::packed_blocks<T>> packed;
  const auto first_lines = [&](int64_t t) {
    return orvo::split_granules(own.right_hand_sides(), unit, own.info.num_threads, t);
  };
  orvo::work_off(own.shares, own.info.thread_id, {2 * blocks, unit, taken}, first_lines, [&](const line_task& task) {
    const int64_t block = task.step / 2;
    const range r = orvo::nth_block(order, block_size, solves == own.forward ? block : blocks - 1 - block);
    const bool on_diagonal = solves == (task.step % 2 == 0);
    if (task.step == 0 && own.params.alpha != T(1))
      own.kernels.scale_c(own.some_right_hand_sides(task.lines).b, own.params.alpha);
    if (on_diagonal) {
      packed.reset();  // a thread holds one buffer at a time, and the routine needs it
      orvo::in_blocks(task.lines, unit, [&](range lines) {
        auto small = own.some_right_hand_sides(lines).diagonal_block(r);
        small.params.alpha = T(1);
        small.run_kernel();
      });
    } else if (const range rest = own.reached_from(r); !rest.empty()) {
      if (!packed) packed.emplace(product);
      const range rows = left ? rest : task.lines, columns = left ? task.lines : rest;
      packed->multiply(rows, columns, r, {.c = b.at(rows.first, columns.first), .ld = b.ld, .add = true});
    }
  });
}

/// Whether a thread had better work on a copy of its part of B. The sequential routine reads and writes that several
/// times. Meanwhile the processors fetch ahead, up to 100 KB into the part of the next thread, which loses those lines
/// each time: in place most threads take up to twice as long as one alone. With many right-hand sides that counts less
/// than the copy, and a complex multiply packs what it reads.
template <class T>
bool copy_pays(const triangular_call<T>& own) {
  constexpr int64_t most_right_hand_sides = 256;
  return own.right_hand_sides() <= most_right_hand_sides && (own.params.op == blas_op::trsm || !orvo::is_complex<T>);
}

template <class T>
void run_on_copy(level3_call<T>& own) {
  const auto b = own.b;
  // With the heap's own alignment the next call finds the same memory. Any other would cost the first calls new pages.
  const orvo::work_buffer<T> copy(b.rows * b.cols, alignof(T));
  if (!copy) return own.run_kernel();
  own.b.base = copy.data();
  own.b.ld = b.rows;
  orvo_lapack_xlacpy('A', b.rows, b.cols, b.base, b.ld, own.b.base, own.b.ld);
  own.run_kernel();
  orvo_lapack_xlacpy('A', b.rows, b.cols, own.b.base, own.b.ld, b.base, b.ld);
}

}  // namespace

template <class T>
void omp_driver_v2_leaf(const triangular_call<T>& call) {
  run_level3<T>(call.info.max_threads, call, [&](level3_call<T>& own) {
    orvo_blas_thread_info& info = own.info;
    if (info.num_threads == 1) return own.run_alone();
    info.split_kind = call.left ? split_columns : split_rows;
    info.division_rule = divide_granules;
    info.compute_mode = call.multiplies_together() ? mode_shared_a : mode_direct;
    own.choose_kernels();
    if (const auto* kernel = orvo::choose_gemm_kernel<T>();
        kernel && info.compute_mode == mode_direct && helps_each_other<T>({{own}}))
      return share_right_hand_sides<T>({{own}}, *kernel);
    gemm_partition_1d(own.b, info, own.kernels.map);
    if (info.compute_mode == mode_shared_a)
      omp_leaf_worker<T>({{own}});
    else if (copy_pays<T>({{own}}))
      run_on_copy(own);
    else
      own.run_kernel();
  });
}

#define INSTANTIATE(p, T) template void omp_driver_v2_leaf(const triangular_call<T>&);
ORVO_FOR_EACH_PRECISION(INSTANTIATE)
