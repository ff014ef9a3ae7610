// Which piece of a matrix each thread of a team copies: pure functions of the sizes.
#pragma once

#include <bit>

#include "core/serv/processor_codes.hpp"
#include "services/speed.hpp"
#include "services/split.hpp"

namespace orvo {

/// How long one thread takes for a matrix of so many bytes
constexpr double microseconds_to_copy(uint64_t bytes) {
  constexpr double bytes_a_microsecond = 60000;
  const double count = static_cast<double>(bytes);
  return count / bytes_a_microsecond + microseconds_from_memory(2 * count);
}

struct matrix_piece {
  range rows, cols;
  constexpr bool operator==(const matrix_piece&) const = default;
};

/// Whether a team takes equal tiles. The newest processors are faster with whole lines: tiles share cache lines.
constexpr bool tiles_evenly(int32_t processor, uint64_t rows, uint64_t cols, uint64_t team) {
  return processor != cpu_avx512 && std::has_single_bit(team) && std::has_single_bit(rows) &&
         std::has_single_bit(cols) && team <= rows * cols;
}

/// Halves the longer side until there is a tile for each thread:   8 x 2 over 4 -> 2 x 2 each, one below the other
constexpr matrix_piece orvo_trans_par_tile2d(int64_t rows, int64_t cols, int64_t team, int64_t t) {
  int64_t across = 1;  // tiles side by side
  for (int64_t k = team; k > 1; k /= 2) {
    if (rows >= cols)
      rows /= 2;
    else {
      cols /= 2;
      across *= 2;
    }
  }
  const int64_t i = t / across * rows, j = t % across * cols;
  return {{i, i + rows}, {j, j + cols}};
}

/// n lines over a team, the last n mod team threads one more:      6 over 4 -> 1 1 2 2
constexpr range orvo_trans_par_split1d(int64_t n, int64_t team, int64_t t) { return split_remainder_last(n, team, t); }

}  // namespace orvo
