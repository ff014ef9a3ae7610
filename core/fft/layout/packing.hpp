// The ways to store the half spectrum of a real line.
#pragma once

#include "core/fft/records.hpp"

namespace orvo::fft {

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

}  // namespace orvo::fft
