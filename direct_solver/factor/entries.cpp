// The exported routines of both schemes.
#include "direct_solver/factor/arguments.hpp"

namespace orvo::pds {
namespace {

template <class T, class I, class Arguments>
factor_call<T, I> whole_call_from(const Arguments& a, const vbsr_arrays& blocks) {
  factor_call<T, I> call = call_from<T, I>(a, blocks);
  call.job.entries.blocks_by_rows = a.super_done[0] != 0;
  call.total_work = *a.total_work;
  return call;
}

template <class Arguments>
void hand_back(const factor_result& result, const Arguments& a) {
  *a.error_out = result.status;
  if (result.status == status_no_memory) return;  // nothing else is touched then
  *a.fct_count1_out = result.counts.perturbed;
  *a.fct_count3_out = result.counts.positive;
  *a.fct_count2_out = result.counts.negative;
}

template <class T, class I>
void factor(const queue_arguments<T, I>& a, const vbsr_arrays& blocks) {
  hand_back(factor_by_queue(whole_call_from<T, I>(a, blocks), options_from(a)), a);
}

template <class T, class I>
void factor(const tree_arguments<T, I>& a, const vbsr_arrays& blocks) {
  hand_back(factor_by_tree(whole_call_from<T, I>(a, blocks), options_from(a)), a);
}

}  // namespace
}  // namespace orvo::pds

using namespace orvo::pds;

#pragma GCC diagnostic ignored "-Wunused-parameter"  // the first one, which is reserved

#define NAME(type, name) name,
#define EXPORT_STORAGES(name, kind, LIST, record, T, R, I)                                              \
  extern "C" void name##_##kind(ORVO_PDS_##LIST##_PARAMETERS(T, R, I)) {                                \
    factor(record<T, I>{ORVO_PDS_##LIST##_ARGUMENTS(NAME, T, R, I)}, {});                               \
  }                                                                                                     \
  extern "C" void name##_vbsr_##kind(ORVO_PDS_##LIST##_PARAMETERS(T, R, I), ORVO_PDS_VBSR_PARAMETERS) { \
    factor(record<T, I>{ORVO_PDS_##LIST##_ARGUMENTS(NAME, T, R, I)},                                    \
           {col_value_start, row_offset, input_block_offset, col_scalar_start});                        \
  }
#define EXPORT(copy, R, C, I)                                                         \
  EXPORT_STORAGES(orvo_pds_##copy##blkl_ll, real, QUEUE, queue_arguments, R, R, I)    \
  EXPORT_STORAGES(orvo_pds_##copy##blkl_ll, cmplx, QUEUE, queue_arguments, C, R, I)   \
  EXPORT_STORAGES(orvo_pds_##copy##blkl_omp_zep, real, TREE, tree_arguments, R, R, I) \
  EXPORT_STORAGES(orvo_pds_##copy##blkl_omp_zep, cmplx, TREE, tree_arguments, C, R, I)
ORVO_PDS_FOR_EACH_COPY(EXPORT)
