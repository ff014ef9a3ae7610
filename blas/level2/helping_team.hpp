// Blocks of a matrix for the threads of a team, shared so that no thread waits for a slower one.
#pragma once

#include <array>
#include <atomic>

#include "services/split.hpp"
#include "services/team.hpp"

namespace orvo::level2 {

/// Gives each thread of a team the lines block(t, team) of a matrix and runs work(range) on them. In a large matrix it
/// takes them by quarters, and a thread that is done with its own helps the others. A team of one runs whole().
template <class Block, class Work, class Whole>
void run_helping_team(int64_t threads, int64_t elements, Block&& block, Work&& work, Whole&& whole) {
  constexpr int64_t worth_helping = 1 << 19;      // elements: below, the counters cost more than the waiting
  std::array<std::atomic<int64_t>, 256> taken{};  // lines of each block
  run_team(std::min<int64_t>(threads, taken.size()), [&](int64_t t, int64_t team) {
    if (team == 1) return whole();
    if (elements < worth_helping) return work(block(t, team));
    for (int64_t k = 0; k < team; ++k) {
      const int64_t owner = (t + k) % team;
      const range lines = block(owner, team);
      const int64_t piece = round_up(lines.size() / 4 + 1, 8);
      for (int64_t first; (first = lines.first + taken[owner].fetch_add(piece)) < lines.last;)
        work(range{first, std::min(first + piece, lines.last)});
    }
  });
}

}  // namespace orvo::level2
