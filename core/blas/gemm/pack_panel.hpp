// Packed operands: plain matrices, depth first.
#pragma once

#include <algorithm>

#include "core/types.hpp"

namespace orvo {

template <class T, bool conj>
void pack_panel(const T* x, int64_t ld, bool contiguous, int64_t depth, int64_t extent, T scale, T* packed,
                int64_t packed_ld) {
  const auto value = [scale](T v) { return scale * (conj ? conjugate(v) : v); };
  if (contiguous) {
    for (int64_t e = 0; e < extent; ++e)
      for (int64_t l = 0; l < depth; ++l) packed[l + e * packed_ld] = value(x[l + e * ld]);
    return;
  }
  constexpr int64_t tile = 16;  // so that both sides stay within a few cache lines
  for (int64_t e0 = 0; e0 < extent; e0 += tile)
    for (int64_t l0 = 0; l0 < depth; l0 += tile)
      for (int64_t e = e0; e < std::min(e0 + tile, extent); ++e)
        for (int64_t l = l0; l < std::min(l0 + tile, depth); ++l) packed[l + e * packed_ld] = value(x[e + l * ld]);
}

/// packed(l, e) = scale X(l, e), where X is stored with its depth l along columns (contiguous) or along rows
template <class T>
void pack_panel(const T* x, int64_t ld, bool contiguous, bool conj, int64_t depth, int64_t extent, T scale, T* packed,
                int64_t packed_ld) {
  const auto pack = conj && is_complex<T> ? pack_panel<T, true> : pack_panel<T, false>;
  pack(x, ld, contiguous, depth, extent, scale, packed, packed_ld);
}

}  // namespace orvo
