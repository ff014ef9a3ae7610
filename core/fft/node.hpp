// The life of a transform's nodes: create, configure through their methods, commit, compute, release.
#pragma once

#include <optional>

#include "core/fft/line_plan.hpp"
#include "core/fft/records.hpp"
#include "core/fft/scratch.hpp"

/// Creates the first node of a transform, with dense strides. Its commit method and its computes call `entries`.
ORVO_CORE_API int32_t orvo_dft_dfti_create(orvo_dft_descriptor** node, int32_t precision, int32_t domain, int64_t rank,
                                           const int64_t* lengths, const orvo::fft::layer_entries* entries);
/// Creates a further node.
ORVO_CORE_API int32_t orvo_dft_dfti_create_node(orvo_dft_descriptor** node, int32_t precision, int32_t domain,
                                                int64_t rank, const orvo_dft_dimension* dimensions);
/// The sequential commit of a chain: makes the line plans, and then sets the compute entries.
ORVO_CORE_API int32_t orvo_dft_commit_descriptor_core(orvo_dft_descriptor* first);

namespace orvo::fft {

/// What steers the transforms; a test changes it to reach every scheme with small data.
struct answers {
  std::optional<int32_t> four_step_mode;  // taken wherever it is possible
};
extern ORVO_CORE_API answers seam;

struct node_state {
  orvo_dft_descriptor node{};
  orvo_dft_thread_callbacks callbacks{};
  orvo_dft_transform_counts counts{1, 0, 0};
  work_buffer<orvo_dft_dimension> dimensions;
  int64_t input_offset = 0, output_offset = 0;
  int32_t only_way = 0;  // of the first node: a direction, or 0 for both
  const layer_entries* entries = nullptr;
  kept_memory half_spectrum;  // on the way back to reals in three dimensions and more, and of a long line
  orvo_dft_descriptor* long_line = nullptr;  // core/fft/long_lines.hpp; null where the drivers take the lines
  std::variant<std::monostate, real_fold<float>, real_fold<double>> fold;
  line_plan plans[4];  // by line_kind; only those that the node needs are made
};

inline const line_plan& plan_of(const orvo_dft_descriptor& node, line_kind kind) {
  return node.state->plans[static_cast<int>(kind)];
}

inline const line_plan& complex_plan(const orvo_dft_descriptor& node, direction way) {
  return plan_of(node, way == forward ? line_kind::forward : line_kind::backward);
}

/// What a pass along this node's dimension multiplies by
template <class R>
R scale_of(const orvo_dft_descriptor& node, direction way) {
  if (way == forward) return field_of<R>(node.forward_scale_single, node.forward_scale);
  return field_of<R>(node.backward_scale_single, node.backward_scale);
}

/// Null unless the commit chose the four-step scheme; the node then has no line plans.
template <class R>
four_step_fn* four_step_entry(const orvo_dft_descriptor& first, direction way) {
  if (way == forward) return field_of<R>(first.four_step_forward_single, first.four_step_forward_double);
  return field_of<R>(first.four_step_backward_single, first.four_step_backward_double);
}

inline const orvo_dft_descriptor& node_of(const orvo_dft_descriptor& first, int dimension) {
  const orvo_dft_descriptor* node = &first;
  for (int k = 0; k < dimension; ++k) node = node->next;
  return *node;
}

}  // namespace orvo::fft
