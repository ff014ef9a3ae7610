// Transforms against a plain DFT in long double. Spectra are packed here by code of their own: a round trip would hide
// a wrong layout.
#pragma once

#include <gtest/gtest.h>

#include <algorithm>
#include <map>
#include <memory>
#include <numbers>
#include <random>
#include <vector>

#include "orvo/fft.h"

namespace orvo::test {

using exact = std::complex<long double>;
using lengths = std::vector<int64_t>;
using prepared_fft = std::unique_ptr<orvo_fft, decltype(&orvo_fft_free)>;

// Computes what a transform must give and checks a run against it. A random signal and its plain
// DFT are kept for each shape; image turns such dense values into a list of places in the caller's
// layout, and fft_case fills its input from one list and compares the output with another. Places
// outside the lists hold a marker that shows stray writes. A case must have been run before
// is_right is asked, and may be run again, since its arrays are filled afresh.
inline int64_t product(const lengths& shape) {
  int64_t points = 1;
  for (const int64_t n : shape) points *= n;
  return points;
}

/// Dense transforms, one after the other, of numbers that single precision holds exactly
inline std::vector<exact> random_signal(int64_t size, bool real) {
  // Seeded by the size, so a failure repeats with the same numbers.
  std::mt19937 random(size);
  std::uniform_real_distribution<float> uniform(-1, 1);
  std::vector<exact> x(size);
  // A braced list is evaluated from left to right, so the real part is drawn first with any
  // compiler.
  for (exact& value : x) value = {uniform(random), real ? 0 : uniform(random)};
  return x;
}

// Transforms one dimension after the other, the first being the densest. Nothing is scaled:
// forward and then backward gives the signal times the number of points.
inline std::vector<exact> plain_dft(std::vector<exact> x, const lengths& shape, bool backward) {
  int64_t stride = 1;
  for (const int64_t n : shape) {
    std::vector<exact> roots(n), y(x.size());
    for (int64_t k = 0; k < n; ++k)
      roots[k] = std::polar(1.0L, (backward ? 2 : -2) * std::numbers::pi_v<long double> * k / n);
    for (int64_t i = 0; i < std::ssize(x); ++i) {
      // The index along this dimension. For shape {2, 7} in the second pass, i = 5 gives 5 / 2 % 7
      // = 2, and its line starts at 5 - 2 * 2 = 1.
      const int64_t k = i / stride % n;
      exact sum = 0;
      for (int64_t j = 0, power = 0; j < n; ++j) {
        sum += x[i + (j - k) * stride] * roots[power];
        // Keeps power at j * k modulo n without a large product. For n = 7 and k = 5 it goes 0, 5,
        // and then 5 + (5 - 7) = 3, which is 10 modulo 7.
        power += power + k < n ? k : k - n;
      }
      y[i] = sum;
    }
    x = y;
    stride *= n;
  }
  return x;
}

template <class R>
double tolerance(int64_t points) {
  // Adding one keeps the bound above zero for a single point, where it is 4 epsilon.
  return 4 * std::numeric_limits<R>::epsilon() * std::log2(points + 1.0);
}

inline orvo_fft_problem problem_of(orvo_fft_kind kind, const lengths& shape, int64_t count = 1) {
  // Zeros stand for a forward transform, out of place, in double precision, with dense layouts and
  // a scale of one.
  orvo_fft_problem p{};
  p.kind = kind;
  p.rank = static_cast<int>(shape.size());
  std::ranges::copy(shape, p.length);
  p.count = count;
  return p;
}

/// Elements of one side along a dimension, in a dense array
inline int64_t room(const orvo_fft_problem& p, bool spectrum, int d) {
  const int64_t n = p.length[d];
  // A spectrum row is counted in complex numbers, a signal row in reals. In place they must take
  // the same memory: n = 7 gives 4 complex numbers, or 7 / 2 * 2 + 2 = 8 reals.
  if (p.kind == ORVO_FFT_REAL && d == 0) return spectrum ? n / 2 + 1 : p.in_place ? n / 2 * 2 + 2 : n;
  return p.kind == ORVO_FFT_PACKED_PADDED && (spectrum || p.in_place) ? n + 2 : n;
}

/// Which real of an array holds what
class image {
 public:
  struct entry {
    // Counted in reals, also where the layout counts complex numbers.
    int64_t place;
    long double value;
    bool redundant;  // a zero that is written but must not be read
  };
  std::vector<entry> entries;

  image(const orvo_fft_problem& p, orvo_fft_layout layout, bool spectrum, const std::vector<exact>& values)
      : p_(p), layout_(layout), values_(values) {
    // Strides of the dense values: {6, 4} gives 1, 6 and 24, the last being the step from one
    // transform to the next.
    for (int d = 0; d < p.rank; ++d) dense_[d + 1] = dense_[d] * p.length[d];
    if (layout.stride[0] == 0) {
      // A first stride of zero means dense. Each stride takes the distance so far, which then
      // grows by the room: a real transform's spectrum of {8, 3} gets strides 1 and 5 and distance
      // 15.
      layout_.distance = 1;
      for (int d = 0; d < p.rank; ++d)
        layout_.stride[d] = std::exchange(layout_.distance, layout_.distance * room(p, spectrum, d));
    }
    for (int64_t t = 0; t < p.count; ++t) {
      const int64_t place = t * layout_.distance, index = t * dense_[p.rank];
      if (p.kind == ORVO_FFT_COMPLEX || (spectrum && p.kind == ORVO_FFT_REAL))
        interleave(place, index);
      else if (spectrum)
        pack(0, place, index);
      else
        for_all(0, place, index, [&](int64_t at, int64_t i) { entries.push_back({at, values_[i].real(), false}); });
    }
  }

  // One past the highest place, gaps included. There must be at least one entry.
  int64_t size() const { return std::ranges::max(entries, {}, &entry::place).place + 1; }

 private:
  /// Visits all indices of the dimensions from d on.
  template <class Visit>
  void for_all(int d, int64_t place, int64_t index, Visit&& visit) {
    if (d == p_.rank) return visit(place, index);
    for (int64_t k = 0; k < p_.length[d]; ++k)
      for_all(d + 1, place + k * layout_.stride[d], index + k * dense_[d], visit);
  }

  void interleave(int64_t place, int64_t index) {
    const int64_t n = p_.length[0];
    const bool halved = p_.kind == ORVO_FFT_REAL;
    for_all(0, place, index, [&](int64_t at, int64_t i) {
      // The rest of the row is the conjugate of what is kept: n = 7 keeps 0 to 3.
      if (halved && i % n > n / 2) return;
      entries.push_back({2 * at, values_[i].real(), false});
      // In one dimension the values at 0 and, for even n, at n / 2 are real. With more dimensions
      // they are not in general, so their imaginary parts count.
      entries.push_back({2 * at + 1, values_[i].imag(), halved && p_.rank == 1 && 2 * (i % n) % n == 0});
    });
  }

  // Index 0 and, for even n, n / 2 are their own mirror images, so there the later dimensions are
  // packed in turn. An index between them gets its real and imaginary parts side by side along
  // this dimension, for all indices of the later ones; its mirror image is left out, being the
  // conjugate.
  void pack(int d, int64_t place, int64_t index) {
    if (d == p_.rank) return entries.push_back({place, values_[index].real(), false});
    const int64_t n = p_.length[d], stride = layout_.stride[d];
    // For n = 6 the line in order is R0 R1 I1 R2 I2 R3, with ends first R0 R3 R1 I1 R2 I2, and
    // padded R0 0 R1 I1 R2 I2 R3 0. An odd length has no middle, so ends first is then the same as
    // in order.
    const bool padded = p_.kind == ORVO_FFT_PACKED_PADDED,
               middle_first = p_.kind == ORVO_FFT_PACKED_ENDS_FIRST && n % 2 == 0;
    pack(d + 1, place, index);
    if (n % 2 == 0) pack(d + 1, place + stride * (padded ? n : middle_first ? 1 : n - 1), index + n / 2 * dense_[d]);
    for_all(d + 1, place, index, [&](int64_t at, int64_t i) {
      for (int64_t k = 1; 2 * k < n; ++k) {
        const int64_t first = at + stride * (padded || middle_first ? 2 * k : 2 * k - 1);
        entries.push_back({first, values_[i + k * dense_[d]].real(), false});
        entries.push_back({first + stride, values_[i + k * dense_[d]].imag(), false});
      }
      if (!padded || (d > 0 && n == 1)) return;
      entries.push_back({at + stride, 0, true});
      entries.push_back({at + stride * (n + 1), 0, true});
    });
  }

  const orvo_fft_problem& p_;
  orvo_fft_layout layout_;
  const std::vector<exact>& values_;
  int64_t dense_[9] = {1};
};

/// A signal and its transform, computed once for each shape
inline const std::pair<std::vector<exact>, std::vector<exact>>& signal_and_spectrum(const lengths& shape, int64_t count,
                                                                                    bool real) {
  static std::map<std::tuple<lengths, int64_t, bool>, std::pair<std::vector<exact>, std::vector<exact>>> known;
  // Map entries do not move when others are added, so the returned reference stays good.
  auto& both = known[{shape, count, real}];
  if (both.first.empty()) {
    both.first = random_signal(product(shape) * count, real);
    // The batch acts as one more dimension that is not summed over.
    both.second = plain_dft(both.first, shape, false);
  }
  return both;
}

/// The arrays of one problem, and what must come of them
template <class R>
class fft_case {
 public:
  /// `shift` moves the arrays off their alignment.
  explicit fft_case(const orvo_fft_problem& p, int64_t shift = 0) : p_(p), shift_(shift) {
    const lengths shape(p.length, p.length + p.rank);
    const auto& [signal, spectrum] = signal_and_spectrum(shape, p.count, p.kind != ORVO_FFT_COMPLEX);
    const image input(p, p.in, p.backward, p.backward ? spectrum : signal);
    const image output(p, p.out, !p.backward, p.backward ? signal : spectrum);
    points_ = product(shape);
    // Backward, the spectrum leads to the signal times the points: 8 points at scale 0.375 give a
    // factor of 3.
    factor_ = (p.scale == 0 ? 1 : p.scale) * static_cast<double>(p.backward ? points_ : 1);
    expected_ = output.entries;
    original_.assign(shift + (p.in_place ? std::max(input.size(), output.size()) : input.size()), gap);
    // A transform that reads a redundant zero meets a 7 and goes wrong visibly.
    for (const auto& e : input.entries) original_[shift + e.place] = e.redundant ? R(7) : static_cast<R>(e.value);
    if (!p.in_place) out_.resize(shift + output.size());
  }

  /// Calls transform(in, out) on fresh arrays.
  template <class Transform>
  auto apply(Transform&& transform) {
    in_ = original_;
    std::ranges::fill(out_, gap);
    return transform(in_.data() + shift_, (p_.in_place ? in_ : out_).data() + shift_);
  }
  orvo_fft_status run(const orvo_fft* fft) {
    return apply([&](R* in, R* out) { return orvo_fft_run(fft, in, out); });
  }
  orvo_fft_status prepare_and_run() {
    orvo_fft* fft;
    const orvo_fft_status status = orvo_fft_prepare(&p_, &fft);
    // The temporary owner frees the plan only after the run has returned its status.
    return status == ORVO_FFT_OK ? run(prepared_fft(fft, orvo_fft_free).get()) : status;
  }

  testing::AssertionResult is_right() const {
    std::vector<R> result = p_.in_place ? in_ : out_;
    long double error = 0, norm = 0;
    for (const auto& e : expected_) {
      // Puts the marker back where a value was expected, so that what still differs from it below
      // is a stray write.
      const long double difference = std::exchange(result[shift_ + e.place], gap) - factor_ * e.value;
      error += difference * difference;
      norm += factor_ * e.value * factor_ * e.value;
    }
    // Written as a negation so that NaN fails too.
    if (!(std::sqrt(error / norm) <= tolerance<R>(points_))) return failure() << "error " << std::sqrt(error / norm);
    if (!p_.in_place && in_ != original_) return failure() << "the input was written";
    // In place, what the input occupied may be overwritten freely; only places that held the
    // marker at the start must still hold it.
    for (size_t i = 0; i < result.size(); ++i)
      if (result[i] != gap && (!p_.in_place || original_[i] == gap)) return failure() << "gap " << i << " was written";
    return testing::AssertionSuccess();
  }

 private:
  testing::AssertionResult failure() const {
    return testing::AssertionFailure() << "kind " << p_.kind << (p_.single ? " single" : " double")
                                       << (p_.backward ? " backward" : " forward") << (p_.in_place ? " in place " : " ")
                                       << p_.count << " of "
                                       << testing::PrintToString(lengths(p_.length, p_.length + p_.rank))
                                       << " at stride " << p_.in.stride[0] << ": ";
  }

  // Whole and small enough to be exact in single precision, as it is compared with ==.
  static constexpr R gap = 12345;
  orvo_fft_problem p_;
  int64_t shift_, points_;
  long double factor_;
  std::vector<image::entry> expected_;
  std::vector<R> original_, in_, out_;
};

}  // namespace orvo::test
