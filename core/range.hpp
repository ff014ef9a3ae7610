// Consecutive things, counted from 0
#pragma once

#include <algorithm>
#include <cstdint>

namespace orvo {

struct range {
  int64_t first, last;  // [first, last)
  constexpr int64_t size() const { return last - first; }
  constexpr bool empty() const { return last <= first; }
  constexpr bool holds(int64_t i) const { return first <= i && i < last; }
  constexpr bool holds(range r) const { return first <= r.first && r.last <= last; }
  constexpr range moved_by(int64_t offset) const { return {first + offset, last + offset}; }
  constexpr bool operator==(const range&) const = default;
};

/// The shortest range that holds both
constexpr range hull(range a, range b) {
  if (a.empty()) return b;
  if (b.empty()) return a;
  return {std::min(a.first, b.first), std::max(a.last, b.last)};
}

/// What both hold; may be empty
constexpr range overlap(range a, range b) { return {std::max(a.first, b.first), std::min(a.last, b.last)}; }

/// Block i of n things in blocks of `length`, the last one shorter:     10 by 4 -> 0-4 4-8 8-10
constexpr range nth_block(int64_t n, int64_t length, int64_t i) {
  return {std::min(n, i * length), std::min(n, (i + 1) * length)};
}

/// Runs block(range) on pieces of r, `length` things each, the last one shorter; length 0: on r as a whole.
template <class Block>
constexpr void in_blocks(range r, int64_t length, Block&& block) {
  if (length <= 0) length = std::max<int64_t>(r.size(), 1);
  for (int64_t first = r.first; first < r.last; first += length) block(range{first, std::min(first + length, r.last)});
}

}  // namespace orvo
