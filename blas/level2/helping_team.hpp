// Blocks of a matrix for the threads of a team, shared so that no thread waits for a slower one.
#pragma once

#include "services/shared_pieces.hpp"
#include "services/team.hpp"

namespace orvo::level2 {

/// Gives each thread of a team the lines block(t, team) of a matrix and runs work(range) on them. In a large matrix it
/// takes them by quarters, and a thread that is done with its own helps the others. A team of one runs whole().
template <class Block, class Work, class Whole>
void run_helping_team(int64_t threads, int64_t elements, Block&& block, Work&& work, Whole&& whole) {
  constexpr int64_t worth_helping = 1 << 19;  // elements: below, the counters cost more than the waiting
  shared_pieces quarters;
  run_team(threads, [&](int64_t t, int64_t team) {
    if (team == 1) return whole();
    if (elements < worth_helping) return work(block(t, team));
    quarters.work_off(4 * team, t, team, [&](int64_t quarter) {
      const range lines = block(quarter / 4, team);
      const int64_t length = round_up(lines.size() / 4 + 1, 8), first = lines.first + quarter % 4 * length;
      if (first < lines.last) work(range{first, std::min(first + length, lines.last)});
    });
  });
}

}  // namespace orvo::level2
