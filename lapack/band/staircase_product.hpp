// A matrix times a staircase of reflectors, on a team: it forms the blocks of reflectors side by side, and then takes
// bands of rows through all of them.
#pragma once

#include <atomic>

#include "core/lapack/band/staircase.hpp"
#include "services/team.hpp"

namespace orvo {

template <class T>
struct staircase_product {
  T* slots;     // slot_size() elements for each block
  T* products;  // nb elements for each row of C
  std::atomic<int64_t> next_band{0};

  /// C = C B(last) ... B(1) B(0). All threads of a team call it, and none waits at the end.
  void run(const staircase<T>& stairs, matrix_view<T> c, int64_t band_height, int64_t thread, int64_t team) {
    const auto slot = [&](int64_t block) { return slots + block * stairs.slot_size(); };
    for (int64_t block = thread; block < stairs.blocks(); block += team) orvo_lapack_laewyc(stairs, block, slot(block));
    if (thread == 0) next_band = 0;
    team_barrier(team);

    for (int64_t first = band_height * next_band++; first < c.rows; first = band_height * next_band++) {
      const matrix_view<T> band = c.block({first, std::min(first + band_height, c.rows)}, {0, c.cols});
      for (int64_t block = stairs.blocks() - 1; block >= 0; --block)
        orvo_lapack_laewyi(stairs, block, slot(block), band, products + first * stairs.nb);
    }
  }
};

}  // namespace orvo
