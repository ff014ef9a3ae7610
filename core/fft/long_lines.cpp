/*
 * Transforms contiguous lines one after another, with the whole team working on each.
 * plan_long_lines builds a second, complex node in first.state->long_line and, for real data, a
 * fold beside it. run_long_lines needs a plan that returned success, since it uses that node, the
 * fold and the entries unchecked. Real lines pass through a buffer between the four steps and the
 * fold.
 */
#include "core/fft/long_lines.hpp"

#include "core/fft/four_step.hpp"
#include "core/fft/layout/packing.hpp"
#include "core/fft/node.hpp"
#include "core/test_seam.h"

namespace orvo::fft {
namespace {

using node = orvo_dft_descriptor;

/// In place each line must end where it began, or it could reach the next one.
bool lines_stay_apart(const node& first) {
  if (first.placement != in_place || first.number_of_transforms == 1) return true;
  const int64_t in_reals = element_reals(first, forward, true), out_reals = element_reals(first, forward, false);
  const auto& [in_offset, out_offset] = std::pair(first.state->input_offset, first.state->output_offset);
  // Offsets and distances count elements, whose sizes may differ between the sides, so both are
  // compared in reals. With 1 real per input element and 2 per output element, an input distance
  // of 1026 matches an output distance of 513.
  return in_offset * in_reals == out_offset * out_reals &&
         first.input_distance * in_reals == first.output_distance * out_reals;
}

// One fold shared by a team: each thread gets this object as its context, and `next` gives every
// piece to exactly one thread.
template <class R>
struct folding {
  const real_fold<R>& fold;
  direction way;
  const R* from;
  R* to;
  std::atomic<int64_t> next{0};

  /// Threads take a piece at a time, since some are faster than others.
  static int64_t on_thread(int64_t, int64_t team, void* context) {
    auto& self = *static_cast<folding*>(context);
    // Rounding up can leave the last pieces empty. A team of 4 and 100 blocks give 16 pieces of 7
    // blocks: piece 14 has the remaining 2, piece 15 none.
    const int64_t pieces = 4 * team, blocks = self.fold.blocks(), length = ceil_div(blocks, pieces);
    // Relaxed order is enough, as the counter only hands out numbers and publishes no data.
    for (int64_t i; (i = self.next.fetch_add(1, std::memory_order_relaxed)) < pieces;)
      if (const range piece = nth_block(blocks, length, i); !piece.empty())
        self.fold.run(self.way, self.from, self.to, piece);
    return success;
  }
};

}  // namespace

template <class R>
status plan_long_lines(node& first) {
  const bool real = first.domain == real_domain;
  const int64_t points = real ? first.length / 2 : first.length;
  if (first.transform_rank != 1 || first.input_stride != 1 || first.output_stride != 1) return not_supported;
  if (real && (!has_complex_half(first) || first.length % 2 != 0)) return not_supported;
  if (first.thread_limit < 2) return not_supported;
  // For 4 lines the limit is 4 * 65,536 = 262,144 points each; from 8 lines on it stays at
  // 524,288.
  if (!orvo_core_seam.teams_for_any_work && !team_takes_each_line(points, first.number_of_transforms))
    return not_supported;
  if (!lines_stay_apart(first)) return not_supported;

  const orvo_dft_dimension line{points, 1, 1};
  node*& made = first.state->long_line;
  if (const int32_t created = orvo_dft_dfti_create_node(&made, first.precision, complex_domain, 1, &line);
      created != success)
    return static_cast<status>(created);
  // A real line's four steps have the buffer on one side, so they run out of place even when the
  // caller's transform is in place.
  made->placement = real ? out_of_place : first.placement;
  made->thread_limit = first.thread_limit;
  *made->thread_callbacks = *first.thread_callbacks;
  // The line's node takes over the scales, because run_long_lines passes none to the fold.
  field_of<R>(made->forward_scale_single, made->forward_scale) = scale_of<R>(first, forward);
  field_of<R>(made->backward_scale_single, made->backward_scale) = scale_of<R>(first, backward);
  status planned = init_data_1d_via_2d<R>(*made);
  if (planned == success && real) planned = first.state->fold.emplace<real_fold<R>>().make(points);
  // Clearing long_line keeps compute from using a half-made plan; the drivers then take the lines.
  if (planned != success) made->release(std::exchange(made, nullptr));
  return planned;
}

template <class R>
int32_t run_long_lines(const node& first, direction way, const R* in, R* out) {
  node_state& state = *first.state;
  const node* const line = state.long_line;
  const bool real = first.domain == real_domain;
  four_step_fn* const four_steps =
      way == forward ? state.entries->four_step_forward : state.entries->four_step_backward;

  std::optional<borrowed_memory> buffer;
  if (real) buffer.emplace(state.half_spectrum, 2 * line->length * int64_t{sizeof(R)}, 256);
  if (real && !*buffer) return no_memory;
  const auto fold = [&](const R* from, R* to) {
    folding<R> all{std::get<real_fold<R>>(state.fold), way, from, to};
    first.thread_callbacks->parallel_team(first.thread_limit, folding<R>::on_thread, &all);
  };

  int32_t result = success;
  for (int64_t k = 0; k < first.number_of_transforms && result == success; ++k) {
    const R* const x = in + k * first.input_distance * element_reals(first, way, true);
    R* const y = out + k * first.output_distance * element_reals(first, way, false);
    if (!real) {
      result = four_steps(x, y, line);
      continue;
    }
    R* const points = static_cast<R*>(buffer->data());
    // Either way all of x has been read into the buffer before y is written, so a real line may be
    // transformed in place.
    if (way == backward) fold(x, points);
    result = way == forward ? four_steps(x, points, line) : four_steps(points, y, line);
    if (way == forward && result == success) fold(points, y);
  }
  return result;
}

#define INSTANTIATE(p, R)                    \
  template status plan_long_lines<R>(node&); \
  template int32_t run_long_lines(const node&, direction, const R*, R*);
ORVO_FOR_EACH_REAL(INSTANTIATE)

}  // namespace orvo::fft
