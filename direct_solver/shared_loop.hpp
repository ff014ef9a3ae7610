// A loop whose turns don't depend on each other, shared by a team.
#pragma once

#include "services/split.hpp"
#include "services/team.hpp"

namespace orvo::pds {

/// Runs turn(i) for 0 <= i < n, in equal contiguous shares.
template <class Turn>
void shared_loop(int64_t n, int64_t threads, Turn&& turn) {
  run_team(threads, [&](int64_t t, int64_t team) {
    const range mine = split_even(n, team, t);
    for (int64_t i = mine.first; i < mine.last; ++i) turn(i);
  });
}

}  // namespace orvo::pds
