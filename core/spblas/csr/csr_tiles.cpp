// Rows of a general matrix times a B that lies by columns.
//
// The rows go in tiles, each as many as fill two registers in a column of C. In the tiles of a stencil or a band the
// entries lie on a few diagonals, and a diagonal meets neighbours in a column of B. Such tiles are stored anew, by
// diagonals, once for all columns. A row is rounded the same in every kind of tile.
#include <new>

#include "core/serv/work_buffer.hpp"
#include "core/spblas/csr/csr_general.hpp"
#include "core/spblas/csr/csr_general_operands.hpp"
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
    int16_t row;          // in the block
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
      // Where rows have nothing in common, looking for holes in every tile would cost as much as a pass.
      const bool hopeful = whole && !full && (tiled % 16 < 2 || tiles[tiled - 1].kind != tile_kind::by_rows);
      const int64_t longest = hopeful ? longest_row(o.a, {i, next}) : i;
      const int64_t length = std::max<int64_t>(o.a.row(longest).size(), 0);
      weight += length;  // of tiles by rows too: they need the cache as much
      if (tiled > 0 && weight > most_diagonals) break;
      tile_kind kind = tile_kind::by_rows;
      if (full && length <= most_diagonals) {
        kind = tile_kind::full;
        copy_full(o, i, used);
      } else if (hopeful && length > 0 && length <= most_diagonals && copy_with_holes(o, i, longest, used))
        kind = tile_kind::holes;
      const int64_t last = kind == tile_kind::by_rows ? used : used + length;
      tiles[tiled++] = {kind, static_cast<int16_t>(i - some.first), static_cast<int16_t>(used),
                        static_cast<int16_t>(last)};
      used = last;
    }
    rows = {some.first, std::min(i, some.last)};
    count = tiled;
  }

  bool has_diagonals() const { return tiles[count - 1].last > 0; }
  range rows_of(range some) const {
    return {rows.first + tiles[some.first].row, some.last < count ? rows.first + tiles[some.last].row : rows.last};
  }
  /// Calls use(tiles that follow each other) for those by rows among `some`, or for the others.
  template <class Use>
  void for_each_run(range some, bool by_rows, Use&& use) const {
    const auto wanted = [&](int64_t t) { return (tiles[t].kind == tile_kind::by_rows) == by_rows; };
    for (int64_t t = some.first; t < some.last; ++t) {
      const int64_t first = t;
      while (t < some.last && wanted(t)) ++t;
      if (t > first) use(range{first, t});
    }
  }

 private:
  static int64_t longest_row(const orvo_spblas_csr_arrays<T, I>& a, range some) {
    int64_t longest = some.first, length = 0;
    for (int64_t i = some.first; i < some.last; ++i)
      if (a.row(i).size() > length) {
        longest = i;
        length = a.row(i).size();
      }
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
  bool copy_with_holes(const general_operands<T, I> o, int64_t i, int64_t longest, int64_t to) {
    const range pattern = o.a.row(longest);
    for (int64_t k = 0; k < pattern.size(); ++k) {
      const int64_t column = o.a.column(pattern.first + k) - (longest - i);
      if (column < 0 || column + height > o.a.cols) return false;
      columns[to + k] = static_cast<I>(column + o.a.base);
      present[to + k] = 0xffff;
    }
    for (int r = 0; r < height; ++r) {
      range left = o.a.row(i + r);
      if (2 * left.size() < pattern.size()) return false;
      prefetch_entries(o.a, left.first);
      const auto put = [&](int64_t k, T value) {
        memcpy(reinterpret_cast<std::byte*>(values[to + k]) + r * sizeof(T), &value, sizeof(T));
      };
      if (left.size() == pattern.size()) {  // most rows
        if (!all_differ_by(o.a.indx + pattern.first, o.a.indx + left.first, left.size(),
                           static_cast<I>(i + r - longest)))
          return false;
        for (int64_t k = 0; k < pattern.size(); ++k) put(k, o.value(left.first + k));
        continue;
      }
      for (int64_t k = 0; k < pattern.size(); ++k)
        if (!left.empty() && o.a.indx[left.first] == columns[to + k] + r)
          put(k, o.value(left.first++));
        else {
          put(k, T(0));
          present[to + k] ^= 1 << r;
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

/// The columns of B in a pass, moved by the index base. The last of n stands in for missing ones.
template <class T, int width>
struct columns_of_b {
  const T* column[width];

  template <class I>
  columns_of_b(const general_operands<T, I>& o, int64_t n) {
    for (int q = 0; q < width; ++q) column[q] = opaque(o.b_from_base + std::min<int64_t>(q, n - 1) * o.b.column_step);
  }
};

// --- by diagonals

template <bool holes, int width, class T, class I>
[[gnu::always_inline]] inline void add_diagonals(const tiled_block<T, I>& block, int64_t& k, int64_t last,
                                                 const columns_of_b<T, width>& b, pack<T> (&sum)[width][2]) {
  typedef real_of<T> unaligned __attribute__((vector_size(register_bytes), aligned(1), may_alias));
  do {
    const int64_t j = block.columns[k];
#pragma GCC unroll 4
    for (int half = 0; half < 2; ++half) {
      const auto values = pack<T>::load(reinterpret_cast<const T*>(&block.values[k][half]));
#pragma GCC unroll 4
      for (int q = 0; q < width; ++q) {
        const unaligned& from = reinterpret_cast<const unaligned*>(b.column[q] + j)[half];
        will_read(&from, sizeof from);
        pack<T> x{from};
        if constexpr (is_complex<T>) asm("" : "+x"(x.v));  // used twice, read once
        if constexpr (holes) x = masked(x, block.present[k] >> half * pack<T>::size);
        sum[q][half] = multiply_add(values, x, sum[q][half]);
      }
    }
  } while (++k < last);
}

/// Tiles by diagonals that follow each other, from row i on, for n columns. B is asked for `ahead` elements further on.
template <int width, class T, class I>
[[gnu::noinline]] void multiply_by_diagonals(const general_operands<T, I> o, const tiled_block<T, I>& block,
                                             range tiles, int64_t i, int64_t n, const fronts& distances,
                                             ptrdiff_t ahead) {
  constexpr int height = tile_height<T>;
  const columns_of_b<T, width> b(o, n);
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
#pragma GCC unroll 4  // so that the sums stay in registers
      for (int q = 0; q < width; ++q, to = opaque(to + o.c.column_step))
        for (int half = 0; half < 2; ++half)
          stream_register(to + half * pack<T>::size, multiply_add(o.alpha, sum[q][half], pack<T>{}).v);
    } else {
#pragma GCC unroll 4
      for (int q = 0; q < width; ++q, to = opaque(to + o.c.column_step))
        if (q == 0 || q < n) o.store(sum[q], to);
    }
  }
}

/// One pass over these tiles of a block, for up to four columns: their sums fill half the registers. The next pass
/// begins at `next` in B.
template <class T, class I>
void pass_by_diagonals(const general_operands<T, I>& o, const tiled_block<T, I>& block, int64_t n,
                       const fronts& distances, const T* next) {
  // These are more streams than the processor follows by itself. The last tiles ask for what the next pass begins with.
  const int64_t lead = std::min<int64_t>(16, block.count), turn = block.count - lead;
  const auto run = n > 2 ? multiply_by_diagonals<4, T, I> : multiply_by_diagonals<2, T, I>;
  block.for_each_run({0, turn}, false, [&](range tiles) {
    run(o, block, tiles, block.rows_of(tiles).first, n, distances, lead * tile_height<T>);
  });
  const ptrdiff_t ahead = next - (o.b.data + block.rows_of({turn, block.count}).first);
  block.for_each_run({turn, block.count}, false,
                     [&](range tiles) { run(o, block, tiles, block.rows_of(tiles).first, n, distances, ahead); });
}

// --- by rows

/// For `width` columns or one less, row after row. In packs too, so that a row is rounded as on diagonals; one may be
/// wider than the columns.
template <int width, class T, class I>
[[gnu::noinline]] void multiply_by_rows(const general_operands<T, I> o, range rows, int64_t n,
                                        const fronts& distances) {
  constexpr int size = pack<T>::size, packs = ceil_div(width, size), line = 64 / sizeof(T);
  const columns_of_b<T, width> b(o, n);
  const auto to_front = distances.offsets(128, 1);
  for (int64_t i = rows.first; i < rows.last; ++i) {
    if (i % line == 0)
      for (const ptrdiff_t offset : to_front)
        for (int q = 0; q < width; ++q) prefetch(b.column[q] + i + offset);
    pack<T> sum[packs] = {};
    const range entries = o.a.row(i);
    for (int64_t p = entries.first; p < entries.last; ++p) {
      prefetch_entries(o.a, p);
      const int64_t j = o.a.indx[p];
#pragma GCC unroll 4
      for (int k = 0; k < packs; ++k)
        sum[k] =
            multiply_add(o.value(p), pack<T>::of([&](int r) { return b.column[(k * size + r) % width][j]; }), sum[k]);
    }
    T* const to = o.c.data + i;
    const auto at = [&](int q) { return to + (q % width == width - 1 ? n - 1 : q % width) * o.c.column_step; };
    pack<T> out[packs];
#pragma GCC unroll 4
    for (int k = 0; k < packs; ++k)
      out[k] = o.result(sum[k], [&] { return pack<T>::of([&](int r) { return *at(k * size + r); }); });
    for (int q = 0; q < width; ++q) *at(q) = out[q / size][q % size];
  }
}

/// For at least two columns, and not one more than a multiple of four
template <class T, class I>
void multiply_by_rows(const general_operands<T, I>& o, range rows, int64_t n, const fronts& distances) {
  int64_t j = 0;
  for (; j + 7 <= n; j += 8) multiply_by_rows<8>(o.from_column(j), rows, std::min<int64_t>(n - j, 8), distances);
  for (; j + 3 <= n; j += 4) multiply_by_rows<4>(o.from_column(j), rows, std::min<int64_t>(n - j, 4), distances);
  if (j < n) multiply_by_rows<2>(o.from_column(j), rows, 2, distances);
}

}  // namespace

template <class T, class I>
void multiply_in_tiles(const general_operands<T, I>& o, range rows, int64_t n) {
  const int64_t tiled = n % 4 == 1 ? n - 1 : n;  // a single column has a loop of its own
  if (rows.empty()) return;
  // Nearly 100 KB, too much for the stack of a worker. Without it all rows go as they lie, and are rounded the same.
  const work_buffer<tiled_block<T, I>> memory(1);
  if (!memory) {
    in_blocks(rows, 128, [&](range some) { multiply_by_rows(o, some, tiled, fronts(o.a, some)); });
    if (tiled < n) multiply_one_column(o.from_column(tiled), rows);
    return;
  }
  while (!rows.empty()) {
    const auto& block = *new (memory.data()) tiled_block<T, I>(o, rows);
    const fronts distances(o.a, block.rows);
    in_blocks({0, block.has_diagonals() ? tiled : 0}, 4, [&](range columns) {
      const T* next = columns.last < tiled ? o.b.at(block.rows.first, columns.last) : o.b.at(block.rows.last, 0);
      pass_by_diagonals(o.from_column(columns.first), block, columns.size(), distances, next);
    });
    block.for_each_run({0, block.count}, true, [&](range tiles) {
      in_blocks(block.rows_of(tiles), 128, [&](range some) { multiply_by_rows(o, some, tiled, distances); });
    });
    if (tiled < n) multiply_one_column(o.from_column(tiled), block.rows);
    rows.first = block.rows.last;
  }
}

#define ORVO_INSTANTIATE(T, I) template void multiply_in_tiles(const general_operands<T, I>&, range, int64_t);
ORVO_SPBLAS_FOR_EACH_MATRIX(ORVO_INSTANTIATE)

}  // namespace orvo::spblas
