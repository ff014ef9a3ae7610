// The commit of a node for threaded use: the chain of its dimensions, the four-step choice, the cache flag.
#include "core/fft/four_step.hpp"
#include "fft/plan.hpp"
#include "orvo/fft_drivers.h"

namespace orvo::fft {
namespace {

using node = orvo_dft_descriptor;

// The given node stands for dimension 0, and each further dimension gets a node of rank 1 behind
// it. A node that already has a chain is refused, so a second commit of the same node with rank
// above 1 ends here. If a creation fails, the nodes made so far stay linked.
int32_t link_nodes(node& first) {
  node* last = &first;
  for (int k = 1; k < first.rank; ++k) {
    if (last->next) return chain_exists;
    const int32_t created =
        orvo_dft_dfti_create_node(&last->next, first.precision, first.domain, 1, &first.length_table[k]);
    if (created != success) return created;
    // The parent is the node just before, not the head of the chain.
    last->next->parent = last;
    last = last->next;
  }
  return success;
}

// The products run along the chain: lengths 8, 6, 5 give 8, 48, 240, and the complex lengths 5, 6,
// 5 give 5, 30, 150.
void describe_dimensions(node& first) {
  int64_t index = 0, product = 1, complex_product = 1, longest = 1;
  for (node* along = &first; along; along = along->next) {
    const orvo_dft_dimension& dimension = first.length_table[index];
    const auto length = static_cast<uint64_t>(dimension.length);
    along->transform_rank = first.rank;
    along->dimension_index = index++;
    along->length = dimension.length;
    // Only dimension 0 is halved in a half spectrum: 8 reals give 5 complex values, 7 give 4. It
    // is filled in for complex data too, where box_of takes length instead.
    along->complex_length = along == &first ? dimension.length / 2 + 1 : dimension.length;
    along->input_stride = dimension.input_stride;
    along->output_stride = dimension.output_stride;
    along->not_power_of_two = std::has_single_bit(length) ? 0 : 1;
    // Rounded down: 8 gives 3, and so does 12.
    along->length_log2 = static_cast<int64_t>(std::bit_width(length)) - 1;
    along->chain_state = 0;
    product *= along->length;
    complex_product *= along->complex_length;
    along->length_product = product;
    along->complex_length_product = complex_product;
    longest = std::max(longest, along->length);
  }
  // The first node ends up with the totals instead of its own partial products; the others keep
  // theirs.
  first.length_product = product;
  first.complex_length_product = complex_product;
  // The longest length is known only after the first walk, hence a second one.
  for (node* along = &first; along; along = along->next) along->max_length = longest;
}

/// The transform is scaled once, along its shortest dimension that has a pass.
void place_scales(node& first) {
  // A dimension of length 1 gives way to any longer one: 1, 12, 8 moves the carrier to 12, then to
  // 8. Among equals the earlier stays, and if all are 1 the first node carries the scale.
  node* carrier = &first;
  for (node* along = &first; along; along = along->next)
    if (along->length > 1 && (carrier->length <= 1 || along->length < carrier->length)) carrier = along;
  for (node* along = &first; along; along = along->next) {
    // All others get 1, or the result would be scaled once for each dimension.
    along->forward_scale = along == carrier ? first.configured_forward_scale : 1;
    along->backward_scale = along == carrier ? first.configured_backward_scale : 1;
    along->forward_scale_single = static_cast<float>(along->forward_scale);
    along->backward_scale_single = static_cast<float>(along->backward_scale);
  }
}

// A pass is given the node of its own dimension, so settings made on the first node must be
// repeated on each. Counts and distances come from transform_counts.
void hand_down_configuration(node& first) {
  for (node* along = &first; along; along = along->next) {
    along->number_of_transforms = first.transform_counts->number_of_transforms;
    along->input_distance = first.transform_counts->input_distance;
    along->output_distance = first.transform_counts->output_distance;
    along->ordering = first.ordering;
    along->storage_code_a = first.storage_code_a;
    along->storage_code_b = first.storage_code_b;
    along->storage_code_c = first.storage_code_c;
    along->placement = first.placement;
    along->packed_format = first.packed_format;
    along->option_b = first.option_b;
    along->option_d = first.option_d;
    along->user_threads = first.user_threads;
  }
}

// The order matters: the walks need the linked chain, and place_scales compares lengths that
// describe_dimensions fills in.
int32_t build_chain(node& first) {
  first.transform_rank = first.rank;
  if (first.domain == real_domain && first.rank > max_rank) return rank_too_high;
  if (const int32_t linked = link_nodes(first); linked != success) return linked;
  describe_dimensions(first);
  place_scales(first);
  hand_down_configuration(first);
  return success;
}

/// A plan that can't be built is no failure: the line then stays on one thread.
template <class R>
void choose_four_step(node& first, bool complex) {
  // Cleared first, so that each early return below leaves no entry into a plan that is gone or was
  // never built.
  first.four_step_backward_single = nullptr;
  first.four_step_forward_single = nullptr;
  first.four_step_backward_double = nullptr;
  first.four_step_forward_double = nullptr;
  if (first.four_step_plan && first.release_four_step_plan) first.release_four_step_plan(&first);
  if (!complex || !wants_four_step(first, orvo_serv_cpu_detect()) || init_data_1d_via_2d<R>(first) != success) return;
  // field_of picks the field as well as the function by R, so only the pair of this precision is
  // set.
  field_of<R>(first.four_step_backward_single, first.four_step_backward_double) =
      field_of<R>(orvo_dft_c1d_via_2d_b, orvo_dft_z1d_via_2d_b);
  field_of<R>(first.four_step_forward_single, first.four_step_forward_double) =
      field_of<R>(orvo_dft_c1d_via_2d_f, orvo_dft_z1d_via_2d_f);
}

template <class R>
int32_t commit_node(node& first, bool complex) {
  // pre_commit sets thread_limit, so the override for user_threads has to come after it.
  first.pre_commit(&first);
  if (const int32_t built = build_chain(first); built != success) return built;
  if (first.user_threads > 1) first.thread_limit = 1;
  choose_four_step<R>(first, complex);
  if (const int32_t committed = orvo_dft_commit_descriptor_core(&first); committed != success) return committed;

  // Bytes of one element: 8 or 16 for complex data, 4 or 8 for real.
  const int64_t element_bytes = complex ? 2 * sizeof(R) : sizeof(R);
  if (exceeds_caches({first.length_table, static_cast<size_t>(first.rank)}, element_bytes, orvo_serv_get_cache_size(0),
                     orvo_serv_get_cache_size(1)))
    first.flags |= cache_exceeded;
  else
    first.flags &= ~cache_exceeded;
  return success;
}

// EXPORT passes its kind as one of these names, which becomes the argument `complex`.
constexpr bool c2c = true, r2c = false;

}  // namespace
}  // namespace orvo::fft

#define EXPORT(p, R, kind, ranks)                                                        \
  int32_t orvo_dft_commit_node_##p##_##kind##_##ranks##_omp(orvo_dft_descriptor* node) { \
    return orvo::fft::commit_node<R>(*node, orvo::fft::kind);                            \
  }
ORVO_DFT_FOR_EACH_COMMIT(EXPORT)
