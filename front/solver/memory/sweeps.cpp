// The solve with a factor in memory: which of the layer's routines is called.
//
//   by vector   the solve driver, column after column; it takes real ones through the tree
//   by block    gather, the threads share the columns, scatter
//   by level    column after column: gather, groups of threads on the levels of the tree, scatter
#include "core/direct_solver/panel_map.hpp"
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

  /// The scalars that both schemes take, in the width of the indices
  struct scheme_arguments : pds::form_switches<I> {
    I block_size, n, tallest, nsuper, phase, transpose_mode;
    I status = 0;
    explicit scheme_arguments(const solve_request<T, I>& request)
        : pds::form_switches<I>(request.plan.form),
          block_size(request.record.bs),
          n(request.record.n),
          tallest(request.record.work_len),
          nsuper(request.record.nsuper),
          phase(request.plan.phase),
          transpose_mode(request.record.transpose_mode) {}
  };

  /// Of the factor's entries
  double share_of_leaves() const {
    const analysis<I>& f = analysed_;
    const range separators = pds::load_pair(f.snode_range.data(), f.dist_threads);
    const int64_t columns = f.super_first_col[separators.first - 1] - 1;
    return static_cast<double>(f.l_col_start[columns] - 1) / static_cast<double>(f.l_col_start[f.n] - 1);
  }

  T* work(int64_t count) {
    make_room(work_, count);
    return work_.data();
  }

  /// Runs call(routine, further arguments) with the scheme's routine for the factor's storage.
  template <class Fixed, class Variable, class Call>
  void with_storage(Fixed fixed, Variable variable, Call&& call) const {
    if (!analysed_.variable_blocks) return call(fixed);
    call(variable, analysed_.col_value_start.data(), analysed_.row_offset.data(), analysed_.col_scalar_start.data());
  }

  void by_vector(const T* b, T* x) {
    const analysis<I>& f = analysed_;
    const bool blocks = f.variable_blocks || f.block_size > 1;
    const I one = 1;
    T* column = work(f.scalar_rows);
    orvo_pds_solver_struct& record = request_.record;
    // The driver solves in its second argument, and writes b only if the result is wanted there.
    record.result_in_b = b == x ? 1 : 0;
    calls::driver(&one, b == x ? column : x, const_cast<T*>(b), f.col_global_index.data(), nullptr,
                  f.super_first_col.data(), (blocks ? f.solve_rows_start : f.super_rows_start).data(),
                  (blocks ? f.solve_rows : f.super_rows).data(), f.l_col_start.data(), values_.l_values,
                  f.u_col_start.data(), values_.u_values, f.col_super.data(), values_.col_factor_data,
                  values_.col_fct_data, &record, request_.iparm, b == x ? nullptr : column, f.perm_q.data(),
                  scales_.scale.data(), f.snode_range.data(), marks_.data(), f.col_value_start.data(),
                  f.row_offset.data(), f.col_scalar_start.data(), block_start_);
    require(record.solve_status == 0, ORVO_SOLVER_NO_MEMORY);
  }

  void by_block(int64_t threads, int64_t nrhs, const T* b, T* x) {
    const analysis<I>& f = analysed_;
    const pds::driver_plan& plan = request_.plan;
    // The columns are solved in x, unless b lies there.
    T* lent = work(b == x ? nrhs * f.scalar_rows : request_.scatter_work(nrhs));
    T* columns = b == x ? lent : x;
    request_.gather(nrhs, b, columns);

    scheme_arguments a(request_);
    const I team = threads, count = nrhs, first = plan.panels.first, last = plan.panels.last - 1;
    const I with_diagonal = plan.forward_with_diagonal ? 1 : 0;
    marks_[0] = 0;
    marks_[1] = static_cast<I>(plan.partial);
    with_storage(calls::by_columns, calls::by_columns_vbsr, [&](auto routine, auto... blocks) {
      routine(&a.block_size, &a.n, &team, &count, &a.tallest, &a.nsuper, &first, &last, f.super_first_col.data(),
              f.super_rows_start.data(), f.super_rows.data(), f.l_col_start.data(), values_.l_values,
              f.u_col_start.data(), values_.u_values, values_.col_factor_data, values_.col_fct_data, columns,
              &a.pivot_mode, marks_.data(), &a.factor_kind, &a.unsymmetric, &a.hermitian_sign, &a.phase,
              &a.transpose_mode, &with_diagonal, &a.status, blocks...);
    });
    require(a.status == 0, ORVO_SOLVER_NO_MEMORY);
    request_.scatter(nrhs, columns, x, lent);
  }

  /// It has no ranges of panels: a partial solve sweeps them all, and it can't stop at a Schur complement.
  void by_level(const T* b, T* x) {
    require(request_.record.trailing_mode == 0, ORVO_SOLVER_NOT_SUPPORTED);
    const analysis<I>& f = analysed_;
    T* column = work(f.scalar_rows);
    request_.gather(1, b, column);

    scheme_arguments a(request_);
    const I leaves = f.dist_threads;
    marks_[0] = 0;  // the threads' leaves stand in the tree table
    with_storage(calls::by_levels, calls::by_levels_vbsr, [&](auto routine, auto... blocks) {
      routine(&a.block_size, &a.n, nullptr, nullptr, &a.tallest, &a.nsuper, f.super_first_col.data(),
              f.super_rows_start.data(), f.super_rows.data(), f.l_col_start.data(), values_.l_values,
              f.u_col_start.data(), values_.u_values, values_.col_factor_data, values_.col_fct_data, column,
              &a.pivot_mode, &leaves, f.snode_range.data(), marks_.data(), &a.factor_kind, &a.unsymmetric,
              &a.hermitian_sign, &a.phase, &a.transpose_mode, &a.status, blocks...);
    });
    require(a.status == 0, ORVO_SOLVER_NO_MEMORY);
    request_.scatter(1, column, x);
  }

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
