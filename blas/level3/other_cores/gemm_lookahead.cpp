/*
 * Multiplies matrices with a team cut into groups, which share packed panels of op(A) and each
 * pack their own blocks of op(B). The first thread allocates the buffers and builds the schedule,
 * the whole team packs panel 0, and then each group takes tasks until the schedule says it is
 * finished: a piece of a panel to pack, or a column block to multiply by a packed panel. There are
 * only two buffers for op(A), so panel p overwrites panel p - 2 and must not be packed while a
 * group still multiplies with that one. Barriers separate the steps within a group; between groups
 * only the locked schedule does.
 */
#include <atomic>
#include <new>

#include "blas/level3/gemm/gemm.hpp"
#include "blas/level3/other_cores/lookahead_schedule.hpp"
#include "blas/level3/shared_panel.hpp"

using orvo::ceil_div;
using orvo::lookahead_schedule;
using orvo::lookahead_work;
using orvo::range;
using orvo::thread_group;

namespace {

struct lookahead_place {
  int64_t group, member;
};

/// Where thread t of `team` belongs, in groups of `ways`. With `spread` the neighbours in a square of ways x ways
/// threads go to different groups; threads beyond the last square stay together:
///   10 by 2: 0 2 | 1 3 | 4 6 | 5 7 | 8 9
constexpr lookahead_place place_of(int64_t t, int64_t team, int64_t ways, bool spread) {
  const int64_t square = ways * ways, first = t / square * square;
  // Thread 6 in groups of 2: first = 4, so it is member (6 - 4) / 2 = 1 of group 4 / 2 + 6 % 2 =
  // 2, together with thread 4.
  if (!spread || first + square > team) return {t / ways, t % ways};
  return {first / ways + t % ways, (t - first) / ways};
}

/// The one record that all groups change
struct guarded_schedule {
  lookahead_schedule schedule;
  int32_t lock = 0;

  // False as long as there is nothing for the group to do yet. The lock is free between two
  // attempts, so that another group can get in to finish what this one waits for.
  bool next(int64_t group) {
    orvo_serv_lock(&lock);
    const bool found = schedule.next(group);
    orvo_serv_unlock(&lock);
    return found;
  }
  void finish(int64_t group) {
    orvo_serv_lock(&lock);
    schedule.finish(group);
    orvo_serv_unlock(&lock);
  }
};
// The record is constructed in place in words that the region already has, so it must fit there.
static_assert(sizeof(guarded_schedule) <= sizeof(region_shared::words));

/// The blocks into which a product is cut, and the shared buffers for packed ones: two panels of op(A), and a block of
/// op(B) for each group
template <class T>
class lookahead_blocks {
 public:
  using desc = orvo_blas_matrix_desc<T>;
  using buffers = orvo_blas_gemm_buffers<T>;

  // Every thread builds its own object and must come to the same sizes; only the buffers behind
  // shared_ are common. The descriptors are kept by reference, so `own` has to outlive the object.
  explicit lookahead_blocks(const level3_call<T>& own) : a_(own.a), b_(own.b), c_(own.c), shared_(&own.group_panels()) {
    const orvo_blas_thread_info& info = own.info;
    orvo_blas_gemm_initialize_buffers(a_, b_, own.kernels.map, sizes_);
    sizes_.panel_m =
        std::min(a_.rows, info.fast_memory ? sizes_.panel_m * std::min(info.num_threads, 64) : info.buffer_limit);
    // At least one column, because columns() and width() divide by it.
    sizes_.panel_n = std::max<int64_t>(1, sizes_.panel_n / info.buffer_ways);
    // One block of op(B) for each group: packed_b() finds them by the group's number.
    sizes_.panel_copies = info.num_threads / info.copy_ways;
    steps_ = ceil_div(a_.cols, sizes_.panel_k);
  }

  /// One thread allocates and releases for all.
  bool allocate() const {
    for (const int i : {0, 1, 2}) {
      shared_[i] = sizes_;
      shared_[i].panel_kind = i < 2 ? panel_of_a : panels_of_b;
      shared_[i].allocate(shared_[i]);
    }
    return shared_[0].memory && shared_[1].memory && shared_[2].memory;
  }
  void release() const {
    for (const int i : {0, 1, 2}) shared_[i].release(shared_[i]);
  }

  // Panels are numbered with the depth running fastest. With 2 row blocks and 3 depth steps, panel
  // 4 is the second step of the second row block, and panels 0 and 3 are first steps.
  int64_t panels() const { return ceil_div(a_.rows, sizes_.panel_m) * steps_; }
  int64_t columns() const { return ceil_div(b_.cols, sizes_.panel_n); }

  // the blocks of a task, which has a panel and a column block
  desc a(int64_t panel) const { return block(a_, rows(panel), depth(panel)); }
  desc b(int64_t panel, int64_t column) const { return block(b_, depth(panel), width(column)); }
  desc c(int64_t panel, int64_t column) const { return block(c_, rows(panel), width(column)); }
  bool first_step(int64_t panel) const { return panel % steps_ == 0; }

  // A packed panel lies transposed: its rows are the depth, its columns the rows of op(A).
  desc packed_a(int64_t panel) const {
    return shared_[panel % 2].a_panel.view(0, 0, depth(panel).size(), rows(panel).size());
  }
  desc packed_b(int64_t group, int64_t panel, int64_t column) const {
    desc storage = shared_[2].b_panel;
    // The distance between two groups' blocks is computed from a full block, also where the
    // current one is narrower at the edge.
    const int64_t bytes = sizes_.panel_k * sizes_.panel_n * sizeof(T) + sizes_.panel_offset;
    storage.base = reinterpret_cast<T*>(reinterpret_cast<char*>(storage.base) +
                                        group * orvo::round_up(bytes, sizes_.panel_align) + sizes_.panel_offset);
    return storage.view(0, 0, depth(panel).size(), width(column).size());
  }

 private:
  static desc block(const desc& x, range r, range s) { return x.view(r.first, s.first, r.size(), s.size()); }
  range rows(int64_t panel) const { return orvo::nth_block(a_.rows, sizes_.panel_m, panel / steps_); }
  range depth(int64_t panel) const { return orvo::nth_block(a_.cols, sizes_.panel_k, panel % steps_); }
  range width(int64_t column) const { return orvo::nth_block(b_.cols, sizes_.panel_n, column); }

  const desc &a_, &b_, &c_;
  buffers sizes_;
  buffers* shared_;
  int64_t steps_;
};

/// Takes work with the group until there is none.
template <class T>
void acopy_lookahead_member(const level3_call<T>& own, const lookahead_blocks<T>& blocks, guarded_schedule& shared,
                            int64_t number, const thread_group& group) {
  const auto& kernels = own.kernels;
  for (;;) {
    // Only member 0 asks for work; the barrier holds the others back until the group's record is
    // filled in.
    if (group.member == 0) orvo::spin_wait([&] { return shared.next(number); });
    group.barrier();
    const auto [kind, panel, index] = shared.schedule.work(number);
    if (kind == lookahead_work::finished) return;

    const auto a_panel = blocks.packed_a(panel);
    if (kind == lookahead_work::pack) {
      // The pieces are divided once more among the members: with 3 pieces and groups of 2, piece 1
      // is parts 2 and 3 of 6.
      orvo::pack_part_of_a(blocks.a(panel), a_panel, own.params.alpha, kernels, shared.schedule.pieces() * group.size,
                           index * group.size + group.member);
    } else {
      const auto b_panel = blocks.packed_b(number, panel, index);
      orvo::pack_part_of_b(blocks.b(panel, index), b_panel, kernels, group.size, group.member);
      // Each member multiplies its rows by the whole block of op(B), so all of it must be packed
      // first.
      group.barrier();
      // C(i, j) = alpha A(i, l) B(l, j) + beta C(i, j), this member's rows of it
      const auto c_block = blocks.c(panel, index);
      const range r = orvo::split_ceil(c_block.rows, group.size, group.member, kernels.map.unit_m);
      // Alpha is already in the packed op(A), hence the 1. Beta counts only in the first depth
      // step; the later ones add to C, so that step has to come first for each block of C.
      kernels.block_kernel(T(1), a_panel.view(0, r.first, a_panel.rows, r.size()), b_panel,
                           blocks.first_step(panel) ? own.params.beta : T(1),
                           c_block.view(r.first, 0, r.size(), c_block.cols), nullptr);
    }
    // The task may be reported only when its slowest member is done, since other groups act on it.
    group.barrier();
    if (group.member == 0) shared.finish(number);
  }
}

}  // namespace

template <class T>
void omp_parallel_acopy_lookahead(level3_call<T>& own) {
  const orvo_blas_thread_info& info = own.info;
  const thread_group team = orvo::first_group(info);
  const lookahead_place place = place_of(team.member, team.size, info.copy_ways, info.copy_map);
  // The team has to be a multiple of copy_ways: with 10 threads by 4, place_of would send threads
  // 8 and 9 to group 2, while only groups 0 and 1 have records.
  const int64_t groups = team.size / info.copy_ways;
  const lookahead_blocks<T> blocks(own);
  auto& shared = *static_cast<guarded_schedule*>(info.shared_word);

  std::atomic_ref<int32_t> failed = own.failed();
  if (team.member == 0) {
    const bool complete = blocks.allocate();
    void* memory = orvo_serv_allocate(groups * sizeof(lookahead_schedule::group), 128);
    if (complete && memory) {
      auto* records = new (memory) lookahead_schedule::group[groups];
      new (&shared) guarded_schedule{{blocks.panels(), blocks.columns(), records, groups}};
    } else {
      failed = 1;
      blocks.release();
      orvo_serv_deallocate(memory);
    }
  }
  team.barrier();
  // Set before the barrier and read after it, so that all threads take the same way. Without
  // memory the first thread computes the whole product alone.
  if (failed) {
    if (team.member != 0) return;
    orvo::warn_no_memory<T>("GEMM");
    own.kernels.fallback(own.params, own.a, own.b, &own.c);
    return;
  }

  // No group can multiply before there is a panel, so the whole team packs the first one, outside
  // the schedule.
  orvo::pack_part_of_a(blocks.a(0), blocks.packed_a(0), own.params.alpha, own.kernels, team.size, team.member);
  team.barrier();
  acopy_lookahead_member(own, blocks, shared, place.group,
                         {info.group_cell + 1 + place.group, place.member, info.copy_ways});
  // Other groups may still be reading the buffers and the schedule when this one has finished.
  team.barrier();
  if (team.member == 0) {
    blocks.release();
    orvo_serv_deallocate(shared.schedule.groups());
  }
}

#define INSTANTIATE(p, T) template void omp_parallel_acopy_lookahead(level3_call<T>&);
ORVO_FOR_EACH_PRECISION(INSTANTIATE)
