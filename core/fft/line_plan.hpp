// The transform of contiguous lines of one length: what all passes come down to.
#pragma once

#include "core/fft/adapter.hpp"
#include "core/fft/records.hpp"

namespace orvo::fft {

class ORVO_CORE_API line_plan {
 public:
  line_plan() = default;
  line_plan(const line_plan&) = delete;
  ~line_plan() { clear(); }

  /// Opens the adapter at the first call.
  status make(int32_t precision, line_kind kind, int64_t n);
  void clear();

  /// Out of place, at multiples of line_alignment
  void run_one(const void* in, void* out) const { library_->run(kind_, one_, in, out); }
  /// The same for group() lines at the plan's pitches
  void run_group(const void* in, void* out) const { library_->run(kind_, many_ ? many_ : one_, in, out); }

  int64_t length() const { return length_; }
  /// Short lines go several to a call.
  int64_t group() const { return group_; }
  /// Strided lines are gathered so many at a time: a multiple of group()
  int64_t panel_lines() const { return panel_lines_; }
  /// Reals from one line of a group or panel to the next
  int64_t in_pitch() const { return in_pitch_; }
  int64_t out_pitch() const { return out_pitch_; }
  /// Reals before the input of a panel, so that a group's results land where no input is left:
  ///   before  | free | in 0 | in 1 | in 2 |        after  | out 0 | out 1 | out 2 | free |
  int64_t lead(int64_t lines) const;
  /// Of the widest panel; 0 without a plan
  int64_t scratch_bytes() const { return scratch_bytes_; }

 private:
  const line_library* library_ = nullptr;
  void *one_ = nullptr, *many_ = nullptr;
  line_kind kind_ = line_kind::forward;
  int64_t length_ = 0, group_ = 1, panel_lines_ = 1, in_pitch_ = 0, out_pitch_ = 0, scratch_bytes_ = 0;
};

}  // namespace orvo::fft
