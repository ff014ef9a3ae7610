// Boxes of half spectra: how they fall into parts for the passes along further dimensions, and the way back to reals.
#pragma once

#include "core/fft/layout/box.hpp"
#include "core/fft/layout/packing.hpp"

namespace orvo::fft {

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
