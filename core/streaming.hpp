// Stores that go past the caches, so that their lines aren't read before they are written. That pays for results that
// no cache holds, and only where a line is filled soon after it was begun. Other threads see them after an _mm_sfence.
#pragma once

#include <immintrin.h>

#include "core/registers.hpp"

namespace orvo {

/// To an address that is a multiple of the register's size
template <class Lanes>
[[gnu::always_inline]] inline void stream_register(void* to, Lanes v) {
  will_write(to, sizeof v);
#ifdef __AVX__
  _mm256_stream_si256(static_cast<__m256i*>(to), (__m256i)v);
#else
  _mm_stream_si128(static_cast<__m128i*>(to), (__m128i)v);
#endif
}

/// The packs value(0), value(1), ... to any address, in the largest pieces that it allows
template <int count, class Value>
[[gnu::always_inline]] inline void stream_packs(void* to, Value&& value) {
  const auto address = reinterpret_cast<uintptr_t>(to);
  if (address % register_bytes == 0) {
#pragma GCC unroll 4
    for (int q = 0; q < count; ++q) stream_register(static_cast<std::byte*>(to) + q * register_bytes, value(q).v);
#ifdef __AVX__
  } else if (address % 16 == 0) {
#pragma GCC unroll 4
    for (int q = 0; q < count; ++q) {
      const auto both = (__m256i)value(q).v;
      _mm_stream_si128(static_cast<__m128i*>(to) + 2 * q, _mm256_castsi256_si128(both));
      _mm_stream_si128(static_cast<__m128i*>(to) + 2 * q + 1, _mm256_extractf128_si256(both, 1));
    }
#endif
  } else {
    constexpr int each = lane_count<long long>;
#pragma GCC unroll 4
    for (int q = 0; q < count; ++q) {
      auto words = (lanes<long long>)value(q).v;
      asm("" : "+m"(words));  // or GCC takes the register apart, and does so for the other branches too
      for (int k = 0; k < each; ++k) _mm_stream_si64(static_cast<long long*>(to) + q * each + k, words[k]);
    }
  }
}

}  // namespace orvo
