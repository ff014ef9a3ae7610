// The layer's routines for the cluster solver, by the types of values and indices
#pragma once

#include "orvo/cpds.h"

namespace orvo::cluster {

// Callers pick a routine by their own T and I, so templates need no branches over precision or
// index width. This primary template is declared but never defined: a pair without a
// specialization below stops at compile time, not at link time or in a run.
template <class T, class I>
struct layer_calls;

// Pastes the routine names together. `values` ends those that differ between real and complex
// numbers, while `c` goes into the product's name alone. The first three names take neither, so
// the real and the complex specialization of one copy point to the same routine there. Each member
// is a constant function pointer whose type is deduced from the declaration, so a name pasted
// wrongly fails to compile.
#define ORVO_CLUSTER_CALLS_OF(copy, c, values, T, I)                                             \
  template <>                                                                                    \
  struct layer_calls<T, I> {                                                                     \
    static constexpr auto assemble_matrix = orvo_pds_##copy##assemble_csr_full;                  \
    static constexpr auto assemble_vectors = orvo_pds_##copy##assemble_rhs_full;                 \
    static constexpr auto distribute_vectors = orvo_pds_##copy##distr_sol;                       \
    static constexpr auto product = orvo_pds_##copy##c##amuxy_czovuvod;                          \
    static constexpr auto load_across_ranks = orvo_cpds_##copy##copy_a2l_value_##values;         \
    static constexpr auto factor_with_record = orvo_cpds_##copy##fct_omp_driver_##values;        \
    static constexpr auto factor_with_store = orvo_pds_##copy##blkl_czovuvod_##values;           \
    static constexpr auto factor_with_store_vbsr = orvo_pds_##copy##blkl_czovuvod_vbsr_##values; \
    static constexpr auto load_on_one_process = orvo_cpds_##copy##copy_a2l_value_omp_##values;   \
  };
// One copy yields two specializations, for R and for C with the same I. The real one passes an
// empty `c`, which gives amuxy_czovuvod, and the complex one passes c_, which gives
// c_amuxy_czovuvod.
#define ORVO_CLUSTER_CALLS(copy, R, C, I) \
  ORVO_CLUSTER_CALLS_OF(copy, , real, R, I) ORVO_CLUSTER_CALLS_OF(copy, c_, cmplx, C, I)
// The list must not name a pair of value and index type twice, as that would define a
// specialization again.
ORVO_PDS_FOR_EACH_COPY(ORVO_CLUSTER_CALLS)
#undef ORVO_CLUSTER_CALLS
#undef ORVO_CLUSTER_CALLS_OF

/// The steps of the distributed analysis see no values, but come in a copy for each precision.
template <class R, class I>
struct analysis_calls;

// Keyed by the real type only: C is accepted because the list passes four arguments, but nothing
// uses it. Code for complex values must therefore ask for analysis_calls with the matching R.
#define ORVO_CLUSTER_ANALYSIS_CALLS(copy, R, C, I)                                     \
  template <>                                                                          \
  struct analysis_calls<R, I> {                                                        \
    static constexpr auto graph = orvo_cpds_##copy##create_pattern_for_metis_omp;      \
    static constexpr auto ordering = orvo_cpds_##copy##my_metis_omp;                   \
    static constexpr auto elimination_tree = orvo_cpds_##copy##parent_omp;             \
    static constexpr auto column_counts = orvo_cpds_##copy##nnz_count_omp;             \
    static constexpr auto row_lists = orvo_cpds_##copy##symfct_omp;                    \
    static constexpr auto update_counts = orvo_cpds_##copy##nmod_omp;                  \
    static constexpr auto update_lists = orvo_cpds_##copy##for_parallel_fct_omp;       \
    static constexpr auto map_to_l = orvo_cpds_##copy##matrix2factor_omp;              \
    static constexpr auto map_to_l_and_u = orvo_cpds_##copy##matrix2factor_nonsym_omp; \
  };
ORVO_PDS_FOR_EACH_COPY(ORVO_CLUSTER_ANALYSIS_CALLS)
#undef ORVO_CLUSTER_ANALYSIS_CALLS

template <class I>
struct count_calls;

// The index type alone selects these, hence the other list, which passes two arguments. Rank 0 and
// the other ranks have different entry points.
#define ORVO_CLUSTER_COUNT_CALLS(copy, I)                                   \
  template <>                                                               \
  struct count_calls<I> {                                                   \
    static constexpr auto on_root = orvo_pds_##copy##lnnt_czovuvod;         \
    static constexpr auto on_others = orvo_pds_##copy##lnnt_czovuvod_slave; \
  };
ORVO_PDS_FOR_EACH_INDEX(ORVO_CLUSTER_COUNT_CALLS)
#undef ORVO_CLUSTER_COUNT_CALLS

template <class T, class I>
struct solve_calls;

// All eight names end in `values`, so real and complex solves never share a routine here, unlike
// the assembly above. With cmplx, `one` becomes slv_omp_cmplx after the copy's prefix, and `many`
// becomes slv_omp_nrhs_cmplx.
#define ORVO_CLUSTER_SOLVE_CALLS_OF(copy, values, T, I)                                    \
  template <>                                                                              \
  struct solve_calls<T, I> {                                                               \
    static constexpr auto one = orvo_pds_##copy##slv_omp_##values;                         \
    static constexpr auto one_vbsr = orvo_pds_##copy##slv_omp_vbsr_##values;               \
    static constexpr auto many = orvo_pds_##copy##slv_omp_nrhs_##values;                   \
    static constexpr auto many_vbsr = orvo_pds_##copy##slv_omp_nrhs_vbsr_##values;         \
    static constexpr auto one_in_record = orvo_cpds_##copy##slv_omp_driver_##values;       \
    static constexpr auto many_in_record = orvo_cpds_##copy##slv_omp_driver_nrhs_##values; \
    static constexpr auto to_factor_order = orvo_cpds_##copy##fwd_perm_sol_##values;       \
    static constexpr auto to_given_order = orvo_cpds_##copy##bwd_perm_sol_##values;        \
  };
#define ORVO_CLUSTER_SOLVE_CALLS(copy, R, C, I) \
  ORVO_CLUSTER_SOLVE_CALLS_OF(copy, real, R, I) ORVO_CLUSTER_SOLVE_CALLS_OF(copy, cmplx, C, I)
ORVO_PDS_FOR_EACH_COPY(ORVO_CLUSTER_SOLVE_CALLS)
#undef ORVO_CLUSTER_SOLVE_CALLS
#undef ORVO_CLUSTER_SOLVE_CALLS_OF

}  // namespace orvo::cluster
