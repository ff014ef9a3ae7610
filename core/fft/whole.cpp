// Several passes on one thread: slabs, and whole transforms.
//
// After the pass along a dimension of real data the pairs are complex in all further dimensions, and each of the one or
// two real planes is a real transform of one rank less.
#include "core/fft/layout/spectra.hpp"
#include "core/fft/node.hpp"
#include "core/fft/panel.hpp"
#include "core/fft/passes.hpp"

namespace orvo::fft {
namespace {

/// Calls passes(piece) on pieces of the box that are whole in its first `kept` dimensions, and where that is possible
/// small enough to stay in the cache from one pass to the next.
template <class R, class Passes>
void in_cached_pieces(const box<R>& data, int kept, Passes&& passes) {
  constexpr int64_t cached_points = 4096;
  int outermost = batch;
  while (outermost >= kept && data.extent[outermost] == 1) --outermost;
  if (outermost < kept || data.points() <= cached_points) return passes(data);
  const int64_t together = std::max<int64_t>(1, cached_points / (data.points() / data.extent[outermost]));
  in_blocks({0, data.extent[outermost]}, together,
            [&](range indices) { in_cached_pieces(data.part(outermost, indices), kept, passes); });
}

/// The complex passes along the dimensions from `node` on; only the first reads the source.
template <class R>
void complex_passes(const orvo_dft_descriptor* node, direction way, box<R> data, void* scratch) {
  for (; node; node = node->next) {
    complex_lines(*node, way, data, scratch);
    data = data.within_target();
  }
}

template <class R>
void forward_to_packed(const orvo_dft_descriptor& node, const box<R>& data, void* scratch) {
  const packing layout = packing_of(node);
  real_lines(node, forward, layout, data, scratch);
  if (!node.next) return;
  const spectrum_parts<R> columns = split_spectrum(data.within_target(), node, layout, layout);
  for (int k = 0; k < columns.plane_count; ++k) forward_to_packed(*node.next, columns.planes[k], scratch);
  complex_passes(node.next, forward, columns.pairs, scratch);
}

/// From packed or complex storage: the planes of the latter hold more than is needed, and half of them is read.
template <class R>
void backward_to_real(const orvo_dft_descriptor& node, const box<R>& data, void* scratch) {
  if (!node.next) return real_lines(node, backward, packing_of(node), data, scratch);
  const backward_route<R> route = route_back(data, node);
  complex_passes(node.next, backward, route.columns.pairs, scratch);
  for (int k = 0; k < route.columns.plane_count; ++k) backward_to_real(*node.next, route.columns.planes[k], scratch);
  real_lines(node, backward, route.row_packing, route.rows, scratch);
}

template <class R>
void all_passes(const orvo_dft_descriptor& first, direction way, const box<R>& data, void* scratch) {
  if (first.domain == real_domain) {
    if (way == backward) return backward_to_real(first, data, scratch);
    if (!has_complex_half(first) || !first.next) return forward_to_packed(first, data, scratch);
  }
  if (!first.next) return complex_lines(first, way, data, scratch);
  slabs(first, way, data, scratch);
  complex_passes(first.next->next, way, data.within_target(), scratch);
}

/// Copies the source of a real transform into `copy`, without gaps, and makes that the source.
template <int Reals, class R>
status copy_source(box<R>& data, int64_t row_length, work_buffer<R>& copy) {
  per_dimension extent = data.extent;
  extent[0] = row_length;
  copy = work_buffer<R>(data.points() / data.extent[0] * row_length * Reals);
  if (!copy) return no_memory;
  const box<R> copying{data.from, dense_view(copy.data(), extent, Reals), extent};
  for_each_run(copying, 0, [&](const lines<R>& from, const lines<R>& to, int64_t count) {
    move_elements<move::gather, Reals>(from, {0, row_length}, {0, count}, to.data, to.step);
  });
  data.from = copying.to;
  return success;
}

}  // namespace

template <class R>
void slabs(const orvo_dft_descriptor& first, direction way, const box<R>& data, void* scratch) {
  in_cached_pieces(data, 2, [&](const box<R>& slab) {
    if (first.domain != real_domain) {
      complex_lines(first, way, slab, scratch);
      complex_lines(*first.next, way, slab.within_target(), scratch);
    } else if (way == forward) {
      real_lines(first, way, packing::complex, slab, scratch);
      complex_lines(*first.next, way, slab.within_target(), scratch);
    } else {
      complex_lines(*first.next, way, slab.within_source(), scratch);
      real_lines(first, way, packing::complex, slab, scratch);
    }
  });
}

template <class R>
status whole(const orvo_dft_descriptor& first, direction way, const box<R>& given, void* scratch) {
  box<R> data = given;
  work_buffer<R> copy;
  const bool overlaid = first.placement == in_place || data.from.data == data.to.data;
  if (has_complex_half(first) && overlaid && !rows_coincide(data, way) && data.points() > 0) {
    const status copied =
        way == forward ? copy_source<1>(data, first.length, copy) : copy_source<2>(data, first.complex_length, copy);
    if (copied != success) return copied;
  }
  if (first.next)
    in_cached_pieces(data, batch, [&](const box<R>& some) { all_passes(first, way, some, scratch); });
  else
    all_passes(first, way, data, scratch);
  return success;
}

#define INSTANTIATE(p, R)                                                           \
  template void slabs(const orvo_dft_descriptor&, direction, const box<R>&, void*); \
  template status whole(const orvo_dft_descriptor&, direction, const box<R>&, void*);
ORVO_FOR_EACH_REAL(INSTANTIATE)

}  // namespace orvo::fft
