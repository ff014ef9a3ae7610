// Where the data of a pass lie. A box has the dimensions of a transform and, as one more, its batch.
#pragma once

#include <array>

#include "core/fft/records.hpp"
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

}  // namespace orvo::fft
