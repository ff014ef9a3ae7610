// A run of rotations is a chain: each takes up a line that the one before has left. A few registers of that line are
// carried through the whole run, so every element is read once and written once, also across the rows of a matrix.
#include "core/lapack/qz/rotations.hpp"

#include "core/lapack/routines.hpp"
#include "core/registers.hpp"

ORVO_LAPACK_COMPLEX_ROUTINE(lartg, void(T f, T g, orvo::real_of<T>* c, T* s, T* r))

namespace orvo {
namespace {

/// The elements of a line lie side by side.
template <class T>
struct adjacent {
  static constexpr int64_t inc = 1;
  pack<T> load(const T* x) const { return pack<T>::load(x); }
  void store(pack<T> values, T* x) const { values.store(x); }
};

/// They lie inc apart. With inc 0 a register is one element several times.
template <class T>
struct spaced {
  int64_t inc;
  typedef double two_doubles __attribute__((vector_size(16)));
  // In single precision both parts of a number move as one double.
  typedef std::conditional_t<sizeof(T) == 8, double, two_doubles> element
      __attribute__((aligned(alignof(T)), may_alias));

  pack<T> load(const T* x) const {
    const auto at = [&](int64_t k) { return *reinterpret_cast<const element*>(x + k * inc); };
    if constexpr (pack<T>::size == 1)
      return {at(0)};
    else if constexpr (sizeof(T) == 16)
      return {shuffle<0, 1, 2, 3>(at(0), at(1))};
    else if constexpr (pack<T>::size == 2)
      return {(lanes<float>)lanes<double>{at(0), at(1)}};
    else
      return {(lanes<float>)lanes<double>{at(0), at(1), at(2), at(3)}};
  }
  void store(pack<T> values, T* x) const {
    const auto put = [&](int64_t k, auto number) { *reinterpret_cast<element*>(x + k * inc) = number; };
    [&]<size_t... k>(std::index_sequence<k...>) {
      if constexpr (sizeof(T) == 8)
        (put(k, ((lanes<double>)values.v)[k]), ...);
      else
        (put(k, shuffle<2 * k, 2 * k + 1>(values.v, values.v)), ...);
    }
    (std::make_index_sequence<pack<T>::size>{});
  }
};

/// Rotation i is rot(line i, line i + 1, c, s), with the signs of the two parts of s changed as the use demands.
template <class T>
struct chain {
  const real_of<T>* c;
  const T* s;
  int64_t length, next_rotation, next_line;
  real_of<T> real_sign, imag_sign;

  /// Registers side by side hide the latency of each other's chains.
  template <int registers, class Access>
  void pass(T* line, Access access) const {
    const int64_t width = pack<T>::size * access.inc;
    pack<T> carried[registers];
#pragma GCC unroll 4
    for (int r = 0; r < registers; ++r) carried[r] = access.load(line + r * width);
    for (int64_t i = 0; i < length; ++i, line += next_line) {
      const real_of<T> cosine = c[i * next_rotation];
      const T sine(real_sign * s[i * next_rotation].real(), imag_sign * s[i * next_rotation].imag());
      const T back(-sine.real(), sine.imag());
#pragma GCC unroll 4
      for (int r = 0; r < registers; ++r) {
        const pack<T> x = carried[r], y = access.load(line + next_line + r * width);
        access.store(multiply_add(sine, y, cosine * x), line + r * width);
        carried[r] = multiply_add(back, x, cosine * y);
      }
    }
#pragma GCC unroll 4
    for (int r = 0; r < registers; ++r) access.store(carried[r], line + r * width);
  }
};

/// `line` is line 0, with `count` elements; line j begins j spacings further on.
template <class T, class Access>
void rotate(const rotation_run<T>& run, real_of<T> real_sign, real_of<T> imag_sign, T* line, int64_t spacing,
            int64_t count, Access access) {
  const int64_t length = run.steps.size();
  if (length <= 0) return;
  // Seen from the other end, a rotation has the sine -conj(s).
  const bool rising = run.order == step_order::rising;
  const chain<T> links =
      rising ? chain<T>{run.c, run.s, length, 1, spacing, real_sign, imag_sign}
             : chain<T>{run.c + length - 1, run.s + length - 1, length, -1, -spacing, -real_sign, imag_sign};
  line += (rising ? run.steps.first : run.steps.last) * spacing;

  constexpr int64_t size = pack<T>::size;
  int64_t i = 0;
  for (; i + 4 * size <= count; i += 4 * size) links.template pass<4>(line + i * access.inc, access);
  for (; i + 2 * size <= count; i += 2 * size) links.template pass<2>(line + i * access.inc, access);
  for (; i + size <= count; i += size) links.template pass<1>(line + i * access.inc, access);
  for (; i < count; ++i) links.template pass<1>(line + i * access.inc, spaced<T>{0});
}

}  // namespace

template <class T>
rotation_run<T> rotation_list<T>::eliminate(int64_t j, T& f, T& g) const {
  using R = real_of<T>;
  // Where products of two squares neither vanish nor overflow there is no need for lartg's scaling, which is slow.
  const auto safe = [](R square) {
    return square * square > safe_minimum<T> && square * square < 1 / safe_minimum<T> / 4;
  };
  const R f2 = f.real() * f.real() + f.imag() * f.imag();
  const R g2 = g.real() * g.real() + g.imag() * g.imag();
  R& cosine = c[j - origin];
  T& sine = s[j - origin];
  if (safe(f2) && safe(g2)) {
    cosine = std::sqrt(f2 / (f2 + g2));
    sine = std::conj(g) * (f / std::sqrt(f2 * (f2 + g2)));
    f /= cosine;
  } else {
    archive::lartg<T>(f, g, &cosine, &sine, &f);
  }
  g = 0;
  return run({j, j + 1});
}

template <class T>
void rotate_rows(const rotation_run<T>& run, const matrix_view<T>& a, range columns) {
  if (!columns.empty()) rotate(run, 1, 1, a.at(0, columns.first), 1, columns.size(), spaced<T>{a.ld});
}

template <class T>
void rotate_left_vectors(const rotation_run<T>& run, const matrix_view<T>& q, range rows) {
  if (!rows.empty()) rotate(run, 1, -1, q.at(rows.first, 0), q.ld, rows.size(), adjacent<T>{});
}

template <class T>
void rotate_columns(const rotation_run<T>& run, const matrix_view<T>& a, range rows) {
  if (!rows.empty()) rotate(run, -1, 1, a.at(rows.first, 0), a.ld, rows.size(), adjacent<T>{});
}

#define INSTANTIATE(p, T)                                                                  \
  template struct rotation_list<T>;                                                        \
  template void rotate_rows(const rotation_run<T>&, const matrix_view<T>&, range);         \
  template void rotate_left_vectors(const rotation_run<T>&, const matrix_view<T>&, range); \
  template void rotate_columns(const rotation_run<T>&, const matrix_view<T>&, range);
ORVO_FOR_EACH_COMPLEX(INSTANTIATE)

}  // namespace orvo
