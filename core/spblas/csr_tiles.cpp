// Rows of a general matrix times a B that lies by columns.
//
// The rows go in tiles, each as many as fill two registers in a column of C. In the tiles of a stencil or a band the
// entries lie on a few diagonals, and a diagonal meets neighbours in a column of B. Such tiles are stored anew, by
// diagonals, once for all columns. A row is rounded the same in every kind of tile.
#include "core/spblas/csr_general.hpp"
#include "core/spblas/csr_general_operands.hpp"
#include "core/transpose/tile.hpp"

namespace orvo::spblas {
namespace {

template <class T>
constexpr int tile_height = 2 * pack<T>::size;

enum class tile_kind : uint8_t {
  full,    // every row has an entry on every diagonal
  holes,   // at the edge of a grid
  by_rows  // all others: left where they lie
};

/// So many rows that each column of B and C is a long run of memory, and so few that they stay in the cache while all
/// columns pass
template <class T, class I>
class tiled_block {
 public:
  static constexpr int height = tile_height<T>, most_tiles = 160, most_diagonals = 1280;
  struct tile {
    tile_kind kind;
    int8_t height;
    int16_t first, last;  // diagonals
  };
  range rows;
  int64_t count = 0;
  tile tiles[most_tiles];
  alignas(64) pack<T> values[most_diagonals + pack<T>::size][2];
  I columns[most_diagonals + pack<T>::size];  // in the tile's first row, with the base
  uint16_t present[most_diagonals];           // a bit for each row, where there are holes

  /// The first ones of `some`. Tiles begin where the first column of C begins a cache line.
  [[gnu::noinline]] tiled_block(const general_operands<T, I> o, range some) {
    const int64_t misaligned = reinterpret_cast<uintptr_t>(o.c.at(some.first, 0)) / sizeof(T) % height;
    // As far as the arrays are sure to go: an empty row with ends of its own may point anywhere.
    const range last_row = o.a.row(o.a.rows - 1);
    const int64_t end = o.a.three_arrays() || !last_row.empty() ? last_row.last : 0;
    int64_t i = some.first, tiled = 0, used = 0, weight = 0;
    for (int64_t next = i + height - misaligned; i < some.last && tiled < most_tiles; i = next, next += height) {
      next = std::min(next, some.last);
      const bool whole = next - i == height;
      const bool full = whole && shifted_rows<height>(o.a, i) && o.a.end(next - 1) + pack<T>::size <= end;
      const int64_t longest = full ? i : longest_row(o.a, {i, next});
      const int64_t length = std::max<int64_t>(o.a.row(longest).size(), 0);
      weight += length;  // of tiles by rows too: they need the cache as much
      if (tiled > 0 && weight > most_diagonals) break;
      tile_kind kind = tile_kind::by_rows;
      if (full && length <= most_diagonals)
        kind = tile_kind::full, copy_full(o, i, used);
      else if (whole && length > 0 && length <= most_diagonals && copy_with_holes(o, i, longest, used))
        kind = tile_kind::holes;
      const int64_t last = kind == tile_kind::by_rows ? used : used + length;
      tiles[tiled++] = {kind, static_cast<int8_t>(next - i), static_cast<int16_t>(used), static_cast<int16_t>(last)};
      used = last;
    }
    rows = {some.first, std::min(i, some.last)}, count = tiled;
  }

 private:
  static int64_t longest_row(const orvo_spblas_csr_arrays<T, I>& a, range some) {
    int64_t longest = some.first, length = 0;
    for (int64_t i = some.first; i < some.last; ++i)
      if (a.row(i).size() > length) longest = i, length = a.row(i).size();
    return longest;
  }

  /// In squares of registers, which read and write beyond the last diagonal
  void copy_full(const general_operands<T, I>& o, int64_t i, int64_t to) {
    constexpr int size = pack<T>::size;
    const range first = o.a.row(i);
    prefetch(o.a.pntrb + i + 16 * height);
    for (int64_t k = 0; k < first.size(); k += size) {
      for (int r = 0; r < size; ++r) prefetch_entries(o.a, first.first + (k + r) * height);
      memcpy(columns + to + k, o.a.indx + first.first + k, size * sizeof(I));
      const T* row = o.a.val + first.first + k;
#pragma GCC unroll 2
      for (int half = 0; half < 2; ++half) {
        lanes<real_of<T>> square[size];
        for (int r = 0; r < size; ++r, row = opaque(row + first.size())) square[r] = pack<T>::load(row).v;
        transpose_registers<T>(square);
        for (int r = 0; r < size; ++r) values[to + k + r][half] = o.values({square[r]});
      }
    }
  }

  /// The diagonals are those of the longest row. False if another row leaves them or lacks half of them, or if one of
  /// them leaves the matrix.
  bool copy_with_holes(const general_operands<T, I>& o, int64_t i, int64_t longest, int64_t to) {
    const range pattern = o.a.row(longest);
    for (int64_t k = 0; k < pattern.size(); ++k) {
      const int64_t column = o.a.column(pattern.first + k) - (longest - i);
      if (column < 0 || column + height > o.a.cols) return false;
      columns[to + k] = static_cast<I>(column + o.a.base), present[to + k] = 0;
    }
    for (int r = 0; r < height; ++r) {
      range left = o.a.row(i + r);
      if (2 * left.size() < pattern.size()) return false;
      prefetch_entries(o.a, left.first);
      for (int64_t k = to; k < to + pattern.size(); ++k) {
        const bool met = !left.empty() && o.a.indx[left.first] == columns[k] + r;
        const T value = met ? o.value(left.first++) : T(0);
        memcpy(reinterpret_cast<std::byte*>(values[k]) + r * sizeof(T), &value, sizeof(T));
        present[k] |= met << r;
      }
      if (!left.empty()) return false;
    }
    return true;
  }
};

/// x with zeros where `present` has no bit: an infinity in B that meets a hole must not become a NaN.
template <class T>
pack<T> masked(pack<T> x, unsigned present) {
  using word = std::conditional_t<sizeof(real_of<T>) == 4, int32_t, int64_t>;
  lanes<word> bits;
  for (int k = 0; k < lane_count<word>; ++k) bits[k] = 1 << (is_complex<T> ? k / 2 : k);
  return {(lanes<real_of<T>>)((lanes<word>)x.v & ((bits & static_cast<word>(present)) == bits))};
}

/// So many columns share a pass: their sums fill half the registers.
constexpr int width = 4;

/// The columns of B in a pass, moved by the index base. The last stands in for missing ones.
template <class T>
struct columns_of_b {
  const T* column[width];

  template <class I>
  columns_of_b(const general_operands<T, I>& o, int64_t n) {
    for (int q = 0; q < width; ++q) column[q] = opaque(o.b_from_base + std::min<int64_t>(q, n - 1) * o.b.column_step);
  }
};

template <bool holes, class T, class I>
[[gnu::always_inline]] inline void add_diagonals(const tiled_block<T, I>& block, int64_t& k, int64_t last,
                                                 const columns_of_b<T>& b, pack<T> (&sum)[width][2]) {
  typedef real_of<T> unaligned __attribute__((vector_size(register_bytes), aligned(1), may_alias));
  do {
    const int64_t j = block.columns[k];
    for (int half = 0; half < 2; ++half) {
      const auto values = pack<T>::load(reinterpret_cast<const T*>(&block.values[k][half]));
      for (int q = 0; q < width; ++q) {
        pack<T> x{reinterpret_cast<const unaligned*>(b.column[q] + j)[half]};
        if constexpr (holes) x = masked(x, block.present[k] >> half * pack<T>::size);
        sum[q][half] = multiply_add(values, x, sum[q][half]);
      }
    }
  } while (++k < last);
}

/// Row after row; the first n columns are stored.
template <class T, class I>
[[gnu::noinline]] void multiply_by_rows(const general_operands<T, I>& o, range rows, int64_t n) {
  constexpr int size = pack<T>::size, packs = ceil_div(width, size);
  const columns_of_b<T> b(o, n);
  T sums[width][tile_height<T>];
  for (int64_t i = rows.first; i < rows.last; ++i) {
    pack<T> sum[packs] = {};  // one may be wider than the columns
    const range entries = o.a.row(i);
    for (int64_t p = entries.first; p < entries.last; ++p) {
      prefetch_entries(o.a, p);
      const int64_t j = o.a.indx[p];
      for (int k = 0; k < packs; ++k)
        sum[k] =
            multiply_add(o.value(p), pack<T>::of([&](int r) { return b.column[(k * size + r) % width][j]; }), sum[k]);
    }
    T out[packs * size];
    for (int k = 0; k < packs; ++k) sum[k].store(out + k * size);
    for (int q = 0; q < width; ++q) sums[q][i - rows.first] = out[q];
  }
  for (int64_t q = 0; q < n; ++q) {
    if (rows.size() < tile_height<T>) std::fill(sums[q] + rows.size(), std::end(sums[q]), T(0));
    const pack<T> sum[] = {pack<T>::load(sums[q]), pack<T>::load(sums[q] + size)};
    T* const to = o.c.at(0, q) + rows.first;
    rows.size() < tile_height<T> ? o.store_some(sum, to, {0, rows.size()}) : o.store(sum, to);
  }
}

/// Tiles by diagonals that follow each other, from row i on, for n columns. B is asked for `ahead` elements further on.
template <class T, class I>
[[gnu::noinline]] void multiply_by_diagonals(const general_operands<T, I> o, const tiled_block<T, I>& block,
                                             range tiles, int64_t i, int64_t n, const fronts& distances,
                                             ptrdiff_t ahead) {
  constexpr int height = tile_height<T>;
  const columns_of_b<T> b(o, n);
  const auto to_front = distances.offsets(ahead + o.a.base, 1);
  const bool whole_lines = o.stream && n == width && o.c.column_step % pack<T>::size == 0 &&
                           reinterpret_cast<uintptr_t>(o.c.data + i) % register_bytes == 0;
  int64_t k = block.tiles[tiles.first].first;
  for (const auto *tile = block.tiles + tiles.first, *end = block.tiles + tiles.last; tile < end; ++tile, i += height) {
    for (const ptrdiff_t offset : to_front) {
      const int64_t j = opaque(i + offset);
      for (int q = 0; q < width; ++q) prefetch(b.column[q] + j);
    }
    pack<T> sum[width][2] = {};
    if (tile->kind == tile_kind::full) [[likely]]
      add_diagonals<false>(block, k, tile->last, b, sum);
    else
      add_diagonals<true>(block, k, tile->last, b, sum);
    T* to = opaque(o.c.data + i);
    if (whole_lines) {
#pragma GCC unroll width  // so that the sums stay in registers
      for (int q = 0; q < width; ++q, to = opaque(to + o.c.column_step))
        for (int half = 0; half < 2; ++half)
          stream_register(to + half * pack<T>::size, multiply_add(o.alpha, sum[q][half], pack<T>{}).v);
    } else {
#pragma GCC unroll width
      for (int q = 0; q < width; ++q, to = opaque(to + o.c.column_step))
        if (q == 0 || q < n) o.store(sum[q], to);
    }
  }
}

/// One pass over a block, for n columns. The next pass begins at `next` in B.
template <class T, class I>
void multiply_block(const general_operands<T, I>& o, const tiled_block<T, I>& block, int64_t n, const fronts& distances,
                    const T* next) {
  constexpr int height = tile_height<T>;
  // These are more streams than the processor follows by itself. The last tiles ask for what the next pass begins with.
  const int64_t lead = std::min<int64_t>(16, block.count), turn = block.count - lead;
  ptrdiff_t ahead = lead * height;
  for (int64_t t = 0, i = block.rows.first; t < block.count;) {
    if (t == turn) ahead = next - (o.b.data + i);
    if (block.tiles[t].kind == tile_kind::by_rows) {
      for (const ptrdiff_t offset : distances.offsets(ahead, 1))
        for (int q = 0; q < n; ++q) prefetch(o.b.at(0, q) + i + offset);
      multiply_by_rows(o, {i, i + block.tiles[t].height}, n);
      i += block.tiles[t++].height;
      continue;
    }
    range run{t, t + 1};
    while (run.last < (t < turn ? turn : block.count) && block.tiles[run.last].kind != tile_kind::by_rows) ++run.last;
    multiply_by_diagonals(o, block, run, i, n, distances, ahead);
    t = run.last, i += run.size() * height;
  }
}

}  // namespace

template <class T, class I>
void multiply_in_tiles(const general_operands<T, I>& o, range rows, int64_t n) {
  while (!rows.empty()) {
    const tiled_block<T, I> block(o, rows);
    const fronts distances(o.a, block.rows);
    in_blocks({0, n}, width, [&](range columns) {
      const T* next = columns.last < n ? o.b.at(block.rows.first, columns.last) : o.b.at(block.rows.last, 0);
      multiply_block(o.from_column(columns.first), block, columns.size(), distances, next);
    });
    rows.first = block.rows.last;
  }
}

#define ORVO_INSTANTIATE(T, I) template void multiply_in_tiles(const general_operands<T, I>&, range, int64_t);
ORVO_SPBLAS_FOR_EACH_MATRIX(ORVO_INSTANTIATE)

}  // namespace orvo::spblas
