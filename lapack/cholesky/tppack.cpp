// Copies a block of a packed triangle from or to full storage: as it is in strips of columns, transposed in tiles that
// pass through the stack.
#include "core/lapack/cholesky/packed.hpp"
#include "core/transpose/omatcopy2.hpp"
#include "lapack/frame.hpp"

using namespace orvo;

namespace {

constexpr int64_t tile = 24;

// Returns the position of the first bad argument, or 0. An empty matrix is refused as well: with n
// = 0 no i can pass, so the result is 5.
constexpr int64_t refused_by_tppack(char uplo, char trans, int64_t n, int64_t i, int64_t j, int64_t rows, int64_t cols,
                                    int64_t lda) {
  if (!is_uplo(uplo)) return 1;
  if (!is_trans(trans)) return 2;
  if (n < 0) return 3;
  if (i < 1 || i > n) return 5;
  // The first element of the block has to be a stored one: i <= j <= n for U, 1 <= j <= i for L.
  // The rest of the block may still cross the diagonal.
  if (upper(uplo) == 'U' ? j < i || j > n : j > i || j < 1) return 6;
  if (rows < 0 || rows > n - i + 1) return 7;
  if (cols < 0 || cols > n - j + 1) return 8;
  return is_short(lda, upper(trans) == 'N' ? rows : cols) ? 10 : 0;
}

/// Runs body(i) for i = 0 .. count - 1, handed out in runs that shrink as the loop drains.
template <class Body>
void guided_loop(int64_t threads, int64_t count, Body&& body) {
  // Start of the next run. A run takes 1 / (2 team) of what is left, rounded up so that it is not
  // empty: 100 pieces and a team of 4 give runs of 13, 11, 10 and so on.
  std::atomic<int64_t> next{0};
  lapack_region(count > 1 ? threads : 1, [&](int64_t, int64_t team) {
    for (int64_t first = next; first < count; first = next) {
      const int64_t last = first + ceil_div(count - first, 2 * team);
      // This fails if another thread was faster, or spuriously, and the loop then reads `next`
      // again. After a success `first` still holds the start of the run.
      if (!next.compare_exchange_weak(first, last)) continue;
      for (int64_t i = first; i < last; ++i) body(i);
    }
  });
}

/// Piece number i of r
constexpr range piece(range r, int64_t i) { return overlap(r, {r.first + i * tile, r.first + (i + 1) * tile}); }

/// Of the element types Packed and Full one is const: that array is the source.
template <class Packed, class Full>
struct block_copy {
  using T = std::remove_const_t<Packed>;
  static constexpr bool packing = std::is_const_v<Full>;

  packed_matrix<Packed> ap;
  range rows, columns;
  char trans;
  // a[0] belongs to the element (rows.first, columns.first) of the triangle, transposed or not.
  Full* a;
  int64_t lda;

  void exchange(range r, range c, Full* full, int64_t ld) const {
    if constexpr (packing)
      orvo_lapack_pppack(ap, r, c, full, ld);
    else
      orvo_lapack_ppunpack(ap, r, c, full, ld);
  }

  /// Between the tile (r, c) in w and its place in A
  void transpose(range r, range c, T* w) const {
    // Rows of the triangle are columns of A here: in a block that begins at (0, 0), the tile at
    // row 24 and column 48 starts at a + 48 + 24 lda.
    Full* place = a + (c.first - columns.first) + (r.first - rows.first) * lda;
    // Such a tile lies strictly on the stored side of the diagonal, so it can be transposed in one
    // call. Others go element by element.
    const bool whole = ap.upper ? r.last <= c.first : c.last <= r.first;
    if (whole) {
      if constexpr (packing)
        orvo_trans_omatcopy2_seq('C', trans, c.size(), r.size(), T(1), place, lda, 1, w, tile, 1);
      else
        orvo_trans_omatcopy2_seq('C', trans, r.size(), c.size(), T(1), w, tile, 1, place, lda, 1);
      return;
    }
    const auto op = [&](T x) { return trans == 'C' ? conjugate(x) : x; };
    for (int64_t q = 0; q < c.size(); ++q) {
      // Elements that the triangle doesn't store are skipped. When unpacking, this keeps what the
      // caller has in those places of A.
      const range stored = overlap(r, ap.rows(c.first + q));
      for (int64_t p = stored.first - r.first; p < stored.last - r.first; ++p)
        if constexpr (packing)
          w[p + q * tile] = op(place[q + p * lda]);
        else
          place[q + p * lda] = op(w[p + q * tile]);
    }
  }

  // The tile in w has the orientation of the triangle, so the transposition comes before packing
  // but after unpacking.
  void copy_tile(range r, range c) const {
    alignas(64) T w[tile * tile];
    if constexpr (packing) transpose(r, c, w);
    exchange(r, c, w, tile);
    if constexpr (!packing) transpose(r, c, w);
  }

  void run() const {
    const int64_t down = ceil_div(rows.size(), tile);
    const int64_t across = ceil_div(columns.size(), tile);
    constexpr double regions = 2;  // the pieces are handed out
    const double elements = static_cast<double>(rows.size()) * columns.size();
    const bool on_diagonal = rows.first == columns.first;  // half of it isn't stored
    const int64_t threads = lapack_budget<T>(packing_speed, on_diagonal ? elements / 2 : elements, regions);
    // Strips have all the rows. Tiles are numbered down the columns: with down = 3, k = 7 is row
    // tile 1 of column tile 2. An empty block has a count of 0, so k % down is not reached.
    if (trans == 'N')
      guided_loop(threads, across, [&](int64_t k) { exchange(rows, piece(columns, k), a + k * tile * lda, lda); });
    else
      guided_loop(threads, down * across,
                  [&](int64_t k) { copy_tile(piece(rows, k % down), piece(columns, k / down)); });
  }
};

template <class Packed, class Full>
int64_t copy_block(char uplo, char trans, int64_t n, Packed* ap, int64_t i, int64_t j, int64_t rows, int64_t cols,
                   Full* a, int64_t lda) {
  // The info is the negated position, -10 for a short lda. Past this check the corner becomes
  // zero-based and half-open: i = 3 with 4 rows is {2, 6}.
  if (const int64_t position = refused_by_tppack(uplo, trans, n, i, j, rows, cols, lda)) return -position;
  const packed_matrix<Packed> matrix{upper(uplo) == 'U', n, ap};
  block_copy<Packed, Full>{matrix, {i - 1, i - 1 + rows}, {j - 1, j - 1 + cols}, upper(trans), a, lda}.run();
  return 0;
}

}  // namespace

#define EXPORT_COPY(name, Packed, Full)                                                                            \
  void orvo_lapack_##name(const char* uplo, const char* trans, const int64_t* n, Packed* ap, const int64_t* i,     \
                          const int64_t* j, const int64_t* rows, const int64_t* cols, Full* a, const int64_t* lda, \
                          int64_t* info) {                                                                         \
    *info = copy_block(*uplo, *trans, *n, ap, *i, *j, *rows, *cols, a, *lda);                                      \
  }
// The const decides the direction: it marks A as the source for tppack and the packed triangle for
// tpunpack.
#define EXPORT(p, T) EXPORT_COPY(p##tppack, T, const T) EXPORT_COPY(p##tpunpack, const T, T)
ORVO_FOR_EACH_PRECISION(EXPORT)
