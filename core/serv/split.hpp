// The two even splits of n things among the p members of a team, which kernels that a whole team calls need too.
// Member 0 has the longest part, and the parts cover 0..n without gaps or overlaps. services/split.hpp has the others.
#pragma once

#include <algorithm>
#include <cstdint>

#include "core/range.hpp"
#include "core/types.hpp"

namespace orvo {

/// The first n mod p members take one more:                    10 over 4 -> 3 3 2 2
constexpr range split_remainder_first(int64_t n, int64_t p, int64_t t) {
  const int64_t q = n / p, r = n % p;
  const int64_t first = t * q + std::min(t, r);
  return {first, first + q + (t < r ? 1 : 0)};
}

/// Whole granules of g things, the first members one more; the last thing may end short:  10 by 4 over 2 -> 8 2
constexpr range split_granules(int64_t n, int64_t g, int64_t p, int64_t t) {
  const range r = split_remainder_first(ceil_div(n, g), p, t);
  return {std::min(n, r.first * g), std::min(n, r.last * g)};
}

}  // namespace orvo
