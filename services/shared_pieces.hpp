// Work in pieces for the threads of a team, shared so that no thread waits for a slower one.
#pragma once

#include <array>
#include <atomic>

#include "services/split.hpp"

namespace orvo {

/// Each thread works off its own run of pieces from the start, since it may still have them in its cache from the last
/// call. Then it helps the others, taking from the end of their runs, so that an owner's pieces stay contiguous. Make
/// one before each region.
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
      const bool own = owner == t;
      const auto left = [run](int64_t taken) {
        return range{run.first + (taken & 0xffffffff), run.last - (taken >> 32)};
      };
      // Reading first: at the end all threads look at all runs, and each write would hold up the others.
      while (!left(taken_[owner].load(std::memory_order_relaxed)).empty()) {
        const range rest = left(taken_[owner].fetch_add(own ? 1 : int64_t{1} << 32, std::memory_order_relaxed));
        if (!rest.empty()) work(own ? rest.first : rest.last - 1);
      }
    }
  }

 private:
  /// Of each owner's run: from its start in the low half, from its end in the high one
  std::array<std::atomic<int64_t>, 128> taken_{};
};

}  // namespace orvo
