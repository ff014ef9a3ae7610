// The commit of a user's descriptor: a new node behind it gets the thread services and the configuration.
#include "fft/plan.hpp"
#include "orvo/fft_drivers.h"
#include "orvo/serv.h"
#include "services/budget.hpp"
#include "services/team_runners.hpp"

// Turns a user's record, an array with one entry for each dimension, into a committed node and
// gives the record its compute entries. commit_descriptor drops the former node, creates a new
// one, gives it the thread services, copies the configuration and only then commits it, since the
// commit works from what was set before. The compute entries are trampolines, which find the node
// through the record at each call. The exported functions differ only in the precision, domain,
// rank and table of drivers they pass on.
void orvo_dft_bless_node_omp(orvo_dft_descriptor* node) {
  orvo_dft_thread_callbacks& table = *node->thread_callbacks;
  // get_dynamic doubles as the mark of a filled table: if it is set, the whole table is left as it
  // is.
  if (table.get_dynamic) return;
  table.get_dynamic = orvo_pds_lp64_get_dynamic_zovuvod;
  table.set_dynamic = ttl_set_dynamic;
  table.get_max_threads = ttl_get_max_threads;
  table.get_ncorespercpu = ttl_get_ncorespercpu;
  table.get_ncpus = ttl_get_ncpus;
  table.parallel_team = ttl_parallel_team;
  table.parallel_dynamic_team = ttl_parallel_dynamic_team;
  table.parallel_syncable_team = ttl_parallel_syncable_team;
  table.parallel_syncable_dynamic_team = ttl_parallel_syncable_dynamic_team;
  table.parallel_syncable_nested_team = ttl_parallel_syncable_nested_team;
  table.barrier = ttl_barrier;
  table.get_thread_layer = []() -> int64_t { return orvo_serv_get_thread_layer(); };
}

namespace orvo::fft {
namespace {

using outer = orvo_dft_outer_descriptor;

// --- the drivers that a node's computes call

template <int32_t (*Driver)(orvo_dft_descriptor* const*, void*, void*)>
int32_t on_output(orvo_dft_descriptor* const* handle, const void*, void* out, void* work) {
  // An in-place driver takes one array. Of the two that a compute passes, only `out` goes on, so
  // the data must lie there.
  return Driver(handle, out, work);
}

// The initializer goes by position: forward in place, forward out of place, backward in place,
// backward out of place. A changed order would still compile, but call the wrong driver.
#define DRIVERS(p)                                                                              \
  layer_entries::drivers {                                                                      \
    on_output<orvo_dft_compute_forward_##p##_par>, orvo_dft_compute_forward_##p##_out_par,      \
        on_output<orvo_dft_compute_backward_##p##_par>, orvo_dft_compute_backward_##p##_out_par \
  }

struct kind {
  code domain;
  layer_entries::drivers for_complex_storage, for_packed_storage;
};
// Complex data has no packed storage, so the second set of drivers stays empty.
constexpr kind s_c2c{complex_domain, DRIVERS(c), {}};
constexpr kind d_c2c{complex_domain, DRIVERS(z), {}};
// Between real and complex storage the two sides have different element types, so these drivers
// are listed directly, without on_output. Packed storage has one element type on both sides and
// uses DRIVERS like complex data.
constexpr kind s_r2c{real_domain,
                     {orvo_dft_compute_forward_sc_par, orvo_dft_compute_forward_sc_out_par,
                      orvo_dft_compute_backward_cs_par, orvo_dft_compute_backward_cs_out_par},
                     DRIVERS(s)};
constexpr kind d_r2c{real_domain,
                     {orvo_dft_compute_forward_dz_par, orvo_dft_compute_forward_dz_out_par,
                      orvo_dft_compute_backward_zd_par, orvo_dft_compute_backward_zd_out_par},
                     DRIVERS(d)};

// --- the commit

template <compute_fn* orvo_dft_descriptor::*Entry>
int32_t trampoline(const outer* record, const void* in, void* out) {
  // The node is read anew at each call, so after another commit the same entry reaches the new
  // node. A record without a node, or a node without this direction, gives an error instead of a
  // call through null.
  if (!record->inner || !(record->inner->*Entry)) return not_committed;
  return (record->inner->*Entry)(record->inner, in, out);
}

/// All threads or one: a team of any size costs about the same.
void limit_threads(orvo_dft_descriptor* node) {
  // commit_node calls this through pre_commit before it links the dimensions, so the estimate has
  // only the first node and its configuration to go by. teams_for_any_work overrides the estimate.
  const bool pays = orvo_core_seam.teams_for_any_work || pays_on_a_team(*node);
  node->thread_limit = pays ? static_cast<int32_t>(largest_budget(ORVO_DOMAIN_FFT)) : 1;
}

/// The first scale of a dimension that isn't 1
double configured_scale(const outer* record, float outer::*single_scale, double outer::*double_scale) {
  // Scales of several dimensions are not multiplied: 1, 0.5 and 0.25 give 0.5.
  for (int64_t k = 0; k < record->rank; ++k) {
    const double scale = record->precision == single_precision ? record[k].*single_scale : record[k].*double_scale;
    if (scale != 1) return scale;
  }
  return 1;
}

void configure(orvo_dft_descriptor* node, const outer* record) {
  const orvo_dft_methods& methods = *node->methods;
  // Element 0 is the offset and element k + 1 the stride of dimension k, hence one element more
  // than max_rank. Offset 0 with strides 1 and 512 gives {0, 1, 512}.
  int64_t input_strides[max_rank + 1] = {record->input_offset}, output_strides[max_rank + 1] = {record->output_offset};
  for (int64_t k = 0; k < record->rank; ++k) {
    input_strides[k + 1] = record[k].input_stride;
    output_strides[k + 1] = record[k].output_stride;
  }
  methods.set_number_of_transforms(node, record->number_of_transforms);
  methods.set_input_strides(node, input_strides);
  methods.set_output_strides(node, output_strides);
  methods.set_scale(node, configured_scale(record, &outer::forward_scale_single, &outer::forward_scale),
                    forward_scale_selector);
  methods.set_scale(node, configured_scale(record, &outer::backward_scale_single, &outer::backward_scale),
                    backward_scale_selector);
  methods.set_input_distance(node, record->input_distance);
  methods.set_output_distance(node, record->output_distance);
  node->storage_code_a = record->storage_code_a;
  node->storage_code_b = record->storage_code_b;
  node->storage_code_c = record->storage_code_c;
  node->placement = record->placement;
  node->packed_format = record->packed_format;
  node->option_a = record->option_a;
  node->option_b = record->option_b;
  node->option_c = record->option_c;
  node->ordering = record->ordering;
  node->user_threads = record->user_threads;
  node->state->only_way = record->only_way;
}

int32_t commit_descriptor(outer* record, code precision, code domain, bool one_dimension,
                          const layer_entries& entries) {
  // Checked before anything changes, because lengths and the stride arrays in configure have no
  // room for more. The former node then stays in use.
  if (record->rank > max_rank) return rank_too_high;
  // A one-dimensional entry takes the length of the first dimension only, whatever rank the record
  // states.
  const int64_t rank = one_dimension ? 1 : record->rank;
  int64_t lengths[max_rank] = {};
  for (int64_t k = 0; k < rank; ++k) lengths[k] = record[k].length;

  // The record lets go of the former node before it is released, so it doesn't point to a dead
  // node if the creation below fails.
  if (orvo_dft_descriptor* former = std::exchange(record->inner, nullptr)) former->release(former);
  const int32_t created = orvo_dft_dfti_create(&record->inner, precision, domain, rank, lengths, &entries);
  if (created != success) return created;
  orvo_dft_descriptor* node = record->inner;
  orvo_dft_bless_node_omp(node);
  // Must be set before the commit, as commit_node calls pre_commit without testing it.
  node->pre_commit = limit_threads;
  configure(node, record);
  // After a failure the new node stays in the record, where the next commit releases it. The
  // commit words and compute entries below are then not updated.
  if (const int32_t committed = node->methods->commit(node); committed != success) return committed;

  record->commit_word_a = node->commit_word_a;
  record->commit_word_b = node->commit_word_b;
  record->compute_forward = trampoline<&orvo_dft_descriptor::compute_forward>;
  record->compute_backward = trampoline<&orvo_dft_descriptor::compute_backward>;
  return success;
}

// EXPORT pastes its last argument onto is_, so 1d and md select these.
constexpr bool is_1d = true, is_md = false;

}  // namespace
}  // namespace orvo::fft

// The table is static because its address is handed to the new node's creation and so stays valid
// after this function returns. For s, r2c and 1d the pasted names are s_r2c for the drivers and
// is_1d for the rank.
#define EXPORT(p, R, data, ranks)                                                                         \
  int32_t orvo_dft_commit_descriptor_##p##_##data##_##ranks##_omp(orvo_dft_outer_descriptor** handle) {   \
    using namespace orvo::fft;                                                                            \
    static constexpr layer_entries entries{orvo_dft_commit_node_##p##_##data##_##ranks##_omp,             \
                                           p##_##data.for_complex_storage, p##_##data.for_packed_storage, \
                                           field_of<R>(orvo_dft_c1d_via_2d_f, orvo_dft_z1d_via_2d_f),     \
                                           field_of<R>(orvo_dft_c1d_via_2d_b, orvo_dft_z1d_via_2d_b)};    \
    return commit_descriptor(*handle, precision_of<R>, p##_##data.domain, is_##ranks, entries);           \
  }
ORVO_DFT_FOR_EACH_COMMIT(EXPORT)
