// The blocks go in batches, from the last to the first. Each thread forms one block of a batch as a full matrix; then
// each multiplies its own chunk of C by all of them.
#include "lapack/band/lasinc.hpp"

#include "core/blas/level3.hpp"
#include "core/lapack/auxiliary.hpp"
#include "lapack/frame.hpp"

using namespace orvo;

namespace {

// Rows or columns of C, whichever the reflectors don't act on. The division rounds down, so an
// extent of 300 gives two chunks of 150.
constexpr int64_t shortest_chunk = 128;

/// C = C E or E^H C, by way of W, which has the shape of C
template <class T>
void multiply_in_place(bool from_right, matrix_view<T> c, const T* e, int64_t lde, T* w, int64_t ldw) {
  // gemm can't write to its own input, so the product goes to W and is copied back. As beta is
  // zero, W needs no initial values.
  if (from_right)
    orvo_blas_xgemm('N', 'N', c.rows, c.cols, c.cols, T(1), c.data, c.ld, e, lde, T(0), w, ldw);
  else
    orvo_blas_xgemm('C', 'N', c.rows, c.cols, c.rows, T(1), e, lde, c.data, c.ld, T(0), w, ldw);
  orvo_lapack_xlacpy('A', c.rows, c.cols, w, ldw, c.data, c.ld);
}

}  // namespace

template <class T>
void orvo_lapack_lasinc(const sweep_group<T>& group, bool from_right, int64_t extent, T* c, int64_t ldc,
                        matrix_view<T> e, T* w, int64_t ldw, int64_t threads) {
  if (std::min({group.length, group.sweeps, group.first_size, group.later_size, extent}) < 1) return;
  // No more blocks than E has room for, than there are threads, or than the group has: if E is 160
  // x 40, 8 threads and 10 blocks give batches of 4.
  const int64_t batch = std::clamp<int64_t>(e.rows / e.cols, 1, std::min(threads, group.blocks()));
  const int64_t most_chunks = std::clamp<int64_t>(extent / shortest_chunk, 1, threads);
  const matrix_view<T> whole =
      from_right ? matrix_view<T>{c, extent, group.length, ldc} : matrix_view<T>{c, group.length, extent, ldc};

  // The team may turn out smaller than requested. The chunks are therefore counted again inside,
  // and the blocks are dealt out in steps of the team: with 4 blocks and 2 threads, thread 0 forms
  // k = 0 and 2, thread 1 forms 1 and 3.
  lapack_region(std::max(batch, most_chunks), [&](int64_t thread, int64_t team) {
    const int64_t chunks = std::min(most_chunks, team);
    // With 10 blocks and batches of 4 the rounds take blocks 9 .. 6, 5 .. 2 and 1 .. 0.
    for (int64_t last = group.blocks() - 1; last >= 0; last -= batch) {
      const int64_t count = std::min(batch, last + 1);
      for (int64_t k = thread; k < count; k += team) orvo_lapack_xgeeh2(group, last - k, e.at(k * e.cols, 0), e.ld);
      // Each chunk is multiplied by every block of the batch, including those that other threads
      // form, so all must be ready.
      team_barrier(team);
      // A thread without a chunk only helps to form blocks, but it must still reach both barriers.
      if (thread < chunks) {
        const range own = split_remainder_first(extent, chunks, thread);
        // Matrix products don't commute, so k has to run upwards, from the last block to the
        // first. The chunks are independent and write to separate parts of C and W, so they need
        // no locking.
        for (int64_t k = 0; k < count; ++k) {
          const range span = group.span(last - k);
          multiply_in_place(from_right, from_right ? whole.block(own, span) : whole.block(span, own),
                            e.at(k * e.cols, 0), e.ld, w + own.first * (from_right ? 1 : ldw), ldw);
        }
      }
      // The next round overwrites E, which slower threads may still be reading.
      team_barrier(team);
    }
  });
}

// All four precisions are instantiated for callers in other source files, while the exported
// routine below exists only for the real ones.
#define INSTANTIATE(p, T)                                                                                          \
  template void orvo_lapack_lasinc(const sweep_group<T>&, bool, int64_t, T*, int64_t, matrix_view<T>, T*, int64_t, \
                                   int64_t);
ORVO_FOR_EACH_PRECISION(INSTANTIATE)

#define EXPORT(p, T)                                                                                                 \
  void orvo_lapack_##p##lasinc(const char* storev, const int64_t* mode, const int64_t* len, const int64_t* nsw,      \
                               const int64_t* nb1, const int64_t* nbs, const T* v, const int64_t* ldv, const T* tau, \
                               const int64_t* mc, T* c, const int64_t* ldc, const int64_t* nbw, T* e,                \
                               const int64_t* lde, T* w, const int64_t* ldw) {                                       \
    const sweep_group<T> group{upper(*storev) == 'C', *len, *nsw, *nb1, *nbs, v, *ldv, tau};                         \
    orvo_lapack_lasinc(group, group.by_columns == (*mode > 0), *mc, c, *ldc, {e, *lde, *nbw, *lde}, w, *ldw,         \
                       lapack_budget());                                                                             \
  }
ORVO_FOR_EACH_REAL(EXPORT)
