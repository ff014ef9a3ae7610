// Cache lines, asked for ahead of their use.
#pragma once

namespace orvo {

enum class cache_level { first = 3, second = 2 };

/// Asks for the line of any address, valid or not. To GCC a function that only prefetches has no effect, and it drops
/// the calls: the empty statement counts as one.
template <cache_level level = cache_level::first>
[[gnu::always_inline]] inline void prefetch(const void* address) {
  __builtin_prefetch(address, 0, static_cast<int>(level));
  asm volatile("");
}

}  // namespace orvo
