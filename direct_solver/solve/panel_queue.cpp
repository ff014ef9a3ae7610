#include "direct_solver/solve/panel_queue.hpp"

#include <mutex>

#include "core/direct_solver/solve/panel_steps.hpp"

namespace orvo::pds {
namespace {

template <class T, class I>
void update_far_rows(solve_form form, const panel_view<const T, I>& panel, const row_run<I>& far,
                     solve_worker<T>& worker, rhs_block<T> x) {
  if (far.count == 0) return;
  forward_update(form, panel, far, x, worker.updates.data(), worker.work.data());
  worker.has_updates = true;
}

/// Solves the panels of a window and updates its own rows. solved(s, panel, rows below, near entries) follows each.
template <class T, class I, class Solved>
void lead_window(const solve_factor<T, I>& factor, range window, rhs_block<T> x, T* work, Solved&& solved) {
  const int64_t beyond = factor.list_entry_of(window.last);
  for (int64_t s = window.first; s < window.last; ++s) {
    const auto panel = factor.layout(s);
    const row_run<I> below = factor.rows_below(panel);
    const int64_t near = below.entries_less_than(beyond);
    solve_forward(factor.form, panel, below.before(near), x, work);
    solved(s, panel, below, near);
  }
}

template <class T, class I>
void take_far_updates(const solve_factor<T, I>& factor, range window, panel_counter& counter, I* marks,
                      solve_worker<T>& worker, rhs_block<T> x) {
  for (int64_t s = orvo_pds_get_jpanel(counter); s < window.last; s = orvo_pds_get_jpanel(counter)) {
    const auto panel = factor.layout(s);
    spin_wait([&] { return read_flag(marks[s - 1]) != unsolved_mark; });
    update_far_rows(factor.form, panel, factor.rows_below(panel).after(read_flag(marks[s - 1])), worker, x);
  }
}

}  // namespace

template <class T, class I>
void orvo_pds_copy_rhs_omp_to_rhs(const solve_factor<T, I>& factor, range panels, word_lock& lock,
                                  const solve_worker<T>& worker, T* x) {
  if (!worker.has_updates) return;
  const range rows = factor.rows_of(panels);
  const T* updates = worker.updates.data();
  const std::lock_guard guard(lock);
  for (int64_t i = rows.first; i < rows.last; ++i) x[i] += updates[i];
}

template <class T, class I>
void orvo_pds_ll_fwd_queue(const solve_factor<T, I>& factor, range panels, panel_group& group, queue_role role,
                           I* marks, solve_worker<T>& worker, T* x) {
  if (panels.empty()) return;
  const rhs_block<T> column = {x, factor.scalar_rows(), 1};
  T* work = worker.work.data();
  // The only thread of its team has nobody to keep out of the way of.
  if (!worker.updates) return orvo_pds_ll_fwd(factor, panels, column, work);

  if (role.size == 1) {
    orvo_pds_copy_rhs_omp_to_rhs(factor, panels, group.merge_lock, worker, x);
    return lead_window(factor, panels, column, work, [&](int64_t, const auto& panel, const auto& below, int64_t near) {
      update_far_rows(factor.form, panel, below.after(near), worker, column);
    });
  }

  in_blocks(panels, role.window, [&](range window) {
    orvo_pds_copy_rhs_omp_to_rhs(factor, window, group.merge_lock, worker, x);
    group_barrier(group.cell, role.member, role.size);  // all have merged, and left the last window's queue
    if (role.member == 0) group.counter.next.store(window.first, std::memory_order_relaxed);
    group_barrier(group.cell, role.member, role.size);
    if (role.member == 0)
      lead_window(factor, window, column, work, [&](int64_t s, const auto&, const auto&, int64_t near) {
        publish(marks[s - 1], static_cast<I>(near));
      });
    if (role.takes_far_updates) take_far_updates(factor, window, group.counter, marks, worker, column);
  });
}

#define INSTANTIATE(T, I)                                                                                          \
  template void orvo_pds_copy_rhs_omp_to_rhs(const solve_factor<T, I>&, range, word_lock&, const solve_worker<T>&, \
                                             T*);                                                                  \
  template void orvo_pds_ll_fwd_queue(const solve_factor<T, I>&, range, panel_group&, queue_role, I*,              \
                                      solve_worker<T>&, T*);
ORVO_PDS_FOR_EACH_TYPE(INSTANTIATE)

}  // namespace orvo::pds
