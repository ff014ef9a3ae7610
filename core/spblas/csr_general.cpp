// Three loops, by what lies side by side in memory: the entries of a row (one column of B), the columns of B (B by
// rows), or the elements of B that shifted rows meet (B by columns).
#include "core/spblas/csr_general.hpp"

#include "core/spblas/csr.hpp"
#include "core/spblas/panels.hpp"

namespace orvo::spblas {
namespace {

/// Passed by value, so that a store to C is known to change none of it.
template <class T, class I>
struct operands {
  orvo_spblas_csr_arrays<T, I> a;
  bool conj;
  T alpha, beta;
  dense<const T> b;
  dense<T> c;
  const T* b_from_base = b.data - a.base * b.row_step;  // for indices as they are stored

  T value(int64_t p) const { return conj ? conjugate(a.val[p]) : a.val[p]; }
  operands from_column(int64_t j) const { return {a, conj, alpha, beta, b.from_column(j), c.from_column(j)}; }
  /// *to = alpha sum + beta *to. No two products meet in one addition, where the compiler might fuse either.
  void store(pack<T> sum, T* to) const {
    multiply_add(alpha, sum, beta == T(0) ? pack<T>{} : multiply_add(beta, pack<T>::load(to), pack<T>{})).store(to);
  }
};

// --- one column

/// The sum of val[p] x(p) over some entries, in parts that don't wait for each other
template <class T, class I, class X>
[[gnu::always_inline]] inline T dot(const operands<T, I>& o, range entries, X&& x, bool) requires is_complex<T> {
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
[[gnu::always_inline]] inline T dot(const operands<T, I>& o, range entries, X&& x, bool read_on) {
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
    add(sum, next, 0, 8), add(other, next, 4, 8);
  }
  prefetch_entries(o.a, p);
  const int64_t left = entries.last - p;
  if (read_on) {
    if (left >= 0) add(sum, next, 0, left), add(other, next, 4, left);
  } else {
    const auto in_row = [&](int q) { return std::min(p + q, entries.last - 1); };
    if (left > 0) add(sum, in_row, 0, left);
    if (left > 4) add(other, in_row, 4, left);
  }
  sum += other;
  return (sum[0] + sum[2]) + (sum[1] + sum[3]);
}

template <class T, class I>
[[gnu::noinline]] void one_column(const operands<T, I> o, range rows) {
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

// --- several columns

/// The diagonals along which some rows enter new parts of B, going by the one in their middle. Most matrices have their
/// entries in a few bands; what lies shortly before the edge of one is in the cache already.
class fronts {
 public:
  template <class T, class I>
  fronts(const orvo_spblas_csr_arrays<T, I>& a, range rows) {
    if (rows.size() < 8) return;
    const int64_t middle = rows.first + rows.size() / 2;
    const range row = a.row(middle);
    for (int64_t p = row.last - 1; p >= std::max(row.first, row.last - 128) && count_ < std::ssize(distances_); --p)
      if (count_ == 0 || std::abs(distances_[count_ - 1] - (a.column(p) - middle)) > 2048)
        distances_[count_++] = a.column(p) - middle;
  }
  const int64_t* begin() const { return distances_; }
  const int64_t* end() const { return distances_ + count_; }

 private:
  int64_t distances_[4], count_ = 0;
};

// --- B and C by rows

/// sum += some entries times the packs of B from column j on
template <class T, class I, int packs>
[[gnu::always_inline]] inline void add_rows_of_b(const operands<T, I>& o, range entries, int64_t j,
                                                 pack<T> (&sum)[packs]) {
  const auto add = [&](pack<T> * to, int64_t p) __attribute__((always_inline)) {
    const T value = o.value(p);
    const T* from = o.b_from_base + j + o.a.indx[p] * o.b.row_step;
    for (int q = 0; q < packs; ++q) to[q] = multiply_add(value, pack<T>::load(from + q * pack<T>::size), to[q]);
  };
  int64_t p = entries.first;
  if (p + 8 <= entries.last) {
    pack<T> other[packs] = {};  // so that an entry doesn't wait for the one before
    for (; p + 8 <= entries.last; p += 8) {
      prefetch_entries(o.a, p);
      for (int k = 0; k < 8; k += 2) add(sum, p + k), add(other, p + k + 1);
    }
    for (int q = 0; q < packs; ++q) sum[q] = sum[q] + other[q];
  }
  prefetch_entries(o.a, p);
  for (; p < entries.last; ++p) add(sum, p);
}

/// For at least as many columns as a pack holds
template <class T, class I>
[[gnu::noinline]] void neighbouring_columns(const operands<T, I> o, range rows, int64_t n) {
  constexpr int64_t size = pack<T>::size, ahead = 32;  // rows of B
  const fronts distances(o.a, rows);
  for (int64_t i = rows.first; i < rows.last; ++i) {
    const range entries = o.a.row(i);
    int64_t j = 0;
    const auto serve = [&]<int packs> __attribute__((always_inline)) {
      for (; j + packs * size <= n; j += packs * size) {
        for (const int64_t distance : distances)
          for (int q = 0; q < packs; q += 2) __builtin_prefetch(o.b.at(i + distance + ahead, 0) + j + q * size);
        pack<T> sum[packs] = {};
        add_rows_of_b(o, entries, j, sum);
        for (int q = 0; q < packs; ++q) o.store(sum[q], o.c.at(i, 0) + j + q * size);
      }
    };
    serve.template operator()<4>();
    if (j == n) continue;
    serve.template operator()<2>(), serve.template operator()<1>();
    if (j == n) continue;
    // The last pack overlaps the one before, whose columns it leaves as they are.
    pack<T> sum[1] = {};
    add_rows_of_b(o, entries, n - size, sum);
    T* const last = o.c.at(i, 0) + n - size;
    T out[size];
    if (o.beta != T(0)) pack<T>::load(last).store(out);
    o.store(sum[0], out);
    for (int64_t q = 1; q < size; ++q)
      if (q >= size - (n - j)) last[q] = out[q];
  }
}

// --- B and C by columns

/// Rows whose entries stay in the cache while all columns pass, divided into groups of shifted rows and single ones
struct row_block {
  static constexpr int64_t height = 128, most_entries = 4096;
  range rows;
  bool shifted[height];  // whether a group begins here

  /// The first ones of `some`
  template <class T, class I>
  row_block(const orvo_spblas_csr_arrays<T, I>& a, range some) {
    constexpr int64_t size = pack<T>::size;
    some.last = std::min(some.last, some.first + height);
    int64_t i = some.first;
    for (int64_t entries = 0; i < some.last && entries < most_entries;) {
      const int64_t count = i + size <= some.last && shifted_rows(a, i) ? size : 1;
      shifted[i - some.first] = count > 1;
      entries += count * a.row(i).size(), i += count;
    }
    rows = {some.first, i};
  }
};

template <int width, class T, class I>
[[gnu::noinline]] void columns_apart(const operands<T, I> o, const row_block& block, const fronts& distances) {
  constexpr int64_t size = pack<T>::size, line = 64 / sizeof(T);
  for (int64_t i = block.rows.first, fetched = i; i < block.rows.last;) {
    // These are more streams than the processor follows by itself: ask for what the next block will need.
    if (i >= fetched) {
      for (const int64_t distance : distances)
        for (int q = 0; q < width; ++q)
          __builtin_prefetch(o.b.data + fetched + block.height + distance + q * o.b.column_step);
      fetched += line;
    }
    const range entries = o.a.row(i);
    if (block.shifted[i - block.rows.first]) {
      pack<T> sum[width] = {};
      for (int64_t p = entries.first; p < entries.last; ++p) {
        prefetch_entries(o.a, entries.first + (p - entries.first) * size);
        const auto values = pack<T>::of([&](int64_t r) { return o.value(p + r * entries.size()); });
        const T* from = o.b_from_base + o.a.indx[p];
        for (int q = 0; q < width; ++q)
          sum[q] = multiply_add(values, pack<T>::load(from + q * o.b.column_step), sum[q]);
      }
      for (int q = 0; q < width; ++q) o.store(sum[q], o.c.at(0, q) + i);
      i += size;
    } else {
      // In packs too, so that a row is rounded the same alone as in a group. One may be wider than the columns.
      constexpr int packs = ceil_div(width, size);
      const auto across = [](const T* from, ptrdiff_t step, int k) {
        return pack<T>::of([=](int64_t r) { return from[(k * size + r) % width * step]; });
      };
      pack<T> sum[packs] = {};
      for (int64_t p = entries.first; p < entries.last; ++p) {
        prefetch_entries(o.a, p);
        for (int k = 0; k < packs; ++k)
          sum[k] = multiply_add(o.value(p), across(o.b_from_base + o.a.indx[p], o.b.column_step, k), sum[k]);
      }
      for (int k = 0; k < packs; ++k) {
        T out[size];
        if (o.beta != T(0)) across(o.c.data + i, o.c.column_step, k).store(out);
        o.store(sum[k], out);
        for (int r = 0; r < std::min<int>(size, width); ++r) o.c.at(0, k * size + r)[i] = out[r];
      }
      ++i;
    }
  }
}

}  // namespace

template <class T, class I>
void multiply_general_rows(const orvo_spblas_csr_arrays<T, I>& a, bool conj, range rows, T alpha, dense<const T> b,
                           T beta, dense<T> c, int64_t n) {
  const operands<T, I> o{a, conj, alpha, beta, b, c};
  const auto one_by_one = [&](range some, int64_t first) {
    for (int64_t j = first; j < n; ++j) one_column(o.from_column(j), some);
  };
  constexpr int64_t size = pack<T>::size;
  if (n == 1) return one_by_one(rows, 0);

  if (b.column_step == 1 && c.column_step == 1) {
    if (n >= size) return in_blocks(rows, 128, [&](range some) { neighbouring_columns(o, some, n); });
    return in_cached_rows(
        rows, false, [&](int64_t i) { return a.row(i).size(); }, [&](range some) { one_by_one(some, 0); });
  }

  while (!rows.empty()) {
    const row_block block(a, rows);
    const fronts distances(a, block.rows);
    int64_t j = 0;
    for (; j + 8 <= n; j += 8) columns_apart<8>(o.from_column(j), block, distances);
    for (; j + 4 <= n; j += 4) columns_apart<4>(o.from_column(j), block, distances);
    for (; j + 2 <= n; j += 2) columns_apart<2>(o.from_column(j), block, distances);
    one_by_one(block.rows, j);
    rows.first = block.rows.last;
  }
}

#define ORVO_INSTANTIATE(T, I)                                                                                \
  template void multiply_general_rows(const orvo_spblas_csr_arrays<T, I>&, bool, range, T, dense<const T>, T, \
                                      dense<T>, int64_t);
ORVO_SPBLAS_FOR_EACH_MATRIX(ORVO_INSTANTIATE)

}  // namespace orvo::spblas
