// The solve after the central analysis. The factor comes as a list of arrays, and nothing is kept between calls: rank 0
// fetches the map from rank 1, and all split the communicators of the levels anew.
#include "cluster_solver/solve/arguments.hpp"
#include "cluster_solver/solve/context.hpp"
#include "services/budget.hpp"

namespace orvo::cluster {
namespace {

/// A process that is alone has everything as one piece, and reads no table.
template <class T, class I, class Solve>
int32_t solve_alone(solve_context<T, I>& context, const pds::panel_layout<const T, I>& factor, Solve&& solve) {
  const I panel_bounds[2] = {1, static_cast<I>(factor.structure.num_supernodes)}, tree_ranks[2] = {0, 0};
  context.map = {1, 1, panel_bounds, tree_ranks};
  context.factor = {rank_pieces::whole(factor.structure, context.form.has_u()), factor.structure, factor.values};
  return solve(context);
}

/// Calls solve(context) on all ranks. `share_info` is not read on rank 0.
template <class T, class I, class Solve>
int32_t solve_on_ranks(const void* share_info, const solve_arguments<T, I>& a, const pds::variable_block_arrays& blocks,
                       Solve&& solve) {
  // The rank's row lists don't know their origins yet.
  const pds::solve_factor<T, I> factor = pds::factor_from<T, I>(a, *a.block_size, blocks);
  const pds::factor_structure<I>& f = factor.layout.structure;
  const int64_t leaves = *a.n_leaves;
  if (f.n < 1 || *a.nrhs < 1) return 0;
  const communicator comm = communicator::from_number(*a.comm);
  solve_context<T, I> context;
  context.comm = comm;
  context.form = factor.form;
  context.phase = *a.solve_part;
  context.x = {a.rhs, factor.scalar_rows(), *a.nrhs};
  if (comm.size() == 1) return solve_alone(context, factor.layout, solve);
  if (!is_leaf_count(leaves)) return status_no_memory;

  rank_map<I>& map = context.map = {comm.size(), leaves, a.panel_bounds, a.tree_ranks};
  const int64_t bounds_length = 2 * map.ranks * map.levels(), ranks_length = 4 * leaves;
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

  context.factor = {rank_pieces::of(f, context.form.has_u(), map.panel_bounds, map.levels(), comm.rank()), f,
                    factor.layout.values};
  if (comm.rank() != 0) {
    const orvo_pds_share_info& share = *static_cast<const orvo_pds_share_info*>(share_info);
    context.factor.rows = row_origins::of(f, a.tree, leaves, share.leaf_row_start, share.leaf_row_count);
  }
  int64_t level_comms[rank_pieces::most_levels];
  split_levels(comm, map.tree_ranks, leaves, level_comms);
  context.level_comms = level_comms;
  const int32_t status = solve(context);
  free_levels(level_comms, map.levels());
  return status;
}

template <class T, class I>
I orvo_pds_slv_omp(const void* share_info, const solve_arguments<T, I>& a, const pds::variable_block_arrays& blocks) {
  return *a.status = solve_on_ranks(share_info, a, blocks,
                                    [&](const auto& context) { return solve_one_column(context, a.tree, a.sn_flags); });
}

template <class T, class I>
void orvo_pds_slv_omp_nrhs(const void* share_info, const solve_arguments<T, I>& a,
                           const pds::variable_block_arrays& blocks) {
  *a.status = solve_on_ranks(share_info, a, blocks,
                             [](const auto& context) { return solve_many_columns(context, thread_budget()); });
}

}  // namespace
}  // namespace orvo::cluster

using namespace orvo::cluster;

#pragma GCC diagnostic ignored "-Wunused-parameter"  // the reserved positions

#define TAKE(type, name) a.name = name;
#define EXPORT_OF(copy, values, T, I)                                                                  \
  extern "C" I orvo_pds_##copy##slv_omp_##values(ORVO_CPDS_ONE_COLUMN_PARAMETERS(T, I)) {              \
    solve_arguments<T, I> a;                                                                           \
    ORVO_CPDS_ONE_COLUMN_ARGUMENTS(TAKE, T, I)                                                         \
    return orvo_pds_slv_omp(share_info, a, {});                                                        \
  }                                                                                                    \
  extern "C" I orvo_pds_##copy##slv_omp_vbsr_##values(ORVO_CPDS_ONE_COLUMN_PARAMETERS(T, I),           \
                                                      ORVO_PDS_VARIABLE_BLOCK_PARAMETERS) {            \
    solve_arguments<T, I> a;                                                                           \
    ORVO_CPDS_ONE_COLUMN_ARGUMENTS(TAKE, T, I)                                                         \
    return orvo_pds_slv_omp(share_info, a, {blk_val_ptr, blk_row_off, blk_start});                     \
  }                                                                                                    \
  extern "C" void orvo_pds_##copy##slv_omp_nrhs_##values(ORVO_CPDS_MANY_COLUMNS_PARAMETERS(T, I)) {    \
    solve_arguments<T, I> a;                                                                           \
    ORVO_CPDS_MANY_COLUMNS_ARGUMENTS(TAKE, T, I)                                                       \
    orvo_pds_slv_omp_nrhs(share_info, a, {});                                                          \
  }                                                                                                    \
  extern "C" void orvo_pds_##copy##slv_omp_nrhs_vbsr_##values(ORVO_CPDS_MANY_COLUMNS_PARAMETERS(T, I), \
                                                              ORVO_PDS_VARIABLE_BLOCK_PARAMETERS) {    \
    solve_arguments<T, I> a;                                                                           \
    ORVO_CPDS_MANY_COLUMNS_ARGUMENTS(TAKE, T, I)                                                       \
    orvo_pds_slv_omp_nrhs(share_info, a, {blk_val_ptr, blk_row_off, blk_start});                       \
  }
#define EXPORT(copy, R, C, I) EXPORT_OF(copy, real, R, I) EXPORT_OF(copy, cmplx, C, I)
ORVO_PDS_FOR_EACH_COPY(EXPORT)
