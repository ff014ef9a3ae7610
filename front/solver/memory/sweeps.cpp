// The solve with a factor in memory: which of the layer's routines is called.
//
//   by vector   the solve driver, column after column; it takes real ones through the tree
//   by block    gather, the threads share the columns, scatter
//   by level    column after column: gather, groups of threads on the levels of the tree, scatter
#include "direct_solver/solve/arguments.hpp"
#include "front/solver/memory/memory_store.hpp"
#include "front/solver/options.hpp"
#include "front/solver/solve_request.hpp"

namespace orvo::solver {
namespace {

/// With several columns every thread reads the whole factor, so a few are faster through the tree, one after another.
template <class T>
orvo_solver_sweeps fastest_sweeps(const pds::driver_plan& plan, int64_t leaves, int64_t nrhs) {
  if (plan.tree_usable && nrhs <= leaves / 2) return is_complex<T> ? ORVO_SOLVER_BY_LEVEL : ORVO_SOLVER_BY_VECTOR;
  return nrhs == 1 ? ORVO_SOLVER_BY_VECTOR : ORVO_SOLVER_BY_BLOCK;
}

template <class T, class I>
class memory_solve {
 public:
  memory_solve(const problem<T, I>& problem, const pds::factor_values<T, I>& values, const orvo_solve_options& options,
               array<T>& work, array<I>& marks)
      : analysed_(problem.plan),
        scales_(problem.scales),
        block_start_(problem.matrix.merged ? problem.matrix.merged->block_start.data() : nullptr),
        values_(values),
        request_(problem.plan, problem.scales, problem.matrix.mtype(), problem.options, options),
        work_(work),
        marks_(marks) {
    marks.resize(std::max<int64_t>(2, analysed_.num_supernodes));
  }

  void run(orvo_solver_sweeps sweeps, int64_t nrhs, const T* b, T* x) {
    // A caller who names a scheme gets all of the solver's threads for it, however small the factor.
    int64_t threads = request_.record.solve_threads;
    if (sweeps == ORVO_SOLVER_FASTEST) {
      const double entries = static_cast<double>(analysed_.l_size + analysed_.u_size);
      // The tree gives each leaf a thread. If the factor is too small for so many, or the leaves are as good as empty,
      // as in a graph that had no good cut, one thread solves a column faster.
      constexpr double least_in_leaves = 0.05;
      if (deserved_threads(threads, entries, solved_entries_a_thread) < analysed_.dist_threads ||
          share_of_leaves() < least_in_leaves) {
        request_.plan.tree_usable = false;
        request_.record.solve_threads = 1;
      }
      sweeps = fastest_sweeps<T>(request_.plan, analysed_.dist_threads, nrhs);
      threads = deserved_threads(threads, entries * nrhs, solved_entries_a_thread);
      if (sweeps == ORVO_SOLVER_BY_BLOCK) request_.plan.threads = threads;
    }
    if (sweeps == ORVO_SOLVER_BY_BLOCK) return by_block(threads, nrhs, b, x);
    const int64_t n = analysed_.scalar_rows;
    for (int64_t j = 0; j < nrhs; ++j) {
      if (sweeps == ORVO_SOLVER_BY_LEVEL)
        by_level(b + j * n, x + j * n);
      else
        by_vector(b + j * n, x + j * n);
    }
  }

 private:
  using calls = solve_calls<T, I>;

  /// Of the factor's entries
  double share_of_leaves() const {
    const analysis<I>& f = analysed_;
    const auto entries_before = [&](int64_t panel) {
      return static_cast<double>(f.l_col_start[f.super_first_col[panel - 1] - 1] - 1);
    };
    const range separators = pds::load_pair(f.snode_range.data(), f.dist_threads);
    const double in_separators = entries_before(separators.last) - entries_before(separators.first);
    return 1 - in_separators / entries_before(f.num_supernodes + 1);
  }

  T* work(int64_t count) {
    make_room(work_, count);
    return work_.data();
  }

  /// What both schemes take
  pds::solve_call<T, I> call_for(int64_t nrhs, T* columns) const {
    return {.structure = analysed_.structure(),
            .values = values_,
            .form = request_.plan.form,
            .tallest = request_.record.work_len,
            .phase = request_.plan.phase,
            .transpose_mode = request_.record.transpose_mode,
            .nrhs = nrhs,
            .x = columns,
            .marks = marks_.data()};
  }

  void by_vector(const T* b, T* x) {
    const analysis<I>& f = analysed_;
    T* column = work(f.scalar_rows);
    orvo_pds_solver_struct& record = request_.record;
    // The driver solves in `x`, and writes `b` only if the result is wanted there.
    record.result_in_b = b == x ? 1 : 0;
    pds::driver_call<T, I> call = {
        .solver = &record,
        .iparm = request_.iparm,
        .structure = f.structure(),
        .values = {values_.l_values, values_.u_values, values_.col_factor_data, values_.col_fct_data},
        .tree = f.snode_range.data(),
        .vbsr_row_start = block_start_,
        .perm_q = f.perm_q.data(),
        .scale = scales_.scale.data(),
        .x = b == x ? column : x,
        .b = const_cast<T*>(b),
        .work = b == x ? nullptr : column,
        .marks = marks_.data()};
    if (f.variable_blocks || f.block_size > 1) {
      call.structure.super_rows_start = f.solve_rows_start.data();
      call.structure.super_rows = f.solve_rows.data();
    }
    pds::call_driver(calls::driver, call);
    require(record.solve_status == 0, ORVO_SOLVER_NO_MEMORY);
  }

  void by_block(int64_t threads, int64_t nrhs, const T* b, T* x) {
    const pds::driver_plan& plan = request_.plan;
    // The columns are solved in x, unless b lies there.
    T* lent = work(b == x ? nrhs * analysed_.scalar_rows : request_.scatter_work(nrhs));
    T* columns = b == x ? lent : x;
    request_.gather(nrhs, b, columns);
    const pds::columns_options options = {.threads = threads,
                                          .panels = plan.panels,
                                          .forward_with_diagonal = plan.forward_with_diagonal,
                                          .partial = plan.partial};
    check(pds::call_by_columns(calls::by_columns, calls::by_columns_vbsr, call_for(nrhs, columns), options));
    request_.scatter(nrhs, columns, x, lent);
  }

  /// It has no ranges of panels: a partial solve sweeps them all, and it can't stop at a Schur complement.
  void by_level(const T* b, T* x) {
    require(request_.record.trailing_mode == 0, ORVO_SOLVER_NOT_SUPPORTED);
    T* column = work(analysed_.scalar_rows);
    request_.gather(1, b, column);
    const I* const table = analysed_.snode_range.data();
    const pds::solve_tree<I> tree = {analysed_.dist_threads, table, table + pds::panel_bounds_offset};
    check(pds::call_by_levels(calls::by_levels, calls::by_levels_vbsr, call_for(1, column), tree));
    request_.scatter(1, column, x);
  }

  static void check(int64_t status) { require(status == 0, ORVO_SOLVER_NO_MEMORY); }

  const analysis<I>& analysed_;
  const scaling<T>& scales_;
  const I* block_start_;  // of merged rows, in the caller's order
  pds::factor_values<T, I> values_;
  solve_request<T, I> request_;
  array<T>& work_;
  array<I>& marks_;
};

}  // namespace

template <class T, class I>
void memory_store<T, I>::solve(int64_t nrhs, const T* b, T* x, const orvo_solve_options& options) {
  memory_solve<T, I>(problem_, layout().values, options, solve_work_, solve_marks_).run(options.sweeps, nrhs, b, x);
}

#define INSTANTIATE(T, I) template void memory_store<T, I>::solve(int64_t, const T*, T*, const orvo_solve_options&);
ORVO_PDS_FOR_EACH_TYPE(INSTANTIATE)

}  // namespace orvo::solver
