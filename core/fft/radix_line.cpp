// The plans of lines by radices: their factors, and the order of their steps.
#include "core/fft/radix_line.hpp"

#include <span>

#include "core/fft/four_step.hpp"

namespace orvo::fft {
namespace {

/// rows x lanes factors w^(i j) for i < lanes and j = first, first + 1, ..., w = exp(-2 pi i / n): the real parts of a
/// row, and then its imaginary parts
template <class R>
work_buffer<R> near_factors(int64_t lanes, int64_t first, int64_t rows, int64_t n) {
  // An empty buffer goes back as it is; the callers test it and answer no_memory.
  work_buffer<R> factors(2 * lanes * rows);
  if (!factors) return factors;
  for (int64_t j = 0; j < rows; ++j) {
    for (int64_t i = 0; i < lanes; ++i) {
      const std::complex<double> root = root_of_unity(i * (first + j), n);
      factors[2 * lanes * j + i] = static_cast<R>(root.real());
      factors[2 * lanes * j + lanes + i] = static_cast<R>(root.imag());
    }
  }
  return factors;
}

}  // namespace

// --- the passes over rows

template <class R>
status row_passes<R>::make(int64_t n) {
  rows_ = n;
  int64_t factors = 0;
  // m is what remains of n after a pass, so s m radix stays n while s is the product of the
  // radices done. A length of 1 makes no pass.
  for (count_ = 0; n > 1; ++count_) {
    int kernel = 0;
    while (kernel < radix_count && n % radices[kernel] != 0) ++kernel;
    if (kernel == radix_count) return not_supported;
    n /= radices[kernel];
    passes_[count_] = {kernel, n, nullptr};
    // The sum telescopes to n - 1: 20 rows taken by 4 and then by 5 need 5 * 3 + 1 * 4 = 19
    // factors.
    factors += n * (radices[kernel] - 1);
  }
  factors_ = work_buffer<std::complex<R>>(factors);
  if (!factors_) return no_memory;
  std::complex<R>* factor = factors_.data();
  for (pass& step : std::span(passes_, count_)) {
    step.factors = factor;
    const int radix = radices[step.kernel];
    // The factor for k = 0 is 1 and isn't stored, so each p takes radix - 1 places.
    for (int64_t p = 0; p < step.m; ++p)
      for (int k = 1; k < radix; ++k) *factor++ = std::complex<R>(root_of_unity(p * k, step.m * radix));
  }
  return success;
}

// Pass i writes to half i % 2 of the work memory and reads what the pass before left in the other
// half. Only the first pass reads x. With two passes or more, y may therefore be x.
template <class R>
R* row_passes<R>::run(const line_kernels<R>& kernels, direction way, caller_rows x, caller_rows y, R* work) const {
  const bool back = way == backward;
  int64_t s = 1;
  for (int i = 0; i < count_; ++i) {
    const pass& step = passes_[i];
    const bool is_last = y.data && i == count_ - 1;
    R* const to = is_last ? y.data : work + i % 2 * work_reals(kernels) / 2;
    // A single pass takes the first kernel even when it writes to y, which is why radix_columns
    // refuses fewer than two passes.
    const auto kernel = i == 0    ? kernels.first[back][step.kernel]
                        : is_last ? kernels.last[back][step.kernel]
                                  : kernels.middle[step.kernel];
    kernel(x.data, x.pitch, to, y.pitch, step.m, s, reinterpret_cast<const R*>(step.factors));
    x.data = to;
    s *= radices[step.kernel];
  }
  // Without y, an odd count of passes ends in the first half of work and an even one in the
  // second.
  return x.data;
}

// --- real lines

template <class R>
status real_fold<R>::make(int64_t h) {
  kernels_ = choose_line_kernels<R>()[0];
  if (kernels_ && h < 2 * kernels_->lanes) kernels_ = choose_line_kernels<R>()[1];
  if (!kernels_) return not_supported;
  const int64_t lanes = kernels_->lanes;
  points_ = h;
  const int64_t all_blocks = ceil_div(h / 2, lanes);
  // With h = 40 and 8 lanes, the blocks begin at k = 1, 9 and 17. The third crosses the middle,
  // 20, and its mirror image meets the second, so two blocks are counted and the third is the
  // rest.
  blocks_ = std::max<int64_t>(all_blocks - 1, 1);
  has_rest_ = all_blocks > blocks_;
  near_ = near_factors<R>(lanes, 1, 1, 2 * h);
  far_ = work_buffer<std::complex<R>>(all_blocks);
  if (!near_ || !far_) return no_memory;
  for (int64_t b = 0; b < all_blocks; ++b)  // -i w^k
    far_[b] = std::complex<R>(std::complex<double>(0, -1) * root_of_unity(1 + b * lanes, 2 * h));
  return success;
}

// Elements 0 and h have no partner in the blocks, so whoever folds block 0 also does them. Nothing
// is halved: 3 + i gives 4 and 2 forward, and these give 6 + 2i backward.
template <class R>
void real_fold<R>::run(direction way, const R* x, R* y, range blocks) const {
  const int64_t middle = 2 * points_;
  if (blocks.first == 0 && way == forward) {
    const R re = x[0], im = x[1];
    y[0] = re + im;
    y[1] = 0;
    y[middle] = re - im;
    y[middle + 1] = 0;
  } else if (blocks.first == 0) {
    const R first = x[0], last = x[middle];
    y[0] = first + last;
    y[1] = first - last;
  }
  // The far factors were made for the rest too, so the range may grow by one here.
  if (blocks.last == blocks_ && has_rest_) ++blocks.last;
  kernels_->fold[way == backward](x, points_, blocks, near_.data(), reinterpret_cast<const R*>(far_.data()), y);
}

// --- contiguous lines

template <class R>
status radix_line<R>::make(line_kind kind, int64_t n) {
  way_ = kind == line_kind::forward || kind == line_kind::real_forward ? forward : backward;
  real_ = kind == line_kind::real_forward || kind == line_kind::real_backward;
  if (real_ && n % 2 != 0) return not_supported;
  points_ = real_ ? n / 2 : n;
  kernels_ = nullptr;
  // The first kernels that fit win. 24 points are too few for 8 lanes, since 24 < 64, but do for
  // 4. At least as many rows as lanes are needed, or the last block below would begin before row
  // 0.
  for (const line_kernels<R>* kernels : choose_line_kernels<R>())
    if (!kernels_ && kernels && points_ % kernels->lanes == 0 && points_ >= kernels->lanes * kernels->lanes)
      kernels_ = kernels;
  if (!kernels_) return not_supported;

  const int64_t lanes = kernels_->lanes, m = points_ / lanes;
  if (const status made = passes_.make(m); made != success) return made;
  near_ = near_factors<R>(lanes, 1, lanes - 1, points_);
  // Each block of rows has a factor for every lane but the first. If the lanes don't divide m, the
  // last block is moved back to end at row m: 6 rows in 4 lanes give blocks at 0 and 2.
  far_ = work_buffer<std::complex<R>>(ceil_div(m, lanes) * (lanes - 1));
  if (!near_ || !far_) return no_memory;
  std::complex<R>* factor = far_.data();
  for (int64_t block = 0; block < m; block += lanes)
    for (int64_t j = 1; j < lanes; ++j)
      *factor++ = std::complex<R>(root_of_unity(j * std::min(block, m - lanes), points_));
  return real_ ? fold_.make(points_) : success;
}

template <class R>
void radix_line<R>::run(const R* x, R* y, R* work) const {
  const int64_t row = 2 * kernels_->lanes, m = points_ / kernels_->lanes;
  R* const second_half = work + work_reals() / 2;
  // The fold must go to the second half, because the first pass reads it while writing to the
  // first.
  if (real_ && way_ == backward) {
    fold_.run(backward, x, second_half, {0, fold_.blocks()});
    x = second_half;
  }
  R* const rows = passes_.run(*kernels_, way_, {const_cast<R*>(x), row}, {}, work);
  const bool folds = real_ && way_ == forward;
  // The joined line needs the half that the passes didn't end in, as the fold to y is still to
  // come.
  R* const joined = !folds ? y : rows == work ? second_half : work;
  kernels_->join[way_ == backward](rows, m, near_.data(), reinterpret_cast<const R*>(far_.data()), joined);
  if (folds) fold_.run(forward, joined, y, {0, fold_.blocks()});
}

// --- columns

template <class R>
status radix_columns<R>::make(int64_t n) {
  length_ = n;
  kernels_ = choose_line_kernels<R>()[0];
  if (!kernels_) return not_supported;
  const status made = passes_.make(n);
  return made == success && passes_.count() < 2 ? not_supported : made;
}

template <class R>
void radix_columns<R>::run(direction way, const lines<R>& x, const lines<R>& y, int64_t count, R scale, R* work) const {
  const int64_t row = 2 * kernels_->lanes;
  const typename row_passes<R>::caller_rows panel{work + passes_.work_reals(*kernels_), row};
  in_blocks({0, count}, kernels_->lanes, [&](range columns) {
    R* const from = x.at(0, columns.first);
    R* const to = y.at(0, columns.first);
    const int64_t width = 2 * columns.size();
    if (width == row) {
      passes_.run(*kernels_, way, {from, x.stride}, {to, y.stride}, work);
    } else {
      // Zeros fill the lanes without a column, so nothing left from an earlier block enters the
      // passes.
      std::fill_n(panel.data, panel_reals(), R(0));
      for (int64_t i = 0; i < length_; ++i) std::copy_n(from + i * x.stride, width, panel.data + i * row);
      passes_.run(*kernels_, way, panel, panel, work);
      for (int64_t i = 0; i < length_; ++i) std::copy_n(panel.data + i * row, width, to + i * y.stride);
    }
    // This leaves only the current block; the others still follow.
    if (scale == R(1)) return;
    for (int64_t i = 0; i < length_; ++i)
      for (int64_t k = 0; k < width; ++k) to[i * y.stride + k] *= scale;
  });
}

#define INSTANTIATE(p, R)       \
  template class row_passes<R>; \
  template class real_fold<R>;  \
  template class radix_line<R>; \
  template class radix_columns<R>;
// The member definitions are in this file alone, so other files can link only to the precisions
// instantiated here.
ORVO_FOR_EACH_REAL(INSTANTIATE)

}  // namespace orvo::fft
