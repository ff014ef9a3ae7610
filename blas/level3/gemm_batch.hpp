// How a team divides a batch of products: functions of the sizes.
#pragma once

#include "core/types.hpp"
#include "services/split.hpp"

/// The largest products of a batch, by their work m n k, and the work of all
struct gemm_batch_weight {
  double largest = 0, total = 0;
  int64_t count = 0;  // of the first group with products of the largest work

  constexpr void add(double work, int64_t products) {
    if (products == 0) return;
    total += work * products;
    if (work > largest) largest = work, count = products;
  }
  /// Whole products can't keep the threads equally busy: the largest ones are nearly all there is, or don't divide.
  constexpr bool uneven(int64_t threads) const { return count % threads != 0 || largest * count >= 0.95 * total; }
};

/// Into how many column pieces a product of n columns is cut: halves, as long as a piece is worth an eighth of a
/// thread's share of the batch and has more than 32 columns, and up to half as many as there are threads.
constexpr int64_t gemm_batch_pieces(const gemm_batch_weight& batch, int64_t threads, double work, int64_t n) {
  int64_t pieces = 1;
  if (!batch.uneven(threads)) return pieces;
  for (; 8.0 * threads * work >= batch.total && n > 32 && pieces < threads / 2; work /= 2, n /= 2) pieces *= 2;
  return pieces;
}

/// Deals tasks out like cards, group after group, so that no thread gets two more than another; but those that a thread
/// gets of one group follow each other, so that neighbours in memory stay together.
///   5 and 4 tasks over 3 threads:  0 1 | 2 3 | 4  and  2 | 3 | 0 1
class task_dealer {
 public:
  constexpr task_dealer(int64_t thread, int64_t team) : thread_(thread), team_(team) {}
  /// The thread's share of the next group
  constexpr orvo::range next(int64_t tasks) {
    const int64_t place = thread_ < first_ ? thread_ - first_ + team_ : thread_ - first_;
    first_ += tasks % team_;
    if (first_ >= team_) first_ -= team_;
    return orvo::split_remainder_first(tasks, team_, place);
  }

 private:
  int64_t thread_, team_, first_ = 0;  // who is next
};
