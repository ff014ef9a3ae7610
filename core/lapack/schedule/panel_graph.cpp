#include "core/lapack/schedule/panel_graph.hpp"

#include "core/serv/barrier.hpp"
#include "core/serv/reproducibility.hpp"

namespace orvo {

/// Whoever has factored a panel has it in the cache, and gets the next one, too. After so many another worker takes
/// over: a slow one would hold up the chain, and everybody with it, to the end.
constexpr int64_t factored_in_a_row = 4;

panel_graph::panel_graph(int64_t panels, int64_t sources, int64_t workers, int64_t widest_run, int64_t look_ahead,
                         const source_groups& groups)
    : panels_(panels),
      count_(panels),
      sources_(sources),
      workers_(std::max<int64_t>(workers, 1)),
      widest_run_(std::max<int64_t>(widest_run, 1)),
      look_ahead_(std::max<int64_t>(look_ahead, 1)),
      groups_(groups),
      next_to_pack_(groups.first) {
  if (!panels_) return;
  for (int64_t p = 0; p < count_; ++p)
    panels_[p] = {.applied = 0, .handed = 0, .first_waiting = p + 1, .open_updates = count_ - p - 1, .packed = false};
  if (count_ == 1) finished_sources_ = sources_;
}

panel_task panel_graph::commit_assign(const panel_task& done) {
  orvo_serv_lock(&lock_);
  if (done.is_work()) commit(done);
  const panel_task task = choose(done.kind == task_kind::factor && factored_ % factored_in_a_row == 0);
  for (int64_t p = task.targets.first; p < task.targets.last; ++p) panels_[p].handed = task.sources.last;
  orvo_serv_unlock(&lock_);
  // Only now, so that those who wait don't find the lock taken.
  if (done.is_work()) changes_.fetch_add(1, std::memory_order_release);
  return task;
}

panel_task panel_graph::next(const panel_task& done) {
  uint64_t seen = changes();
  panel_task task = commit_assign(done);
  while (task.kind == task_kind::none) {
    wait_for_change(seen);
    seen = changes();
    task = commit_assign({});
  }
  return task;
}

void panel_graph::stop() {
  stopped_.store(true, std::memory_order_release);
  changes_.fetch_add(1, std::memory_order_release);
}

void panel_graph::wait_for_change(uint64_t seen) const {
  spin_wait([&] { return changes() != seen; });
}

void panel_graph::commit(const panel_task& task) {
  if (task.kind == task_kind::pack) {
    panels_[task.sources.first].packed = true;
    return;
  }
  for (int64_t p = task.targets.first; p < task.targets.last; ++p) panels_[p].applied = task.sources.last;
  for (int64_t s = task.sources.first; s < task.sources.last; ++s) panels_[s].open_updates -= task.targets.size();
  if (task.kind == task_kind::factor) ++factored_;

  int64_t finished = finished_sources_.load(std::memory_order_relaxed);
  while (finished < factored_ && panels_[finished].open_updates == 0) ++finished;
  finished_sources_.store(finished, std::memory_order_release);
}

panel_task panel_graph::choose(bool others_first) {
  if (stopped()) return {task_kind::finished};
  const panel_task urgent = urgent_task();
  if (urgent.is_work() && !others_first) return urgent;
  panel_task task = packing_task();
  if (!task.is_work()) task = oldest_task();
  return urgent.is_work() && !task.is_work() ? urgent : task;
}

/// What a panel can be handed now: one source, a whole group, or nothing
range panel_graph::ready_sources(int64_t target) const {
  const int64_t next = panels_[target].applied;
  const range none = {next, next}, group = groups_.of(next);
  if (panels_[target].handed != next || next >= std::min(factored_, sources_)) return none;
  if (group.size() == 1 || group.holds(target)) return {next, next + 1};
  for (int64_t source = group.first; source < group.last; ++source)
    if (!panels_[source].packed) return none;
  return group;
}

/// An update of one of the panels to be factored next
panel_task panel_graph::urgent_task() const {
  for (int64_t p = factored_; p < end_of_urgent(); ++p) {
    const range ready = ready_sources(p);
    if (!ready.empty()) return {ready.last == p ? task_kind::factor : task_kind::update, ready, {p, p + 1}};
  }
  return {};
}

/// The next source of a factored group, once the last group but one, which has its place, is finished
panel_task panel_graph::packing_task() {
  if (next_to_pack_ == groups_.last) return {};
  const range group = groups_.of(next_to_pack_);
  if (factored_ < group.last || finished_sources() < group.first - groups_.size) return {};
  const int64_t source = next_to_pack_++;
  return {task_kind::pack, {source, source + 1}};
}

/// The leftmost run among the other free panels with the fewest sources applied
panel_task panel_graph::oldest_task() {
  for (int64_t source = oldest_source_; source < std::min(factored_, sources_); ++source) {
    int64_t& first_waiting = panels_[source].first_waiting;
    while (first_waiting < count_ && panels_[first_waiting].handed > source) ++first_waiting;
    if (first_waiting == count_) {
      oldest_source_ = source + 1;
      continue;
    }

    const auto is_ready = [&](int64_t p) { return panels_[p].applied == source && !ready_sources(p).empty(); };
    int64_t first = std::max(first_waiting, end_of_urgent());
    while (first < count_ && !is_ready(first)) ++first;
    if (first == count_) continue;

    const range ready = ready_sources(first);
    // A whole group is work enough with one target.
    const int64_t widest = ready.size() > 1 ? 1 : widest_run_;
    const int64_t width = std::clamp<int64_t>((count_ - factored_) / workers_, 1, widest);
    int64_t last = first + 1;
    while (last < std::min(count_, first + width) && ready_sources(last) == ready) ++last;
    return {task_kind::update, ready, {first, last}};
  }
  return {oldest_source_ >= sources_ ? task_kind::finished : task_kind::none};
}

namespace {

int64_t reproducible_run(int64_t widest_run) { return must_reproduce() ? 1 : widest_run; }

}  // namespace
}  // namespace orvo

using orvo::panel_graph;

panel_graph orvo_lapack_dag1d_init(int64_t workers, int64_t panels, int64_t sources, int64_t look_ahead,
                                   int64_t widest_run, const orvo::source_groups& groups) {
  return panel_graph(panels, sources, workers, orvo::reproducible_run(widest_run), look_ahead, groups);
}

panel_graph orvo_lapack_cdag1d_team_init(int64_t panels, int64_t last, int64_t teams, int64_t widest_run) {
  return panel_graph(panels, last + 1, teams, orvo::reproducible_run(widest_run));
}

panel_graph orvo_lapack_dag1s_init(int64_t panels, int64_t sources, int64_t workers) {
  return panel_graph(panels, sources, workers, 1);
}
