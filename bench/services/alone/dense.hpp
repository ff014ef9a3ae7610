// How the dense calls are looked at: one line stands for a call of every order and precision.
#pragma once

#include <numeric>

#include "bench/services/alone/sweep.hpp"

namespace orvo::bench {

/// An exported routine for element type T
template <class T, class Routine>
struct member {
  const char* name;
  Routine* routine;
};
#define ORVO_MEMBER(T, room, name) \
  member<T, decltype(orvo_##room##_##name)> { #name, orvo_##room##_##name }
#define ORVO_REAL(room, name) ORVO_MEMBER(float, room, s##name), ORVO_MEMBER(double, room, d##name)
#define ORVO_COMPLEX(room, name) ORVO_MEMBER(orvo_complex8, room, c##name), ORVO_MEMBER(orvo_complex16, room, z##name)
#define ORVO_ALL(room, name) ORVO_REAL(room, name), ORVO_COMPLEX(room, name)

/// The matrix that a call reads or overwrites, with a diagonal that outweighs the rest. As a band it has `width`
/// diagonals on either side, in columns of 3 width + 1 elements.
enum class storage { full, packed_upper, packed_lower, band };
constexpr int64_t width = 8, band_rows = 3 * width + 1;

/// How far a matrix reaches: over the whole order, or over 4 or 20 rows or columns of it
enum class extent { whole, few, several };

template <class T>
struct operands {
  using R = real_of<T>;

  operands(int64_t order, storage s) : n(order), input(random_array<T>(std::max(n, band_rows) * n)) {
    for (int64_t i = 0; i < n; ++i) input[place_of_diagonal(s, i)] = T(R(2 * n));
    a = b = c = input;
    std::iota(pivots_in.begin(), pivots_in.end(), 1);
  }
  int64_t place_of_diagonal(storage s, int64_t i) const {
    switch (s) {
      case storage::packed_upper: return i * (i + 3) / 2;
      case storage::packed_lower: return i * (2 * n - i + 1) / 2;
      case storage::band: return 2 * width + i * band_rows;
      default: return i * (n + 1);
    }
  }
  const int64_t* size(extent e) const {
    if (e == extent::whole) return &n;
    return e == extent::few ? &few : &several;
  }
  void restore() {
    b = c = input;
    d = diagonal;
    e = off_diagonal;
  }

  const int64_t n, few = std::min<int64_t>(n, 4), several = std::min<int64_t>(n, 20), nb = std::min<int64_t>(n, 32),
                   lwork = 64 * n;
  const int64_t step = 1, kd = width, ldab = band_rows;
  const T one = 1, zero = 0, tiny = T(R(1e-12));
  const R real_one = 1, real_zero = 0, tol = 0;

  // Only read; tau_in belongs to reflectors that change next to nothing.
  std::vector<T> input, a, tau_in = std::vector<T>(n, T(R(1e-6))), ones = std::vector<T>(n, 1);
  std::vector<R> real_a = random_array<R>(n * n), rotations = std::vector<R>(2 * n * few, std::sqrt(R(0.5)));
  std::vector<R> diagonal = std::vector<R>(n, 1), off_diagonal = random_array<R>(n, 0.3);
  std::vector<int64_t> pivots_in = std::vector<int64_t>(n);

  // Overwritten; the first four are restored.
  std::vector<T> b, c;
  std::vector<R> d = diagonal, e = off_diagonal;
  std::vector<T> q = std::vector<T>(n * n), z = q, t = q, tau = std::vector<T>(n), taup = tau;
  std::vector<T> work = std::vector<T>(4 * n * n + 500 * n);
  std::vector<R> rwork = std::vector<R>(4 * n * n + 100 * n);
  std::vector<int64_t> pivots = pivots_in, iwork = std::vector<int64_t>(200 * n);
  int64_t info = 0;
};

/// The shapes of C where a square, symmetric, triangular or orthogonal, stands on one side of it
struct one_sided_shape {
  const char *suffix, *side;
  extent rows, columns;
  extent square() const { return *side == 'L' ? rows : columns; }
};
constexpr one_sided_shape one_sided[] = {{" L", "L", extent::whole, extent::whole},
                                         {" L few columns", "L", extent::whole, extent::few},
                                         {" L several columns", "L", extent::whole, extent::several},
                                         {" L few rows", "L", extent::few, extent::whole},
                                         {" R", "R", extent::whole, extent::whole},
                                         {" R few columns", "R", extent::whole, extent::few},
                                         {" R few rows", "R", extent::few, extent::whole}};

constexpr int64_t orders[] = {1,  2,  3,  4,   6,   8,   10,  12,  16,  20,  24,  28,  32,  40,  48,  56, 64,
                              72, 80, 90, 100, 112, 128, 144, 160, 176, 192, 200, 224, 240, 256, 280, 300};

/// Looks at call(routine, operands) for each member and order; a name is the routine's, the order and the `shape`.
class dense_calls {
 public:
  explicit dense_calls(sweep& s) : sweep_(s) {}

  /// Calls that may follow each other on the same data
  template <class Call, class... T, class... Routine>
  void again(const std::string& shape, Call call, member<T, Routine>... members) {
    (for_orders<T>(members.name, shape, storage::full, false, [=](operands<T>& o) { call(members.routine, o); }), ...);
  }
  /// Calls that find their input anew each time; copying it isn't timed.
  template <class Call, class... T, class... Routine>
  void anew(storage s, const std::string& shape, Call call, member<T, Routine>... members) {
    (for_orders<T>(members.name, shape, s, true, [=](operands<T>& o) { call(members.routine, o); }), ...);
  }

 private:
  /// Compiled once for each T: in line it would take most of the compiler's time.
  template <class T>
  [[gnu::noinline]] void for_orders(const char* routine, const std::string& shape, storage s, bool restored,
                                    const std::function<void(operands<T>&)>& call) {
    for (const int64_t n : orders) {
      const std::string name = std::string(routine) + " " + std::to_string(n) + shape;
      if (!sweep_.holds(name)) continue;
      operands<T> o(n, s);
      sweep_.look(name, [&] {
        if (restored) o.restore();
        return seconds([&] { call(o); });
      });
      if (o.info != 0) printf("%s fails with info %ld: its times mean nothing.\n", name.c_str(), o.info);
    }
  }
  sweep& sweep_;
};

}  // namespace orvo::bench
