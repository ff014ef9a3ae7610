// Tuning answers of the Cholesky factorizations and of the packed solve
#include <algorithm>

#include "core/lapack/tuning.hpp"

namespace orvo {
namespace {

/// Up to this order one thread is as fast as eight (measured, with kernels for AVX-512).
constexpr by_precision potrf_alone = {.s = 280, .d = 240, .c = 180, .z = 130};

/// n1 is the order. With n3 = -3 the block size asked for is the longest side of a task.
tuning_answer potrf_answer(const tuning_query& q) {
  constexpr int64_t tile = 32;
  if (q.ispec == ispec::crossover) return potrf_alone.of(q) + 1;
  if (q.ispec != ispec::block_size) return std::nullopt;
  if (q.n3 != -3) return tile;
  // Long sides make fast products, short ones a short chain of diagonal blocks: 64 at order 500, 96 at 1000 and 2000,
  // 224 at 4000
  return q.n1 < 750 ? 2 * tile : std::clamp<int64_t>(q.n1 / 16 / tile, 3, 9) * tile;
}
const tuning_row potrf_row("POTRF", potrf_answer);

constexpr int64_t packed_crossover = 32;

/// n1 is the order, n2 the thread count.
tuning_answer pptrf_answer(const tuning_query& q) {
  if (q.ispec == ispec::crossover) return packed_crossover;
  if (q.ispec != ispec::block_size) return std::nullopt;
  constexpr int64_t widest = 128;
  if (q.n1 <= widest) return std::max<int64_t>(q.n1, 1);  // one block, without a team
  return std::clamp<int64_t>(round_up(q.n1 / (2 * std::max<int64_t>(q.n2, 1)), 8), 48, widest);
}
const tuning_row pptrf_row("PPTRF", pptrf_answer);

/// n1 is the order, n2 the number of right-hand sides, n3 the thread count. A block is also a thread's share of them.
tuning_answer pptrs_answer(const tuning_query& q) {
  const int64_t narrowest = q.opts == "Memory" ? 4 : 1;
  if (q.ispec == ispec::crossover) return q.n2 < 2 ? q.n1 : packed_crossover;
  if (q.ispec != ispec::block_size) return std::nullopt;
  return std::clamp<int64_t>(ceil_div(q.n2, std::max<int64_t>(q.n3, 1)), narrowest, 128);
}
const tuning_row pptrs_row("PPTRS", pptrs_answer);

}  // namespace
}  // namespace orvo
