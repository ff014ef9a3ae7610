/*
 * Carries blocks between dense matrices and small buffers, transposing where the two sides lie
 * differently. Turning rows works in tiles and prefetches what the next call will read; storing
 * merges a block into C run by run. A block by rows bound for a C by columns passes through a
 * local buffer first. Streamed stores stay weakly ordered until the thread calls the closing
 * fence.
 */
#include "core/spblas/turned_blocks.hpp"

#include "core/prefetch.hpp"
#include "core/spblas/dense_block.hpp"
#include "core/transpose/tile.hpp"

using namespace orvo;
using namespace orvo::spblas;

namespace {

/// to[i ld_to + j] = from[j ld_from + i] for i < length, j < lines; asks for what lies `ahead` in these lines.
template <class T>
void transpose(const T* from, int64_t ld_from, int64_t lines, int64_t length, T* to, int64_t ld_to, int64_t ahead = 0) {
  constexpr int64_t side = tile_side<T>;
  const int64_t tiled_lines = lines / side * side, tiled_length = length / side * side;
  for (int64_t j = 0; j < tiled_lines; j += side)
    for (int64_t i = 0; i < tiled_length; i += side) {
      if (ahead)
        for (int64_t k = 0; k < side; ++k) prefetch<cache_level::second>(from + (j + k) * ld_from + i + ahead);
      transpose_tile(from + j * ld_from + i, ld_from, to + i * ld_to + j, ld_to);
    }
  for (int64_t j = 0; j < lines; ++j)
    for (int64_t i = j < tiled_lines ? tiled_length : 0; i < length; ++i) to[i * ld_to + j] = from[j * ld_from + i];
}

/// to = from + beta to. Only whole cache lines are streamed.
template <class T>
void store_run(const T* __restrict from, int64_t length, T beta, T* __restrict to, bool stream) {
  const auto address = reinterpret_cast<intptr_t>(to);
  int64_t i = 0;
  if (stream && address % sizeof(T) == 0) {
    constexpr int64_t line = tile_side<T>;
    prefetch(to + 2 * length - 1);  // the line that the next block of this height will leave unfinished
    // Plain stores lead up to the next cache line: a double 40 bytes into one needs (64 - 40) / 8
    // = 3. Neither this nor the streaming applies beta, hence the demand for beta zero.
    for (; i < std::min<int64_t>(length, (-address & 63) / sizeof(T)); ++i) to[i] = from[i];
    for (; i + line <= length; i += line)
      for (int64_t k = i; k < i + line; k += pack<T>::size) stream_register(to + k, pack<T>::load(from + k).v);
  }
  // With beta zero the old values aren't read, so a NaN there can't spread.
  if (beta == T(0))
    for (; i < length; ++i) to[i] = from[i];
  else if (beta == T(1))
    for (; i < length; ++i) to[i] += from[i];
  else {  // all in packs: GCC's own loop rounds its last elements otherwise
    constexpr int64_t size = pack<T>::size;
    for (; i + size <= length; i += size)
      multiply_add(beta, pack<T>::load(to + i), pack<T>::load(from + i)).store(to + i);
    const auto all = [](T x) { return pack<T>::of([&](int) { return x; }); };
    for (; i < length; ++i) to[i] = multiply_add(beta, all(to[i]), all(from[i]))[0];
  }
}

}  // namespace

template <class T>
void orvo_spblas_turn_rows(dense<const T> b, int64_t rows, int64_t n, T* to) {
  transpose(b.data, b.column_step, n, rows, to, n, rows);
}

template <class T>
void orvo_spblas_store_block(dense<const T> block, int64_t rows, int64_t n, T beta, dense<T> c, bool stream) {
  if (c.column_step == 1 && block.column_step == 1) {
    if (c.row_step == n && block.row_step == n) return store_run(block.data, rows * n, beta, c.data, stream);
    for (int64_t i = 0; i < rows; ++i) store_run(block.at(i, 0), n, beta, c.at(i, 0), stream);
  } else if (block.row_step == 1) {
    // C must lie by columns here too, since store_run writes neighbours.
    for (int64_t j = 0; j < n; ++j) store_run(block.at(0, j), rows, beta, c.at(0, j), stream);
  } else {
    constexpr int64_t height = 128, side = tile_side<T>;
    uninitialized<T, side * height> memory;
    T* const turned = memory.data();
    in_blocks({0, rows}, height, [&](range some) {
      in_blocks({0, n}, side, [&](range columns) {
        // Column j lands at turned + j * height, even when fewer rows remain. The buffer takes 128
        // * 64 bytes, 8 KiB, for each T.
        transpose(block.at(some.first, columns.first), block.row_step, some.size(), columns.size(), turned, height);
        for (int64_t j = 0; j < columns.size(); ++j)
          store_run(turned + j * height, some.size(), beta, c.at(some.first, columns.first + j), stream);
      });
    });
  }
}

// The fence orders only the calling thread's stores, so each streaming thread needs its own, but
// one serves many blocks.
void orvo_spblas_end_streams() { _mm_sfence(); }

#define INSTANTIATE(p, T)                                                    \
  template void orvo_spblas_turn_rows(dense<const T>, int64_t, int64_t, T*); \
  template void orvo_spblas_store_block(dense<const T>, int64_t, int64_t, T, dense<T>, bool);
ORVO_FOR_EACH_PRECISION(INSTANTIATE)
