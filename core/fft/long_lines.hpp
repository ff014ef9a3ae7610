// A few long lines: the whole team takes one after the other, by the four-step scheme. One of n reals goes as n / 2
// complex points:
//
//   forward     reals = points --four steps--> buffer --fold--> half spectrum
//   backward    half spectrum --fold--> buffer --four steps--> points = reals
#pragma once

#include "core/fft/radix_line.hpp"

namespace orvo::fft {

/// Whether the team takes so many lines of complex points together. Fewer points are done sooner when each line has a
/// thread of its own, unless a line is too long for the caches: all threads then wait for the memory.
constexpr bool team_takes_each_line(int64_t points, int64_t count) {
  return points >= 65'536 * count || points >= 524'288;
}

/// Prepares the node for that where it is worth it. It declines, with not_supported, what must be left to the drivers.
template <class R>
status plan_long_lines(orvo_dft_descriptor& first);

/// Transforms all lines of a call.
template <class R>
int32_t run_long_lines(const orvo_dft_descriptor& first, direction way, const R* in, R* out);

}  // namespace orvo::fft
