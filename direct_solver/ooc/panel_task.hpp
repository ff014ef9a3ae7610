// What one thread does to one panel of a factor on disk, under either scheme:
//
//   assemble   read its lists, clear it, and copy the matrix's entries in
//   subtract   the product of one source, wherever the scheme has found that
//   finish     factor it, enter it into the update lists of its targets, and write it
//
// Each returns false after a failure, which is then in the team's status.
#pragma once

#include "core/lapack/lu.hpp"
#include "direct_solver/ooc/problem.hpp"
#include "direct_solver/ooc/status.hpp"

namespace orvo::pds {

/// Around the update lists of all factorizations on disk. It is mostly held for less time than a thread would need to
/// fall asleep.
inline word_lock orvo_pds_ooc_lock_lists;

/// Only the calling thread reports.
class ooc_progress {
 public:
  ooc_progress(int64_t entries, bool print, factor_status& status)
      : entries_(entries), print_(print), status_(status) {}

  void open() const { heed(ask(0), percent_line::open, 0); }
  void close() const { heed(ask(100), percent_line::step, 100); }

  /// A request to stop counts only when the percentage has risen.
  void tell(int64_t done_entries) {
    const auto percent = std::min(static_cast<int32_t>(static_cast<double>(done_entries - 1) / entries_ * 100), 99);
    const bool stop = ask(percent);
    if (percent > last_percent_) heed(stop, percent_line::step, percent);
    last_percent_ = percent;
  }

 private:
  static bool ask(int32_t percent) {
    constexpr std::string_view stage = "Zovuvod: factorization phase";
    const int32_t thread = 0;
    return orvo_serv_progress(&thread, &percent, stage.data(), std::ssize(stage)) != 0;
  }

  void heed(bool stop, percent_line line, int32_t percent) const {
    if (stop) status_.fail(status_failed);
    if (print_) orvo_pds_prints_per_cent(line, percent);
  }

  int64_t entries_;
  bool print_;
  factor_status& status_;
  int32_t last_percent_ = -1;
};

/// What the threads of one factorization share beside its arguments
template <class T>
struct orvo_pds_ooc_team_state {
  orvo_pds_ooc_team_state(int64_t entries, bool print) : progress(entries, print, status) {}

  factor_status status;
  ooc_progress progress;
  pivot_counts pivots;
  solve_form forward_form;

  // Under orvo_pds_ooc_lock_lists
  alignas(64) int64_t done_entries = 0;
  work_buffer<T> fwd_vec;  // there is none unless the forward sweep is fused
};

template <class T, class I>
class panel_task {
 public:
  panel_task(const ooc_problem<T, I>& problem, orvo_pds_ooc_team_state<T>& shared, int64_t thread)
      : p_(problem),
        f_(problem.factor),
        shared_(shared),
        thread_(thread),
        work_(problem.work_of(thread)),
        l_entries_(problem.entries_of(thread, false)),
        target_cols_(problem.tgt_cols_buf + thread * problem.max_panel_rows()),
        target_nrows_(problem.tgt_nrows_buf + thread * problem.max_panel_rows()) {
    if (f_.form.has_u()) u_entries_ = problem.entries_of(thread, true);
  }
  ~panel_task() { merge_counts(counts_, shared_.pivots); }

  /// `rows` is the place of the panel's list.
  bool assemble(int64_t s, const panel_view<T, I>& panel, I* rows) const {
    read_list(row_stream, s, panel.height, rows);
    read_entries(s, panel, p_.a_colptr, l_entries_, {l_position_stream, l_value_index_stream, l_scale_index_stream});
    if (f_.form.has_u())
      read_entries(s, panel, p_.u_colptr, u_entries_, {u_position_stream, u_value_index_stream, u_scale_index_stream});
    if (!store_is_sound()) return false;
    std::fill_n(panel.l, panel.height * panel.width, T(0));
    copy_entries(panel, p_.a_colptr, l_entries_, f_.structure.l_col_start, panel.l);
    if (p_.diag_a) keep_matrix_diagonal(panel);
    if (!f_.form.has_u()) return true;
    std::fill_n(panel.u, panel.below() * panel.width, T(0));
    copy_entries(panel, p_.u_colptr, u_entries_, f_.structure.u_col_start, panel.u);
    return true;
  }

  /// Before a run of updates to one target
  void map_rows(const panel_view<T, I>& target) const { orvo_pds_ldindx_zovuvod_zep(target.list, work_.row_map); }

  void subtract(const update_source<T, I>& source, const panel_view<T, I>& target) const {
    orvo_pds_upd_block({}, f_.form, source, target, work_);
  }

  bool finish(int64_t s, const panel_view<T, I>& panel) {
    const int64_t targets = p_.xtgt[s] - p_.xtgt[s - 1];
    read_list(target_stream, s, targets, target_cols_);
    read_list(target_rows_stream, s, targets, target_nrows_);
    if (!store_is_sound() || !factor(panel)) return false;
    keep_pivots(panel);
    // The targets that wait find the panel in the branch, so they need not wait for the disk too.
    const int64_t done_entries = announce(s, panel, targets);
    orvo_pds_zovuvod_write_jpanel_ooc(f_.store(), l_stream, s, panel.l);
    if (f_.form.has_u()) orvo_pds_zovuvod_write_jpanel_ooc(f_.store(), u_stream, s, panel.u);
    if (!store_is_sound()) return false;
    if (thread_ == 0) shared_.progress.tell(done_entries);
    return true;
  }

  /// After transfers
  bool store_is_sound() const { return !f_.store().failed() || fail_for_store(shared_.status, f_.store().ioerr); }

 private:
  struct entry_streams {
    stream_code position, value_index, scale_index;
  };

  void read_list(stream_code code, int64_t s, int64_t length, void* to) const {
    orvo_pds_zovuvod_read_kpanel_ooc(f_.store(), code, s, length, length, 1, to, thread_);
  }

  void read_entries(int64_t s, const panel_view<T, I>& panel, const I* colptr, const entry_buffers<I>& to,
                    entry_streams from) const {
    const int64_t count = entries_in(panel, colptr, panel.columns.last - 1).last;
    read_list(from.position, s, count, to.position);
    read_list(from.value_index, s, count, to.value_index);
    if (to.scale_index) read_list(from.scale_index, s, count, to.scale_index);
  }

  /// Where the entries of column c lie in the buffers
  static range entries_in(const panel_view<T, I>& panel, const I* colptr, int64_t c) {
    const int64_t origin = colptr[panel.columns.first - 1];
    return {colptr[c - 1] - origin, colptr[c] - origin};
  }

  void copy_entries(const panel_view<T, I>& panel, const I* colptr, const entry_buffers<I>& entries,
                    const int64_t* col_start, T* values) const {
    const int64_t origin = col_start[panel.columns.first - 1];
    const int64_t row_scales = f_.form.has_u() ? f_.structure.n : 0;
    for (int64_t c = panel.columns.first; c < panel.columns.last; ++c) {
      const range of_column = entries_in(panel, colptr, c);
      for (int64_t e = of_column.first; e < of_column.last; ++e) {
        const bool is_mirrored = entries.position[e] < 0;
        const int64_t index = entries.value_index[e] - 1;
        T value = p_.a_values[index];
        if (p_.scale) {
          // A mirrored entry's own column is the row in which it lands.
          const int64_t column = is_mirrored ? f_.structure.col_global_index[c - 1] : p_.a_scale_idx[index];
          value *= p_.scale[row_scales + entries.scale_index[e] - 1] * p_.scale[column - 1];
        }
        values[std::abs(entries.position[e]) - origin] = mirrored(f_.form.hermitian && is_mirrored, value);
      }
    }
  }

  void keep_matrix_diagonal(const panel_view<T, I>& panel) const {
    for (int64_t c = panel.columns.first; c < panel.columns.last; ++c) {
      const int64_t on_diagonal = f_.structure.l_col_start[c - 1] + (c - panel.columns.first);
      const range of_column = entries_in(panel, p_.a_colptr, c);
      for (int64_t e = of_column.first; e < of_column.last; ++e)
        if (std::abs(l_entries_.position[e]) == on_diagonal)
          p_.diag_a[c - 1] = p_.a_values[l_entries_.value_index[e] - 1];
    }
  }

  bool factor(const panel_view<T, I>& panel) {
    const int64_t info = f_.rows_only ? factor_with_row_pivots(panel)
                                      : orvo_pds_fct_block({}, f_.form, panel, p_.threshold, work_.values, counts_);
    if (info != 0) shared_.status.fail(status_of_panel(info, panel, f_.structure.col_global_index));
    return info == 0;
  }

  /// A zero pivot is no failure here: it shows in diag_rec.
  int64_t factor_with_row_pivots(const panel_view<T, I>& panel) const {
    int64_t* const wide_pivots = work_.rel_rows;
    if (orvo_lapack_xgetrf(panel.width, panel.width, panel.l, panel.ldl, wide_pivots) < 0) return -1;
    std::transform(wide_pivots, wide_pivots + panel.width, panel.pivots,
                   [](int64_t row) { return static_cast<I>(row); });
    orvo_pds_fct_below<T, I>(f_.form, panel, {0, panel.below()}, nullptr);
    return 0;
  }

  void keep_pivots(const panel_view<T, I>& panel) const {
    for (int64_t j = 0; j < panel.width; ++j) {
      const T* const d = panel.l + j + j * panel.ldl;
      const int64_t column = panel.first_scalar + j;
      T* const record = f_.diag_rec + column * f_.diag_stride();
      record[0] = f_.form.shape == factor_shape::cholesky ? d[0] * d[0] : d[0];
      if (f_.diag_stride() == 2) record[1] = j + 1 < panel.height ? d[1] : T(0);
      if (p_.diag_l) p_.diag_l[column] = p_.square_diag_l() ? d[0] * d[0] : d[0];
    }
  }

  /// A target may see its entry at once, but comes to its own forward step only through this lock. So the steps run in
  /// an order that the sweep allows. Returns the entries of L that are done.
  int64_t announce(int64_t s, const panel_view<T, I>& panel, int64_t targets) const {
    const update_lists<I>& lists = p_.lists;
    const std::lock_guard guard(orvo_pds_ooc_lock_lists);
    for (int64_t i = 0; i < targets; ++i) {
      int64_t& fill = lists.upd_fill[f_.structure.col_super[target_cols_[i] - 1] - 1];
      lists.upd_src_col[fill - 1] = static_cast<I>(panel.columns.first);
      lists.upd_src_nrows[fill - 1] = target_nrows_[i];
      publish(fill, fill + 1);
    }
    if (shared_.fwd_vec) {
      panel_view<const T, I> factored = f_.template outline<const T>(s);
      factored.list = panel.list;
      factored.l = panel.l;
      factored.u = panel.u;
      forward_step(shared_.forward_form, factored, {p_.rhs, f_.structure.n, 1}, shared_.fwd_vec.data());
    }
    shared_.done_entries += panel.height * panel.width;
    return shared_.done_entries;
  }

  const ooc_problem<T, I>& p_;
  const stored_factor<T, I>& f_;
  orvo_pds_ooc_team_state<T>& shared_;
  int64_t thread_;
  panel_work<T> work_;
  entry_buffers<I> l_entries_, u_entries_;
  I* target_cols_;
  I* target_nrows_;
  pivot_counts counts_;
};

}  // namespace orvo::pds
