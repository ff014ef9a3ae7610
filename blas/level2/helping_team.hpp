// Blocks of a matrix for the threads of a team, shared so that no thread waits for a slower one.
#pragma once

#include "services/shared_pieces.hpp"
#include "services/team.hpp"

namespace orvo::level2 {

/// Runs work(block(part, parts)) on all parts of a matrix that aren't empty. Each thread has one, of a large matrix
/// four, and when it is done with its own it helps the others. A team of one runs whole().
template <class Block, class Work, class Whole>
void run_helping_team(int64_t threads, int64_t elements, Block&& block, Work&& work, Whole&& whole) {
  // Threads that keep their parts from call to call find them in their caches, which hold so many elements.
  constexpr int64_t worth_helping = 1 << 19;
  const int64_t each = elements < worth_helping ? 1 : 4;
  shared_pieces shared;
  run_team(threads, [&](int64_t t, int64_t team) {
    if (team == 1) return whole();
    shared.work_off(each * team, t, team, [&](int64_t part) {
      const auto own = block(part, each * team);
      if (!own.empty()) work(own);
    });
  });
}

}  // namespace orvo::level2
