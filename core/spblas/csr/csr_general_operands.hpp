// What the loops behind multiply_general_rows share.
//
// Short loops over sums are unrolled by pragma. With complex numbers GCC would do it too late to keep the sums in
// registers, and clear them with an instruction that waits for all streamed stores: several times as slow.
#pragma once

#include <array>

#include "core/spblas/csr/csr.hpp"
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

  /// alpha sum + beta old(), rounded the same wherever it is used
  template <class Old>
  [[gnu::always_inline]] pack<T> result(pack<T> sum, Old&& old) const {
    return multiply_add(alpha, sum, beta == T(0) ? pack<T>{} : multiply_add(beta, old(), pack<T>{}));
  }
  /// To neighbouring packs of C
  template <int packs>
  [[gnu::always_inline]] void store(const pack<T> (&sum)[packs], T* to) const {
    const auto scaled = [&](int q) __attribute__((always_inline)) { return multiply_add(alpha, sum[q], pack<T>{}); };
    if (stream) return stream_packs<packs>(to, scaled);
#pragma GCC unroll 4
    for (int q = 0; q < packs; ++q, to += pack<T>::size) result(sum[q], [&] { return pack<T>::load(to); }).store(to);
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

template <class T, class I>
void multiply_one_column(general_operands<T, I> o, range rows);
/// For B and C that lie by columns, at least two
template <class T, class I>
void multiply_in_tiles(const general_operands<T, I>& o, range rows, int64_t n);

}  // namespace orvo::spblas
