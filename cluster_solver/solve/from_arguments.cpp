// The solve after the central analysis. The factor comes as a list of arrays, and nothing is kept between calls: rank 0
// fetches the map from rank 1, and all split the communicators of the levels anew.
#include "cluster_solver/solve/context.hpp"
#include "core/cluster/rank_store.hpp"
#include "direct_solver/solve/arguments.hpp"
#include "orvo/cpds_solve.h"
#include "services/budget.hpp"

namespace orvo::cluster {
namespace {

template <class T, class I>
struct solve_arguments {
  const orvo_pds_share_info* share_info;  // not read on rank 0
  pds::solve_factor<T, I> factor;         // with this rank's values and row lists, but without their origins
  int64_t leaves;
  const I *tree, *panel_bounds, *tree_ranks;
  int64_t phase, nrhs;
  T* x;
  int32_t comm;

  bool has_u() const { return factor.layout.values.u_values != nullptr; }
};

/// Calls solve(context) on a process that is alone. It has everything as one piece, and reads no table.
template <class T, class I, class Solve>
int32_t solve_alone(solve_context<T, I>& context, const solve_arguments<T, I>& a, Solve&& solve) {
  const pds::panel_layout<const T, I>& layout = a.factor.layout;
  const I panel_bounds[2] = {1, static_cast<I>(layout.structure.num_supernodes)}, tree_ranks[2] = {0, 0};
  context.map = {1, 1, panel_bounds, tree_ranks};
  context.factor = {rank_pieces::whole(layout.structure, a.has_u()), layout.structure, layout.values};
  return solve(context);
}

template <class T, class I>
rank_factor<const T, I> own_factor(const solve_arguments<T, I>& a, const rank_map<I>& map, int64_t rank) {
  const pds::factor_structure<I>& f = a.factor.layout.structure;
  rank_factor<const T, I> mine = {rank_pieces::of(f, a.has_u(), map.panel_bounds, map.levels(), rank), f,
                                  a.factor.layout.values};
  if (rank != 0)
    mine.rows = row_origins::of(f, a.tree, a.leaves, a.share_info->leaf_row_start, a.share_info->leaf_row_count);
  return mine;
}

template <class T, class I, class Solve>
int32_t solve_from_arguments(const solve_arguments<T, I>& a, Solve&& solve) {
  const pds::factor_structure<I>& f = a.factor.layout.structure;
  if (f.n < 1 || a.nrhs < 1) return 0;
  const communicator comm = communicator::from_number(a.comm);
  solve_context<T, I> context;
  context.comm = comm;
  context.form = a.factor.form;
  context.phase = a.phase;
  context.x = {a.x, a.factor.scalar_rows(), a.nrhs};
  if (comm.size() == 1) return solve_alone(context, a, solve);
  if (!is_leaf_count(a.leaves)) return status_no_memory;

  rank_map<I>& map = context.map = {comm.size(), a.leaves, a.panel_bounds, a.tree_ranks};
  const int64_t bounds_length = 2 * map.ranks * map.levels(), ranks_length = 4 * a.leaves;
  work_buffer<I> fetched;
  if (comm.rank() == 0) fetched = work_buffer<I>(bounds_length + ranks_length);
  if (comm.agree(comm.rank() == 0 && !fetched)) return status_no_memory;
  if (comm.rank() == 0) {
    comm.recv(fetched.data(), bounds_length, 1, tag::panel_bounds);
    comm.recv(fetched.data() + bounds_length, ranks_length, 1, tag::tree_ranks);
    map.panel_bounds = fetched.data();
    map.tree_ranks = fetched.data() + bounds_length;
  } else if (comm.rank() == 1) {
    comm.send(a.panel_bounds, bounds_length, 0, tag::panel_bounds);
    comm.send(a.tree_ranks, ranks_length, 0, tag::tree_ranks);
  }
  if (comm.agree(!is_sound(map, comm.rank(), f.num_supernodes))) return status_no_memory;
  context.factor = own_factor(a, map, comm.rank());

  int64_t level_comms[rank_pieces::most_levels];
  split_levels(comm, map.tree_ranks, a.leaves, level_comms);
  context.level_comms = level_comms;
  const int32_t status = solve(context);
  free_levels(level_comms, map.levels());
  return status;
}

template <class T, class I>
I orvo_pds_slv_omp(const solve_arguments<T, I>& a, I* marks) {
  return solve_from_arguments(a, [&](const auto& context) { return solve_one_column(context, a.tree, marks); });
}

template <class T, class I>
I orvo_pds_slv_omp_nrhs(const solve_arguments<T, I>& a) {
  return solve_from_arguments(a, [](const auto& context) { return solve_many_columns(context, thread_budget()); });
}

}  // namespace
}  // namespace orvo::cluster

using namespace orvo::cluster;
using namespace orvo::pds;

#define ARGUMENTS(T, I, blocks)                                                                               \
  solve_arguments<T, I> {                                                                                     \
    static_cast<const orvo_pds_share_info*>(share_info),                                                      \
        factor_from_arguments<T, I>(                                                                          \
            form_from_arguments(*unsym, *factor_kind, *pivot_kind, *sym_kind, *transposed),                   \
            {*n_block_rows, *n_supernodes, *block_size},                                                      \
            {sn_start, sn_row_ptr, row_index, col_ptr, l_values, u_col_ptr, u_values, ipiv, ipiv_t}, blocks), \
        *n_leaves, tree, panel_bounds, tree_ranks, *solve_part, *nrhs, rhs, *comm                             \
  }
#define EXPORT_OF(copy, values, T, I)                                                                  \
  extern "C" I orvo_pds_##copy##slv_omp_##values(ORVO_CPDS_ONE_COLUMN_PARAMETERS(T, I)) {              \
    return *status = orvo_pds_slv_omp(ARGUMENTS(T, I, {}), sn_flags);                                  \
  }                                                                                                    \
  extern "C" I orvo_pds_##copy##slv_omp_vbsr_##values(ORVO_CPDS_ONE_COLUMN_PARAMETERS(T, I),           \
                                                      ORVO_PDS_VARIABLE_BLOCK_PARAMETERS) {            \
    const variable_block_arrays blocks = {blk_val_ptr, blk_row_off, blk_start};                        \
    return *status = orvo_pds_slv_omp(ARGUMENTS(T, I, blocks), sn_flags);                              \
  }                                                                                                    \
  extern "C" void orvo_pds_##copy##slv_omp_nrhs_##values(ORVO_CPDS_MANY_COLUMNS_PARAMETERS(T, I)) {    \
    *status = orvo_pds_slv_omp_nrhs(ARGUMENTS(T, I, {}));                                              \
  }                                                                                                    \
  extern "C" void orvo_pds_##copy##slv_omp_nrhs_vbsr_##values(ORVO_CPDS_MANY_COLUMNS_PARAMETERS(T, I), \
                                                              ORVO_PDS_VARIABLE_BLOCK_PARAMETERS) {    \
    const variable_block_arrays blocks = {blk_val_ptr, blk_row_off, blk_start};                        \
    *status = orvo_pds_slv_omp_nrhs(ARGUMENTS(T, I, blocks));                                          \
  }
#define EXPORT(copy, R, C, I) EXPORT_OF(copy, real, R, I) EXPORT_OF(copy, cmplx, C, I)
ORVO_PDS_FOR_EACH_COPY(EXPORT)
