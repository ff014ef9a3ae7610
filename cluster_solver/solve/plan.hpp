// The plan of a solve on one rank, from numbers and tables alone: its team, and its place in the node of each level.
#pragma once

#include "cluster_solver/factor/level_plan.hpp"

namespace orvo::cluster {

/// The threads for one column. Only every `stride`-th one works: budgets of 64 and 128 are taken for 2 and 4 threads a
/// core.
struct column_team {
  int64_t threads = 1;
  int64_t stride = 1;

  /// Of the team that came
  constexpr int64_t workers(int64_t team) const { return ceil_div(team, stride); }
  constexpr bool operator==(const column_team&) const = default;
};

/// With `at_most_quarters` there are no more than four workers.   A budget of 100: 100 threads by 2, or 8 by 2
constexpr column_team plan_one_column(int64_t budget, int64_t n, bool at_most_quarters) {
  column_team team = {std::max<int64_t>(1, std::min(budget, n)), 1};
  if (team.threads >= 64) team.stride = 2;
  if (team.threads >= 128) team.stride = 4;
  if (at_most_quarters) team.threads = std::min(team.threads, quarters * team.stride);
  return team;
}

/// A rank's node on one level. Its members are numbered from 0, as in the level's communicator.
template <class I>
class solve_node {
 public:
  solve_node(const rank_map<I>& map, int64_t rank, int64_t level)
      : map_(map), level_(level), plan_(plan_level(map, rank, level)), me_(rank - plan_.ranks.first) {}

  int64_t level() const { return level_; }
  level_form form() const { return plan_.form; }
  range supernodes() const { return plan_.supernodes; }
  int64_t members() const { return plan_.ranks.size(); }
  int64_t me() const { return me_; }

  /// An empty piece lies where it would if it had supernodes:   [5, 8)  [8, 8)  [8, 9)
  range piece(int64_t member) const {
    for (int64_t before = member; before >= 0; --before) {
      const range found = map_.piece(plan_.ranks.first + before, level_);
      if (!found.empty()) return before == member ? found : range{found.last, found.last};
    }
    return {plan_.supernodes.first, plan_.supernodes.first};
  }

 private:
  rank_map<I> map_;
  int64_t level_;
  level_plan plan_;
  int64_t me_;
};

/// The most scalar rows below the diagonal block of one of these supernodes
template <class I>
int64_t most_rows_below(const pds::factor_structure<I>& f, range supernodes) {
  int64_t most = 0;
  for (int64_t s = supernodes.first; s < supernodes.last; ++s) {
    const range columns = pds::columns_of(f, s);
    const int64_t width = pds::first_scalar_of(f, columns.last) - pds::first_scalar_of(f, columns.first);
    most = std::max(most, pds::height_of(f, columns.first) - width);
  }
  return most;
}

}  // namespace orvo::cluster
