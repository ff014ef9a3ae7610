// The solve with a factor on disk: the panels stream past in runs, forward and then backward, and each thread takes its
// own right-hand sides through all of them. The threads meet only where a run must be read.
#include "core/serv/split.hpp"
#include "direct_solver/ooc/stored_factor.hpp"
#include "orvo/pds_disk.h"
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

/// `factor` has what only its kind's list holds.
template <class T, class I>
void solve_on_disk(stored_factor<T, I> factor, ORVO_PDS_DISK_SWEEP_PARAMETERS(T, I), const I* trans_mode, T* rhs,
                   T* work, ORVO_PDS_DISK_PART_PARAMETERS) {
  factor.structure = {.num_supernodes = *nsuper, .super_first_col = super_first_col, .l_col_start = l_col_start};
  factor.control = solver;
  factor.panel_rows = panel_rows;
  factor.panel_values = panel_values;
  if (!factor.open()) {
    solver->solver_error = ooc_no_memory;
    return;
  }
  const solve_form form = factor.form_for(trans_mode);
  solve_steps steps = solve_steps_of(*solve_part, factor.panels());
  if (solver->fuses_forward<I>(*nrhs)) steps.forward = false;

  const rhs_block<T> x = {rhs, *ldrhs, *nrhs};
  run_team(std::min(*nthreads, *nrhs), [&](int64_t thread, int64_t team) {
    const range mine = split_remainder_first(x.nrhs, team, thread);
    streamed_solve<T, I>(factor, form, x.columns(mine), work + mine.first * *ldwork, thread, team).run(steps);
  });
  if (factor.store().failed()) solver->solver_error = ooc_store_failed;
}

/// The solve only reads the pivots.
template <class T, class I>
stored_factor<T, I> factor_of(factor_form form, const I* ipiv = nullptr, T* u_values = nullptr,
                              const I* jpiv = nullptr) {
  return {.form = form,
          .rows_only = form.has_u() && !jpiv,
          .structure = {},
          .u_values = u_values,
          .ipiv = const_cast<I*>(ipiv),
          .jpiv = const_cast<I*>(jpiv)};
}

}  // namespace
}  // namespace orvo::pds

using namespace orvo::pds;

#define EXPORT_OF(name, PARAMETERS, T, I, ...)                                                                         \
  extern "C" void name(PARAMETERS(T, I)) {                                                                             \
    if (*nsuper < 1 || *nrhs < 1) return;                                                                              \
    solve_on_disk<T, I>(factor_of<T, I>(__VA_ARGS__), ldrhs, nrhs, ldwork, nthreads, nsuper, nullptr, super_first_col, \
                        nullptr, panel_rows, l_col_start, panel_values, trans_mode, rhs, work, nullptr, solve_part,    \
                        solver);                                                                                       \
  }
#define EXPORT_CHOLESKY(name, T, I) \
  EXPORT_OF(name, ORVO_PDS_DISK_CHOLESKY_SOLVE_PARAMETERS, T, I, {factor_shape::cholesky, orvo::is_complex<T>})
#define EXPORT_LDL(name, hermitian, T, I) \
  EXPORT_OF(name, ORVO_PDS_DISK_LDL_SOLVE_PARAMETERS, T, I, indefinite_form(*pivot_kind, hermitian), ipiv)
#define EXPORT_LU(name, T, I) \
  EXPORT_OF(name, ORVO_PDS_DISK_LU_SOLVE_PARAMETERS, T, I, {factor_shape::lu}, ipiv, u_values)
#define EXPORT_UNSYM(name, T, I) \
  EXPORT_OF(name, ORVO_PDS_DISK_UNSYM_SOLVE_PARAMETERS, T, I, {factor_shape::lu}, ipiv, u_values, jpiv)

#define EXPORT(copy, R, C, I)                                        \
  EXPORT_CHOLESKY(orvo_pds_##copy##blkslvs_ooc_zovuvod, R, I)        \
  EXPORT_CHOLESKY(orvo_pds_##copy##ch_blkslvs_ooc_zovuvod, C, I)     \
  EXPORT_LDL(orvo_pds_##copy##blkldlslvs_ooc_zovuvod, false, R, I)   \
  EXPORT_LDL(orvo_pds_##copy##ch_blkldlslvs_ooc_zovuvod, true, C, I) \
  EXPORT_LDL(orvo_pds_##copy##c_blkslvs_ooc_zovuvod, false, C, I)    \
  EXPORT_LU(orvo_pds_##copy##blkslv_ooc_zovuvod, R, I)               \
  EXPORT_LU(orvo_pds_##copy##c_blkslv_ooc_zovuvod, C, I)             \
  EXPORT_UNSYM(orvo_pds_##copy##blkslv_unsym_ooc_zovuvod, R, I)      \
  EXPORT_UNSYM(orvo_pds_##copy##c_blkslv_unsym_ooc_zovuvod, C, I)
ORVO_PDS_FOR_EACH_COPY(EXPORT)
