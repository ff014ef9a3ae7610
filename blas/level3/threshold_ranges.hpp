// Ranges of sizes, as the tables of measured thresholds name them.
#pragma once

#include <cstdint>

#include "core/range.hpp"

namespace orvo::thresholds {

inline constexpr range any{0, INT64_MAX};
constexpr range from(int64_t least) { return {least, INT64_MAX}; }
constexpr range up_to(int64_t most) { return {0, most + 1}; }
constexpr range from_to(int64_t least, int64_t most) { return {least, most + 1}; }
constexpr range only(int64_t size) { return {size, size + 1}; }

/// Products of m x k and k x n matrices
struct product_sizes {
  range m, n, k;
};
/// Whether a product is in one of the table's entries
template <std::size_t entries>
constexpr bool lists(const product_sizes (&table)[entries], int64_t m, int64_t n, int64_t k) {
  return std::any_of(std::begin(table), std::end(table),
                     [=](const product_sizes& e) { return e.m.holds(m) && e.n.holds(n) && e.k.holds(k); });
}

}  // namespace orvo::thresholds
