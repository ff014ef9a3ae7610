// Work in pieces for the threads of a team, shared so that no thread waits for a slower one.
#pragma once

#include <array>
#include <atomic>

#include "services/split.hpp"

namespace orvo {

/// Each thread works off its own run of pieces, which it may still have in its cache from the last call, and then helps
/// the others with theirs. Made before the region; serves once.
class shared_pieces {
 public:
  /// All threads of a team call this with the same number: work(piece) runs once for each piece, on any of them.
  template <class Work>
  void work_off(int64_t pieces, int64_t t, int64_t team, Work&& work) {
    if (pieces == team) return work(t);
    const int64_t owners = std::min<int64_t>(team, taken_.size());
    for (int64_t k = 0; k < owners; ++k) {
      const int64_t owner = (t + k) % owners;
      const range run = split_remainder_first(pieces, owners, owner);
      for (int64_t piece; (piece = run.first + taken_[owner].fetch_add(1, std::memory_order_relaxed)) < run.last;)
        work(piece);
    }
  }

 private:
  std::array<std::atomic<int32_t>, 256> taken_{};  // of each owner's run
};

}  // namespace orvo
