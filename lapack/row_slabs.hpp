// Each thread works on rows of its own. Neighbours would share a cache line in every column, and pass it to and fro all
// the time, so a thread copies some rows after the other into memory of its own and back.
#pragma once

#include "lapack/frame.hpp"

namespace orvo {

/// Runs body(slab, first row) on slabs that together are A; without memory, on A itself.
template <class T, class Body>
void in_row_slabs(int64_t threads, matrix_view<T> a, Body&& body) {
  constexpr int64_t cached = 512 * 1024 / sizeof(T), cache_line = 64 / sizeof(T);
  const int64_t height = std::min(a.rows, round_up(std::max<int64_t>(cached / a.cols, 1), cache_line));
  const int64_t size = height * a.cols + cache_line;
  const auto copies = threads > 1 ? work_buffer<T>(threads * size) : work_buffer<T>();

  lapack_region(threads, [&](int64_t thread, int64_t team) {
    const range own = split_remainder_first(a.rows, team, thread);
    if (own.empty()) return;
    if (!copies) return body(a.block(own, {0, a.cols}), own.first);
    in_blocks(own, height, [&](range rows) {
      const matrix_view<T> slab = a.block(rows, {0, a.cols});
      const matrix_view<T> copy{copies.data() + thread * size, rows.size(), a.cols, rows.size()};
      for (int64_t j = 0; j < a.cols; ++j) std::copy_n(slab.at(0, j), rows.size(), copy.at(0, j));
      body(copy, rows.first);
      for (int64_t j = 0; j < a.cols; ++j) std::copy_n(copy.at(0, j), rows.size(), slab.at(0, j));
    });
  });
}

}  // namespace orvo
