#include "core/sparse_handle/solve_rows.hpp"

#include "core/lapack/lu.hpp"
#include "core/prefetch.hpp"
#include "core/sparse_handle/blocks.hpp"
#include "core/spblas/dense_block.hpp"
#include "core/spblas/late_quotient.hpp"

namespace orvo::handles {
namespace {

using spblas::diagonal;
using spblas::matrix_type;
using spblas::triangle;

/// The entries of a sorted row on its diagonal, and those beside it that the solve reads
struct row_pieces {
  range on_diagonal, beside;
};

template <class T, class I>
row_pieces pieces_of(const analysed_rows<T, I>& s, int64_t i) {
  const int64_t first = int64_t{s.positions[i]} - s.a.base, end = s.a.end(i);
  int64_t last = first;
  while (last < end && s.a.column(last) == i) ++last;
  if (s.code.tri == triangle::l) return {{first, last}, {s.a.begin(i), first}};
  return {{first, last}, {last, s.code.tri == triangle::u ? end : last}};
}

/// The rows of a level lie far apart, where the processor doesn't look ahead by itself. So a row's pointers are asked
/// for two steps before it is due, and the entries that they point to one step before.
template <class T, class I>
[[gnu::always_inline]] inline void prefetch_rows(const analysed_rows<T, I>& s, row_list<I> rows, int64_t place,
                                                 const T* x, const T* y) {
  constexpr int64_t step = 8;
  if (!rows.list || place + 2 * step >= rows.places.last) return;
  const int64_t later = rows.list[place + 2 * step], soon = rows.list[place + step];
  prefetch(s.positions + later);
  prefetch(s.a.pntrb + later);
  prefetch(x + later);
  prefetch(y + later);

  const int64_t diagonal = int64_t{s.positions[soon]} - s.a.base;
  const int64_t outermost = s.code.tri == triangle::l ? s.a.begin(soon) : s.a.end(soon) - 1;
  for (const int64_t p : {outermost, diagonal}) {
    prefetch(s.a.indx + p);
    prefetch(s.a.val + p);
  }
}

/// Single elements and one vector
template <class T, class I>
void solve_elements(const analysed_rows<T, I> s, row_list<I> rows, T alpha, const T* x, T* y) {
  for (int64_t place = rows.places.first; place < rows.places.last; ++place) {
    prefetch_rows(s, rows, place, x, y);
    const int64_t i = rows[place];
    const row_pieces row = pieces_of(s, i);
    T sum = alpha == T(1) ? x[i] : alpha * x[i];
    for (int64_t p = row.beside.first; p < row.beside.last; ++p) {
      T value = s.a.val[p];
      if constexpr (!is_complex<T>) asm("" : "+x"(value));  // or GCC turns the short sum into slow vectors
      sum -= value * y[s.a.column(p)];
    }
    if (s.code.diag == diagonal::n) {
      T d = T(0);
      for (int64_t p = row.on_diagonal.first; p < row.on_diagonal.last; ++p) d += s.a.val[p];
      sum /= spblas::diagonal_of(s.code, d);
    }
    y[i] = sum;
  }
}

/// Consecutive rows of a triangle, single elements and one vector. A row often needs the one just before, and then
/// waits for it: so that element comes last, from its register and not from memory.
template <bool lower, class T, class I>
void solve_neighbours(const analysed_rows<T, I> s, range rows, T alpha, const T* x, T* y) {
  const bool reads_diagonal = s.code.diag == diagonal::n;
  T latest = T(0);
  int64_t latest_row = -1;
  for (int64_t step = 0; step < rows.size(); ++step) {
    const int64_t i = lower ? rows.first + step : rows.last - 1 - step;
    T sum = alpha == T(1) ? x[i] : alpha * x[i], on_diagonal = T(0);
    const range row = s.a.row(i);
    const int64_t left_end = int64_t{s.positions[i]} - s.a.base;
    int64_t right = left_end;
    if (!lower || reads_diagonal)
      for (; right < row.last && s.a.column(right) == i; ++right) on_diagonal += s.a.val[right];

    const range beside = lower ? range{row.first, left_end} : range{right, row.last};
    if (!beside.empty()) {
      const int64_t nearest = lower ? beside.last - 1 : beside.first;
      for (int64_t p = lower ? beside.first : beside.last - 1; p != nearest; p += lower ? 1 : -1) {
        T value = s.a.val[p];
        if constexpr (!is_complex<T>) asm("" : "+x"(value));  // as above
        sum -= value * y[s.a.column(p)];
      }
      const int64_t j = s.a.column(nearest);
      sum -= s.a.val[nearest] * (j == latest_row ? latest : y[j]);
    }
    if (reads_diagonal) sum = spblas::late_quotient(sum, on_diagonal);
    y[i] = latest = sum;
    latest_row = i;
  }
}

/// y -= A x for a block of order b and n columns
template <class T>
void subtract_product(int64_t b, dense<const T> a, bool conjugated, dense<const T> x, dense<T> y, int64_t n) {
  for (int64_t q = 0; q < n; ++q)
    for (int64_t i = 0; i < b; ++i) {
      T sum = y(i, q);
      for (int64_t j = 0; j < b; ++j) sum -= (conjugated ? conjugate(a(i, j)) : a(i, j)) * x(j, q);
      y(i, q) = sum;
    }
}

/// y = M^-1 y for one column, where M is the given triangle of element(i, j), or with none its diagonal
template <class T, class Element>
void substitute(int64_t b, Element&& element, triangle side, diagonal kind, dense<T> y) {
  for (int64_t step = 0; step < b; ++step) {
    const int64_t i = side == triangle::u ? b - 1 - step : step;
    const range known = side == triangle::u ? range{i + 1, b} : range{0, side == triangle::l ? i : 0};
    T sum = y(i, 0);
    for (int64_t j = known.first; j < known.last; ++j) sum -= element(i, j) * y(j, 0);
    y(i, 0) = kind == diagonal::u ? sum : sum / element(i, i);
  }
}

/// y = M^-1 y for one column, where M = P L U, or with `factors_of_transpose` M^T = P L U
template <class T>
void solve_factored(int64_t b, const T* lu, const int64_t* pivots, bool factors_of_transpose, dense<T> y) {
  const dense<const T> factors = block_at(lu, b, factors_of_transpose);
  const auto exchange = [&](int64_t i) { std::swap(y(i, 0), y(pivots[i] - 1, 0)); };
  if (factors_of_transpose) {  // M = U^T L^T P^T
    substitute(b, factors, triangle::l, diagonal::n, y);
    substitute(b, factors, triangle::u, diagonal::u, y);
    for (int64_t i = b - 1; i >= 0; --i) exchange(i);
  } else {
    for (int64_t i = 0; i < b; ++i) exchange(i);
    substitute(b, factors, triangle::l, diagonal::u, y);
    substitute(b, factors, triangle::u, diagonal::n, y);
  }
}

template <class T, class I>
void solve_block_row(const analysed_rows<T, I>& s, int64_t i, T alpha, dense<const T> x, dense<T> y, int64_t n) {
  const int64_t b = s.a.lb;
  const row_pieces row = pieces_of(s, i);
  const dense<T> own = y.from_row(i * b);
  spblas::copy_scaled<T>(alpha, x.from_row(i * b), own, {0, b}, n);
  for (int64_t p = row.beside.first; p < row.beside.last; ++p)
    subtract_product<T>(b, block_at(s.a, p, b), false, y.from_row(s.a.column(p) * b), own, n);

  const auto element = [&](int64_t r, int64_t c) {
    T sum = T(0);
    for (int64_t p = row.on_diagonal.first; p < row.on_diagonal.last; ++p) sum += block_at(s.a, p, b)(r, c);
    return sum;
  };
  for (int64_t q = 0; q < n; ++q) {
    if (!s.a.whole_diagonal_blocks)
      substitute(b, element, s.code.tri, s.code.diag, own.from_column(q));
    else if (s.code.diag == diagonal::n)
      solve_factored(b, static_cast<const T*>(s.factors->lu) + i * b * b, s.factors->pivots + i * b, s.a.blocks_by_rows,
                     own.from_column(q));
  }
}

template <class T, class I>
bool has_diagonal_block(const block_rows<T, I>& a, int64_t i) {
  const I* end = a.indx + a.end(i);
  return std::find(a.indx + a.begin(i), end, i + a.base) != end;
}

/// The sum of the diagonal blocks of row i as they lie in memory, factored as a matrix that lies by columns: for blocks
/// by rows these are the factors of its transpose.
template <class T, class I>
void factor_block(const block_rows<T, I>& a, int64_t i, bool conjugated, T* lu, int64_t* pivots) {
  const int64_t b = a.lb;
  std::fill_n(lu, b * b, T(0));
  for (int64_t p = a.begin(i); p < a.end(i); ++p)
    for (int64_t e = 0; a.column(p) == i && e < b * b; ++e)
      lu[e] += conjugated ? conjugate(a.block(p)[e]) : a.block(p)[e];
  orvo_lapack_xgetrf(b, b, lu, b, pivots);
}

}  // namespace

template <class T, class I>
void solve_rows(const analysed_rows<T, I>& s, row_list<I> rows, T alpha, dense<const T> x, dense<T> y, int64_t n) {
  const bool backwards = !rows.list && s.code.tri == triangle::u;
  if (s.a.lb == 1 && !s.a.whole_diagonal_blocks && n == 1 && x.row_step == 1 && y.row_step == 1) {
    if (rows.list || s.code.type != matrix_type::t) return solve_elements(s, rows, alpha, x.data, y.data);
    return (backwards ? solve_neighbours<false, T, I> : solve_neighbours<true, T, I>)(s, rows.places, alpha, x.data,
                                                                                      y.data);
  }
  for (int64_t step = 0; step < rows.places.size(); ++step)
    solve_block_row(s, rows[backwards ? rows.places.last - 1 - step : rows.places.first + step], alpha, x, y, n);
}

template <class T, class I>
bool factor_diagonal_blocks(const block_rows<T, I>& a, range rows, const diagonal_factors& factors) {
  for (int64_t i = rows.first; i < rows.last; ++i) {
    if (!has_diagonal_block(a, i)) return false;
    factor_block(a, i, false, static_cast<T*>(factors.lu) + i * a.lb * a.lb, factors.pivots + i * a.lb);
  }
  return true;
}

template <class T, class I>
int solve_whole_blocks(orvo_spblas_kernel_code code, const block_rows<T, I>& a, T alpha, dense<const T> x, dense<T> y,
                       int64_t n) {
  const int64_t b = a.lb;
  const bool transposed = spblas::transposed(code), conjugated = spblas::conjugates_diagonal(code);
  const bool unit = code.diag == diagonal::u, backwards = (code.tri == triangle::u) != transposed;
  for (int64_t i = 0; !unit && i < a.rows; ++i)
    if (!has_diagonal_block(a, i)) return ORVO_SPARSE_INTERNAL_ERROR;
  const work_buffer<T> lu(b * b);
  const work_buffer<int64_t> pivots(b);
  if (!lu || !pivots) return ORVO_SPARSE_ALLOCATION_FAILED;

  spblas::copy_scaled(alpha, x, y, {0, a.rows * b}, n);
  for (int64_t step = 0; step < a.rows; ++step) {
    const int64_t i = backwards ? a.rows - 1 - step : step;
    const dense<T> own = y.from_row(i * b);
    // A row takes what is known from the rows before it; transposed, it hands its own share on.
    const auto beside_diagonal = [&] {
      for (int64_t p = a.begin(i); p < a.end(i); ++p) {
        const int64_t j = a.column(p);
        if (j == i || code.tri != (j < i ? triangle::l : triangle::u)) continue;
        if (transposed)
          subtract_product<T>(b, transpose(block_at(a, p, b)), conjugated, own, y.from_row(j * b), n);
        else
          subtract_product<T>(b, block_at(a, p, b), conjugated, y.from_row(j * b), own, n);
      }
    };
    if (!transposed) beside_diagonal();
    if (!unit) {
      factor_block(a, i, conjugated, lu.data(), pivots.data());
      for (int64_t q = 0; q < n; ++q)
        solve_factored(b, lu.data(), pivots.data(), a.blocks_by_rows != transposed, own.from_column(q));
    }
    if (transposed) beside_diagonal();
  }
  return ORVO_SPARSE_OK;
}

#define ORVO_INSTANTIATE(T, I)                                                                                   \
  template void solve_rows(const analysed_rows<T, I>&, row_list<I>, T, dense<const T>, dense<T>, int64_t);       \
  template bool factor_diagonal_blocks(const block_rows<T, I>&, range, const diagonal_factors&);                 \
  template int solve_whole_blocks(orvo_spblas_kernel_code, const block_rows<T, I>&, T, dense<const T>, dense<T>, \
                                  int64_t);
ORVO_SPBLAS_FOR_EACH_MATRIX(ORVO_INSTANTIATE)

}  // namespace orvo::handles
