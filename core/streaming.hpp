// Stores that go past the caches, so that their lines aren't read before they are written. That pays for results that
// no cache holds, and only where a line is filled soon after it was begun. Other threads see them after an _mm_sfence.
#pragma once

#include <immintrin.h>

#include "core/blas/pack.hpp"

namespace orvo {

/// To an address that is a multiple of the register's size
template <class Lanes>
inline void stream_register(void* to, Lanes v) {
#ifdef __AVX__
  _mm256_stream_si256(static_cast<__m256i*>(to), (__m256i)v);
#else
  _mm_stream_si128(static_cast<__m128i*>(to), (__m128i)v);
#endif
}

/// To any address, in the largest pieces that it allows
template <class T, int count>
[[gnu::always_inline]] inline void stream_packs(T* to, const pack<T> (&packs)[count]) {
  const auto address = reinterpret_cast<uintptr_t>(to);
  for (int q = 0; q < count; ++q, to += pack<T>::size) {
    const auto words = (lanes<long long>)packs[q].v;
    if (address % register_bytes == 0)
      stream_register(to, words);
    else if (address % 16 == 0)
      for (int k = 0; k < lane_count<long long>; k += 2)
        _mm_stream_si128(reinterpret_cast<__m128i*>(to) + k / 2, __m128i{words[k], words[k + 1]});
    else
      for (int k = 0; k < lane_count<long long>; ++k) _mm_stream_si64(reinterpret_cast<long long*>(to) + k, words[k]);
  }
}

}  // namespace orvo
