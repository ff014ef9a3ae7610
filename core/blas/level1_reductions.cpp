// The kernels that reduce vectors to one value.
#include <algorithm>
#include <cmath>
#include <functional>

#include "core/blas/level1.hpp"
#include "core/blas/openblas.hpp"
#include "core/range.hpp"
#include "core/registers.hpp"
#include "core/vector_part.hpp"

using namespace orvo;

namespace {

/// Element i of a vector in its logical order
template <class T>
struct strided {
  const T* at;
  int64_t inc;
  strided(int64_t n, const T* x, int64_t incx) : at(first_element(x, n, incx)), inc(incx) {}
  const T& operator[](int64_t i) const { return at[i * inc]; }
};

// --- sums
// Each takes registers of real numbers from contiguous vectors, and says what a single element adds; R is the type that
// it adds up in.

/// The totals of the lanes of even and of odd number
template <class R>
std::pair<R, R> even_odd(lanes<R> x) {
  R even = 0, odd = 0;
  for (int64_t k = 0; k < lane_count<R>; k += 2) {
    even += x[k];
    odd += x[k + 1];
  }
  return {even, odd};
}

/// The sum of x y, or of conj(x) y
template <class R, class T, bool conjugate_x = false>
struct products {
  using real = R;
  using value_type = std::conditional_t<is_complex<T>, T, R>;
  lanes<R> direct, crossed;  // of complex numbers: (re re, im im) and (re im, im re)

  static value_type of(T x, T y) { return value_type(conjugate_x ? conjugate(x) : x) * value_type(y); }
  void add(lanes<R> x, lanes<R> y) {
    direct += x * y;
    if constexpr (is_complex<T>) crossed += x * exchange_parts<R>(y);
  }
  friend products operator+(products x, products y) { return {x.direct + y.direct, x.crossed + y.crossed}; }
  value_type value() const {
    const auto [re_re, im_im] = even_odd<R>(direct);
    if constexpr (is_complex<T>) {
      const auto [re_im, im_re] = even_odd<R>(crossed);
      return conjugate_x ? T(re_re + im_im, re_im - im_re) : T(re_re - im_im, re_im + im_re);
    } else {
      return re_re + im_im;
    }
  }
};

/// The sum of Term::of(x), for complex numbers of those of both parts
template <class R, class T, class Term>
struct terms {
  using real = R;
  using value_type = R;
  lanes<R> sum;

  static R of(T x) {
    if constexpr (is_complex<T>)
      return Term::of(R{x.real()}) + Term::of(R{x.imag()});
    else
      return Term::of(R{x});
  }
  void add(lanes<R> x) { sum += Term::of(x); }
  friend terms operator+(terms x, terms y) { return {x.sum + y.sum}; }
  R value() const {
    const auto [even, odd] = even_odd<R>(sum);
    return even + odd;
  }
};

template <class R>
struct magnitude_term {
  static R of(R x) { return std::abs(x); }
  static lanes<R> of(lanes<R> x) { return absolute<R>(x); }
};

/// Squares of numbers scaled by 2^(600 power)
template <int power>
struct square_term {
  static constexpr double scale = power < 0 ? 0x1p-600 : power > 0 ? 0x1p600 : 1;
  static auto of(auto x) { return scale * x * (scale * x); }
};

/// `count` sums that take turns, so that none waits for its own last addition. A tree of single ones and not an array,
/// which would stay in memory.
template <int count, class Sum>
struct turns {
  turns<count / 2, Sum> left, right;
  void add(int64_t i, int64_t width, const auto& add_to) {
    left.add(i, width, add_to);
    right.add(i + count / 2 * width, width, add_to);
  }
  Sum total() const { return left.total() + right.total(); }
};
template <class Sum>
struct turns<1, Sum> {
  Sum sum = {};
  void add(int64_t i, int64_t, const auto& add_to) { add_to(sum, i); }
  Sum total() const { return sum; }
};

/// The sum from element i on, as far as `count` times `width` elements are left; add_to(sum, i) adds `width` of them.
template <int count, class Sum>
Sum sum_in_turns(int64_t& i, int64_t last, int64_t width, const auto& add_to) {
  turns<count, Sum> sums;
  for (; i + count * width <= last; i += count * width) sums.add(i, width, add_to);
  return sums.total();
}

/// A sum in registers and one of single elements
template <class Sum>
struct subtotal {
  Sum registers;
  typename Sum::value_type single;
  void add(const subtotal& other) {
    registers = registers + other.registers;
    single += other.single;
  }
  auto value() const { return single + registers.value(); }
};

/// Sums elements first .. last - 1.
template <class Sum, class... T>
subtotal<Sum> sum_range(int64_t first, int64_t last, strided<T>... x) {
  using R = typename Sum::real;
  using single = typename Sum::value_type;
  subtotal<Sum> total = {};
  int64_t i = first;
  if (const bool contiguous = (... && (x.inc == 1)); contiguous) {
    constexpr int64_t width = std::min({lane_count<R> / (is_complex<T> ? 2 : 1)...});
    const auto add = [=](Sum& sum, int64_t at) {
      sum.add(load_lanes<R>(reinterpret_cast<const real_of<T>*>(x.at + at))...);
    };
    constexpr int count = sizeof...(T) == 1 ? 8 : 4;  // an addition follows on one load or on two
    total.registers = sum_in_turns<count, Sum>(i, last, width, add);
    total.registers = total.registers + sum_in_turns<1, Sum>(i, last, width, add);
  }
  if (i < last) {
    const auto add = [=](single& sum, int64_t at) { sum += Sum::of(x[at]...); };
    total.single = sum_in_turns<4, single>(i, last, 1, add);
    total.single += sum_in_turns<1, single>(i, last, 1, add);
  }
  return total;
}

// Adding up block by block keeps the rounding errors of long vectors small; a block of each vector stays in the first
// cache.
template <class T>
constexpr int64_t block = 16384 / sizeof(T);

template <class Sum, class... T>
auto sum_all(int64_t n, strided<T>... x) {
  subtotal<Sum> total = {};
  constexpr int64_t size = std::min({block<T>...});
  for (int64_t i = 0; i < n; i += size) total.add(sum_range<Sum>(i, std::min(i + size, n), x...));
  return total.value();
}

// --- extremes

/// The best of `best` and the magnitudes of n contiguous numbers, n a multiple of 4 registers
template <class T, class Better>
real_of<T> extreme(int64_t n, const T* x, real_of<T> best, Better better) {
  using R = real_of<T>;
  const auto* at = reinterpret_cast<const R*>(x);
  const auto* const end = reinterpret_cast<const R*>(x + n);
  lanes<R> found[4];
  for (auto& f : found) f = best - lanes<R>{};
  for (; at != end; at += 4 * lane_count<R>)
    for (int k = 0; k < 4; ++k) {
      lanes<R> m = absolute<R>(load_lanes<R>(at + k * lane_count<R>));
      if constexpr (is_complex<T>) m += exchange_parts<R>(m);
      found[k] = better(m, found[k]) ? m : found[k];
    }
  for (int k = 1; k < 4; ++k) found[0] = better(found[k], found[0]) ? found[k] : found[0];
  for (int64_t k = 0; k < lane_count<R>; ++k)
    if (const R m = found[0][k]; better(m, best)) best = m;
  return best;
}

/// The first of n elements with the magnitude m, which is better than `best` and the best of them: halves them while
/// there are more than `step`.
template <class T, class Better>
const T* find_extreme(int64_t n, const T* x, int64_t step, real_of<T> best, real_of<T> m, Better better) {
  while (n > step) {
    const int64_t half = n / 2 / step * step;
    if (extreme(half, x, best, better) == m)
      n = half;
    else {
      x += half;
      n -= half;
    }
  }
  return std::find_if(x, x + n, [=](T e) { return magnitude(e) == m; });
}

template <class T, class Better>
int64_t extreme_index(int64_t n, const T* x, int64_t incx, Better better) {
  if (n < 1 || incx < 1) return 0;
  real_of<T> best = magnitude(*x);
  int64_t index = 0, i = 0;
  if (incx == 1) {
    // Look for the element only in a block that has a better one.
    constexpr int64_t step = 4 * lane_count<real_of<T>> / (is_complex<T> ? 2 : 1);
    for (int64_t size; (size = std::min(n - i, block<T>) / step * step) > 0; i += size)
      if (const real_of<T> m = extreme(size, x + i, best, better); better(m, best)) {
        index = find_extreme(size, x + i, step, best, m, better) - x;
        best = m;
      }
  }
  for (; i < n; ++i)
    if (const real_of<T> m = magnitude(x[i * incx]); better(m, best)) {
      best = m;
      index = i;
    }
  return index + 1;
}

}  // namespace

template <class T>
T orvo_blas_xdot(int64_t n, const T* x, int64_t incx, const T* y, int64_t incy) {
  if constexpr (!is_complex<T>)
    if (incx == 1 && incy == 1) {  // OpenBLAS fills the widest registers
      T sum = 0;
      in_blocks({0, n}, block<T>, [&](range part) {
        const int64_t count = part.size();
        sum += blas_routines<T>::dot(&count, x + part.first, &incx, y + part.first, &incy);
      });
      return sum;
    }
  return sum_all<products<real_of<T>, T>>(n, strided(n, x, incx), strided(n, y, incy));
}

template <class T>
T orvo_blas_xdotc(int64_t n, const T* x, int64_t incx, const T* y, int64_t incy) {
  return sum_all<products<real_of<T>, T, true>>(n, strided(n, x, incx), strided(n, y, incy));
}

double orvo_blas_xdsdot(int64_t n, const float* x, int64_t incx, const float* y, int64_t incy) {
  return sum_all<products<double, float>>(n, strided(n, x, incx), strided(n, y, incy));
}

template <class T>
real_of<T> orvo_blas_xasum(int64_t n, const T* x, int64_t incx) {
  return incx < 1 ? 0 : sum_all<terms<real_of<T>, T, magnitude_term<real_of<T>>>>(n, strided(n, x, incx));
}

template <class T>
real_of<T> orvo_blas_xnrm2(int64_t n, const T* x, int64_t incx) {
  // A block whose squares leave the range of double is summed again, scaled.
  double small = 0, middle = 0, large = 0;
  for (int64_t i = 0; i < n; i += block<T>) {
    const auto sum_squares = [&]<int power>(std::integral_constant<int, power>) {
      return sum_range<terms<double, T, square_term<power>>>(i, std::min(i + block<T>, n), strided(n, x, incx)).value();
    };
    const double sum = sum_squares(std::integral_constant<int, 0>{});
    if (sum < 0x1p-900)
      small += sum_squares(std::integral_constant<int, 1>{});
    else if (sum < 0x1p960)
      middle += sum;
    else  // NaN too
      large += sum_squares(std::integral_constant<int, -1>{});
  }
  constexpr double scale = 0x1p600;
  const double norm = large != 0    ? std::sqrt(large + middle / scale / scale) * scale
                      : middle != 0 ? std::sqrt(middle + small / scale / scale)
                                    : std::sqrt(small) / scale;
  return static_cast<real_of<T>>(norm);
}

template <class T>
int64_t orvo_blas_xiamax(int64_t n, const T* x, int64_t incx) {
  return extreme_index(n, x, incx, std::greater<>{});
}

template <class T>
int64_t orvo_blas_xiamin(int64_t n, const T* x, int64_t incx) {
  return extreme_index(n, x, incx, std::less<>{});
}

#define INSTANTIATE(p, T)                                                    \
  template T orvo_blas_xdot(int64_t, const T*, int64_t, const T*, int64_t);  \
  template T orvo_blas_xdotc(int64_t, const T*, int64_t, const T*, int64_t); \
  template real_of<T> orvo_blas_xasum(int64_t, const T*, int64_t);           \
  template real_of<T> orvo_blas_xnrm2(int64_t, const T*, int64_t);           \
  template int64_t orvo_blas_xiamax(int64_t, const T*, int64_t);             \
  template int64_t orvo_blas_xiamin(int64_t, const T*, int64_t);
ORVO_FOR_EACH_PRECISION(INSTANTIATE)
