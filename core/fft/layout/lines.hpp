// The lines of a box along one dimension, in runs of neighbours.
#pragma once

#include <cstdlib>
#include <utility>

#include "core/fft/layout/box.hpp"

namespace orvo::fft {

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

}  // namespace orvo::fft
