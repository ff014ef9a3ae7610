// Where the data of a pass lie. A box has the dimensions of a transform and, as one more, its batch.
#pragma once

#include <array>
#include <cstdlib>

#include "core/fft/node.hpp"
#include "core/range.hpp"

namespace orvo::fft {

inline constexpr int batch = max_rank;  // the dimension that counts transforms
using per_dimension = std::array<int64_t, max_rank + 1>;

/// An array of real or complex numbers; everything counts reals.
template <class R>
struct view {
  R* data;
  per_dimension stride;
  int64_t imaginary = 1;  // from a real part to its imaginary part
};

/// What a pass reads and what it writes, which may be the same
template <class R>
struct box {
  view<R> from, to;
  per_dimension extent;  // 1 beyond the rank. A half spectrum counts its complex values.

  box part(int dimension, range indices) const {
    box b = *this;
    b.from.data += indices.first * from.stride[dimension];
    b.to.data += indices.first * to.stride[dimension];
    b.extent[dimension] = indices.size();
    return b;
  }
  box within_source() const { return {from, from, extent}; }
  box within_target() const { return {to, to, extent}; }
  int64_t points() const {
    int64_t product = 1;
    for (const int64_t n : extent) product *= n;
    return product;
  }
};

/// Lines side by side: element i of line j lies at data + i stride + j step.
template <class R>
struct lines {
  R* data;
  int64_t stride, step, imaginary = 1;

  R* at(int64_t i, int64_t line) const { return data + i * stride + line * step; }
  lines from_line(int64_t line) const { return {at(0, line), stride, step, imaginary}; }
};

/// Calls run(from, to, count) until it has had every line of the box along one dimension. The lines of a call are
/// neighbours in the dimension of least stride, and in those that continue it without a gap.
template <class R, class Run>
void for_each_run(const box<R>& b, int along, Run&& run) {
  per_dimension extent = b.extent;
  extent[along] = 1;
  const auto span = [&](int d) { return std::abs(b.from.stride[d]) + std::abs(b.to.stride[d]); };
  int across = along;
  for (int d = 0; d <= batch; ++d) {
    if (extent[d] < 1) return;
    if (extent[d] > 1 && (across == along || span(d) < span(across))) across = d;
  }
  const int64_t from_step = b.from.stride[across], to_step = b.to.stride[across];
  int64_t count = std::exchange(extent[across], 1);
  for (int d = across + 1; d <= batch; ++d)
    if (b.from.stride[d] == count * from_step && b.to.stride[d] == count * to_step)
      count *= std::exchange(extent[d], 1);

  per_dimension index{};
  for (;;) {
    lines<R> from{b.from.data, b.from.stride[along], from_step, b.from.imaginary};
    lines<R> to{b.to.data, b.to.stride[along], to_step, b.to.imaginary};
    for (int d = 0; d <= batch; ++d) {
      from.data += index[d] * b.from.stride[d];
      to.data += index[d] * b.to.stride[d];
    }
    run(from, to, count);
    int d = 0;
    while (d <= batch && ++index[d] == extent[d]) index[d++] = 0;
    if (d > batch) return;
  }
}

/// How the half spectrum X0, X1, ..., X(n/2) of n reals is stored; for n = 6 and 5:
enum class packing {
  complex,    // as complex numbers
  padded,     // X0 0 re1 im1 re2 im2 X3 0     X0 0 re1 im1 re2 im2 0
  in_order,   // X0 re1 im1 re2 im2 X3         X0 re1 im1 re2 im2
  ends_first  // X0 X3 re1 im1 re2 im2         X0 re1 im1 re2 im2
};

inline packing packing_of(const orvo_dft_descriptor& node) {
  if (node.storage_code_b == complex_storage) return packing::complex;
  if (node.packed_format == padded_format) return packing::padded;
  return node.packed_format == in_order_format ? packing::in_order : packing::ends_first;
}

/// The places of a half spectrum's values, in reals from X0
struct spectrum_places {
  int64_t first_pair, pair_stride, imaginary;  // X1 to X((n - 1) / 2)
  int64_t middle;                              // X(n/2), for even n
};

constexpr spectrum_places places_of(packing layout, int64_t n, int64_t stride) {
  if (layout == packing::complex) return {stride, stride, 1, n / 2 * stride};
  if (layout == packing::padded) return {2 * stride, 2 * stride, stride, n * stride};
  if (layout == packing::in_order || n % 2 == 1) return {stride, 2 * stride, stride, (n - 1) * stride};
  return {2 * stride, 2 * stride, stride, stride};
}

/// Whether one side of the transform is real and the other complex
inline bool has_complex_half(const orvo_dft_descriptor& node) {
  return node.domain == real_domain && packing_of(node) == packing::complex;
}

/// Reals in an element of the input or of the output
inline int64_t element_reals(const orvo_dft_descriptor& node, direction way, bool input) {
  if (node.domain != real_domain) return 2;
  return has_complex_half(node) && input == (way == backward) ? 2 : 1;
}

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

/// An array without gaps for the extents of a box, with elements of so many reals
template <class R>
view<R> dense_view(R* data, const per_dimension& extent, int64_t reals) {
  view<R> dense{data, {}};
  for (int d = 0; d <= batch; ++d) {
    dense.stride[d] = reals;
    reals *= extent[d];
  }
  return dense;
}

/// Whether each row of reals lies where its complex half spectrum does, so that rows can be transformed in any order
template <class R>
bool rows_coincide(const box<R>& b, direction way) {
  const view<R>& signal = way == forward ? b.from : b.to;
  const view<R>& spectrum = way == forward ? b.to : b.from;
  if (signal.data != spectrum.data || signal.stride[0] != 1 || spectrum.stride[0] != 2) return false;
  for (int d = 1; d <= batch; ++d)
    if (b.extent[d] > 1 && signal.stride[d] != spectrum.stride[d]) return false;
  return true;
}

/// A box of half spectra along one dimension falls into complex numbers, and one or two planes of reals.
template <class R>
struct spectrum_parts {
  box<R> pairs;
  box<R> planes[2];  // X0 and, for even n, X(n/2)
  int plane_count;
};

template <class R>
spectrum_parts<R> split_spectrum(box<R> b, const orvo_dft_descriptor& node, packing from, packing to) {
  const int64_t along = node.dimension_index, n = node.length;
  b.extent[along] = 1;
  spectrum_parts<R> parts{b, {b, b}, n % 2 == 0 ? 2 : 1};
  parts.pairs.extent[along] = (n - 1) / 2;
  const auto place = [&](packing layout, view<R>& pairs, view<R>& middle) {
    const spectrum_places places = places_of(layout, n, pairs.stride[along]);
    pairs.data += places.first_pair;
    pairs.stride[along] = places.pair_stride;
    pairs.imaginary = places.imaginary;
    middle.data += places.middle;
  };
  place(from, parts.pairs.from, parts.planes[1].from);
  place(to, parts.pairs.to, parts.planes[1].to);
  return parts;
}

/// The way back from half spectra: first `columns` along the further dimensions, then `rows` along the node's.
template <class R>
struct backward_route {
  spectrum_parts<R> columns;
  box<R> rows;
  packing row_packing;
};

/// In place the columns stay where they are. Otherwise they go to the output, where a row has only n reals.
template <class R>
backward_route<R> route_back(const box<R>& b, const orvo_dft_descriptor& node) {
  const packing stored = packing_of(node);
  if (b.from.data == b.to.data) return {split_spectrum(b.within_source(), node, stored, stored), b, stored};
  const packing moved = stored == packing::in_order ? packing::in_order : packing::ends_first;
  return {split_spectrum(b, node, stored, moved), b.within_target(), moved};
}

}  // namespace orvo::fft
