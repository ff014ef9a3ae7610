// What the compute drivers share: one call, and the regions that divide it. From the top down a run goes through
//
//   the user's record      commit_descriptor.cpp
//   its node               core/fft/node.cpp. A few long lines go on to four_step.cpp, some by core/fft/long_lines.cpp;
//                          all else to
//   a driver               complex.cpp, real.cpp, packed.cpp: which passes there are for a kind of data
//   the passes             here a box is divided among the threads; core/fft/passes.cpp takes all lines of a part
//   panels                 core/fft/panel.hpp: neighbouring lines, gathered where they aren't contiguous
//   contiguous lines       core/fft/line_plan.hpp, over core/fft/radix_line.hpp and fft_adapter/
//   their kernels          core/fft/kernel/, over which core/fft/radix_line.hpp also takes neighbouring columns as they
//                          lie, without a panel
#pragma once

#include "core/fft/layout/spectra.hpp"
#include "core/fft/passes.hpp"
#include "core/fft/scratch.hpp"
#include "fft/plan.hpp"
#include "orvo/fft_drivers.h"
#include "orvo/serv.h"
#include "services/shared_pieces.hpp"
#include "services/team.hpp"
#include "services/team_status.hpp"

namespace orvo::fft {

/// All data of one call. `one_layout`: the input's strides also hold for the output.
template <class R>
box<R> box_of(const orvo_dft_descriptor& first, direction way, const void* in, void* out, bool one_layout = false) {
  const int64_t in_reals = element_reals(first, way, true), out_reals = element_reals(first, way, false);
  box<R> b{{static_cast<R*>(const_cast<void*>(in)), {}}, {static_cast<R*>(out), {}}, {}};
  b.extent.fill(1);
  for (const orvo_dft_descriptor* node = &first; node; node = node->next) {
    b.from.stride[node->dimension_index] = node->input_stride * in_reals;
    b.to.stride[node->dimension_index] = node->output_stride * out_reals;
    b.extent[node->dimension_index] = has_complex_half(first) ? node->complex_length : node->length;
  }
  b.from.stride[batch] = first.input_distance * in_reals;
  b.to.stride[batch] = first.output_distance * out_reals;
  b.extent[batch] = std::max<int64_t>(first.number_of_transforms, 0);
  if (one_layout) b.to.stride = b.from.stride;
  return b;
}

/// One call of a driver. After a failure no further step does anything.
template <class R>
class call {
 public:
  const orvo_dft_descriptor& first;
  const direction way;
  const int64_t budget;

  call(const orvo_dft_descriptor& node, direction call_way, void* work)
      : first(node),
        way(call_way),
        budget(node.thread_limit == 1 ? 1 : std::min<int64_t>(thread_budget(ORVO_DOMAIN_FFT), node.thread_limit)),
        work_(work) {}

  int32_t result() const { return status_.get(); }
  bool failed() const { return result() != success; }
  void note(int32_t result) { status_.fail(result); }
  bool is_large() const { return first.flags & cache_exceeded; }

  /// Calls kernel(scratch) on this thread of a team. Thread 0 is the caller, and has the caller's scratch.
  template <class Kernel>
  void with_scratch(int64_t thread, Kernel&& kernel) {
    const thread_scratch scratch(first.parallel_work_size, thread == 0 ? work_ : nullptr);
    if (scratch)
      kernel(scratch.data());
    else
      note(no_memory);
  }

  template <class Kernel>
  void on_caller(Kernel&& kernel) {
    if (!failed()) with_scratch(0, kernel);
  }

  /// Calls kernel(part, scratch) on the thread's indices share_of(thread) of dimension `across`. Much data is taken by
  /// quarters of these shares, and a thread that is done with its own helps the others.
  template <class Share, class Kernel>
  void take_parts(shared_pieces& shared, int64_t thread, int64_t team, const box<R>& data, int across, int64_t granule,
                  Share&& share_of, Kernel&& kernel) {
    // In points. Less data is done soon, or still lies in its own thread's cache from the last run, as whole transforms
    // do.
    const int64_t worth_helping = across == batch ? 1 << 19 : 1 << 18;
    const int64_t quarters = data.points() >= worth_helping ? 4 : 1;
    with_scratch(thread, [&](void* scratch) {
      shared.work_off(quarters * team, thread, team, [&](int64_t piece) {
        const range share = share_of(piece / quarters);
        const int64_t length = round_up(ceil_div(share.size(), quarters), granule);
        const range part = nth_block(share.size(), length, piece % quarters).moved_by(share.first);
        if (!part.empty()) kernel(data.part(across, part), scratch);
      });
    });
  }

  /// One region of at most `threads`, which call kernel(part, scratch) on parts of dimension `across`
  template <class Kernel>
  void divide(const box<R>& data, int across, int64_t threads, Kernel&& kernel, int64_t granule = 1) {
    if (failed()) return;
    shared_pieces shared;
    run_team(std::min(budget, threads), [&](int64_t thread, int64_t team) {
      const auto share_of = [&](int64_t t) { return split_ceil(data.extent[across], team, t, granule); };
      take_parts(shared, thread, team, data, across, granule, share_of, kernel);
    });
  }

  void complex_pass(int along, const box<R>& data, int across, int64_t threads, int64_t granule = 1) {
    const orvo_dft_descriptor& node = node_of(first, along);
    const auto kernel = [&](const box<R>& part, void* scratch) { complex_lines(node, way, part, scratch); };
    divide(data, across, threads, kernel, granule);
  }

  /// The real pass along dimension 0 of a transform of rank 2
  void row_pass(packing layout, const box<R>& data, int64_t threads) {
    divide(data, 1, threads, [&](const box<R>& rows, void* scratch) { real_lines(first, way, layout, rows, scratch); });
  }

  /// Its one or two real columns, which are not worth a region
  void real_columns(const spectrum_parts<R>& columns) {
    on_caller([&](void* scratch) {
      for (int k = 0; k < columns.plane_count; ++k)
        real_lines(*first.next, way, packing_of(first), columns.planes[k], scratch);
    });
  }

  /// The way back from the half spectrum of a transform of rank 2: pairs, real columns, rows
  void backward_to_real_2d(const box<R>& data, int64_t pair_threads, int64_t row_threads) {
    const backward_route<R> route = route_back(data, first);
    complex_pass(1, route.columns.pairs, 0, pair_threads);
    real_columns(route.columns);
    row_pass(route.row_packing, route.rows, row_threads);
  }

  /// Dimensions 0 and 1, divided by the last dimension
  void slab_pass(const box<R>& data) {
    const int last = first.transform_rank - 1;
    divide(data, last, data.extent[last], [&](const box<R>& part, void* scratch) { slabs(first, way, part, scratch); });
  }

  /// A transform of rank 3 or more that can go through the dimensions in their order
  void slabs_then_further_dimensions(const box<R>& data) {
    const int last = first.transform_rank - 1;
    slab_pass(data);
    for (int k = 2; k < last; ++k) complex_pass(k, data.within_target(), last, data.extent[last]);
    complex_pass(last, data.within_target(), last - 1, data.extent[last - 1]);
  }

  /// Whole transforms on the calling thread
  void sequential(const box<R>& data) {
    on_caller([&](void* scratch) { note(whole(first, way, data, scratch)); });
  }

  /// Gives runs of whole transforms to at most `threads`, in_team(team size) transforms in all, and returns the rest.
  template <class InTeam>
  box<R> divide_batch(const box<R>& data, int64_t threads, int64_t granule, InTeam&& in_team) {
    range rest{0, data.extent[batch]};
    shared_pieces shared;
    run_team(std::min(budget, threads), [&](int64_t thread, int64_t team) {
      const int64_t count = in_team(team);
      if (thread == 0) rest.first = count;
      const auto share_of = [&](int64_t t) { return split_ceil(count, team, t, granule); };
      take_parts(shared, thread, team, data, batch, granule, share_of,
                 [&](const box<R>& part, void* scratch) { note(whole(first, way, part, scratch)); });
    });
    return data.part(batch, rest);
  }

  /// Calls split(transform) on one after the other. Lines can't be divided, and stay on the calling thread.
  template <class Split>
  void one_by_one(const box<R>& data, Split&& split) {
    if (data.extent[batch] == 0) return;
    if (first.transform_rank == 1) return sequential(data);
    for (int64_t k = 0; k < data.extent[batch] && !failed(); ++k) split(data.part(batch, {k, k + 1}));
  }

 private:
  void* work_;
  team_status<int32_t> status_;
};

}  // namespace orvo::fft

/// The four entries of a kind whose two sides have one element type, over driver(node, way, in, out, work, in place)
#define ORVO_DFT_EXPORT_DRIVERS(p, driver)                                                                       \
  int32_t orvo_dft_compute_forward_##p##_par(orvo_dft_descriptor* const* handle, void* data, void* work) {       \
    return driver(handle, orvo::fft::forward, data, data, work, true);                                           \
  }                                                                                                              \
  int32_t orvo_dft_compute_backward_##p##_par(orvo_dft_descriptor* const* handle, void* data, void* work) {      \
    return driver(handle, orvo::fft::backward, data, data, work, true);                                          \
  }                                                                                                              \
  int32_t orvo_dft_compute_forward_##p##_out_par(orvo_dft_descriptor* const* handle, const void* in, void* out,  \
                                                 void* work) {                                                   \
    return driver(handle, orvo::fft::forward, in, out, work, false);                                             \
  }                                                                                                              \
  int32_t orvo_dft_compute_backward_##p##_out_par(orvo_dft_descriptor* const* handle, const void* in, void* out, \
                                                  void* work) {                                                  \
    return driver(handle, orvo::fft::backward, in, out, work, false);                                            \
  }
