// The exported routines of both schemes.
#include "direct_solver/solve/arguments.hpp"

namespace orvo::pds {
namespace {

template <class T, class I>
bool solve(const solve_factor<T, I>& factor, const columns_arguments<T, I>& a) {
  const I first_marks[] = {a.sn_flags[0], a.sn_flags[1]};
  const columns_options options = options_from(a);
  const solve_steps steps =
      solve_steps_of(*a.solve_part, options.forward_with_diagonal, options.partial, options.panels, factor.panels());
  const rhs_block<T> x = {a.rhs, factor.scalar_rows(), *a.nrhs};
  const bool solved = solve_by_columns(factor, steps, options.threads, a.sn_flags, x);
  if (!solved) std::ranges::copy(first_marks, a.sn_flags);  // the call may be repeated
  return solved;
}

template <class T, class I>
bool solve(const solve_factor<T, I>& factor, const levels_arguments<T, I>& a) {
  const I first_mark = a.sn_flags[0];
  const bool solved = solve_by_levels(factor, *a.solve_part, tree_from(a), a.sn_flags, a.rhs);
  if (!solved) a.sn_flags[0] = first_mark;  // the call may be repeated
  return solved;
}

template <class T, class I, class Arguments>
void solve(const Arguments& a, int64_t block_size, const variable_block_arrays& blocks) {
  solve_factor<T, I> factor = factor_from<T, I>(a, block_size, blocks);
  factor.work_rows = *a.max_sn_rows * block_size;
  *a.status = scheme_status(solve(factor, a));
}

}  // namespace
}  // namespace orvo::pds

using namespace orvo::pds;

#define NAME(type, name) name,
#define EXPORT_STORAGES(name, kind, LIST, record, T, I)                                                        \
  extern "C" void name##_##kind(ORVO_PDS_##LIST##_PARAMETERS(T, I)) {                                          \
    solve<T, I>(record<T, I>{ORVO_PDS_##LIST##_ARGUMENTS(NAME, T, T, I)}, *block_size, {});                    \
  }                                                                                                            \
  extern "C" void name##_vbsr_##kind(ORVO_PDS_##LIST##_PARAMETERS(T, I), ORVO_PDS_VARIABLE_BLOCK_PARAMETERS) { \
    solve<T, I>(record<T, I>{ORVO_PDS_##LIST##_ARGUMENTS(NAME, T, T, I)}, *block_size,                         \
                {blk_val_ptr, blk_row_off, blk_start});                                                        \
  }
#define EXPORT(copy, R, C, I)                                                               \
  EXPORT_STORAGES(orvo_pds_##copy##blkslv_ll, real, BY_COLUMNS, columns_arguments, R, I)    \
  EXPORT_STORAGES(orvo_pds_##copy##blkslv_ll, cmplx, BY_COLUMNS, columns_arguments, C, I)   \
  EXPORT_STORAGES(orvo_pds_##copy##blkslv_omp_zep, real, BY_LEVELS, levels_arguments, R, I) \
  EXPORT_STORAGES(orvo_pds_##copy##blkslv_omp_zep, cmplx, BY_LEVELS, levels_arguments, C, I)
ORVO_PDS_FOR_EACH_COPY(EXPORT)
