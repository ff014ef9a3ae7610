// The solve after the distributed analysis. The solver's record has the factor, the map and the communicators of the
// levels, as the factorization has left them. One process solves as the single machine does.
#include "cluster_solver/solve/context.hpp"
#include "direct_solver/solve/schemes.hpp"
#include "orvo/cpds_solve.h"
#include "services/budget.hpp"

namespace orvo::cluster {
namespace {

enum class columns { first, all };

template <class T, class I>
pds::solve_factor<T, I> factor_in(const structure<I>& s, bool has_u) {
  pds::solve_factor<T, I> factor;
  factor.form = pds::solve_form_of(pds::form_of_matrix_type(s.mtype, has_u, s.pivot_kind != 0), s.transpose_mode);
  factor.layout.structure = structure_of(s);
  factor.layout.structure.block_size = s.block_size;
  const T* u_values = has_u ? static_cast<const T*>(s.u_values) : nullptr;
  factor.layout.values = {static_cast<const T*>(s.l_values), u_values, s.pivots, s.pivots2};
  return factor;
}

template <class T, class I>
int32_t solve_on_one_process(const structure<I>& s, pds::solve_factor<T, I> factor, columns which, int64_t threads,
                             I* marks, pds::rhs_block<T> x) {
  factor.work_rows = most_rows_below(factor.layout.structure, factor.panels());
  bool solved;
  if (which == columns::all)
    solved = pds::solve_by_columns(factor, pds::solve_steps_of(s.solve_part, factor.panels()), threads, marks, x);
  else
    solved = is_leaf_count(s.num_domains) &&
             pds::solve_by_levels(factor, s.solve_part, {s.num_domains, s.domain_bounds, s.panel_bounds}, marks, x.x);
  return solved ? 0 : status_no_memory;
}

template <class T, class I>
int32_t orvo_cpds_slv_omp_driver(const structure<I>& s, columns which) {
  if (s.n < 1 || s.nrhs < 1) return 0;
  const communicator comm(s.comm);
  const bool has_u = which == columns::first ? s.full_rows != 0 : s.mtype % 2 != 0;
  const pds::solve_factor<T, I> factor = factor_in<T>(s, has_u);
  const pds::rhs_block<T> x = {static_cast<T*>(s.perm_rhs), factor.scalar_rows(), s.nrhs};
  // A single column has a plan of its own, which asks for the budget itself.
  const int64_t threads = which == columns::all ? std::min<int64_t>({thread_budget(), s.n, s.nrhs}) : 1;
  const work_buffer<I> marks(s.nsuper);
  if (comm.size() == 1)
    return marks ? solve_on_one_process(s, factor, which, threads, marks.data(), x) : status_no_memory;

  const rank_map<I> map = {comm.size(), s.num_domains, s.panel_bounds, s.tree_rank_ranges};
  if (comm.agree(!marks || !is_sound(map, comm.rank(), s.nsuper))) return status_no_memory;
  const pds::factor_structure<I>& f = factor.layout.structure;
  const rank_pieces pieces = rank_pieces::of(f, has_u, map.panel_bounds, map.levels(), comm.rank());
  const row_origins rows = {s.symb_flag_a - 1, s.symb_flag_b - 1, pieces.pieces[0].empty() ? 0 : pieces.pieces[0].last};
  const solve_context<T, I> context = {
      comm, map, s.level_comms, {pieces, f, factor.layout.values, rows}, factor.form, s.solve_part, x};
  if (which == columns::all) return solve_many_columns(context, threads);
  return solve_one_column<T, I>(context, nullptr, marks.data());
}

}  // namespace
}  // namespace orvo::cluster

using namespace orvo::cluster;

#define EXPORT_OF(copy, values, T, I)                                                              \
  extern "C" I orvo_cpds_##copy##slv_omp_driver_##values(const void* record) {                     \
    return orvo_cpds_slv_omp_driver<T>(*static_cast<const structure<I>*>(record), columns::first); \
  }                                                                                                \
  extern "C" int32_t orvo_cpds_##copy##slv_omp_driver_nrhs_##values(const void* record) {          \
    return orvo_cpds_slv_omp_driver<T>(*static_cast<const structure<I>*>(record), columns::all);   \
  }
#define EXPORT(copy, R, C, I) EXPORT_OF(copy, real, R, I) EXPORT_OF(copy, cmplx, C, I)
ORVO_PDS_FOR_EACH_COPY(EXPORT)
