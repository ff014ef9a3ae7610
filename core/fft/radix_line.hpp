// Lines whose length is a product of small radices, by the kernels of core/fft/kernel/: a pass for each radix.
//
// A contiguous line is seen as rows of as many elements as a vector register has lanes. The passes transform all lanes
// at once, and a last step joins them. Neighbouring columns of an array are such rows as they lie, with nothing to
// join.
#pragma once

#include "core/fft/adapter.hpp"
#include "core/fft/kernel/kernel.hpp"
#include "core/fft/layout/lines.hpp"
#include "core/serv/work_buffer.hpp"

namespace orvo::fft {

/// The passes that transform n rows
template <class R>
class row_passes {
 public:
  /// not_supported: n has another prime factor.
  status make(int64_t n);
  int64_t count() const { return count_; }
  /// Reals of work memory: twice the rows
  int64_t work_reals(const line_kernels<R>& kernels) const { return 4 * kernels.lanes * rows_; }

  struct caller_rows {
    R* data;
    int64_t pitch;
  };
  /// Transforms x to y or, if that has no data, to one half of `work`, and returns where the result begins.
  R* run(const line_kernels<R>& kernels, direction way, caller_rows x, caller_rows y, R* work) const;

 private:
  struct pass {
    int kernel;
    int64_t m;
    const std::complex<R>* factors;
  };
  static constexpr int most_passes = 24;  // of radix 5, to all that 64 bits can count

  int64_t rows_ = 0;
  int count_ = 0;
  pass passes_[most_passes];
  work_buffer<std::complex<R>> factors_;
};

/// What leads between h complex points and the half spectrum of 2 h reals
template <class R>
class real_fold {
 public:
  /// not_supported: this processor has no kernels.
  status make(int64_t h);
  /// Blocks of elements that can be folded each for itself
  int64_t blocks() const { return blocks_; }
  void run(direction way, const R* x, R* y, range blocks) const;

 private:
  const line_kernels<R>* kernels_ = nullptr;
  int64_t points_ = 0, blocks_ = 0;
  bool has_rest_ = false;  // a block that reaches over the middle into the last one, and so goes with it
  work_buffer<std::complex<R>> far_;
  work_buffer<R> near_;
};

/// A contiguous line of any kind, out of place. The input is only read.
template <class R>
class radix_line {
 public:
  /// not_supported: the length has another prime factor, or isn't a multiple of the lanes, or is too short.
  status make(line_kind kind, int64_t n);
  int64_t work_reals() const { return passes_.work_reals(*kernels_); }
  void run(const R* x, R* y, R* work) const;

 private:
  const line_kernels<R>* kernels_ = nullptr;
  direction way_ = forward;
  bool real_ = false;
  int64_t points_ = 0;  // complex ones
  row_passes<R> passes_;
  work_buffer<R> near_;
  work_buffer<std::complex<R>> far_;
  real_fold<R> fold_;
};

/// Neighbouring columns of an array, which needn't be gathered
template <class R>
class radix_columns {
 public:
  /// not_supported: the length has another prime factor, or is a radix itself.
  status make(int64_t n);
  int64_t work_reals() const { return passes_.work_reals(*kernels_) + panel_reals(); }
  /// Columns that don't fill a register take the same steps, in a panel: a result doesn't depend on its neighbours.
  void run(direction way, const lines<R>& x, const lines<R>& y, int64_t count, R scale, R* work) const;

 private:
  int64_t panel_reals() const { return 2 * kernels_->lanes * length_; }

  int64_t length_ = 0;
  const line_kernels<R>* kernels_ = nullptr;
  row_passes<R> passes_;
};

}  // namespace orvo::fft
