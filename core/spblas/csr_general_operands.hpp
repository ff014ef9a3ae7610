// What the loops behind multiply_general_rows share.
#pragma once

#include <array>

#include "core/spblas/csr.hpp"
#include "core/streaming.hpp"

namespace orvo::spblas {

/// x, of which the compiler forgets how it came about. Else GCC steps a copy for every use through the loops around,
/// and runs out of registers.
template <class Word>
[[gnu::always_inline]] inline Word opaque(Word x) {
  asm("" : "+r"(x));
  return x;
}

/// Passed by value, so that a store to C is known to change none of it.
template <class T, class I>
struct general_operands {
  orvo_spblas_csr_arrays<T, I> a;
  bool conj;
  T alpha, beta;
  dense<const T> b;
  dense<T> c;
  bool stream;
  const T* b_from_base = b.data - a.base * b.row_step;  // for indices as they are stored

  T value(int64_t p) const { return conj ? conjugate(a.val[p]) : a.val[p]; }
  pack<T> values(pack<T> stored) const { return conj ? conjugate(stored) : stored; }
  general_operands from_column(int64_t j) const {
    return {a, conj, alpha, beta, b.from_column(j), c.from_column(j), stream};
  }

  /// to = alpha sum + beta to, for neighbouring packs
  template <int packs>
  [[gnu::always_inline]] void store(const pack<T> (&sum)[packs], T* to) const {
    if (!stream) return store_cached(sum, to);
    stream_packs<packs>(
        to, [&](int q) __attribute__((always_inline)) { return multiply_add(alpha, sum[q], pack<T>{}); });
  }
  /// The same for some of their elements; the others aren't touched.
  template <int packs>
  void store_some(const pack<T> (&sum)[packs], T* to, range some) const {
    constexpr int64_t count = packs * pack<T>::size;
    T out[count];
    if (beta != T(0))
      for (int64_t k = 0; k < count; ++k) out[k] = some.holds(k) ? to[k] : T(0);
    store_cached(sum, out);
    for (int64_t k = 0; k < count; ++k)
      if (some.holds(k)) to[k] = out[k];
  }

 private:
  /// No two products meet in one addition, where the compiler might fuse either.
  template <int packs>
  [[gnu::always_inline]] void store_cached(const pack<T> (&sum)[packs], T* to) const {
    for (int q = 0; q < packs; ++q, to += pack<T>::size)
      multiply_add(alpha, sum[q], beta == T(0) ? pack<T>{} : multiply_add(beta, pack<T>::load(to), pack<T>{}))
          .store(to);
  }
};

/// The diagonals along which some rows enter new parts of B, going by the one in their middle. Most matrices have their
/// entries in a few bands; what lies shortly before the edge of one is in the cache already.
class fronts {
 public:
  static constexpr int most = 3;  // the planes of a grid

  template <class T, class I>
  fronts(const orvo_spblas_csr_arrays<T, I>& a, range rows) {
    if (rows.size() < 8) return;
    const int64_t middle = rows.first + rows.size() / 2;
    const range row = a.row(middle);
    for (int64_t p = row.last - 1; p >= std::max(row.first, row.last - 128) && count_ < most; --p)
      if (count_ == 0 || std::abs(distances_[count_ - 1] - (a.column(p) - middle)) > 2048)
        distances_[count_++] = a.column(p) - middle;
  }
  /// From a row of B to the fronts of the row `ahead` of it, with rows `step` apart. A fixed number of them is cheaper
  /// than a loop; the missing ones are zero.
  std::array<ptrdiff_t, most> offsets(int64_t ahead, ptrdiff_t step) const {
    std::array<ptrdiff_t, most> all{};
    for (int k = 0; k < most; ++k) all[k] = k < count_ ? (distances_[k] + ahead) * step : 0;
    return all;
  }

 private:
  int64_t distances_[most], count_ = 0;
};

/// For B and C that lie by columns
template <class T, class I>
void multiply_in_tiles(const general_operands<T, I>& o, range rows, int64_t n);

}  // namespace orvo::spblas
