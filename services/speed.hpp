// How fast one thread is. From that a call tells how long it would take alone, before the thread budget grants it a
// team.
#pragma once

#include "core/types.hpp"

namespace orvo {

/// What one thread gets through in a microsecond where a team begins to pay, by precision
struct speed_alone {
  double s, d, c = 0, z = 0;

  template <class T>
  constexpr double of() const {
    constexpr bool is_single = sizeof(real_of<T>) == sizeof(float);
    if constexpr (is_complex<T>)
      return is_single ? c : z;
    else
      return is_single ? s : d;
  }
};

/// Elements, where only their bytes count
constexpr speed_alone speed_by_bytes(double bytes) { return {bytes / 4, bytes / 8, bytes / 8, bytes / 16}; }
/// Multiply-adds, where full registers count: a complex one is four real ones.
constexpr speed_alone speed_by_doubles(double doubles) { return {2 * doubles, doubles, doubles / 2, doubles / 4}; }

/// Those speeds hold in the caches. This is what a call takes longer that goes through so many bytes, since one thread
/// waits for the memory: 0 up to a size that is worth a team anyway.      a vector of 10^7 doubles: 700 + 1400 us
constexpr double microseconds_from_memory(double bytes) {
  constexpr double cached = 16 << 20, bytes_a_microsecond = 45000;
  return bytes > cached ? (bytes - cached) / bytes_a_microsecond : 0;
}

}  // namespace orvo
