// The exported factorizations on disk. Their four lists of arguments agree in the first 36 and the last 13.
#include "direct_solver/ooc/problem.hpp"
#include "orvo/pds_disk.h"

namespace orvo::pds {
namespace {

template <class T, class I>
ooc_problem<T, I> problem_of(factor_form form, ORVO_PDS_DISK_PANEL_PARAMETERS(T, I),
                             ORVO_PDS_DISK_LIST_PARAMETERS(T, I)) {
  *status = 0;
  const bool keeps = *want_diag == 1;
  return {.factor = {.form = form,
                     .structure = {.n = *n,
                                   .num_supernodes = std::max<I>(*nsuper, 0),
                                   .col_global_index = col_global_index,
                                   .super_first_col = super_first_col,
                                   .col_super = col_super,
                                   .l_col_start = l_col_start},
                     .control = solver,
                     .panel_rows = panel_rows,
                     .panel_values = panel_values,
                     .ipiv = ipiv},
          .nthreads = *nthreads,
          .nnz_l = *nnz_l,
          .print = *msglvl != 0,
          .a_values = a_values,
          .a_colptr = a_colptr,
          .a_scale_idx = a_scale_idx,
          .lists = {nupd, upd_start, upd_fill, upd_src_col, upd_src_nrows},
          .xtgt = xtgt,
          .part_panels = part_panels,
          .relind_work = relind_work,
          .kmod_iwork = kmod_iwork,
          .upd_buf = upd_buf,
          .upd_buf_len = *upd_buf_len,
          .a_pos_buf = a_pos_buf,
          .a_map_buf = a_map_buf,
          .tgt_cols_buf = tgt_cols_buf,
          .tgt_nrows_buf = tgt_nrows_buf,
          .diag_a = keeps && !form.has_u() ? diag_a : nullptr,
          .diag_l = keeps ? diag_l : nullptr,
          .square_diag_l = keeps && (*mtype == real_definite || *mtype == complex_definite),
          .nrhs = *nrhs,
          .rhs = rhs,
          .trans_mode = trans_mode};
}

template <class T, class I>
void add_u(ooc_problem<T, I>& problem, ORVO_PDS_DISK_U_PARAMETERS(T, I)) {
  problem.factor.structure.u_col_start = u_col_start;
  problem.factor.u_values = u_values;
  problem.u_colptr = u_colptr;
  problem.u_pos_buf = u_pos_buf;
}

template <class T, class I>
void add_pivoting(ooc_problem<T, I>& problem, real_of<T> threshold, I scaling, const real_of<T>* scale,
                  I* a_scale_buf) {
  problem.threshold = threshold;
  problem.scale = scaling > 0 ? scale : nullptr;
  problem.a_scale_buf = a_scale_buf;
}

template <class T, class I>
pivot_counts run(ooc_problem<T, I>& problem, I* status) {
  const ooc_outcome outcome = factor_on_disk(problem);
  *status = static_cast<I>(outcome.status);
  return outcome.pivots;
}

}  // namespace
}  // namespace orvo::pds

using namespace orvo::pds;

#define PROBLEM(T, I, ...)                                                                                             \
  problem_of<T, I>(__VA_ARGS__, nullptr, a_scale_idx, a_values, nsuper, nthreads, n, nnz_l, nullptr, nullptr,          \
                   panel_rows, l_col_start, panel_values, trans_mode, relind_work, kmod_iwork, upd_buf_len, upd_buf,   \
                   nupd, upd_fill, col_super, super_first_col, ipiv, a_colptr, a_pos_buf, a_map_buf, col_global_index, \
                   nullptr, part_panels, nullptr, msglvl, status, nullptr, diag_a, diag_l, want_diag, mtype,           \
                   upd_start, nullptr, nullptr, xtgt, tgt_cols_buf, tgt_nrows_buf, upd_src_col, upd_src_nrows, solver, \
                   nullptr, nrhs, rhs, nullptr)

#define EXPORT_CHOLESKY(name, T, I)                                              \
  extern "C" void name(ORVO_PDS_DISK_CHOLESKY_PARAMETERS(T, I)) {                \
    auto problem = PROBLEM(T, I, {factor_shape::cholesky, orvo::is_complex<T>}); \
    run(problem, status);                                                        \
  }

#define EXPORT_LDL(name, hermitian, T, R, I)                               \
  extern "C" void name(ORVO_PDS_DISK_LDL_PARAMETERS(T, R, I)) {            \
    auto problem = PROBLEM(T, I, indefinite_form(*pivot_kind, hermitian)); \
    add_pivoting(problem, *threshold, *scaling, scale, a_scale_buf);       \
    const pivot_counts counts = run(problem, status);                      \
    *perturbed = static_cast<I>(counts.perturbed);                         \
    *positive = static_cast<I>(counts.positive);                           \
    *negative = static_cast<I>(counts.negative);                           \
  }

#define EXPORT_LU(name, T, I)                                            \
  extern "C" void name(ORVO_PDS_DISK_LU_PARAMETERS(T, I)) {              \
    auto problem = PROBLEM(T, I, {factor_shape::lu});                    \
    add_u(problem, nullptr, u_col_start, u_values, u_colptr, u_pos_buf); \
    problem.factor.rows_only = true;                                     \
    run(problem, status);                                                \
  }

#define EXPORT_UNSYM(name, T, R, I)                                      \
  extern "C" void name(ORVO_PDS_DISK_UNSYM_PARAMETERS(T, R, I)) {        \
    auto problem = PROBLEM(T, I, {factor_shape::lu});                    \
    add_u(problem, nullptr, u_col_start, u_values, u_colptr, u_pos_buf); \
    add_pivoting(problem, *threshold, *scaling, scale, a_scale_buf);     \
    problem.factor.jpiv = jpiv;                                          \
    *perturbed = static_cast<I>(run(problem, status).perturbed);         \
  }

#define EXPORT(copy, R, C, I)                                           \
  EXPORT_CHOLESKY(orvo_pds_##copy##blkl_ooc_omp_zovuvod, R, I)          \
  EXPORT_CHOLESKY(orvo_pds_##copy##ch_blkl_ooc_omp_zovuvod, C, I)       \
  EXPORT_LDL(orvo_pds_##copy##blkldl_ooc_omp_zovuvod, false, R, R, I)   \
  EXPORT_LDL(orvo_pds_##copy##ch_blkldl_ooc_omp_zovuvod, true, C, R, I) \
  EXPORT_LDL(orvo_pds_##copy##c_blkl_ooc_omp_zovuvod, false, C, R, I)   \
  EXPORT_LU(orvo_pds_##copy##blklu_ooc_omp_zovuvod, R, I)               \
  EXPORT_LU(orvo_pds_##copy##c_blklu_ooc_omp_zovuvod, C, I)             \
  EXPORT_UNSYM(orvo_pds_##copy##blklu_unsym_ooc_omp_zovuvod, R, R, I)   \
  EXPORT_UNSYM(orvo_pds_##copy##c_blklu_unsym_ooc_omp_zovuvod, C, R, I)
ORVO_PDS_FOR_EACH_COPY(EXPORT)
