// Partial L D L^T factorization of a packed front, as a graph of tasks on column panels.
//
// The eliminated columns and the others are cut into panels separately. A panel goes into panel form with its first
// update. An eliminated one is factored with its last, and packed again, once no task reads it any more, by a thread
// that has nothing else to do; any other panel is packed again with its last update.
#include "core/lapack/schedule/panel_graph.hpp"
#include "lapack/cholesky/cholesky.hpp"
#include "lapack/frame.hpp"

using namespace orvo;

namespace {

/// Up to this order a front is not worth threads.
constexpr int64_t small_front = 100;

/// A team waits for every panel that it eliminates, and as long as for one more until it has begun.
template <class T>
int64_t front_threads(int64_t n, int64_t ncolm) {
  constexpr double regions_a_panel = 4, narrow_panel = 16;
  const double height = n - 0.5 * ncolm;
  return lapack_budget<T>(front_speed, 0.5 * ncolm * height * height, regions_a_panel * (1 + ncolm / narrow_panel));
}

constexpr int64_t panel_width(int64_t n, int64_t threads) {
  constexpr struct {
    int64_t from_order, width;
  } ladder[] = {{50, 32}, {450, 48}, {750, 64}, {1200, 96}, {2500, 128}, {3500, 192}};
  int64_t width = 16;
  for (const auto& rung : ladder)
    if (n >= rung.from_order) width = rung.width;
  return threads > 4 && n <= 5000 ? width / 2 : width;
}

/// n 101, ncolm 50, nb 16 -> the sources 16 16 16 2, then 16 16 16 3
struct front_plan {
  int64_t n, ncolm, nb;

  int64_t sources() const { return ceil_div(ncolm, nb); }
  int64_t panels() const { return sources() + ceil_div(n - ncolm, nb); }
  range columns(int64_t panel) const {
    if (panel < sources()) return nth_block(ncolm, nb, panel);
    const int64_t first = ncolm + (panel - sources()) * nb;
    return {first, std::min(n, first + nb)};
  }
};

/// `w` is always the square of order nb that belongs to the calling thread.
template <class T>
class front_elimination {
 public:
  front_elimination(front_form form, T* ap, front_plan plan, panel_graph& graph)
      : form_(form), ap_(ap), plan_(plan), graph_(graph) {}

  void run(int64_t threads, T* squares) {
    const int64_t nb = plan_.nb;
    const front_panel<T> first = panel(0);
    orvo_lapack_sppiunp(first, squares);
    orvo_lapack_spffrt(form_, first.block.ap, first.width(), first.width());
    orvo_lapack_spffrw(first, squares, nb);
    lapack_region(threads, [&](int64_t thread, int64_t team) {
      orvo_lapack_sppffrk(form_, first, split_remainder_first(first.height, team, thread), squares, nb);
      team_barrier(team);
      T* w = squares + thread * nb * nb;
      take_tasks(w);
      team_barrier(team);
      while (pack_next(plan_.sources(), w)) continue;
    });
  }

 private:
  front_panel<T> panel(int64_t p) const { return {ap_, plan_.n, plan_.columns(p)}; }

  void take_tasks(T* w) {
    panel_task task;
    while (task.kind != task_kind::finished) {
      const uint64_t seen = graph_.changes();
      task = graph_.commit_assign(task);
      if (task.is_work())
        perform(task, w);
      else if (task.kind == task_kind::none && !pack_next(graph_.finished_sources(), w))
        graph_.wait_for_change(seen);
    }
  }

  void perform(const panel_task& task, T* w) const {
    const int64_t p = task.targets.first;
    const front_panel<T> target = panel(p);
    if (task.sources.first == 0) orvo_lapack_sppiunp(target, w);
    orvo_lapack_spffrk2(target, panel(task.sources.first), w, plan_.nb);
    if (task.kind == task_kind::factor)
      orvo_lapack_spffrp(form_, target, w, plan_.nb);
    else if (task.sources.first == plan_.sources() - 1)
      orvo_lapack_sppip(target, w);
  }

  /// Packs one of the first `finished` panels; false if all of them are taken.
  bool pack_next(int64_t finished, T* w) {
    int64_t p = taken_for_packing_;
    while (p < finished && !taken_for_packing_.compare_exchange_weak(p, p + 1)) continue;
    if (p >= finished) return false;
    orvo_lapack_sppip(panel(p), w);
    return true;
  }

  const front_form form_;
  T* const ap_;
  const front_plan plan_;
  panel_graph& graph_;
  std::atomic<int64_t> taken_for_packing_{0};
};

}  // namespace

template <class T>
void orvo_lapack_spffrt(front_form form, T* ap, int64_t n, int64_t ncolm) {
  if (ncolm <= 0 || ncolm > n) return;
  const int64_t threads = n <= small_front ? 1 : front_threads<T>(n, ncolm);
  if (threads == 1) return orvo_lapack_xspffrt(form, ap, n, ncolm);

  const front_plan plan{n, ncolm, panel_width(n, threads)};
  const work_buffer<T> squares(threads * plan.nb * plan.nb);
  panel_graph graph = orvo_lapack_dag1s_init(plan.panels(), plan.sources(), threads);
  if (!squares || !graph) return orvo_lapack_xspffrt(form, ap, n, ncolm);
  front_elimination<T>(form, ap, plan, graph).run(threads, squares.data());
}

#define EXPORT(p, T)                                                                     \
  template void orvo_lapack_spffrt(front_form, T*, int64_t, int64_t);                    \
  void orvo_lapack_##p##spffrt2(T* ap, const int64_t* n, const int64_t* ncolm, T*, T*) { \
    orvo_lapack_spffrt(front_form::scaled, ap, *n, *ncolm);                              \
  }                                                                                      \
  void orvo_lapack_##p##spffrtx(T* ap, const int64_t* n, const int64_t* ncolm, T*, T*) { \
    orvo_lapack_spffrt(front_form::unit, ap, *n, *ncolm);                                \
  }
ORVO_FOR_EACH_PRECISION(EXPORT)
