// Nodes: their making, their setters, the sequential commit, and the computes that lead to the layer's drivers.
#include "core/fft/node.hpp"

#include <new>

#include "core/fft/long_lines.hpp"
#include "core/fft/passes.hpp"
#include "core/fft/scratch.hpp"

namespace orvo::fft {

answers seam;

namespace {

using node = orvo_dft_descriptor;

// --- computes

driver_fn* driver_of(const node& first, direction way) {
  const layer_entries& entries = *first.state->entries;
  // Only real data whose spectrum has no complex half go to the packed drivers; complex data use
  // the others.
  const bool packed = first.domain == real_domain && !has_complex_half(first);
  const layer_entries::drivers& drivers = packed ? entries.for_packed_storage : entries.for_complex_storage;
  if (first.placement == in_place) return way == forward ? drivers.forward_in_place : drivers.backward_in_place;
  return way == forward ? drivers.forward_out_of_place : drivers.backward_out_of_place;
}

/// In place `out` is not read. Every call has scratch of its own, so calls may overlap.
template <class R, direction Way>
int32_t compute(node* first, const void* in, void* out) {
  const bool same_array = first->placement == in_place;
  // Out of place, equal pointers are refused just like null ones; a transform onto its own input
  // must be configured as in place.
  if (!in || (!same_array && (!out || out == in))) return bad_pointer;
  R* source = static_cast<R*>(const_cast<void*>(in));
  R* target = same_array ? source : static_cast<R*>(out);
  // Offsets count elements, and the size of an element depends on the direction and the side, so
  // they are turned into reals here.
  source += first->state->input_offset * element_reals(*first, Way, true);
  target += first->state->output_offset * element_reals(*first, Way, false);
  // In place without a complex half spectrum the output offset is ignored: the result starts where
  // the input did.
  if (same_array && !has_complex_half(*first)) target = source;

  // The order matters: a four-step node has no line plans, so it must not fall through to the
  // drivers. Only the drivers need the scratch made below.
  if (four_step_fn* four_step = four_step_entry<R>(*first, Way)) return four_step(source, target, first);
  if (first->state->long_line) return run_long_lines(*first, Way, source, target);
  const thread_scratch work(first->parallel_work_size);
  if (!work) return no_memory;
  return driver_of(*first, Way)(&first, source, target, work.data());
}

/// One contiguous line along a node; a half spectrum lies as the node stores it.
template <class R, direction Way, bool Real>
int32_t compute_line(const void* in, void* out, const node* along, void* work) {
  const thread_scratch scratch(along->compute_work_size, work);
  if (!scratch) return no_memory;
  box<R> line{{static_cast<R*>(const_cast<void*>(in)), {}}, {static_cast<R*>(out), {}}, {}};
  // An extent of 1 in each dimension leaves a single line, and equal strides everywhere make it
  // contiguous whichever dimension the node stands for.
  line.extent.fill(1);
  line.from.stride.fill(Real ? element_reals(*along, Way, true) : 2);
  line.to.stride.fill(Real ? element_reals(*along, Way, false) : 2);
  if constexpr (Real)
    real_lines(*along, Way, packing_of(*along), line, scratch.data());
  else
    complex_lines(*along, Way, line, scratch.data());
  return success;
}

// --- commit

void release_long_lines(node& first) {
  // The pointer is cleared before the release, so commit and the final release can both call this,
  // in any order and repeatedly.
  if (node* line = std::exchange(first.state->long_line, nullptr)) line->release(line);
}

/// The lines of the whole transform along one dimension
int64_t count_lines(const node& first, int64_t dimension) {
  // For lengths 8, 4 and 2 and 3 transforms, the dimension of length 4 has 3 * 8 * 2 = 48 lines. A
  // count of zero transforms is planned as one.
  int64_t lines = std::max<int64_t>(first.transform_counts->number_of_transforms, 1);
  for (int k = 0; k < first.rank; ++k)
    if (k != dimension) lines *= first.length_table[k].length;
  return lines;
}

/// Plans the lines along a node for one direction.
template <class R, direction Way>
status plan_lines(node& along, int64_t lines) {
  constexpr bool ahead = Way == forward;
  const auto make = [&](line_kind kind, line_fn*& field, line_fn* function) {
    line_plan& plan = along.state->plans[static_cast<int>(kind)];
    const status made = plan.make(along.precision, kind, along.length, lines);
    // The work size only grows here, so that one scratch block serves whichever of the node's
    // plans is run. The compute entry, in contrast, is set only if the plan was made.
    along.compute_work_size = std::max(along.compute_work_size, plan.scratch_bytes());
    if (made == success) field = function;
    return made;
  };
  const bool real = along.domain == real_domain;
  // In a real transform a node with a parent gets a complex and a real plan, one without a parent
  // only the real plan.
  if (!real || along.parent) {
    line_fn*& field = ahead ? field_of<R>(along.compute_1d_forward_single, along.compute_1d_forward_double)
                            : field_of<R>(along.compute_1d_backward_single, along.compute_1d_backward_double);
    const status made = make(ahead ? line_kind::forward : line_kind::backward, field, compute_line<R, Way, false>);
    if (made != success || !real) return made;
  }
  line_fn*& field = ahead ? field_of<R>(along.compute_real_forward_single, along.compute_real_forward_double)
                          : field_of<R>(along.compute_real_backward_single, along.compute_real_backward_double);
  return make(ahead ? line_kind::real_forward : line_kind::real_backward, field, compute_line<R, Way, true>);
}

template <class R>
status commit(node& first) {
  // Cleared before the first check, so a commit that fails leaves no entry that could run with
  // missing or outdated plans.
  first.compute_forward = nullptr;
  first.compute_backward = nullptr;
  if (first.rank > max_rank) return rank_too_high;
  if (first.storage_code_a != complex_storage || first.ordering != natural_order) return not_supported;
  // A long line of prime length takes seconds to plan.
  const bool ahead = first.state->only_way != backward, back = first.state->only_way != forward;
  first.parallel_work_size = 0;
  if (!four_step_entry<R>(first, forward)) {  // which has plans of its own, for shorter lines
    for (node* along = &first; along; along = along->next) {
      const int64_t lines = count_lines(first, along->dimension_index);
      // plan_lines only raises this value, so without the reset the size from an earlier commit
      // would remain.
      along->compute_work_size = 0;
      status planned = ahead ? plan_lines<R, forward>(*along, lines) : success;
      if (planned == success && back) planned = plan_lines<R, backward>(*along, lines);
      if (planned != success) return planned;
      // compute makes one scratch block per call from this size, so it must suffice for the most
      // demanding node of the chain.
      first.parallel_work_size = std::max(first.parallel_work_size, along->compute_work_size);
    }
  }
  // A repeated commit must drop the old line first: planning writes a new pointer over long_line,
  // and the former node would be lost.
  release_long_lines(first);
  // Only a lack of memory ends the commit. After any other failure long_line is null and the line
  // plans made above do the work.
  if (!four_step_entry<R>(first, forward) && plan_long_lines<R>(first) == no_memory) return no_memory;
  // With more threads than that the drivers would leave a few lines to one thread.
  const auto lines = static_cast<int32_t>(std::min<int64_t>(first.number_of_transforms, first.thread_limit));
  // With 3 lines and a limit of 8 the limit becomes 3. Long lines keep the full limit, since the
  // whole team shares each of them.
  if (first.transform_rank == 1 && lines > 1 && !first.state->long_line) first.thread_limit = lines;
  // The entries come last, once everything they rely on is ready. A direction that only_way rules
  // out has no plans and keeps its null entry.
  if (ahead) first.compute_forward = compute<R, forward>;
  if (back) first.compute_backward = compute<R, backward>;
  return success;
}

// --- making and configuring

void release(node* first) {
  // The further nodes, the four-step plan and the long line are reached through this node, so they
  // must go before its state does.
  if (first->next) release(first->next);
  if (first->four_step_plan) first->release_four_step_plan(first);
  release_long_lines(*first);
  node_state* state = first->state;
  // The node is a member of its state, so `first` is dead from here on. The explicit destructor
  // call matches the placement new in create.
  state->~node_state();
  orvo_serv_deallocate(state);
}

// Expects rank + 1 values, the offset first: {5, 1, 8} sets the offset to 5 and the strides of
// dimensions 0 and 1 to 1 and 8.
template <int64_t node_state::*Offset, int64_t orvo_dft_dimension::*Stride>
void set_strides(node* first, const int64_t* strides) {
  first->state->*Offset = strides[0];
  for (int k = 0; k < first->rank; ++k) first->length_table[k].*Stride = strides[k + 1];
}

template <int64_t orvo_dft_transform_counts::*Count>
void set_count(node* first, int64_t value) {
  first->transform_counts->*Count = value;
}

// Any other selector changes nothing. The value goes into the configured fields, which are not the
// ones that scale_of reads.
void set_scale(node* first, double scale, int32_t selector) {
  if (selector == forward_scale_selector) first->configured_forward_scale = scale;
  if (selector == backward_scale_selector) first->configured_backward_scale = scale;
}

// The commit method needs state->entries, which orvo_dft_dfti_create sets. A node from
// orvo_dft_dfti_create_node starts with null there.
constexpr orvo_dft_methods methods{
    .commit = [](node* first) { return first->state->entries->commit_node(first); },
    .reserved_1 = {},
    .set_input_strides = set_strides<&node_state::input_offset, &orvo_dft_dimension::input_stride>,
    .set_output_strides = set_strides<&node_state::output_offset, &orvo_dft_dimension::output_stride>,
    .reserved_6 = {},
    .set_scale = set_scale,
    .reserved_11 = {},
    .set_input_distance = set_count<&orvo_dft_transform_counts::input_distance>,
    .set_output_distance = set_count<&orvo_dft_transform_counts::output_distance>,
    .set_number_of_transforms = set_count<&orvo_dft_transform_counts::number_of_transforms>};

/// dimension(k) gives the length and the strides of dimension k.
template <class Dimension>
status create(node** result, int32_t precision, int32_t domain, int64_t rank, Dimension&& dimension) {
  if (rank < 1) return not_supported;
  work_buffer<orvo_dft_dimension> dimensions(rank);
  if (!dimensions) return no_memory;
  for (int64_t k = 0; k < rank; ++k) {
    // Called once per dimension in rising order, which orvo_dft_dfti_create relies on to build up
    // its strides. A bad length stops the loop before the next call uses it.
    dimensions[k] = dimension(k);
    if (dimensions[k].length < 1) return not_supported;
  }
  work_buffer<node_state> memory(1);
  if (!memory) return no_memory;
  // The memory passes from the buffer to the node, whose release frees it. Nothing below can fail,
  // so no cleanup is needed here.
  node_state* state = new (memory.release()) node_state;
  state->dimensions = std::move(dimensions);

  // The node points into its own state for its counts, lengths and callbacks, so a state must not
  // be copied or moved to another address.
  node& made = state->node;
  made.state = state;
  made.transform_counts = &state->counts;
  made.length_table = state->dimensions.data();
  made.thread_callbacks = &state->callbacks;
  made.release = release;
  made.methods = &methods;
  made.rank = static_cast<int32_t>(rank);
  made.length = made.length_table[0].length;
  made.domain = domain;
  made.precision = precision;
  made.storage_code_a = complex_storage;
  made.storage_code_b = complex_storage;
  made.placement = in_place;
  made.packed_format = padded_format;
  made.ordering = natural_order;
  made.configured_forward_scale = 1;
  made.configured_backward_scale = 1;
  made.user_threads = 1;
  made.thread_limit = 1;
  *result = &made;
  return success;
}

}  // namespace
}  // namespace orvo::fft

using namespace orvo::fft;

int32_t orvo_dft_dfti_create(orvo_dft_descriptor** first, int32_t precision, int32_t domain, int64_t rank,
                             const int64_t* lengths, const layer_entries* entries) {
  // Dimension 0 is the contiguous one: lengths 8, 4 and 2 get the strides 1, 8 and 32, the same
  // for input and output.
  int64_t stride = 1;
  const status created = create(first, precision, domain, rank, [&](int64_t k) {
    if (k > 0) stride *= lengths[k - 1];
    return orvo_dft_dimension{lengths[k], stride, stride};
  });
  if (created == success) (*first)->state->entries = entries;
  return created;
}

int32_t orvo_dft_dfti_create_node(orvo_dft_descriptor** further, int32_t precision, int32_t domain, int64_t rank,
                                  const orvo_dft_dimension* dimensions) {
  // The dimensions are copied into the node's own table, so the caller's may be a local variable,
  // as in plan_long_lines.
  return create(further, precision, domain, rank, [&](int64_t k) { return dimensions[k]; });
}

int32_t orvo_dft_commit_descriptor_core(orvo_dft_descriptor* first) {
  // Any precision other than single is committed as double.
  return first->precision == single_precision ? commit<float>(*first) : commit<double>(*first);
}
