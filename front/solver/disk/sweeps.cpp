// Solving with a factor on disk: gather, the sweeps of the kind, scatter.
#include "core/serv/reproducibility.hpp"
#include "direct_solver/ooc/arguments.hpp"
#include "front/solver/disk/disk_factor.hpp"
#include "front/solver/disk/layer_calls.hpp"
#include "front/solver/solve_request.hpp"

namespace orvo::solver {

template <class T, class I>
void disk_factor<T, I>::substitute(pds::ooc_phase phase, int64_t columns, T* x, const orvo_solve_options& options) {
  const analysis<I>& a = problem_.plan;
  require(kept_ != nullptr, ORVO_SOLVER_NOT_FACTORED);
  kept& k = *kept_;
  // Room for one run of each stream
  const auto run_of = [](int64_t capacity, int64_t one_panel, int64_t element_bytes) {
    return std::min(capacity, std::max(one_panel, pds::sweep_run_bytes / element_bytes));
  };
  const panel_buffers buffers(k.file.store, run_of(k.memory.row_capacity, a.tallest_panel, sizeof(I)),
                              run_of(k.memory.value_capacity, a.largest_panel, sizeof(T)));
  const scratch<T> work(a.tallest_panel * columns);

  const I trans_mode = options.operation;
  const pds::ooc_solve<T, I> solve = {.factor = stored(buffers),
                                      .nthreads = problem_.options.threads,
                                      .phase = options.step,
                                      .trans_mode = &trans_mode,
                                      .x = {x, a.n, columns},
                                      .work = work.data(),
                                      .ldwork = a.tallest_panel};
  begin_call(phase);
  check_file();  // rows that were lost would send the sweeps astray
  pds::call_solve<disk_calls<T, I>>(solve);
  end_call();
  check_file();
}

/// The columns are solved in a copy, so a failure leaves x as it was.
template <class T, class I>
void disk_factor<T, I>::solve(int64_t nrhs, const T* b, T* x, const orvo_solve_options& options) {
  const solve_request<T, I> request(problem_.plan, problem_.scales, problem_.matrix.mtype(), problem_.options, options);
  const scratch<T> columns(nrhs * problem_.plan.n);
  request.gather(nrhs, b, columns.data());
  substitute(pds::solve_only_phase, nrhs, columns.data(), options);
  request.scatter(nrhs, columns.data(), x);
}

template <class T, class I>
factor_outcome disk_factor<T, I>::factor_and_solve(real_of<T> threshold, const T* b, T* x,
                                                   const orvo_solve_options& options) {
  // The forward sweep on the way takes the panels in the order in which they are ready.
  if (must_reproduce() || (options.step != ORVO_SOLVER_WHOLE && options.step != ORVO_SOLVER_FORWARD))
    return factor_store<T, I>::factor_and_solve(threshold, b, x, options);
  const solve_request<T, I> request(problem_.plan, problem_.scales, problem_.matrix.mtype(), problem_.options, options);
  const scratch<T> column(problem_.plan.n);
  request.gather(1, b, column.data());
  const factor_outcome outcome = factor_with(threshold, column.data(), options.operation);
  if (outcome.status != 0) return outcome;
  substitute(pds::factor_and_solve_phase, 1, column.data(), options);
  request.scatter(1, column.data(), x);
  return outcome;
}

#define INSTANTIATE(T, I)                                                                   \
  template void disk_factor<T, I>::solve(int64_t, const T*, T*, const orvo_solve_options&); \
  template factor_outcome disk_factor<T, I>::factor_and_solve(real_of<T>, const T*, T*, const orvo_solve_options&);
ORVO_PDS_FOR_EACH_TYPE(INSTANTIATE)

}  // namespace orvo::solver
