// One solve in the layer's terms: its record and plan, and the way of b and x between the caller's order and the
// factor's. Whoever substitutes with a factor, wherever that is kept, goes in and out through this.
#pragma once

#include "direct_solver/solve/driver_plan.hpp"
#include "front/solver/analysis/analysis.hpp"
#include "orvo/pds_solve.h"

namespace orvo::solver {

/// The layer's routines for one type of values and of indices
template <class T, class I>
struct solve_calls;

#define ORVO_SOLVE_ROUTINES_OF(copy, c, values, T, I)                                     \
  template <>                                                                             \
  struct solve_calls<T, I> {                                                              \
    static constexpr auto driver = orvo_pds_##copy##sssslv_thr_zovuvod;                   \
    static constexpr auto by_columns = orvo_pds_##copy##blkslv_ll_##values;               \
    static constexpr auto by_columns_vbsr = orvo_pds_##copy##blkslv_ll_vbsr_##values;     \
    static constexpr auto by_levels = orvo_pds_##copy##blkslv_omp_zep_##values;           \
    static constexpr auto by_levels_vbsr = orvo_pds_##copy##blkslv_omp_zep_vbsr_##values; \
    static constexpr auto gather_columns = orvo_pds_##copy##c##psol_fwgath_zovuvod;       \
    static constexpr auto gather_rows = orvo_pds_##copy##c##psol_fwgath_zovuvod_zep;      \
    static constexpr auto scatter_columns = orvo_pds_##copy##c##psol_bwscat_zovuvod;      \
    static constexpr auto scatter_rows = orvo_pds_##copy##c##psol_bwscat_zovuvod_zep;     \
  };
#define ORVO_SOLVE_ROUTINES(copy, R, C, I) \
  ORVO_SOLVE_ROUTINES_OF(copy, , real, R, I) ORVO_SOLVE_ROUTINES_OF(copy, c_, cmplx, C, I)
ORVO_PDS_FOR_EACH_COPY(ORVO_SOLVE_ROUTINES)
#undef ORVO_SOLVE_ROUTINES
#undef ORVO_SOLVE_ROUTINES_OF

template <class T, class I>
class solve_request {
 public:
  /// `analysed` and `scales` must outlive it. Of `settings` it reads threads (at least 1), single_pivots and last_use.
  solve_request(const analysis<I>& analysed, const scaling<T>& scales, int64_t mtype,
                const orvo_solver_options& settings, const orvo_solve_options& options)
      : analysed_(analysed), scales_(scales) {
    describe_factor(mtype, settings);
    describe_solve(settings, options);
    const auto planned = pds::plan_solve(record, iparm, 1, analysed.col_super.data(), analysed.snode_range.data(),
                                         analysed.col_scalar_start.data());
    require(planned.has_value(), ORVO_SOLVER_BAD_ARGUMENT);
    plan = *planned;
  }

  /// x = b, in the factor's order and scale
  void gather(int64_t nrhs, const T* b, T* x) const {
    const side_arguments a(*this, plan.gather, nrhs);
    const auto routine = nrhs == 1 ? calls::gather_rows : calls::gather_columns;
    routine(&a.threads, &a.n, &a.mtype, &a.nrhs, x, b, row_list(), analysed_.perm_q.data(), scales_.scale.data(),
            &a.scale_on, &a.scale_divide, &a.first_row, &a.transpose_mode);
    pds::clear_ungathered_rows(plan, nrhs, x);
  }

  /// result = x, in the caller's order and scale. If they are one array, `work` holds scatter_work(nrhs) values.
  void scatter(int64_t nrhs, T* x, T* result, T* work = nullptr) const {
    side_arguments a(*this, plan.scatter, nrhs);
    const I apart = result != x ? 1 : 0;
    const auto routine = nrhs == 1 ? calls::scatter_rows : calls::scatter_columns;
    routine(&apart, &a.threads, &a.n, &a.mtype, &a.nrhs, x, result, work, row_list(), scales_.scale.data(),
            analysed_.perm_q.data(), &a.nrhs, &a.scale_on, &a.scale_divide, &a.first_row, &a.transpose_mode);
  }
  int64_t scatter_work(int64_t nrhs) const { return plan.scalar_rows * std::min(plan.threads, nrhs); }

  orvo_pds_solver_struct record;
  int64_t iparm[pds::iparm_length] = {};
  pds::driver_plan plan;

 private:
  using calls = solve_calls<T, I>;

  /// The scalars of a gather or scatter, in the width of the indices
  struct side_arguments {
    I threads, n, mtype, nrhs, scale_on, scale_divide, first_row, transpose_mode;
    side_arguments(const solve_request& request, const pds::transfer_plan& side, int64_t columns)
        : threads(request.plan.threads),
          n(request.plan.scalar_rows),
          mtype(request.record.mtype),
          nrhs(columns),
          scale_on(side.scale_on),
          scale_divide(side.scale_divide),
          first_row(side.first_row),
          transpose_mode(request.record.transpose_mode) {
      require(nrhs == columns, ORVO_SOLVER_TOO_LARGE);
    }
  };

  const I* row_list() const {
    return analysed_.scalar_order.empty() ? analysed_.col_global_index.data() : analysed_.scalar_order.data();
  }

  void describe_factor(int64_t mtype, const orvo_solver_options& settings) {
    record.n = analysed_.n;
    record.reals_per_value = is_complex<T> ? 2 : 1;
    record.mtype = mtype;
    record.solve_threads = settings.threads;
    record.work_len = analysed_.tallest_panel / analysed_.block_size;
    record.solve_size = analysed_.l_size + analysed_.u_size;
    record.nsuper = analysed_.num_supernodes;
    record.pivot_kind = settings.single_pivots ? 0 : 1;
    record.dist_threads = analysed_.dist_threads;
    record.scale_on = scales_.scale.empty() ? 0 : 1;
    record.bs = analysed_.block_size;
    record.is_vbsr = analysed_.variable_blocks ? 1 : 0;
  }

  void describe_solve(const orvo_solver_options& settings, const orvo_solve_options& options) {
    static_assert(int{ORVO_SOLVER_TRANSPOSED} == pds::transposed && int{ORVO_SOLVER_MIDDLE} == pds::diagonal_phase);
    record.transpose_mode = options.operation;
    record.solve_phase = options.step;
    if (analysed_.last_count == 0) return;
    // A whole solve goes through a factored Schur complement like through any other panels.
    if (settings.last_use != ORVO_SOLVER_PARTIAL_SOLVES && options.step != ORVO_SOLVER_WHOLE) {
      record.trailing_mode = 1;
      record.trailing_rows = analysed_.last_count;
    }
    if (!options.b_in_last_rows && !options.x_in_last_rows) return;
    iparm[pds::iparm_partial_rows] = analysed_.last_count;
    if (options.b_in_last_rows && options.x_in_last_rows)
      iparm[pds::iparm_partial_mode] = pds::b_and_x_in_last_rows;
    else
      iparm[pds::iparm_partial_mode] = options.b_in_last_rows ? pds::b_in_last_rows : pds::x_in_last_rows;
  }

  const analysis<I>& analysed_;
  const scaling<T>& scales_;
};

}  // namespace orvo::solver
