// Cache lines, asked for ahead of their use.
#pragma once

#include <cstdint>

namespace orvo {

enum class cache_level { first = 3, second = 2 };

/// Asks for the line of any address, valid or not. To GCC a function that only prefetches has no effect, and it drops
/// the calls: the empty statement counts as one.
template <cache_level level = cache_level::first>
[[gnu::always_inline]] inline void prefetch(const void* address) {
  __builtin_prefetch(address, 0, static_cast<int>(level));
  asm volatile("");
}

/// Asks for the cache lines of `bytes` that will be written: another core may still hold them.
inline void prefetch_for_writing(const void* address, int64_t bytes) {
  constexpr int64_t cache_line = 64;
  for (int64_t at = 0; at < bytes; at += cache_line) __builtin_prefetch(static_cast<const char*>(address) + at, 1);
  asm volatile("");
}

}  // namespace orvo
