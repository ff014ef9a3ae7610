// The solve with a factor on disk: the panels stream past in runs, forward and then backward, and each thread takes its
// own right-hand sides through all of them. The threads meet only where a run must be read.
#include "core/serv/split.hpp"
#include "direct_solver/ooc/problem.hpp"
#include "services/team.hpp"

namespace orvo::pds {
namespace {

/// One thread's part
template <class T, class I>
class streamed_solve {
 public:
  streamed_solve(const stored_factor<T, I>& factor, solve_form form, rhs_block<T> x, T* work, int64_t thread,
                 int64_t team)
      : f_(factor), form_(form), x_(x), work_(work), thread_(thread), team_(team) {}

  void run(const solve_steps& steps) const {
    f_.conjugate_for(form_, x_);
    if (steps.forward && !forward()) return;
    if (steps.diagonal && form_.has_d()) divide_by_d();
    if (steps.backward && !backward()) return;
    f_.conjugate_for(form_, x_);
  }

 private:
  using view = panel_view<const T, I>;

  /// Runs step(panel) on all panels. Every thread finds the same ones missing, and learns of the same failure.
  template <class Step>
  bool sweep(bool backward, bool with_u, Step&& step) const {
    for (range left = f_.panels(); !left.empty();) {
      const int64_t s = backward ? left.last - 1 : left.first;
      view panel = f_.template find<const T>(s);
      if (!panel.list.rows || !panel.l || (with_u && !panel.u)) {
        if (!read_run(left, backward, with_u)) return false;
        panel = f_.template find<const T>(s);
      }
      step(panel);
      left = backward ? range{left.first, s} : range{s + 1, left.last};
    }
    return true;
  }

  bool read_run(range run, bool backward, bool with_u) const {
    for (const stream_code code : panel_streams(with_u))
      run = orvo_pds_ooc_look_set_fb(f_.store(), code, run, backward);
    team_barrier(team_);
    if (run.empty())
      f_.store().fail(window_empty, 0);
    else
      f_.read_window(run, with_u, thread_, team_);
    team_barrier(team_);
    return !f_.store().failed();
  }

  bool forward() const {
    return sweep(false, form_.shape == solve_shape::transposed_lu,
                 [&](const view& panel) { forward_step(form_, panel, x_, work_); });
  }

  /// D and the pivots are in memory.
  void divide_by_d() const {
    for (int64_t s = 1; s <= f_.structure.num_supernodes; ++s) {
      const panel_view<T, I> panel = f_.outline(s);
      const pivot_blocks<T, I> d = f_.d_of(panel);
      orvo_pds_sytrs_bkl_scal<T, I>(form_.hermitian, panel.width, {d.diagonal, d.subdiagonal, d.stride}, d.pivots,
                                    x_.from_row(panel.first_scalar));
    }
  }

  bool backward() const {
    return sweep(true, form_.shape == solve_shape::lu, [&](const view& panel) {
      backward_update(form_, panel, rows_below(panel), x_, work_);
      backward_triangle(form_, panel, x_);
    });
  }

  const stored_factor<T, I>& f_;
  solve_form form_;
  rhs_block<T> x_;
  T* work_;
  int64_t thread_, team_;
};

}  // namespace

template <class T, class I>
void solve_on_disk(ooc_solve<T, I>& solve) {
  stored_factor<T, I>& factor = solve.factor;
  const rhs_block<T> x = solve.x;
  if (!factor.open()) {
    factor.control->solver_error = ooc_no_memory;
    return;
  }
  const solve_form form = factor.form_for(solve.trans_mode);
  solve_steps steps = solve_steps_of(solve.phase, factor.panels());
  if (factor.control->template fuses_forward<I>(x.nrhs)) steps.forward = false;

  run_team(std::min(solve.nthreads, x.nrhs), [&](int64_t thread, int64_t team) {
    const range mine = split_remainder_first(x.nrhs, team, thread);
    T* const work = solve.work + mine.first * solve.ldwork;
    streamed_solve<T, I>(factor, form, x.columns(mine), work, thread, team).run(steps);
  });
  if (factor.store().failed()) factor.control->solver_error = ooc_store_failed;
}

#define INSTANTIATE(T, I) template void solve_on_disk(ooc_solve<T, I>&);
ORVO_PDS_FOR_EACH_TYPE(INSTANTIATE)

}  // namespace orvo::pds
