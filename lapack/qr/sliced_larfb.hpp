// One block reflector on all threads
#pragma once

#include "core/lapack/qr/reflectors.hpp"
#include "lapack/frame.hpp"

namespace orvo {

/// orvo_lapack_larfb with the same work array. Each thread takes a slice of the columns of C (side 'L') or of its rows,
/// and the rows of the work array that go with it.
template <class T>
void sliced_larfb(int64_t threads, char side, char trans, char direct, char storev, int64_t k, const T* v, int64_t ldv,
                  const T* t, int64_t ldt, matrix_view<T> c, T* work, int64_t ldwork) {
  constexpr int64_t narrowest = 8;
  const bool left = side == 'L';
  const int64_t count = left ? c.cols : c.rows;
  lapack_region(count > narrowest ? threads : 1, [&](int64_t thread, int64_t team) {
    const range slice = split_granules(count, narrowest, team, thread);
    if (slice.empty()) return;
    const matrix_view<T> own = left ? c.columns(slice) : c.block(slice, {0, c.cols});
    orvo_lapack_larfb(side, trans, direct, storev, own.rows, own.cols, k, v, ldv, t, ldt, own.data, c.ld,
                      work + slice.first, ldwork);
  });
}

}  // namespace orvo
