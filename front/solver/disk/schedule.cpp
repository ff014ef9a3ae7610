#include "front/solver/disk/schedule.hpp"

#include <bit>
#include <numeric>

namespace orvo::solver {
namespace {

/// Elements of the buffers for row lists and for L. A U panel is smaller than its L panel.
struct room {
  int64_t rows = 0, values = 0;

  room operator+(room other) const { return {rows + other.rows, values + other.values}; }
  bool fits(room limit) const { return rows <= limit.rows && values <= limit.values; }
};

/// Panels that are in memory together: those that are factored at once, and `held` ones above them, the top first.
struct branch {
  range panels;
  array<int64_t> held;
  range sources;  // read for them before
};

template <class I>
class branch_planner {
 public:
  branch_planner(const analysis<I>& plan, const pds::memory_plan& memory, int64_t most_held)
      : plan_(plan),
        whole_{memory.row_capacity, memory.value_capacity},
        beside_a_window_{memory.branch_rows, memory.branch_values},
        most_held_(most_held),
        tree_start_(plan.num_supernodes) {
    std::iota(tree_start_.begin(), tree_start_.end(), I{1});
    for (int64_t s = 1; s <= plan.num_supernodes; ++s)
      if (const I parent = plan.super_parent[s - 1]; parent > 0)
        tree_start_[parent - 1] = std::min(tree_start_[parent - 1], tree_start_[s - 1]);

    // The last branches come first, as those above decide what is left for those below.
    while (!factored_before_.empty()) {
      const range forest = factored_before_.back();
      factored_before_.pop_back();
      add(forest);
    }
    std::ranges::reverse(branches_);
  }

  int64_t values_read() const {
    int64_t values = 0;
    for (const branch& one : branches_) values += size_of(one.sources).values;
    return values;
  }

  disk_schedule<I> tables() const;

 private:
  int64_t l_start(int64_t s) const { return plan_.l_col_start[plan_.super_first_col[s - 1] - 1]; }
  room size_of(range panels) const {
    return {plan_.super_rows_start[panels.last - 1] - plan_.super_rows_start[panels.first - 1],
            l_start(panels.last) - l_start(panels.first)};
  }

  /// Whether three quarters belong to the last tree, so that it must lose its top before the rest divides well
  bool is_mostly_one_tree(range forest) const {
    if (forest.empty()) return false;
    const range last_tree = {tree_start_[forest.last - 2], forest.last};
    return 4 * size_of(last_tree).values > 3 * size_of(forest).values;
  }

  /// Where its trees divide into two groups of about equal size
  int64_t middle_of(range forest) const {
    int64_t border = forest.last;
    for (int64_t next = border; next > forest.first; next = tree_start_[next - 2]) {
      border = next;
      if (2 * size_of({border, forest.last}).values >= size_of(forest).values) break;
    }
    return border;
  }

  /// Whole trees, whose updates go to the panels that are held
  void add(range forest) {
    if ((in_use_ + size_of(forest)).fits(whole_)) return branches_.push_back({forest, held_, {1, 1}});
    const bool may_hold = std::ssize(held_) < most_held_;
    if (may_hold && !is_mostly_one_tree(forest)) {
      const int64_t middle = middle_of(forest);
      add({middle, forest.last});
      return add({forest.first, middle});
    }

    range below = forest, top = {forest.last, forest.last};
    while ((in_use_ + size_of({top.first - 1, top.last})).fits(beside_a_window_)) {
      if (may_hold && !is_mostly_one_tree(below)) return add_below(top, below);
      below.last = --top.first;
    }
    branches_.push_back({top, held_, sources_of(top, below)});
    factored_before_.push_back(below);
  }

  void add_below(range top, range forest) {
    const room before = in_use_;
    in_use_ = in_use_ + size_of(top);
    held_.push_back(std::ssize(held_parts_));
    held_parts_.push_back(top);
    add(forest);
    held_.pop_back();
    in_use_ = before;
  }

  /// From the first to the last of the panels `below` that updates `top` or a panel that is held
  range sources_of(range top, range below) const {
    range found = {below.last, below.first};
    const auto include = [&](range targets) {
      for (int64_t s = targets.first; s < targets.last; ++s) {
        const I* const sources = plan_.update_super.data();
        const I* const end = sources + plan_.update_start[s];
        const I* const first = std::lower_bound(sources + plan_.update_start[s - 1], end, below.first);
        const I* const last = std::lower_bound(first, end, below.last);
        if (first < last) found = {std::min<int64_t>(found.first, *first), std::max<int64_t>(found.last, last[-1] + 1)};
      }
    };
    include(top);
    for (const int64_t part : held_) include(held_parts_[part]);
    return found;
  }

  const analysis<I>& plan_;
  const room whole_, beside_a_window_;
  const int64_t most_held_;
  array<I> tree_start_;  // the first panel below each, or itself
  array<range> factored_before_ = {{1, plan_.num_supernodes + 1}};

  array<range> held_parts_;
  array<int64_t> held_;  // at present, the top first
  room in_use_;          // by them
  array<branch> branches_;
};

// Part p is what position p factors at once. The parts that are held follow, then an empty one, then the sources.
template <class I>
disk_schedule<I> branch_planner<I>::tables() const {
  size_t most_held = 0;
  for (const branch& one : branches_) most_held = std::max(most_held, one.held.size());
  const int64_t levels = most_held + 1;

  disk_schedule<I> schedule;
  schedule.tree_levels = std::max<int64_t>(levels, std::bit_width(std::bit_ceil(branches_.size())));
  const int64_t positions = int64_t{1} << (schedule.tree_levels - 1);
  const int64_t held_from = positions + 1, no_panels = held_from + std::ssize(held_parts_);
  schedule.stage_level = {1, static_cast<I>(levels + 1)};
  schedule.level_part.assign(schedule.tree_levels * positions, static_cast<I>(no_panels));
  schedule.level_owner.assign(schedule.tree_levels * positions, 0);
  schedule.src_first_part.assign(no_panels, 0);
  schedule.src_depth.assign(no_panels, 1);
  const auto append = [&](range panels) {
    schedule.part_panels.push_back(static_cast<I>(panels.first));
    schedule.part_panels.push_back(static_cast<I>(panels.last - 1));
  };

  for (int64_t p = 0; p < positions; ++p) append(p < std::ssize(branches_) ? branches_[p].panels : range{1, 1});
  for (const range part : held_parts_) append(part);
  append({1, 1});
  array<bool> is_factored(held_parts_.size(), false);
  for (int64_t p = std::ssize(branches_) - 1; p >= 0; --p) {
    const branch& one = branches_[p];
    I* part = &schedule.level_part[p * schedule.tree_levels];
    I* owner = &schedule.level_owner[p * schedule.tree_levels];
    *part++ = static_cast<I>(p + 1);
    *owner++ = 1;
    for (auto held = one.held.rbegin(); held != one.held.rend(); ++held) {
      *part++ = static_cast<I>(held_from + *held);
      *owner++ = is_factored[*held] ? 0 : 1;  // from its last position
      is_factored[*held] = true;
    }
    if (one.sources.empty()) continue;
    append(one.sources);
    schedule.src_first_part[p] = static_cast<I>(schedule.part_panels.size() / 2);
  }
  return schedule;
}

}  // namespace

template <class I>
disk_schedule<I> schedule_branches(const analysis<I>& plan, const pds::memory_plan& memory) {
  // With nothing held the branches are plain runs of panels, which read most but have the smallest tables.
  constexpr int64_t most_held = 16;
  const branch_planner<I> slabs(plan, memory, 0), branches(plan, memory, most_held);
  if (branches.values_read() < slabs.values_read()) {
    disk_schedule<I> schedule = branches.tables();
    if (schedule.bytes() <= memory.schedule_bytes) return schedule;
  }
  return slabs.tables();
}

#define INSTANTIATE(I) template disk_schedule<I> schedule_branches(const analysis<I>&, const pds::memory_plan&);
INSTANTIATE(int32_t)
INSTANTIATE(int64_t)

}  // namespace orvo::solver
