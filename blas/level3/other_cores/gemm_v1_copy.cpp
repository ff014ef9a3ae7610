// Strategies that multiply packed blocks
#include <algorithm>

#include "blas/level3/other_cores/gemm_v1.hpp"
#include "blas/level3/shared_panel.hpp"
#include "core/serv/work_buffer.hpp"
#include "services/team.hpp"

using orvo::range;

/// A group of threads shares blocks of one operand; each of its members multiplies them with its own part of the other.
template <class T, orvo_blas_gemm_packed shared>
static void copy_shared(const gemm_call<T>& call, const orvo_blas_gemm_v1_strategy<T>& s, T* blocks, int64_t thread,
                        int64_t team) {
  constexpr bool of_a = shared == packed_a;
  // The shared operand must be A or B, or `groups` would be zero. With 6 threads and 2 groups,
  // `size` is 3 and thread 4 is member 1 of group 1.
  const int64_t groups = s.shared_blocks(), size = s.threads / groups;
  const bool works = thread < s.threads;
  // Threads without work borrow group 0 so that the ranges below can be computed; `works` keeps
  // them away from the data.
  const int64_t group = works ? thread / size : 0, member = thread % size;
  const orvo_blas_gemm_kernel_desc& z = s.sizes;

  const int64_t shared_total = of_a ? call.m : call.n, shared_granule = of_a ? z.row_granule : z.column_granule;
  // Groups divide the dimension of the shared operand and members divide the other one, so no two
  // threads write the same part of C.
  const range common = orvo::split_tail(shared_total, groups, group, shared_granule);
  const range own = of_a ? orvo::split_tail(call.n, size, member, z.column_granule)
                         : orvo::split_tail(call.m, size, member, z.row_granule);
  T* const block = blocks + group * orvo_blas_gemm_get_bufs_size<T>(shared, z);

  // All groups take as many steps as the last one, which has the most to share: every barrier is the whole team's.
  const int64_t longest = orvo::split_tail(shared_total, groups, groups - 1, shared_granule).size();
  orvo::in_blocks({0, call.k}, z.depth_block, [&](range depth) {
    orvo::in_blocks({0, longest}, of_a ? z.row_block : z.column_block, [&](range step) {
      // Clamping gives shorter groups empty pieces at the end. If a group has 100 rows, the
      // longest 120 and the block is 50, its third step is 100 to 100: it packs and multiplies
      // nothing but still meets both barriers.
      const range piece{std::min(common.first + step.first, common.last),
                        std::min(common.first + step.last, common.last)};
      const range share = orvo::split_tail(piece.size(), size, member, 8);
      if (works && !share.empty()) {
        // Each line of the piece fills depth.size() elements, so members write side by side
        // without overlap: a share that starts at 16 with a depth of 256 begins at element 4096.
        T* packed = block + share.first * depth.size();
        const int64_t first = piece.first + share.first;
        if constexpr (of_a)
          orvo_blas_gemm_copy_a(call.transa, share.size(), depth.size(), call.alpha, call.a_at(first, depth.first),
                                call.lda, packed);
        else
          orvo_blas_gemm_copy_b(call.transb, depth.size(), share.size(), call.b_at(depth.first, first), call.ldb,
                                packed);
      }
      // Each member multiplies with the whole block, so all shares must be packed first. Idle
      // threads wait too, because the barrier counts the entire team.
      orvo::team_barrier(team);
      if (works) {
        if (of_a)
          call.multiply(piece, own, depth, block);
        else
          call.multiply(own, piece, depth, nullptr, block);
      }
      // The next step packs into the same memory, which must wait until the last reader is done.
      orvo::team_barrier(team);
    });
  });
}

template <class T>
void orvo_blas_gemm_2d_acopy(const gemm_call<T>& call, const orvo_blas_gemm_v1_strategy<T>& s, T* blocks,
                             int64_t thread, int64_t team) {
  copy_shared<T, packed_a>(call, s, blocks, thread, team);
}

template <class T>
void orvo_blas_gemm_2d_bcopy(const gemm_call<T>& call, const orvo_blas_gemm_v1_strategy<T>& s, T* blocks,
                             int64_t thread, int64_t team) {
  copy_shared<T, packed_b>(call, s, blocks, thread, team);
}

template <class T>
void orvo_blas_gemm_2d_abcopy(const gemm_call<T>& call, const orvo_blas_gemm_v1_strategy<T>& s, T*, int64_t thread,
                              int64_t) {
  const orvo_blas_gemm_kernel_desc& z = s.sizes;
  // Threads beyond the strategy's number get an empty stripe and leave; this strategy has no
  // barrier that would miss them.
  const range rows = thread < s.threads ? orvo::split_tail(call.m, s.threads, thread, z.row_granule) : range{0, 0};
  if (rows.empty()) return;
  const int64_t size_a = orvo_blas_gemm_get_bufs_size<T>(packed_a, z);
  orvo::work_buffer<T> memory(size_a + orvo_blas_gemm_get_bufs_size<T>(packed_b, z));
  // A failure concerns this thread alone: it multiplies its stripe unpacked while the others go on
  // with their own blocks.
  if (!memory) {
    orvo::warn_no_memory<T>("GEMM");
    return call.multiply(rows, {0, call.n}, {0, call.k});
  }

  T *const block_a = memory.data(), *const block_b = block_a + size_a;
  // Rounds up, so the last piece may be short: n = 1000 in blocks of 300 makes 4 pieces, the last
  // of 100 columns.
  const int64_t pieces = orvo::ceil_div(call.n, z.column_block);
  orvo::in_blocks({0, call.k}, z.depth_block, [&](range depth) {
    // A is packed once for each block of rows and reused for all pieces of B, which are packed
    // anew each time because there is room for only one.
    orvo::in_blocks(rows, z.row_block, [&](range some_rows) {
      orvo_blas_gemm_copy_a(call.transa, some_rows.size(), depth.size(), call.alpha,
                            call.a_at(some_rows.first, depth.first), call.lda, block_a);
      // With 4 pieces, thread 2 takes them in the order 2, 3, 0, 1. Any order is right, since
      // depth is the outer loop and each piece of C still meets depth zero first.
      for (int64_t i = 0; i < pieces; ++i) {
        // The threads begin at different places.
        const range columns = orvo::nth_block(call.n, z.column_block, (thread + i) % pieces);
        orvo_blas_gemm_copy_b(call.transb, depth.size(), columns.size(), call.b_at(depth.first, columns.first),
                              call.ldb, block_b);
        call.multiply(some_rows, columns, depth, block_a, block_b);
      }
    });
  });
}

// Strategies are called through a pointer in the strategy object, so each needs an instantiation
// here to have an address elsewhere.
#define INSTANTIATE_STRATEGY(name, T) \
  template void name(const gemm_call<T>&, const orvo_blas_gemm_v1_strategy<T>&, T*, int64_t, int64_t);
#define INSTANTIATE(p, T)                          \
  INSTANTIATE_STRATEGY(orvo_blas_gemm_2d_acopy, T) \
  INSTANTIATE_STRATEGY(orvo_blas_gemm_2d_bcopy, T) \
  INSTANTIATE_STRATEGY(orvo_blas_gemm_2d_abcopy, T)
ORVO_FOR_EACH_PRECISION(INSTANTIATE)
