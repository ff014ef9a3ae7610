// A strip is up to four rows of a block row. Its sums for a group of columns fill some registers, and stay there while
// the strip's blocks pass:
//
//            B    x x x x x x x x     a row of B is read once for all rows of the strip
//
//     A   a       s s s s s s s s     s += a x
//         a       s s s s s s s s
#include "core/spblas/bsr_general.hpp"

#include "core/prefetch.hpp"
#include "core/registers.hpp"
#include "core/spblas/panels.hpp"
#include "core/streaming.hpp"

namespace orvo::spblas {
namespace {

template <class T>
struct operands {
  bool conj;
  T alpha, beta;
  dense<const T> b;
  dense<T> c;
  bool stream;

  operands from_column(int64_t j) const { return {conj, alpha, beta, b.from_column(j), c.from_column(j), stream}; }
};

/// Columns next to each other in B and in C, in groups that fill `packs` registers
template <int packs, class T>
struct near_columns {
  static constexpr int count = packs, size = pack<T>::size;
  operands<T> o;
  int64_t n;

  pack<T> load(const T* row, int k) const { return pack<T>::load(row + k * size); }
  [[gnu::always_inline]] void store(const pack<T> (&sum)[packs], T* row) const {
    const auto scaled = [&](int k) __attribute__((always_inline)) { return multiply_add(o.alpha, sum[k], pack<T>{}); };
    if (o.stream) return stream_packs<packs>(row, scaled);
#pragma GCC unroll 2
    for (int k = 0; k < packs; ++k) {
      T* const to = row + k * size;
      (o.beta == T(0) ? scaled(k) : multiply_add(o.beta, pack<T>::load(to), scaled(k))).store(to);
    }
  }
};

/// One group of columns that lie apart, or are too few for a register: then the last one stands in for the missing
/// ones.
template <int packs, class T>
struct far_columns {
  static constexpr int count = packs, size = pack<T>::size;
  operands<T> o;
  int64_t n;
  ptrdiff_t offset[packs * size];

  far_columns(const operands<T>& all, int64_t columns) : o(all), n(columns) {
    for (int q = 0; q < packs * size; ++q) offset[q] = std::min<int64_t>(q, n - 1) * o.b.column_step;
  }
  [[gnu::always_inline]] pack<T> load(const T* row, int k) const {
    return pack<T>::of([&](int q) { return row[offset[k * size + q]]; });
  }
  [[gnu::always_inline]] void store(const pack<T> (&sum)[packs], T* row) const {
#pragma GCC unroll 2
    for (int k = 0; k < packs; ++k) {
      const pack<T> scaled = multiply_add(o.alpha, sum[k], pack<T>{});
#pragma GCC unroll 8
      for (int q = 0; q < size; ++q) {
        if (k * size + q >= n) return;
        T& out = row[(k * size + q) * o.c.column_step];
        out = o.beta == T(0) ? scaled[q] : scaled[q] + o.beta * out;
      }
    }
  }
};

/// The rows of a block row from its i-th on. `order` is that of the blocks where it is small, else 0.
template <int order, int height, class T, class I, class Columns>
[[gnu::always_inline]] inline void multiply_strip(const orvo_spblas_bsr_arrays<T, I>& a, int64_t row, int64_t i,
                                                  const Columns& columns) {
  constexpr int packs = Columns::count;
  const operands<T>& o = columns.o;
  const int64_t lb = order ? order : a.lb, row_step = a.blocks_by_rows ? lb : 1,
                column_step = a.blocks_by_rows ? 1 : lb;
  for (int64_t first = 0; first < columns.n; first += packs * Columns::size) {
    pack<T> sum[height][packs] = {};
    for (int64_t p = a.begin(row), end = a.end(row); p < end; ++p) {
      const T *block = a.val + p * lb * lb + i * row_step, *x = o.b.at(a.column(p) * lb, first);
      if (first == 0 && i == 0) {  // by itself the processor reads ahead only up to the end of a page
        for (int64_t line = 0; line < lb * lb; line += 64 / sizeof(T)) prefetch(block + line + 256);
        prefetch(a.indx + p + 64);
      }
      for (int64_t j = 0; j < lb; ++j, block += column_step, x += o.b.row_step) {
        pack<T> row_of_b[packs];
#pragma GCC unroll 2
        for (int k = 0; k < packs; ++k) row_of_b[k] = columns.load(x, k);
#pragma GCC unroll 4
        for (int h = 0; h < height; ++h) {
          const T value = o.conj ? conjugate(block[h * row_step]) : block[h * row_step];
#pragma GCC unroll 2
          for (int k = 0; k < packs; ++k) sum[h][k] = multiply_add(value, row_of_b[k], sum[h][k]);
        }
      }
    }
#pragma GCC unroll 4
    for (int h = 0; h < height; ++h) columns.store(sum[h], o.c.at(row * lb + i + h, first));
  }
}

template <int order, class T, class I, class Columns>
[[gnu::noinline]] void multiply_rows(const orvo_spblas_bsr_arrays<T, I> a, range rows, const Columns columns) {
  for (int64_t row = rows.first; row < rows.last; ++row) {
    if constexpr (order > 0) {
      multiply_strip<order, order>(a, row, 0, columns);
    } else {
      int64_t i = 0;
      for (; i + 4 <= a.lb; i += 4) multiply_strip<0, 4>(a, row, i, columns);
      for (; i + 2 <= a.lb; i += 2) multiply_strip<0, 2>(a, row, i, columns);
      if (i < a.lb) multiply_strip<0, 1>(a, row, i, columns);
    }
  }
}

template <class T, class I, class Columns>
void multiply_columns(const orvo_spblas_bsr_arrays<T, I>& a, range rows, const Columns& columns) {
  switch (a.lb) {
    case 2: return multiply_rows<2>(a, rows, columns);
    case 3: return multiply_rows<3>(a, rows, columns);
    case 4: return multiply_rows<4>(a, rows, columns);
  }
  multiply_rows<0>(a, rows, columns);
}

}  // namespace

template <class T, class I>
void multiply_general_blocks(const orvo_spblas_bsr_arrays<T, I>& a, bool conj, range rows, T alpha, dense<const T> b,
                             T beta, dense<T> c, int64_t n, bool stream) {
  constexpr int64_t size = pack<T>::size;
  const operands<T> o{conj, alpha, beta, b, c, stream};
  const int64_t near = b.column_step == 1 && c.column_step == 1 ? n / size * size : 0,
                pairs = near / (2 * size) * 2 * size;
  in_cached_rows(
      rows, false, [&](int64_t i) { return a.row(i).size() * a.lb * a.lb; },
      [&](range some) {
        if (pairs > 0) multiply_columns(a, some, near_columns<2, T>{o, pairs});
        if (pairs < near) multiply_columns(a, some, near_columns<1, T>{o.from_column(pairs), size});
        int64_t j = near;
        for (; j + size < n; j += 2 * size)
          multiply_columns(a, some, far_columns<2, T>(o.from_column(j), std::min(n - j, 2 * size)));
        if (j < n) multiply_columns(a, some, far_columns<1, T>(o.from_column(j), n - j));
      });
}

#define ORVO_INSTANTIATE(T, I)                                                                                  \
  template void multiply_general_blocks(const orvo_spblas_bsr_arrays<T, I>&, bool, range, T, dense<const T>, T, \
                                        dense<T>, int64_t, bool);
ORVO_SPBLAS_FOR_EACH_MATRIX(ORVO_INSTANTIATE)

}  // namespace orvo::spblas
