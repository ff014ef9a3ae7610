// Factoring onto disk: the plan for the budget, the file, the work space, and the call of the kind's routine.
#include <limits>

#include "direct_solver/ooc/arguments.hpp"
#include "front/solver/diagonals.hpp"
#include "front/solver/disk/disk_factor.hpp"
#include "front/solver/disk/layer_calls.hpp"

namespace orvo::solver {
namespace {

// The starts are 1-based and indexed by column, so a panel holds the start of the next panel's
// first column minus its own. With super_first_col {1, 3, 6} and col_start {1, 4, 6, 9, 10, 12}
// the panels hold 6 - 1 = 5 and 12 - 6 = 6 entries, and the result is 6. An empty table, as for U
// where there is none, gives 0.
template <class I>
int64_t most_in_a_panel(const analysis<I>& plan, const array<I>& col_start) {
  int64_t most = 0;
  for (int64_t s = 0; s < plan.num_supernodes && !col_start.empty(); ++s)
    most = std::max<int64_t>(most, col_start[plan.super_first_col[s + 1] - 1] - col_start[plan.super_first_col[s] - 1]);
  return most;
}

/// The update lists and the threads' slices
template <class T, class I>
struct factor_work {
  // Buffers with the factor `threads` are one allocation with an equal slice for each thread. The
  // last four take their sizes from one another: 4 threads and 100 entries give 400 for a_pos_buf,
  // 400 more for u_pos_buf if there is a U, and then 800 for each of a_map_buf and a_scale_buf.
  factor_work(const analysis<I>& plan, const pds::ooc_sizes& z, int64_t threads)
      : upd_start(plan.update_start),
        upd_fill(z.panels),
        upd_src_col(z.updates, 0),
        upd_src_nrows(z.updates),
        relind_work(threads * z.n),
        kmod_iwork(threads * z.tallest),
        upd_buf(threads * z.work_values()),
        tgt_cols_buf(threads * z.tallest),
        tgt_nrows_buf(threads * z.tallest),
        a_pos_buf(threads * z.most_matrix_entries),
        u_pos_buf(z.has_u ? a_pos_buf.size() : 0),
        a_map_buf(a_pos_buf.size() + u_pos_buf.size()),
        a_scale_buf(a_map_buf.size()) {
    // The analysis counts these starts from 0, the lists handed to the routine from 1.
    for (int64_t& start : upd_start) ++start;
  }

  array<int64_t> upd_start, upd_fill;
  array<I> upd_src_col, upd_src_nrows;
  array<int64_t> relind_work, kmod_iwork;
  scratch<T> upd_buf;
  array<I> tgt_cols_buf, tgt_nrows_buf;
  // Members are initialized in the order of declaration, so these two must stay ahead of a_map_buf
  // and a_scale_buf, which read their sizes.
  array<int64_t> a_pos_buf, u_pos_buf;
  array<I> a_map_buf, a_scale_buf;
};

// Stores bare pointers into the schedule, which must therefore outlive the routine's call. They
// are entered anew for each factorization. The panels of the parts go another way, as part_panels
// of the problem.
template <class I>
void enter_schedule(disk_schedule<I>& schedule, orvo_pds_ooc_control& control) {
  control.tree_levels = schedule.tree_levels;
  // The list has one entry more than there are stages: {1, levels + 1} is a single stage.
  control.nstages = std::ssize(schedule.stage_level) - 1;
  pds::ooc_tables& tables = *control.c_handle;
  tables[pds::stage_level_table] = schedule.stage_level.data();
  tables[pds::level_part_table] = schedule.level_part.data();
  tables[pds::level_owner_table] = schedule.level_owner.data();
  tables[pds::src_first_part_table] = schedule.src_first_part.data();
  tables[pds::src_depth_table] = schedule.src_depth.data();
}

// Values of diag_rec per column. Bunch-Kaufman keeps two side by side, and find_small_pivots reads
// the second at diagonal + 1.
int64_t diag_rec_stride(pds::factor_form form) { return form.shape == pds::factor_shape::bunch_kaufman ? 2 : 1; }

}  // namespace

// The figures from which the budget is planned and the work space is cut. A Bunch-Kaufman factor
// with kept diagonals counts 2 + 2 = 4 values per column: two in diag_rec, and one each in diag_a
// and diag_l.
template <class T, class I>
pds::ooc_sizes disk_factor<T, I>::sizes() const {
  const analysis<I>& plan = problem_.plan;
  return {.value_bytes = sizeof(T),
          .index_bytes = sizeof(I),
          .has_u = plan.unsymmetric,
          .values_per_column = diag_rec_stride(problem_.form()) + (problem_.options.keep_diagonals ? 2 : 0),
          .n = plan.n,
          .panels = plan.num_supernodes,
          .updates = std::ssize(plan.update_super),
          .row_entries = std::ssize(plan.super_rows),
          .l_entries = plan.l_size,
          .tallest = plan.tallest_panel,
          .widest = plan.widest_panel,
          .largest = plan.largest_panel,
          .most_matrix_entries =
              std::max(most_in_a_panel(plan, plan.entry_col_start), most_in_a_panel(plan, plan.u_entry_col_start))};
}

// Sets up all that outlasts one factorization. When it throws halfway, factor_with drops what was
// made.
template <class T, class I>
void disk_factor<T, I>::create() {
  const analysis<I>& plan = problem_.plan;
  const pds::ooc_sizes z = sizes();
  const int64_t budget = budget_of(problem_.options);
  const std::optional<pds::memory_plan> memory = pds::plan_memory(z, budget, problem_.options.threads);
  // Set before the throw below, so that describe can still tell the caller which budget would do.
  least_memory_bytes_ = memory ? 0 : pds::least_budget(z, budget);
  require(memory.has_value(), ORVO_SOLVER_BUDGET_TOO_SMALL);
  // The length of a thread's update buffer must be representable in I; with 32-bit indices that is
  // at most 2147483647 values.
  require(z.work_values() <= std::numeric_limits<I>::max(), ORVO_SOLVER_TOO_LARGE);

  kept_ = std::make_unique<kept>();
  kept& k = *kept_;
  k.memory = *memory;
  k.ipiv.resize(plan.n);
  k.jpiv.resize(problem_.matrix.kind == ORVO_SOLVER_GENERAL ? plan.n : 0);
  k.diag_rec.resize(diag_rec_stride(problem_.form()) * plan.n);
  if (problem_.options.keep_diagonals) {
    // Left empty for an unsymmetric plan, where get_diagonals takes the diagonal from the matrix
    // itself.
    k.diag_a.resize(plan.unsymmetric ? 0 : plan.n);
    k.diag_l.resize(plan.n);
  }
  // From here on the control and the tables point into `kept`. It lives on the heap and is only
  // ever dropped whole, so these addresses hold as long as the factor does.
  k.tables[pds::diag_rec_table] = k.diag_rec.data();
  k.control.max_panel_size = z.largest;
  k.control.max_panel_rows = z.tallest;
  k.control.fwd_vec_rows = z.tallest;
  k.control.max_panel_a_entries = z.most_matrix_entries;
  k.control.ooc_scheme = memory->scheme;
  k.control.state.store = &k.file.store;
  k.control.c_handle = &k.tables;

  k.file.describe(plan, sizeof(T), *memory);
  // The result may be ignored, as end_call finds the same failure in the store. It also adds what
  // was written here to the statistics.
  k.file.create(plan, directory_.c_str());
  end_call();
}

// Clears the traces of an earlier call, which end_call would otherwise report as trouble of this
// one.
template <class T, class I>
void disk_factor<T, I>::begin_call(pds::ooc_phase phase) {
  kept_->file.store.clear_failure();
  kept_->control.solver_error = 0;
  kept_->control.phase = phase;
}

// Collects the figures before it throws, so a failed call shows in the statistics too. The
// exchange with 0 keeps bytes from being counted twice by the next call. Lack of memory is tested
// first, because the second test would report any solver error as one of the disk.
template <class T, class I>
void disk_factor<T, I>::end_call() {
  pds::panel_store& store = kept_->file.store;
  bytes_read_ += store.bytes_read.exchange(0);
  bytes_written_ += store.bytes_written.exchange(0);
  system_error_ = store.system_error;
  require(kept_->control.solver_error != pds::ooc_no_memory, ORVO_SOLVER_NO_MEMORY);
  require(!store.failed() && kept_->control.solver_error == 0, ORVO_SOLVER_DISK_ERROR);
}

template <class T, class I>
void disk_factor<T, I>::check_file() {
  if (pds::check_late_errors(kept_->file.store)) return;
  // Must be read before the reset, which destroys the store.
  system_error_ = kept_->file.store.system_error;
  kept_.reset();
  throw failure{ORVO_SOLVER_DISK_ERROR};
}

// Either leaves a usable factor in `kept_` or none: a status other than 0 and any exception drop
// it, and later solves then throw ORVO_SOLVER_NOT_FACTORED. With a right-hand side the forward
// sweep runs along, and rhs is overwritten for substitute to finish.
template <class T, class I>
factor_outcome disk_factor<T, I>::factor_with(real_of<T> threshold, T* rhs, orvo_solver_operation operation) {
  // The counters start over with a factorization; later solves add to them.
  bytes_read_ = 0;
  bytes_written_ = 0;
  system_error_ = 0;
  try {
    // A copy of the process may still solve with what is in the file.
    if (kept_ && !kept_->file.store.file.is_unshared()) kept_.reset();
    // A file from an earlier factorization is used again with its lists and its memory plan, since
    // only values and scales change in between.
    if (!kept_) create();
    pds::forget_factor(kept_->file.store);
    begin_call(rhs ? pds::factor_and_solve_phase : pds::factor_phase);
    factor_outcome outcome = call_factorization(threshold, rhs, operation);
    end_call();
    check_file();
    // The routine can report success with pivots that no solve could use, so they are looked at
    // before the factor is kept.
    if (outcome.status == 0 && !pivots_are_usable()) outcome.status = -1;
    if (outcome.status != 0) kept_.reset();
    return outcome;
  } catch (...) {
    kept_.reset();
    throw;
  }
}

// The view of the factor that the factorization and the sweeps share. It owns nothing: `buffers`
// and `kept_` must outlive its use.
template <class T, class I>
pds::stored_factor<T, I> disk_factor<T, I>::stored(const panel_buffers& buffers) {
  const analysis<I>& a = problem_.plan;
  return {.form = problem_.form(),
          .rows_only = problem_.matrix.kind == ORVO_SOLVER_SYMMETRIC_PATTERN,
          .structure = a.structure(),
          .control = &kept_->control,
          .panel_rows = buffers.rows.data(),
          .panel_values = buffers.l.data(),
          .u_values = buffers.u.data(),
          .ipiv = kept_->ipiv.data(),
          .jpiv = kept_->jpiv.data()};
}

template <class T, class I>
factor_outcome disk_factor<T, I>::call_factorization(real_of<T> threshold, T* rhs, I trans_mode) {
  const analysis<I>& a = problem_.plan;
  kept& k = *kept_;
  const pds::ooc_sizes z = sizes();
  // Stays empty for one thread. Otherwise a schedule that was given goes before one that is
  // computed.
  disk_schedule<I> schedule;
  if (k.memory.scheme != pds::one_thread_scheme)
    schedule = given_schedule_ ? *given_schedule_ : schedule_branches(a, k.memory);
  // The schedule must not change after this, as the control now points into its tables.
  enter_schedule(schedule, k.control);
  factor_work<T, I> w(a, z, k.memory.threads);
  const panel_buffers buffers(k.file.store, k.memory.row_capacity, k.memory.value_capacity);

  pds::ooc_problem<T, I> p = {.factor = stored(buffers),
                              .mtype = problem_.matrix.mtype(),
                              .nthreads = k.memory.threads,
                              .nnz_l = a.l_size,
                              .print = problem_.options.print_progress != 0,
                              .threshold = threshold};
  p.a_values = problem_.matrix.factor_input();
  p.a_colptr = a.entry_col_start.data();
  p.u_colptr = a.u_entry_col_start.data();
  // Null stands for no scaling.
  p.scale = problem_.scaled() ? problem_.scales.scale.data() : nullptr;
  p.a_scale_idx = problem_.matrix.rows.index.data();
  p.lists = {.nupd = a.super_has_updates.data(),
             .upd_start = w.upd_start.data(),
             .upd_fill = w.upd_fill.data(),
             .upd_src_col = w.upd_src_col.data(),
             .upd_src_nrows = w.upd_src_nrows.data()};
  p.xtgt = k.file.target_start.data();
  p.part_panels = schedule.part_panels.data();

  p.relind_work = w.relind_work.data();
  p.kmod_iwork = w.kmod_iwork.data();
  p.upd_buf = w.upd_buf.data();
  p.upd_buf_len = z.work_values();
  p.a_pos_buf = w.a_pos_buf.data();
  p.u_pos_buf = w.u_pos_buf.data();
  p.a_map_buf = w.a_map_buf.data();
  p.a_scale_buf = w.a_scale_buf.data();
  p.tgt_cols_buf = w.tgt_cols_buf.data();
  p.tgt_nrows_buf = w.tgt_nrows_buf.data();

  if (problem_.options.keep_diagonals) {
    p.diag_a = k.diag_a.data();
    p.diag_l = k.diag_l.data();
  }
  // Holds without a right-hand side too; the phase that begin_call has set tells whether there is
  // one.
  p.nrhs = 1;
  p.rhs = rhs;
  p.trans_mode = &trans_mode;
  const pds::ooc_outcome outcome = pds::call_factorization<disk_calls<T, I>>(p);
  return {outcome.status, outcome.pivots};
}

/// The LU with row interchanges alone doesn't look at its pivots.
template <class T, class I>
bool disk_factor<T, I>::pivots_are_usable() const {
  // A zero pivot rules out an unsymmetric factor. Elsewhere zeros pass, and only infinite values
  // and NaN count.
  const bool zero_counts = problem_.plan.unsymmetric;
  return std::ranges::all_of(kept_->diag_rec, [=](T d) { return pds::is_finite(d) && !(zero_counts && d == T(0)); });
}

// The pivots are those of the scaled matrix, so the scaling is taken out after the copy. For an
// unsymmetric plan diag_a is empty, its copy writes nothing, and copy_diagonal fills the array.
template <class T, class I>
void disk_factor<T, I>::get_diagonals(T* of_matrix, T* pivots) const {
  require(kept_ != nullptr, ORVO_SOLVER_NOT_FACTORED);
  std::ranges::copy(kept_->diag_l, pivots);
  if (problem_.scaled()) unscale_pivots(problem_, kept_->ipiv.data(), kept_->jpiv.data(), pivots);
  std::ranges::copy(kept_->diag_a, of_matrix);
  if (problem_.plan.unsymmetric) copy_diagonal(problem_, of_matrix);
}

template <class T, class I>
array<I> disk_factor<T, I>::find_small_pivots(real_of<T> threshold) const {
  require(kept_ != nullptr, ORVO_SOLVER_NOT_FACTORED);
  const kept& k = *kept_;
  const int64_t stride = diag_rec_stride(problem_.form());
  return columns_of_small_pivots<T>(problem_.plan, k.ipiv.data(), k.jpiv.data(), threshold, [&](int64_t s) {
    // Panels and columns count from 1, the arrays from 0. A panel whose first column is 5 gives
    // first = 4; with stride 2 its pivots begin at diag_rec[8], their second values at
    // diag_rec[9], and its interchanges at ipiv[4].
    const int64_t first = problem_.plan.super_first_col[s - 1] - 1;
    const T* const diagonal = k.diag_rec.data() + first * stride;
    return pds::pivot_blocks<T, I>{diagonal, diagonal + 1, stride, k.ipiv.data() + first};
  });
}

// Figures that are 0 here leave the caller's fields untouched.
template <class T, class I>
void disk_factor<T, I>::describe(orvo_solver_statistics& statistics) const {
  statistics.bytes_read = bytes_read_;
  statistics.bytes_written = bytes_written_;
  if (least_memory_bytes_ > 0) statistics.least_memory_bytes = least_memory_bytes_;
  if (system_error_ != 0) statistics.system_error = system_error_;
}

// This covers the members defined above; solve and factor_and_solve are instantiated in
// sweeps.cpp, where their bodies are.
#define INSTANTIATE(T, I) template class disk_factor<T, I>;
ORVO_PDS_FOR_EACH_TYPE(INSTANTIATE)

}  // namespace orvo::solver
