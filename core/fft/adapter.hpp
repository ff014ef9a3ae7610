// What the core asks of the library that transforms contiguous lines (fft_adapter/).
#pragma once

#include <cstdint>

namespace orvo::fft {

/// Forward is exp(-2 pi i j k / n), and nothing is normalised. The real ones lead from n reals to n / 2 + 1 complex
/// values and back; the way back destroys its input.
enum class line_kind { forward, backward, real_forward, real_backward };

/// Both addresses of a run must be multiples of this.
inline constexpr int64_t line_alignment = 16;

/// Plans of one precision for `count` lines of length n, out of place; the pitches count reals. Only runs
/// may overlap: FFTW makes and destroys one plan at a time.
struct line_library {
  void* (*make)(line_kind kind, int64_t n, int64_t count, int64_t in_pitch, int64_t out_pitch);  // null: no plan
  void (*run)(line_kind kind, void* plan, const void* in, void* out);
  void (*destroy)(void* plan);
};

/// The adapter exports one of these as `orvo_fft_adapter`.
struct adapter {
  line_library single_precision, double_precision;
};

}  // namespace orvo::fft
