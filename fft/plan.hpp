// The rules by which transforms are divided, as pure functions.
#pragma once

#include <bit>
#include <span>

#include "core/fft/node.hpp"
#include "core/serv/processor_codes.hpp"
#include "services/split.hpp"

namespace orvo::fft {

constexpr bool has_no_prime_factor_above(int64_t n, int64_t bound) {
  for (int64_t factor = 2; factor <= bound; ++factor)
    while (n % factor == 0) n /= factor;
  return n == 1;
}

/// Whether lines of this length take several times as long as others: they are too long for one of FFTW's codelets, and
/// our own passes don't serve them.
constexpr bool is_awkward(int64_t length, bool single) {
  constexpr int64_t longest_odd_codelet = 16, first_own = 128;
  const int64_t lanes = single ? 8 : 4;
  if (length <= longest_odd_codelet) return false;
  return !has_no_prime_factor_above(length, 7) || (length >= first_own && length % lanes != 0);
}

/// The fewest points for which a transform gains from a team: measured
struct least_points {
  double one_complex_line, several_lines, complex_plane;
};
inline constexpr least_points least_in_double{26'000, 12'000, 13'500}, least_in_single{65'000, 14'000, 21'000},
    least_of_awkward{9'000, 6'000, 6'000};

/// The node needn't have a chain yet.
constexpr bool pays_on_a_team(const orvo_dft_descriptor& first) {
  const bool single = first.precision == single_precision;
  const int64_t count = first.transform_counts->number_of_transforms;
  least_points least = single ? least_in_single : least_in_double;
  double points = static_cast<double>(count);
  for (int k = 0; k < first.rank; ++k) {
    const int64_t length = first.length_table[k].length;
    points *= static_cast<double>(length);
    if (is_awkward(length, single)) least = least_of_awkward;
  }
  if (first.rank > 1) {  // each further dimension takes another pass
    const double time_of_real = first.domain == real_domain ? 0.75 : 1;
    return points * first.rank / 2 * time_of_real >= least.complex_plane;
  }
  return points >= (count == 1 && first.domain == complex_domain ? least.one_complex_line : least.several_lines);
}

/// Whether one complex line is worth the four-step scheme. The node's chain is built.
constexpr bool wants_four_step(const orvo_dft_descriptor& node, int cpu_code) {
  constexpr int64_t shortest_log2 = 11;
  const int32_t threads = node.thread_limit;
  if (threads <= 1 || node.transform_rank != 1 || node.number_of_transforms != 1) return false;
  if (node.storage_code_a != complex_storage || node.ordering != natural_order) return false;
  if (node.input_stride != 1 || node.output_stride != 1 || node.length_log2 < shortest_log2) return false;
  if (node.not_power_of_two) return true;

  const bool single = node.precision == single_precision;
  if (cpu_code == cpu_avx2 && threads == 2 && node.length <= (single ? 8192 : 4096)) return false;
  const bool old_processor = cpu_code < cpu_avx && (threads == 2 || threads == 4 || threads == 8);
  return single || !old_processor || node.placement == in_place || node.length > (int64_t{1} << 26);
}

/// Whether one transform is large against the caches. Data of small prime factors may be a few times the first cache.
constexpr bool exceeds_caches(std::span<const orvo_dft_dimension> dimensions, int64_t element_bytes, int64_t last_cache,
                              int64_t first_cache) {
  last_cache = std::max<int64_t>(last_cache, 1 << 20);
  first_cache = std::max<int64_t>(first_cache, 1 << 15);
  int64_t bytes = element_bytes;
  for (const orvo_dft_dimension& dimension : dimensions) {
    if (dimension.length > last_cache / bytes) return true;
    bytes *= dimension.length;
  }
  if (dimensions.size() == 1) return dimensions[0].length > last_cache / bytes;  // a line counts as its square
  if (bytes < first_cache) return false;
  if (bytes < 2 * first_cache) return !has_no_prime_factor_above(bytes, 11);
  if (bytes < 3 * first_cache) return !has_no_prime_factor_above(bytes, 5);
  return bytes >= 4 * first_cache || !has_no_prime_factor_above(bytes, 3);
}

/// Whether the complex transforms of a call are so large and few that each is divided among the threads
inline bool divides_each_transform(const orvo_dft_descriptor& first, int cores_per_processor) {
  const int64_t count = first.number_of_transforms;
  if (count == 1) return true;
  if (first.transform_rank != 2 && first.transform_rank != 3) return false;
  const orvo_dft_descriptor& last = node_of(first, first.transform_rank - 1);
  int64_t words = first.length_product;  // of 8 bytes, on both sides
  if (first.precision != single_precision) words *= 2;
  if (first.placement != in_place) words *= 2;
  const int shift = cores_per_processor >= 4 ? 16 : 18;
  return (words >> shift) >= count &&
         std::min<int64_t>({first.thread_limit, last.length, last.parent->length}) >= 2 * count;
}

/// How many transforms of a batch go to a team whole; each of the others is then divided among it. Large complex ones
/// that would leave half of the team idle are all divided:             3 over 8 -> 0, 5 over 8 -> 5
constexpr int64_t complex_batch_in_team(int64_t count, int64_t granule, int64_t team, bool large) {
  return large && team > 1 && count / granule <= team / 2 ? 0 : count;
}

/// Of large real ones, those that a last round would leave over:       10 over 4 -> 8, 11 over 4 -> 11
constexpr int64_t real_batch_in_team(int64_t count, int64_t team, bool large) {
  return large && count % team <= team / 2 ? count - count % team : count;
}

/// The columns of a half spectrum, whose number is often a power of two and one:   17 over 4 -> 4 4 4 5, 5 -> 2 2 1 0
constexpr range split_half_spectrum(int64_t columns, int64_t team, int64_t thread) {
  return columns / team % 2 == 0 ? split_tail(columns, team, thread) : split_ceil(columns, team, thread);
}

}  // namespace orvo::fft
