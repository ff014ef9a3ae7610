// Three loops, by what lies side by side in memory: the entries of a row (one column of B), the columns of B (B by
// rows), or the elements of B that shifted rows meet (B by columns: csr_tiles.cpp).
#include "core/spblas/csr/csr_general.hpp"

#include "core/spblas/csr/csr_general_operands.hpp"
#include "core/spblas/panels.hpp"

namespace orvo::spblas {
namespace {

// --- one column

/// The sum of val[p] x(p) over some entries, in parts that don't wait for each other
template <class T, class I, class X>
[[gnu::always_inline]] inline T dot(const general_operands<T, I>& o, range entries, X&& x,
                                    bool) requires is_complex<T> {
  T sum[4] = {};
  int64_t p = entries.first;
  for (; p + 4 <= entries.last; p += 4) {
    prefetch_entries(o.a, p);
    for (int q = 0; q < 4; ++q) sum[q] += o.value(p + q) * x(p + q);
  }
  prefetch_entries(o.a, p);
  for (; p < entries.last; ++p) sum[0] += o.value(p) * x(p);
  return (sum[0] + sum[1]) + (sum[2] + sum[3]);
}

/// Where rows differ in length, the processor guesses wrong at the end of a loop over their entries. So the last eight
/// are always read, and those too many are masked: with `read_on` they are the following rows', else the last one
/// again.
template <class T, class I, class X>
[[gnu::always_inline]] inline T dot(const general_operands<T, I>& o, range entries, X&& x, bool read_on) {
  using bits = std::conditional_t<sizeof(T) == 4, int32_t, int64_t>;
  typedef T four __attribute__((vector_size(4 * sizeof(T))));
  typedef bits mask __attribute__((vector_size(4 * sizeof(T))));
  static constexpr bits ones[16] = {-1, -1, -1, -1, -1, -1, -1, -1};
  // sum += the terms at(q), ..., at(q + 3), as far as they are among the first `count` of eight
  const auto add = [&](four & sum, auto&& at, int q, int64_t count) __attribute__((always_inline)) {
    mask wanted;
    memcpy(&wanted, ones + 8 - count + q, sizeof wanted);
    const four values{o.a.val[at(q)], o.a.val[at(q + 1)], o.a.val[at(q + 2)], o.a.val[at(q + 3)]};
    const four xs{x(at(q)), x(at(q + 1)), x(at(q + 2)), x(at(q + 3))};
    sum += (four)((mask)values & wanted) * (four)((mask)xs & wanted);
  };
  int64_t p = entries.first;
  const auto next = [&](int q) { return p + q; };
  four sum{}, other{};
  for (; p + 8 < entries.last; p += 8) {
    prefetch_entries(o.a, p);
    add(sum, next, 0, 8);
    add(other, next, 4, 8);
  }
  prefetch_entries(o.a, p);
  const int64_t left = entries.last - p;
  if (read_on) {
    if (left >= 0) {
      add(sum, next, 0, left);
      add(other, next, 4, left);
    }
  } else {
    const auto in_row = [&](int q) { return std::min(p + q, entries.last - 1); };
    if (left > 0) add(sum, in_row, 0, left);
    if (left > 4) add(other, in_row, 4, left);
  }
  sum += other;
  return (sum[0] + sum[2]) + (sum[1] + sum[3]);
}

// --- B and C by rows

/// sum += some entries times the packs of B at `b`, which is moved by the index base
template <class T, class I, int packs>
[[gnu::always_inline]] inline void add_rows_of_b(const general_operands<T, I>& o, range entries, const T* b,
                                                 pack<T> (&sum)[packs]) {
  const auto add = [&](pack<T> * to, int64_t p) __attribute__((always_inline)) {
    const T value = o.value(p);
    const T* from = opaque(b + o.a.indx[p] * o.b.row_step);
    for (int q = 0; q < packs; ++q) to[q] = multiply_add(value, pack<T>::load_once(from + q * pack<T>::size), to[q]);
  };
  int64_t p = entries.first;
  if (p + 8 <= entries.last) {
    pack<T> other[packs] = {};  // so that an entry doesn't wait for the one before
    for (; p + 8 <= entries.last; p += 8) {
      prefetch_entries(o.a, p);
      for (int k = 0; k < 8; k += 2) {
        add(sum, p + k);
        add(other, p + k + 1);
      }
    }
    for (int q = 0; q < packs; ++q) sum[q] = sum[q] + other[q];
  }
  prefetch_entries(o.a, p);
  for (; p < entries.last; ++p) add(sum, p);
}

/// For n columns that fill `packs` registers, once or several times. Of a single one the first `skipped` aren't stored.
template <int packs, class T, class I>
[[gnu::noinline]] void neighbouring_columns(const general_operands<T, I> o, range rows, int64_t n,
                                            const fronts& distances, int64_t skipped = 0) {
  constexpr int64_t size = pack<T>::size, ahead = 32;  // rows of B
  const auto to_front = distances.offsets(ahead, o.b.row_step);
  // One loop over rows and columns: of two, GCC would prepare the inner one for each row, at more than it costs.
  const T *b = o.b_from_base, *here = o.b.at(rows.first, 0), *const last_b = b + n - packs * size;
  T* to = o.c.at(rows.first, 0);
  const ptrdiff_t b_step = o.b.row_step - (last_b - b), c_step = o.c.row_step - (last_b - b);
  for (int64_t i = rows.first; i < rows.last;) {
    here = opaque(here);
    to = opaque(to);
    i = opaque(i);
    for (const ptrdiff_t offset : to_front)
      for (int q = 0; q < packs; q += 2) prefetch(here + offset + q * size);
    pack<T> sum[packs] = {};
    add_rows_of_b(o, o.a.row(i), b, sum);
    if (packs == 1 && skipped) {
      const pack<T> out = o.result(sum[0], [&] { return pack<T>::load(to); });
      for (int q = 1; q < size; ++q)
        if (q >= skipped) to[q] = out[q];
    } else {
      if (!o.stream)
        for (int q = 0; q < packs; q += 2) prefetch(to + ahead * o.c.row_step + q * size);
      o.store(sum, to);
    }
    if (packs == 4 && b != last_b) {
      b += packs * size;
      here += packs * size;
      to += packs * size;
    } else {
      b = o.b_from_base;
      here += b_step;
      to += c_step;
      ++i;
    }
  }
}

/// For at least as many columns as a pack holds
template <class T, class I>
void neighbouring_columns(const general_operands<T, I>& o, range rows, int64_t n) {
  constexpr int64_t size = pack<T>::size;
  const fronts distances(o.a, rows);
  int64_t j = n / (4 * size) * (4 * size);
  if (j > 0) neighbouring_columns<4>(o, rows, j, distances);
  if (j + 2 * size <= n) {
    neighbouring_columns<2>(o.from_column(j), rows, 2 * size, distances);
    j += 2 * size;
  }
  if (j + size <= n) {
    neighbouring_columns<1>(o.from_column(j), rows, size, distances);
    j += size;
  }
  // The last pack overlaps the one before, whose columns it leaves as they are.
  if (j < n) neighbouring_columns<1>(o.from_column(n - size), rows, size, distances, size - (n - j));
}

}  // namespace

template <class T, class I>
[[gnu::noinline]] void multiply_one_column(const general_operands<T, I> o, range rows) {
  const auto store = [&](T& y, T sum) {  // rounded the same in both loops, like a pack
    y = o.beta == T(0) ? o.alpha * sum : multiply_add(o.alpha, sum, multiply_add(o.beta, y, T(0)));
  };
  // Up to here a row may read on into the following ones of this call. B need not hold the columns of others, and
  // between rows with ends of their own there may be anything.
  int64_t followed = o.a.three_arrays() ? rows.last : rows.first;
  while (!is_complex<T> && followed > rows.first && o.a.end(followed - 1) + 8 > o.a.end(rows.last - 1)) --followed;

  int64_t i = rows.first;
  if (o.b.row_step == 1 && o.c.row_step == 1) {  // vectors: a short row takes so little that every step counts
    const auto x = [&](int64_t p) { return o.b_from_base[o.a.indx[p]]; };
    for (range entries{0, i < followed ? o.a.begin(i) : 0}; i < followed; ++i) {
      entries = {entries.last, o.a.end(i)};
      store(o.c.data[i], dot(o, entries, x, true));
    }
  }
  const auto x = [&](int64_t p) { return o.b_from_base[o.a.indx[p] * o.b.row_step]; };
  for (; i < rows.last; ++i) store(o.c(i, 0), dot(o, o.a.row(i), x, i < followed));
}

template <class T, class I>
void multiply_general_rows(const orvo_spblas_csr_arrays<T, I>& a, bool conj, range rows, T alpha, dense<const T> b,
                           T beta, dense<T> c, int64_t n, bool stream) {
  const general_operands<T, I> o{a, conj, alpha, beta, b, c, stream};
  if (n == 1) return multiply_one_column(o, rows);
  if (b.column_step != 1 || c.column_step != 1) return multiply_in_tiles(o, rows, n);
  if (n >= pack<T>::size) return in_blocks(rows, 128, [&](range some) { neighbouring_columns(o, some, n); });
  in_cached_rows(
      rows, false, [&](int64_t i) { return a.row(i).size(); },
      [&](range some) {
        for (int64_t j = 0; j < n; ++j) multiply_one_column(o.from_column(j), some);
      });
}

#define ORVO_INSTANTIATE(T, I)                                                                                \
  template void multiply_one_column(general_operands<T, I>, range);                                           \
  template void multiply_general_rows(const orvo_spblas_csr_arrays<T, I>&, bool, range, T, dense<const T>, T, \
                                      dense<T>, int64_t, bool);
ORVO_SPBLAS_FOR_EACH_MATRIX(ORVO_INSTANTIATE)

}  // namespace orvo::spblas
