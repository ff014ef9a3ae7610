// How a team divides a batch of products: functions of the sizes.
#pragma once

#include "core/types.hpp"
#include "services/split.hpp"

/// The largest products of a batch, by their work m n k, and the work of all
struct gemm_batch_weight {
  double largest = 0, total = 0;
  int64_t count = 0;   // of the first group with products of the largest work
  int64_t length = 0;  // of all products in a row

  constexpr void add(double work, int64_t products) {
    if (products == 0) return;
    total += work * products;
    length += length_of(work) * products;
    if (work > largest) {
      largest = work;
      count = products;
    }
  }
  /// How long a product takes, in units of 64 multiply-adds; 1000 of them go into the call itself.
  static constexpr int64_t length_of(double work) { return static_cast<int64_t>(std::max(work, 0.0) / 64) + 16; }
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

/// The tasks of a batch stand in a row, each as long as it takes. The row is cut into pieces: first a large one for
/// each thread of the team, then smaller ones for whoever is free, because threads don't run equally fast.
///   1000 for a team of 2: 300 300 100 100 50 50 50 50
/// The last piece has no end, for products that are cut make the row a little longer.
constexpr int64_t gemm_batch_piece_count(int64_t team) { return 4 * team; }
constexpr orvo::range gemm_batch_piece(int64_t length, int64_t team, int64_t piece) {
  const orvo::range round = orvo::split_shrinking(length, piece / team);
  const orvo::range part = orvo::split_even(round.size(), team, piece % team);
  return {round.first + part.first, piece == gemm_batch_piece_count(team) - 1 ? INT64_MAX : round.first + part.last};
}

/// Those of `count` tasks, each `length` long and the first at `start`, that begin in a piece
constexpr orvo::range gemm_batch_tasks(orvo::range piece, int64_t start, int64_t length, int64_t count) {
  const auto first_from = [=](int64_t place) {
    return place - start > length * count ? count : std::max<int64_t>(0, orvo::ceil_div(place - start, length));
  };
  return {first_from(piece.first), first_from(piece.last)};
}
