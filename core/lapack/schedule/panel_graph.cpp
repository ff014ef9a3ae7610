#include "core/lapack/schedule/panel_graph.hpp"

#include "core/serv/barrier.hpp"
#include "core/serv/reproducibility.hpp"

namespace orvo {

panel_graph::panel_graph(int64_t panels, int64_t sources, int64_t workers, int64_t widest_run, int64_t look_ahead)
    : panels_(panels),
      count_(panels),
      sources_(sources),
      workers_(std::max<int64_t>(workers, 1)),
      widest_run_(std::max<int64_t>(widest_run, 1)),
      look_ahead_(std::max<int64_t>(look_ahead, 1)) {
  if (!panels_) return;
  for (int64_t p = 0; p < count_; ++p)
    panels_[p] = {.applied = 0, .busy = false, .first_waiting = p + 1, .open_updates = count_ - p - 1};
  if (count_ == 1) finished_sources_ = sources_;
}

panel_task panel_graph::commit_assign(const panel_task& done) {
  orvo_serv_lock(&lock_);
  if (done.is_work()) commit(done);
  const panel_task task = choose();
  for (int64_t p = task.targets.first; p < task.targets.last; ++p) panels_[p].busy = true;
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
  for (int64_t p = task.targets.first; p < task.targets.last; ++p) {
    panels_[p].busy = false;
    ++panels_[p].applied;
  }
  if (task.kind == task_kind::factor) ++factored_;
  panels_[task.source].open_updates -= task.targets.size();

  int64_t finished = finished_sources_.load(std::memory_order_relaxed);
  while (finished < factored_ && panels_[finished].open_updates == 0) ++finished;
  finished_sources_.store(finished, std::memory_order_release);
}

panel_task panel_graph::choose() {
  if (stopped()) return {task_kind::finished};
  const panel_task task = urgent_task();
  return task.is_work() ? task : oldest_task();
}

/// An update of one of the panels to be factored next
panel_task panel_graph::urgent_task() const {
  for (int64_t p = factored_; p < sources_ && p - factored_ < look_ahead_; ++p) {
    const int64_t source = panels_[p].applied;
    if (panels_[p].busy || source >= factored_) continue;
    return {source == p - 1 ? task_kind::factor : task_kind::update, source, {p, p + 1}};
  }
  return {};
}

/// The leftmost run among the free panels with the fewest sources applied
panel_task panel_graph::oldest_task() {
  for (int64_t source = oldest_source_; source < std::min(factored_, sources_); ++source) {
    int64_t& first_waiting = panels_[source].first_waiting;
    while (first_waiting < count_ && panels_[first_waiting].handed() > source) ++first_waiting;
    if (first_waiting == count_) {
      oldest_source_ = source + 1;
      continue;
    }

    const auto is_ready = [&](int64_t p) { return !panels_[p].busy && panels_[p].applied == source; };
    int64_t first = first_waiting;
    while (first < count_ && !is_ready(first)) ++first;
    if (first == count_) continue;

    const int64_t width = std::clamp<int64_t>((count_ - factored_) / workers_, 1, widest_run_);
    int64_t last = first + 1;
    while (last < std::min(count_, first + width) && is_ready(last)) ++last;
    return {task_kind::update, source, {first, last}};
  }
  return {oldest_source_ >= sources_ ? task_kind::finished : task_kind::none};
}

namespace {

int64_t reproducible_run(int64_t widest_run) { return must_reproduce() ? 1 : widest_run; }

}  // namespace
}  // namespace orvo

using orvo::panel_graph;

panel_graph orvo_lapack_dag1d_init(int64_t workers, int64_t panels, int64_t sources, int64_t look_ahead,
                                   int64_t widest_run) {
  return panel_graph(panels, sources, workers, orvo::reproducible_run(widest_run), look_ahead);
}

panel_graph orvo_lapack_cdag1d_team_init(int64_t panels, int64_t last, int64_t teams, int64_t widest_run) {
  return panel_graph(panels, last + 1, teams, orvo::reproducible_run(widest_run));
}

panel_graph orvo_lapack_dag1s_init(int64_t panels, int64_t sources, int64_t workers) {
  return panel_graph(panels, sources, workers, 1);
}
