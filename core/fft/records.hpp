// The records that the core and the layer exchange for a transform. Their offsets are fixed.
//
//   orvo_dft_outer_descriptor[rank]   what a user configures
//        | inner
//   orvo_dft_descriptor --next--> orvo_dft_descriptor --next--> ...      one node for each dimension
//        | four_step_plan
//   orvo_dft_four_step_plan           for one long line
#pragma once

#include <cstddef>
#include <type_traits>

#include "core/types.hpp"

struct orvo_dft_descriptor;
struct orvo_dft_four_step_plan;
struct orvo_ttl_sync_block;

namespace orvo::fft {

inline constexpr int max_rank = 7;

enum status : int32_t {
  success = 0,
  no_memory = 1,
  not_committed = 2,
  bad_pointer = 3,
  rank_too_high = 6,
  chain_exists = 7,
  not_installed = 8,  // the adapter is missing
  exchange_failed = 9,
  not_supported = 10,
  no_such_scheme = 1001
};

enum code : int32_t {
  forward_scale_selector = 4,
  backward_scale_selector = 5,
  complex_domain = 32,
  real_domain = 33,
  single_precision = 35,
  double_precision = 36,
  complex_storage = 39,  // pairs of real and imaginary part
  packed_storage = 40,   // a real transform's spectrum in a real array, as packed_format says
  in_place = 43,
  out_of_place = 44,
  natural_order = 48,
  padded_format = 54,
  in_order_format = 55,
  ends_first_format = 56
};

enum direction : int32_t { forward = 1, backward = -1 };

inline constexpr uint8_t cache_exceeded = 16;  // a bit of a node's flags

template <class R>
inline constexpr code precision_of = std::is_same_v<R, float> ? single_precision : double_precision;

/// Records keep a field for each precision: the one that belongs to R
template <class R, class Single, class Double>
constexpr auto& field_of(Single& single_field, Double& double_field) {
  if constexpr (std::is_same_v<R, float>)
    return single_field;
  else
    return double_field;
}

struct node_state;  // what the core owns for a node

using compute_fn = int32_t(orvo_dft_descriptor* node, const void* in, void* out);
/// One contiguous line; `in` may equal `out`, and `work` has the node's compute_work_size.
using line_fn = int32_t(const void* in, void* out, const orvo_dft_descriptor* node, void* work);
using four_step_fn = int32_t(const void* in, void* out, const orvo_dft_descriptor* node);
using driver_fn = int32_t(orvo_dft_descriptor* const* handle, const void* in, void* out, void* work);

/// The layer's entries for one precision and domain: how the core reaches upwards
struct layer_entries {
  struct drivers {
    driver_fn *forward_in_place, *forward_out_of_place, *backward_in_place, *backward_out_of_place;
  };
  int32_t (*commit_node)(orvo_dft_descriptor* node);
  drivers for_complex_storage, for_packed_storage;
  four_step_fn *four_step_forward, *four_step_backward;  // for a complex line
};

}  // namespace orvo::fft

/// The thread services as a node reaches them; services/team_runners.hpp describes the runners.
struct orvo_dft_thread_callbacks {
  using plain_body = int64_t(int64_t, int64_t, void*);
  using syncable_body = int64_t(orvo_ttl_sync_block*, int64_t, int64_t, void*);
  using nested_body = int64_t(orvo_ttl_sync_block*, int64_t, int64_t, int64_t, int64_t, void*);

  int32_t (*get_dynamic)();  // null until the node is blessed
  void (*set_dynamic)(int32_t);
  int32_t (*get_max_threads)();
  int32_t (*get_ncorespercpu)();
  int32_t (*get_ncpus)();
  void* reserved;
  int64_t (*parallel_team)(int64_t, plain_body*, void*);
  int64_t (*parallel_dynamic_team)(int64_t, plain_body*, void*);
  int64_t (*parallel_syncable_team)(int64_t, syncable_body*, void*);
  int64_t (*parallel_syncable_dynamic_team)(int64_t, syncable_body*, void*);
  int64_t (*parallel_syncable_nested_team)(int64_t, int64_t, nested_body*, void*);
  void (*barrier)(int64_t);
  int64_t (*get_thread_layer)();
};
static_assert(sizeof(orvo_dft_thread_callbacks) == 13 * 8);

/// How a node is configured. An array of strides begins with the offset of the first element.
struct orvo_dft_methods {
  int32_t (*commit)(orvo_dft_descriptor*);
  void* reserved_1[3];
  void (*set_input_strides)(orvo_dft_descriptor*, const int64_t*);
  void (*set_output_strides)(orvo_dft_descriptor*, const int64_t*);
  void* reserved_6[4];
  void (*set_scale)(orvo_dft_descriptor*, double, int32_t selector);
  void* reserved_11[4];
  void (*set_input_distance)(orvo_dft_descriptor*, int64_t);
  void (*set_output_distance)(orvo_dft_descriptor*, int64_t);
  void (*set_number_of_transforms)(orvo_dft_descriptor*, int64_t);
};
static_assert(offsetof(orvo_dft_methods, set_scale) == 10 * 8 && sizeof(orvo_dft_methods) == 18 * 8);

struct orvo_dft_transform_counts {
  int64_t number_of_transforms, input_distance, output_distance;
};

struct orvo_dft_dimension {
  int64_t length, input_stride, output_stride;
};

/// One dimension of a transform. The first node also stands for the whole; its dimension is the one that a real
/// transform halves. Strides and distances count the elements of their side, in the direction of the call.
struct orvo_dft_descriptor {
  orvo::fft::compute_fn *compute_forward, *compute_backward;  // null until committed
  orvo::fft::node_state* state;
  char reserved_018[16];
  int32_t commit_word_a;
  uint8_t flags;
  char reserved_02d[7];
  int32_t commit_word_b;
  char reserved_038[24];
  orvo_dft_transform_counts* transform_counts;
  char reserved_058[4];
  int32_t transform_rank;  // of the whole transform
  int32_t rank;            // as created: 1 in further nodes
  orvo_dft_dimension* length_table;
  char reserved_070[16];
  void (*pre_commit)(orvo_dft_descriptor*);
  void (*release)(orvo_dft_descriptor*);  // with the further nodes and the plans
  const orvo_dft_methods* methods;
  orvo_dft_thread_callbacks* thread_callbacks;
  char reserved_0a0[16];
  int32_t domain, precision;
  int64_t number_of_transforms;
  int32_t storage_code_a;  // of complex data
  int32_t storage_code_b;  // of a real transform's spectrum
  int32_t storage_code_c, placement, packed_format;
  int64_t input_stride, output_stride;
  int32_t option_a, option_b, ordering, option_c;
  int64_t dimension_index, length;
  int64_t complex_length;  // length / 2 + 1 in the first node, also of a complex transform; else length
  char reserved_110[40];
  double forward_scale, backward_scale;  // applied along this dimension: 1 in all nodes but one
  float forward_scale_single, backward_scale_single;
  double configured_forward_scale, configured_backward_scale;
  int64_t length_log2;
  char reserved_168[16];
  int64_t input_distance, output_distance;
  int32_t not_power_of_two;
  int64_t length_product, complex_length_product;  // first node: of all dimensions; else up to this one
  orvo_dft_descriptor *parent, *next;
  orvo::fft::line_fn *compute_1d_backward_single, *compute_1d_forward_single;
  orvo::fft::line_fn *compute_1d_backward_double, *compute_1d_forward_double;
  orvo::fft::four_step_fn *four_step_backward_single, *four_step_forward_single;
  orvo::fft::four_step_fn *four_step_backward_double, *four_step_forward_double;
  orvo::fft::line_fn *compute_real_backward_single, *compute_real_forward_single;
  orvo::fft::line_fn *compute_real_backward_double, *compute_real_forward_double;
  char reserved_210[112];
  int64_t max_length;
  int32_t chain_state;
  char reserved_28c[68];
  int64_t compute_work_size;   // bytes of scratch for the lines of this node
  int64_t parallel_work_size;  // for those of any node of the chain
  char reserved_2e0[16];
  int32_t user_threads;  // above 1: callers bring their own threads
  int32_t thread_limit;
  char reserved_2f8[4];
  int32_t option_d;
  char reserved_300[16];
  orvo_dft_four_step_plan* four_step_plan;
  void (*release_four_step_plan)(orvo_dft_descriptor*);
  char reserved_320[24];
};
static_assert(sizeof(orvo_dft_descriptor) == 824 && std::is_trivially_copyable_v<orvo_dft_descriptor>);
static_assert(offsetof(orvo_dft_descriptor, flags) == 0x2c && offsetof(orvo_dft_descriptor, transform_rank) == 0x5c &&
              offsetof(orvo_dft_descriptor, pre_commit) == 0x80 && offsetof(orvo_dft_descriptor, domain) == 0xb0 &&
              offsetof(orvo_dft_descriptor, length) == 0x100 && offsetof(orvo_dft_descriptor, length_log2) == 0x160 &&
              offsetof(orvo_dft_descriptor, parent) == 0x1a0 && offsetof(orvo_dft_descriptor, max_length) == 0x280 &&
              offsetof(orvo_dft_descriptor, compute_work_size) == 0x2d0 &&
              offsetof(orvo_dft_descriptor, option_d) == 0x2fc &&
              offsetof(orvo_dft_descriptor, four_step_plan) == 0x310);

/// A line of n1 n2 points, seen as n1 rows of n2
struct orvo_dft_four_step_plan {
  /// Where the columns go when they are transformed
  enum path : int32_t {
    through_matrix = 0,     // into a work matrix
    through_output = 1,     // into rows of the output
    transposed_first = -1,  // nowhere: they were transposed into rows of the output before
  };
  int64_t n1, n2;
  void* twiddles;
  int64_t row_stride;                             // of the work matrix
  orvo_dft_descriptor *first_step, *second_step;  // the lines of n1 and of n2 points
  char reserved_30[8];
  int32_t mode;
  int32_t lock, buffer_in_use;
  void* cached_buffer;  // a work matrix, lent to one call at a time
};
static_assert(offsetof(orvo_dft_four_step_plan, mode) == 0x38 &&
              offsetof(orvo_dft_four_step_plan, cached_buffer) == 0x48);

/// A user's handle points to one of these for each dimension. Only the first has the fields of the whole transform.
struct orvo_dft_outer_descriptor {
  using compute_fn = int32_t(const orvo_dft_outer_descriptor* record, const void* in, void* out);
  compute_fn *compute_forward, *compute_backward;
  char reserved_010[8];
  orvo_dft_descriptor* inner;
  int32_t commit_word_a;
  char reserved_024[8];
  int32_t commit_word_b;
  char reserved_030[28];
  int32_t precision;
  int64_t number_of_transforms;
  int32_t storage_code_a, storage_code_b, storage_code_c, placement, packed_format;
  int64_t input_stride, output_stride;  // of this dimension
  int32_t option_a, option_b, ordering, option_c;
  int64_t rank;
  char reserved_098[8];
  int64_t length;  // of this dimension, like the scales
  char reserved_0a8[48];
  float forward_scale_single = 1;
  double forward_scale = 1;
  float backward_scale_single = 1;
  double backward_scale = 1;
  char reserved_0f8[8];
  int64_t input_offset, output_offset, input_distance, output_distance;
  char reserved_120[368];
  int32_t user_threads;
  int32_t only_way;  // the one direction that will be computed; 0: both
  char reserved_298[40];
};
static_assert(sizeof(orvo_dft_outer_descriptor) == 704 && offsetof(orvo_dft_outer_descriptor, precision) == 0x4c &&
              offsetof(orvo_dft_outer_descriptor, input_stride) == 0x70 &&
              offsetof(orvo_dft_outer_descriptor, length) == 0xa0 &&
              offsetof(orvo_dft_outer_descriptor, backward_scale) == 0xf0 &&
              offsetof(orvo_dft_outer_descriptor, user_threads) == 0x290);
