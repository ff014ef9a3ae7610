// Many sequences of plane rotations at once. The threads divide the dimension that the rotations don't mix. If that is
// short, or the sequences are few, each rotates its slab directly; else the calling thread multiplies one piece of the
// rotations after the other into a small orthogonal matrix, which the team applies by matrix products.
#include "core/lapack/rotations/sequences.hpp"
#include "lapack/frame.hpp"
#include "lapack/row_slabs.hpp"

using namespace orvo;

namespace {

/// Columns are rotated in the cache, which only many sequences outdo by blocks.
constexpr int64_t least_sequences_for_blocks(bool of_rows) { return of_rows ? 8 : 32; }

/// Some columns of x if rows are rotated, else some rows
template <class T>
matrix_view<T> slab_of(const rotation_grid<T>& grid, matrix_view<T> x, range part) {
  return grid.of_rows ? x.columns(part) : x.block(part, {0, x.cols});
}

template <class T>
void rotate_slabs(const rotation_grid<T>& grid, matrix_view<T> a, int64_t threads) {
  if (!grid.of_rows) return in_row_slabs(threads, a, [&](matrix_view<T> slab, int64_t) { grid.apply_directly(slab); });
  lapack_region(threads, [&](int64_t thread, int64_t team) {
    const range part = split_tail(a.cols, team, thread, 2);
    if (!part.empty()) grid.apply_directly(a.columns(part));
  });
}

/// work holds U, 2 k x 2 k, and then the k lines that one piece passes to the next.
template <class T>
void rotate_by_blocks(const rotation_grid<T>& grid, matrix_view<T> a, int64_t length, T* work, int64_t threads) {
  const int64_t k = grid.k;
  T* const shared = work + 4 * k * k;
  const auto t = grid.of_rows ? matrix_view<T>{shared, k, length, k} : matrix_view<T>{shared, length, k, length};
  for (int64_t piece = 0; piece < grid.pieces(); ++piece) {
    const int64_t order = grid.window(piece).size();
    const matrix_view<T> u{work, order, order, 2 * k};
    grid.accumulate(piece, u);
    lapack_region(threads, [&](int64_t thread, int64_t team) {
      const range part = split_remainder_first(length, team, thread);
      if (!part.empty()) grid.apply_block(piece, u, slab_of(grid, a, part), slab_of(grid, t, part));
    });
  }
}

template <class T>
void orvo_lapack_lasr3(char side, char pivot, char direct, int64_t k, const T* cs, int64_t ldcs, matrix_view<T> a,
                       T* work) {
  const bool of_rows = upper(side) == 'L';
  const rotation_grid<T> grid{of_rows, upper(direct) == 'B', of_rows ? a.rows : a.cols, k, cs, ldcs};
  const int64_t length = of_rows ? a.cols : a.rows;
  if (grid.lines <= 1 || length < 1 || k < 1) return;

  const auto beyond = [&](int64_t crossover) {
    return length > tuned<T>(ispec::crossover, of_rows ? "BDSQR" : "STEQR", crossover);
  };
  const bool of_neighbours = upper(pivot) == 'V' && (grid.backward || upper(direct) == 'F');
  const int64_t shared = of_rows ? k : k - 1;  // copying the columns takes as long as one sequence
  const double turns = static_cast<double>(grid.lines - 1) * shared * length;
  const int64_t threads =
      of_neighbours && beyond(lasr3_crossover::to_threads) ? lapack_budget<T>(rotation_speed, turns, 2) : 1;
  if (threads == 1)
    orvo_lapack_xlasr3(of_rows ? 'L' : 'R', pivot, direct, k, cs, ldcs, a);
  else if (k >= least_sequences_for_blocks(of_rows) && beyond(lasr3_crossover::to_blocks))
    rotate_by_blocks(grid, a, length, work, threads);
  else
    rotate_slabs(grid, a, threads);
}

}  // namespace

#define EXPORT(p, T)                                                                                      \
  void orvo_lapack_##p##lasr3(const char* side, const char* pivot, const char* direct, const int64_t* m,  \
                              const int64_t* n, const int64_t* k, const T* cs, const int64_t* ldcs, T* a, \
                              const int64_t* lda, T* work, const int64_t*, void*) {                       \
    orvo_lapack_lasr3<T>(*side, *pivot, *direct, *k, cs, *ldcs, {a, *m, *n, *lda}, work);                 \
  }
ORVO_FOR_EACH_REAL(EXPORT)
