// The left-looking factorization into the store. Its two schemes differ in how a target comes by its sources: one
// thread reads each of them again for each target, and a team looks them up in its branch and window.
#include "core/serv/reproducibility.hpp"
#include "direct_solver/ooc/branches.hpp"
#include "direct_solver/ooc/panel_task.hpp"

namespace orvo::pds {
namespace {

/// The target lies at the start of the buffers, and the last rows of one source behind the room for the largest.
template <class T, class I>
void factor_alone(const ooc_problem<T, I>& p, orvo_pds_ooc_team_state<T>& shared) {
  const stored_factor<T, I>& f = p.factor;
  // The buffers must hold two panels of the largest size. With max_panel_rows 50 and a
  // max_panel_size of 600, the source's rows start at index 50 and its values at index 600.
  const int64_t room = p.word(&orvo_pds_ooc_control::max_panel_size);
  I* const source_rows = f.panel_rows + p.max_panel_rows();
  T* const source_l = f.panel_values + room;
  T* const source_u = f.form.has_u() ? f.u_values + room : nullptr;
  // As thread 0 this task also reports the progress. Its destructor merges the pivot counts into
  // the shared state, on the early returns too.
  panel_task<T, I> task(p, shared, 0);

  // Nothing has to wait here: sources have smaller numbers than their targets, so by the time s
  // comes up each has entered itself through finish, and upd_fill[s - 1] is one past the last
  // entry.
  for (int64_t s = 1; s <= f.structure.num_supernodes && !shared.status.failed(); ++s) {
    panel_view<T, I> target = f.outline(s);
    target.list.rows = f.panel_rows;
    target.l = f.panel_values;
    target.u = f.u_values;
    if (!task.assemble(s, target, f.panel_rows)) return;
    // Only after assemble, which reads the row list that the map is built from.
    task.map_rows(target);
    for (int64_t q = p.lists.upd_start[s - 1]; q < p.lists.upd_fill[s - 1]; ++q) {
      // The list names a source by its first column, counted from 1, and col_super turns that into
      // the panel's number.
      const int64_t j = f.structure.col_super[p.lists.upd_src_col[q - 1] - 1];
      const int64_t m = p.lists.upd_src_nrows[q - 1];
      const panel_view<T, I> source = f.outline(j);
      // Only the last m rows are read. For a source of height 10 and width 3 with m = 4, that is 4
      // row numbers and 4 by 3 values, and m becomes the leading dimension.
      orvo_pds_zovuvod_read_kpanel_ooc(f.store(), row_stream, j, m, source.height, 1, source_rows);
      orvo_pds_zovuvod_read_kpanel_ooc(f.store(), l_stream, j, m, source.ldl, source.width, source_l);
      if (source_u) orvo_pds_zovuvod_read_kpanel_ooc(f.store(), u_stream, j, m, source.ldu, source.width, source_u);
      if (!task.store_is_sound()) return;
      task.subtract({source_l, m, source_u, m, source.width, {source_rows, m}, f.d_of(source)}, target);
    }
    // Writes the panel to the store, from which later targets read it, so the buffers are free for
    // the next one.
    task.finish(s, target);
  }
}

/// One thread of the team, as branch_walk wants it
template <class T, class I>
class team_worker {
 public:
  team_worker(const ooc_problem<T, I>& problem, orvo_pds_ooc_team_state<T>& shared, bool* assembled, int64_t thread)
      : f_(problem.factor),
        lists_(problem.lists),
        status_(shared.status),
        task_(problem, shared, thread),
        assembled_(assembled) {}

  // The result of the check is not needed: it is called to put a failed transfer into the shared
  // status, which ends the waits in update.
  void read_window(range panels, int64_t share, int64_t shares) const {
    f_.read_window(panels, f_.form.has_u(), share, shares);
    task_.store_is_sound();
  }

  bool has_sources(int64_t s) const { return announced(s) > 0; }
  // With upd_start 11, upd_fill 13 and nupd 3, two sources are announced: has_sources holds, but
  // this does not.
  bool has_all_sources(int64_t s) const { return announced(s) == lists_.nupd[s - 1]; }

  // Passes before the last only subtract; the one with factor_now also finishes the panel. A null
  // pointer from find means that the panel is not in memory where the walk expects it, and ends
  // the factorization with a status.
  void visit(int64_t s, const panel_pass& pass) {
    const panel_view<T, I> target = f_.find(s);
    if (!target.list.rows)
      fail_for_store(status_, target_rows_missing);
    else if (!target.l)
      fail_for_store(status_, target_l_missing);
    else if (f_.form.has_u() && !target.u)
      fail_for_store(status_, target_u_missing);
    else if (update(s, target, pass) && pass.factor_now)
      task_.finish(s, target);
  }

 private:
  // Other threads move upd_fill. They publish it after writing the entry, so every entry below the
  // value read here is complete.
  int64_t announced(int64_t s) const { return read_flag(lists_.upd_fill[s - 1]) - lists_.upd_start[s - 1]; }

  /// Applies the listed sources that are in memory; the others have another pass. The last pass waits for the list to
  /// be complete. A panel that an earlier pass brings nothing is left alone.
  bool update(int64_t s, const panel_view<T, I>& target, const panel_pass& pass) {
    int64_t& fill = lists_.upd_fill[s - 1];
    int64_t q = lists_.upd_start[s - 1];
    // The last pass goes by the full count, an earlier one by what is announced now. With start
    // 11, nupd 3 and fill 13, they end at 14 and 13.
    const int64_t end = pass.factor_now ? q + lists_.nupd[s - 1] : read_flag(fill);
    // Needed even if this pass finds no source to subtract, because the panel is factored next and
    // must hold the matrix's entries.
    if (pass.factor_now && !assemble_once(s, target)) return false;
    // Rounding depends on the order of the subtractions, so reproducible results need sorted
    // sources, and sorting needs the whole range to be there first. Entries that are appended
    // meanwhile lie beyond end and are not touched.
    if (must_reproduce()) {
      spin_wait([&] { return read_flag(fill) >= end || status_.failed(); });
      if (status_.failed()) return false;
      sort_sources({q, end});
    }
    bool mapped = false;
    for (; q < end; ++q) {
      // Waiting entry by entry lets the thread use early sources while later ones are still being
      // factored. The test for failure matters because a failed source never announces itself.
      spin_wait([&] { return read_flag(fill) > q || status_.failed(); });
      if (status_.failed()) return false;
      const int64_t j = f_.structure.col_super[lists_.upd_src_col[q - 1] - 1];
      if (!pass.has_in_memory(j)) continue;
      // The map belongs to the thread and may describe another target from an earlier visit, so
      // each pass builds it anew, at the first source it can use.
      if (!mapped) {
        if (!assemble_once(s, target)) return false;
        task_.map_rows(target);
        mapped = true;
      }
      const panel_view<T, I> source = f_.find(j);
      if (!source.list.rows) return fail_for_store(status_, source_rows_missing);
      if (!source.l || (f_.form.has_u() && !source.u)) return fail_for_store(status_, source_values_missing);
      // The source lies in memory as a whole panel, so its last rows are picked out here.
      task_.subtract(last_rows_of(source, lists_.upd_src_nrows[q - 1]), target);
    }
    return true;
  }

  /// The entries `list` of a panel's list have come in the order in which the sources were ready: nearly sorted.
  void sort_sources(range list) const {
    // An insertion sort on positions counted from 1, so entry q is at index q - 1. Columns 3, 9, 5
    // take one swap to become 3, 5, 9.
    for (int64_t next = list.first + 1; next < list.last; ++next)
      for (int64_t q = next; q > list.first && lists_.upd_src_col[q - 2] > lists_.upd_src_col[q - 1]; --q) {
        std::swap(lists_.upd_src_col[q - 2], lists_.upd_src_col[q - 1]);
        // The row counts belong to the columns and must move with them.
        std::swap(lists_.upd_src_nrows[q - 2], lists_.upd_src_nrows[q - 1]);
      }
  }

  // A second assembly would clear the panel and lose the updates already subtracted. The flags are
  // shared by the team but are plain bools, so this relies on a panel being visited by one thread
  // at a time.
  bool assemble_once(int64_t s, const panel_view<T, I>& target) {
    if (std::exchange(assembled_[s - 1], true)) return true;
    return task_.assemble(s, target, f_.place_of(s, row_stream, f_.panel_rows));
  }

  const stored_factor<T, I>& f_;
  const update_lists<I>& lists_;
  factor_status& status_;
  panel_task<T, I> task_;
  bool* assembled_;
};

template <class T, class I>
branch_schedule<I> schedule_of(const ooc_problem<T, I>& p) {
  const auto table = [&](ooc_table code) { return orvo_pds_get_from_c_structure<I>(code, p.factor.control->c_handle); };
  return {.tree_levels = p.word(&orvo_pds_ooc_control::tree_levels),
          .nstages = p.word(&orvo_pds_ooc_control::nstages),
          .part_panels = p.part_panels,
          .stage_level = table(stage_level_table),
          .level_part = table(level_part_table),
          .level_owner = table(level_owner_table),
          .src_first_part = table(src_first_part_table),
          .src_depth = table(src_depth_table)};
}

template <class T, class I>
void factor_in_team(const ooc_problem<T, I>& p, orvo_pds_ooc_team_state<T>& shared) {
  const auto assembled = work_buffer<bool>::zeroed(p.factor.structure.num_supernodes + 1);
  const auto visits = work_buffer<uint32_t>::zeroed(p.factor.structure.num_supernodes + 1);
  if (!assembled || !visits) return shared.status.fail(status_no_memory);
  branch_walk<I> walk(schedule_of(p), p.factor.store(), p.factor.form.has_u(), shared.status, visits.data());
  // Each thread builds its own worker, whose panel_task merges its pivot counts when the worker
  // goes out of scope.
  run_team(p.nthreads, [&](int64_t thread, int64_t team) {
    team_worker<T, I> worker(p, shared, assembled.data(), thread);
    walk.run(worker, team);
  });
  // Closing asks about a stop once more, so the status can still become a failure here.
  if (!shared.status.failed()) shared.progress.close();
}

template <class T, class I>
void run_scheme(ooc_problem<T, I>& p, orvo_pds_ooc_team_state<T>& shared) {
  stored_factor<T, I>& f = p.factor;
  const int64_t scheme = p.word(&orvo_pds_ooc_control::ooc_scheme);
  if (scheme != one_thread_scheme && scheme != team_scheme && scheme != whole_team_scheme) return;
  if (!f.open()) return shared.status.fail(status_no_memory);
  // The presence of fwd_vec is what makes announce run a forward step for each finished panel, so
  // it stays empty unless the sweep is fused.
  if (f.control->template fuses_forward<I>(p.nrhs)) {
    shared.fwd_vec = work_buffer<T>(f.control->fwd_vec_rows);
    if (!shared.fwd_vec) return shared.status.fail(status_no_memory);
    shared.forward_form = f.form_for(p.trans_mode);
  }
  // Every list starts empty, with its fill at its start. This must happen before any panel is
  // announced.
  std::copy_n(p.lists.upd_start, f.structure.num_supernodes, p.lists.upd_fill);
  shared.progress.open();

  const rhs_block<T> x = {p.rhs, f.structure.n, 1};
  f.conjugate_for(shared.forward_form, x);
  if (scheme == one_thread_scheme)
    factor_alone(p, shared);
  else
    factor_in_team(p, shared);
  // Undoes the conjugation made before the factorization. The schemes return after a failure as
  // well, so the right-hand side is restored then too.
  f.conjugate_for(shared.forward_form, x);
}

}  // namespace

template <class T, class I>
ooc_outcome factor_on_disk(ooc_problem<T, I>& problem) {
  orvo_pds_ooc_team_state<T> shared(problem.nnz_l, problem.print);
  run_scheme(problem, shared);

  int64_t status = shared.status.get();
  if (status == status_no_memory) problem.factor.control->solver_error = ooc_no_memory;
  // Store failures are kept below -store_status_shift to tell them from other errors. With a shift
  // of 1000, for example, -1005 would be reported as -5, and solver_error says where it came from.
  if (status < -store_status_shift) {
    status += store_status_shift;
    problem.factor.control->solver_error = ooc_store_failed;
  }
  // The counts are complete by now, since all tasks ended inside run_scheme.
  return {status, shared.pivots};
}

// The template's body is visible only here, so each pair of types that the exported routines use
// must be instantiated here, or linking fails.
#define INSTANTIATE(T, I) template ooc_outcome factor_on_disk(ooc_problem<T, I>&);
ORVO_PDS_FOR_EACH_TYPE(INSTANTIATE)

}  // namespace orvo::pds
