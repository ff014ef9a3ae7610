// Triangular multiply and solve: halved along the diagonal of A, so that most of the work is in the general product
// between the halves. The small triangles that are left are multiplied by OpenBLAS and solved here, by substitution in
// registers: OpenBLAS, which packs them first, takes many times as long.
#include <algorithm>
#include <cmath>
#include <limits>

#include "core/blas/gemm/kernel/kernel.hpp"
#include "core/blas/level2.hpp"
#include "core/blas/level3.hpp"
#include "core/blas/openblas.hpp"
#include "core/blas/refused.hpp"
#include "core/range.hpp"
#include "core/registers.hpp"
#include "core/transpose/tile.hpp"

using orvo::multiply_add;
using orvo::pack;
using orvo::range;

namespace {

/// Up to so many unknowns stay in registers.
constexpr int64_t solved_at_once = 8;

/// A triangle of n unknowns, which count in the order of their elimination
template <class T, int n>
struct small_triangle {
  T factor[n][n];  // factor[j][i]: of unknown j in the equation of i
  T reciprocal[n];
  bool unit;

  /// The right-hand sides become the unknowns, of one system or of a register full of them.
  template <class X>
  [[gnu::always_inline]] void eliminate(X (&x)[n]) const {
#pragma GCC unroll 8
    for (int j = 0; j < n; ++j) {
      if (!unit) x[j] = reciprocal[j] * x[j];
#pragma GCC unroll 8
      for (int i = j + 1; i < n; ++i) x[i] = multiply_add(-factor[j][i], x[j], x[i]);
    }
  }
};

/// Only with AVX-512 has OpenBLAS fast products of small real matrices, which the halves stand on.
template <class T>
bool small_products_are_fast() {
  const orvo::gemm_kernel<T>* const kernel = orvo::choose_gemm_kernel<T>();
  return !orvo::is_complex<T> && kernel && kernel->register_bytes >= 64;
}

/// Without them its own solve wins in single precision.
template <class T>
bool openblas_solves(int64_t order) {
  return std::is_same_v<T, float> && order <= 32 && !small_products_are_fast<T>();
}

template <class T>
struct triangular_call {
  orvo::triangular_routine<T>* routine;  // of OpenBLAS
  char side, uplo, transa, diag;
  int64_t m, n;
  const T* a;
  int64_t lda;
  T* b;
  int64_t ldb;

  bool left = orvo::upper(side) == 'L';
  bool plain = orvo::upper(transa) == 'N';
  bool upper = (orvo::upper(uplo) == 'U') == plain;  // op(A)
  /// Whether blocks of B contribute to those behind them, as the rows do in op(A) B with op(A) lower. Otherwise to
  /// those before.
  bool forward = left != upper;

  range order() const { return {0, left ? m : n}; }
  T* block(int64_t i) const { return left ? b + i : b + i * ldb; }

  void call_openblas(range r, T alpha) const {
    const int64_t rows = left ? r.size() : m, columns = left ? n : r.size();
    routine(&side, &uplo, &transa, &diag, &rows, &columns, &alpha, a + r.first * (lda + 1), &lda, block(r.first), &ldb);
  }
  /// B(to) = alpha op(A)(to, from) B(from) + beta B(to), or alpha B(from) op(A)(from, to) + beta B(to)
  void update(range to, range from, T alpha, T beta) const {
    const range r = left ? to : from, s = left ? from : to;
    const T* const rectangle = plain ? a + r.first + s.first * lda : a + s.first + r.first * lda;
    if (updates_vector()) {
      const char transposed = plain ? 'T' : 'N';  // op(A)^T, for a row of B
      const int64_t rows = plain ? r.size() : s.size(), columns = plain ? s.size() : r.size(), inc = left ? 1 : ldb;
      orvo_blas_xgemv(left ? transa : transposed, rows, columns, alpha, rectangle, lda, block(from.first), inc, beta,
                      block(to.first), inc);
    } else if (left) {
      orvo_blas_xgemm(transa, 'N', to.size(), n, from.size(), alpha, rectangle, lda, block(from.first), ldb, beta,
                      block(to.first), ldb);
    } else {
      orvo_blas_xgemm('N', transa, m, to.size(), from.size(), alpha, block(from.first), ldb, rectangle, lda, beta,
                      block(to.first), ldb);
    }
  }

  /// Divides by the diagonal where it has no reciprocals.
  void solve(range r, T alpha) const {
    if (has_reciprocals(r)) return solve_with_reciprocals(r, alpha);
    if (r.size() == 1) return divide(r.first, alpha);
    const auto [from, to] = halves(r, 1);
    solve(from, alpha);
    update(to, from, T(-1), alpha);
    solve(to, T(1));
  }
  void solve_with_reciprocals(range r, T alpha) const {
    if (r.size() <= solved_at_once) return forward ? substitute<true>(r, alpha) : substitute<false>(r, alpha);
    if (openblas_solves<T>(r.size())) return call_openblas(r, alpha);
    const auto [from, to] = halves(r, r.size() < 64 ? solved_at_once : 32);
    solve_with_reciprocals(from, alpha);
    if (left && n == 1 && r.size() < 64)
      subtract_from_column(to, from, alpha);
    else
      update(to, from, T(-1), alpha);
    solve_with_reciprocals(to, T(1));
  }
  void multiply(range r, T alpha) const {
    constexpr int64_t smallest = 32;
    if (r.size() <= smallest) return call_openblas(r, alpha);
    const auto [from, to] = halves(r, smallest);
    multiply(to, alpha);
    update(to, from, alpha, T(1));
    multiply(from, alpha);
  }

 private:
  /// The half that contributes to the other, and the other
  std::pair<range, range> halves(range r, int64_t unit) const {
    const int64_t middle = r.first + orvo::round_up(r.size() / 2, unit);
    const range head{r.first, middle}, tail{middle, r.last};
    return forward ? std::pair{head, tail} : std::pair{tail, head};
  }

  /// Whether the diagonal can be inverted: reciprocals of subnormal numbers overflow.
  bool has_reciprocals(range r) const {
    if (orvo::upper(diag) == 'U') return true;
    constexpr auto normal = std::numeric_limits<orvo::real_of<T>>::min();
    auto least = normal;
    for (int64_t i = r.first; i < r.last; ++i) {
      const T x = a[i * (lda + 1)];
      least = std::min(least, std::abs(std::real(x)) + std::abs(std::imag(x)));
    }
    return least == normal;
  }
  /// update(to, from, -1, beta) for a single column and few unknowns, where a call takes longer than the product
  void subtract_from_column(range to, range from, T beta) const {
    constexpr int64_t size = pack<T>::size;
    const T* const x = block(from.first);
    T* y = block(to.first);
    if (beta != T(1))
      for (int64_t i = 0; i < to.size(); ++i) y[i] = beta * y[i];

    if (plain) {
      const T* rows = a + to.first + from.first * lda;
      int64_t i = 0;
      for (; i + size <= to.size(); i += size) {
        pack<T> rest = pack<T>::load(y + i);
        for (int64_t j = 0; j < from.size(); ++j)
          rest = multiply_add(-x[j], pack<T>::load_once(rows + i + j * lda), rest);
        rest.store(y + i);
      }
      for (; i < to.size(); ++i)
        for (int64_t j = 0; j < from.size(); ++j) y[i] = multiply_add(-x[j], rows[i + j * lda], y[i]);
      return;
    }
    const bool conjugated = orvo::upper(transa) == 'C';
    for (int64_t i = 0; i < to.size(); ++i) {
      const T* const column = a + from.first + (to.first + i) * lda;
      pack<T> sums{};
      int64_t j = 0;
      for (; j + size <= from.size(); j += size) {
        const pack<T> factors = pack<T>::load(column + j);
        sums = multiply_add(conjugated ? conjugate(factors) : factors, pack<T>::load(x + j), sums);
      }
      T sum(0);
      for (int64_t k = 0; k < size; ++k) sum += sums[k];
      for (; j < from.size(); ++j) sum += (conjugated ? orvo::conjugate(column[j]) : column[j]) * x[j];
      y[i] -= sum;
    }
  }
  /// Unknown i, when it is the only one left in its equation
  void divide(int64_t i, T alpha) const {
    const T divisor = element(a + i * (lda + 1), 0, 0);
    T* x = block(i);
    for (int64_t systems = left ? n : m; systems > 0; --systems, x += left ? ldb : 1)
      *x = (alpha == T(1) ? *x : alpha * *x) / divisor;
  }

  /// The solve with up to eight unknowns, eliminated from the first to the last or back
  template <bool ascending, int count = solved_at_once>
  void substitute(range r, T alpha) const {
    if constexpr (count > 1)
      if (r.size() < count) return substitute<ascending, count - 1>(r, alpha);

    const auto place = [](int i) { return ascending ? i : count - 1 - i; };
    small_triangle<T, count> triangle;
    triangle.unit = orvo::upper(diag) == 'U';
    const T* const corner = a + r.first * (lda + 1);
    for (int j = 0; j < count; ++j) {
      triangle.reciprocal[j] = triangle.unit ? T(1) : T(1) / element(corner, place(j), place(j));
      for (int i = j + 1; i < count; ++i) triangle.factor[j][i] = element(corner, place(i), place(j));
    }

    constexpr int64_t size = pack<T>::size;
    const int64_t systems = left ? n : m, to_next = left ? ldb : 1, to_unknown = left ? 1 : ldb;
    T* at = block(r.first);
    int64_t done = 0;
    for (; done + size <= systems; done += size, at += size * to_next) {
      pack<T> x[count];
      load(at, x);
      pack<T> y[count];
#pragma GCC unroll 8
      for (int i = 0; i < count; ++i) y[i] = alpha == T(1) ? x[place(i)] : alpha * x[place(i)];
      triangle.eliminate(y);
#pragma GCC unroll 8
      for (int i = 0; i < count; ++i) x[place(i)] = y[i];
      store(x, at);
    }
    for (; done < systems; ++done, at += to_next) {
      T x[count];
      for (int i = 0; i < count; ++i) {
        const T value = at[place(i) * to_unknown];
        x[i] = alpha == T(1) ? value : alpha * value;
      }
      triangle.eliminate(x);
      for (int i = 0; i < count; ++i) at[place(i) * to_unknown] = x[i];
    }
  }

  /// Whether B is a single system, and gemv the faster product. It has no letter for conj(A) x.
  bool updates_vector() const {
    const bool known = left || !orvo::is_complex<T> || orvo::upper(transa) != 'C';
    return (left ? n : m) == 1 && known && !small_products_are_fast<T>();
  }

  /// What unknown j contributes to the equation of unknown i, for places in the block at `corner`
  [[gnu::always_inline]] T element(const T* corner, int64_t i, int64_t j) const {
    const T value = left == plain ? corner[i + j * lda] : corner[j + i * lda];
    return orvo::upper(transa) == 'C' ? orvo::conjugate(value) : value;
  }

  /// Place i of neighbouring systems, which on the left lie in squares of one system a column; a number of unknowns
  /// that doesn't fill squares is picked up one by one.
  int64_t offset(int64_t i) const {
    constexpr int64_t size = pack<T>::size;
    return left ? i / size * size + i % size * ldb : i * ldb;
  }
  template <int count>
  void load(const T* from, pack<T> (&x)[count]) const {
    if (left && count % pack<T>::size != 0) {
#pragma GCC unroll 8
      for (int i = 0; i < count; ++i) x[i] = pack<T>::of([&](int64_t system) { return from[i + system * ldb]; });
      return;
    }
#pragma GCC unroll 8
    for (int i = 0; i < count; ++i) x[i] = pack<T>::load(from + offset(i));
    if (left) transpose_squares(x);
  }
  template <int count>
  void store(pack<T> (&x)[count], T* to) const {
    if (left && count % pack<T>::size != 0) {
#pragma GCC unroll 8
      for (int i = 0; i < count; ++i)
#pragma GCC unroll 8
        for (int system = 0; system < pack<T>::size; ++system) to[i + system * ldb] = x[i][system];
      return;
    }
    if (left) transpose_squares(x);
#pragma GCC unroll 8
    for (int i = 0; i < count; ++i) x[i].store(to + offset(i));
  }
  template <int count>
  static void transpose_squares(pack<T> (&x)[count]) {
    constexpr int size = pack<T>::size;
    if constexpr (count % size == 0)
#pragma GCC unroll 8
      for (int first = 0; first < count; first += size) {
        orvo::lanes<orvo::real_of<T>> square[size];
#pragma GCC unroll 8
        for (int i = 0; i < size; ++i) square[i] = x[first + i].v;
        orvo::transpose_registers<T>(square);
#pragma GCC unroll 8
        for (int i = 0; i < size; ++i) x[first + i].v = square[i];
      }
  }
};

/// Either operation. B is taken in strips that stay in the cache through all levels.
template <class T>
void by_halves(bool solves, char side, char uplo, char transa, char diag, int64_t m, int64_t n, T alpha, const T* a,
               int64_t lda, T* b, int64_t ldb) {
  constexpr int64_t narrowest_strip = 256;
  const auto routine = solves ? orvo::blas_routines<T>::trsm : orvo::blas_routines<T>::trmm;
  const triangular_call<T> call{routine, side, uplo, orvo::known_trans(transa), diag, m, n, a, lda, b, ldb};
  if (std::min(m, n) <= 0 || alpha == T(0) || orvo::refused_by_trmm(side, uplo, transa, diag, m, n, lda, ldb))
    return call.call_openblas(call.order(), alpha);
  orvo::in_blocks({0, call.left ? n : m}, std::max(narrowest_strip, call.order().size()), [&](range systems) {
    triangular_call<T> strip = call;
    (call.left ? strip.n : strip.m) = systems.size();
    strip.b += systems.first * (call.left ? ldb : 1);
    solves ? strip.solve(call.order(), alpha) : strip.multiply(call.order(), alpha);
  });
}

}  // namespace

template <class T>
void orvo_blas_xtrmm(char side, char uplo, char transa, char diag, int64_t m, int64_t n, T alpha, const T* a,
                     int64_t lda, T* b, int64_t ldb) {
  by_halves(false, side, uplo, transa, diag, m, n, alpha, a, lda, b, ldb);
}

template <class T>
void orvo_blas_xtrsm(char side, char uplo, char transa, char diag, int64_t m, int64_t n, T alpha, const T* a,
                     int64_t lda, T* b, int64_t ldb) {
  by_halves(true, side, uplo, transa, diag, m, n, alpha, a, lda, b, ldb);
}

#define INSTANTIATE(p, T)                                                                                     \
  template void orvo_blas_xtrmm(char, char, char, char, int64_t, int64_t, T, const T*, int64_t, T*, int64_t); \
  template void orvo_blas_xtrsm(char, char, char, char, int64_t, int64_t, T, const T*, int64_t, T*, int64_t);
ORVO_FOR_EACH_PRECISION(INSTANTIATE)
