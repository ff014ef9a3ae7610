// The transform of contiguous lines of one length: what all passes come down to.
#pragma once

#include <variant>

#include "core/fft/radix_line.hpp"

namespace orvo::fft {

class ORVO_CORE_API line_plan {
 public:
  line_plan() = default;
  line_plan(const line_plan&) = delete;
  ~line_plan() { clear(); }

  /// For lines of n elements, of which a pass has so many (groups and panels are no larger). Opens the adapter at the
  /// first call.
  status make(int32_t precision, line_kind kind, int64_t n, int64_t lines);
  void clear();

  /// Out of place, at multiples of line_alignment, with work_reals() of work memory
  template <class R>
  void run_one(const R* in, R* out, R* work) const {
    if (const auto* own = std::get_if<radix_line<R>>(&radix_line_))
      own->run(in, out, work);
    else
      library_->run(kind_, one_, in, out);
  }
  /// The same for group() lines at the plan's pitches
  template <class R>
  void run_group(const R* in, R* out, R* work) const {
    if (many_)
      library_->run(kind_, many_, in, out);
    else
      run_one(in, out, work);
  }
  /// Whether a run leaves its input as it was
  bool keeps_input() const { return kind_ != line_kind::real_backward || radix_line_.index() != 0; }

  /// Null where neighbouring columns of an array must be gathered
  template <class R>
  const radix_columns<R>* columns() const {
    return std::get_if<radix_columns<R>>(&columns_);
  }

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
  int64_t work_reals() const { return work_reals_; }
  /// Work memory and the widest panel, or the columns' work memory; 0 without a plan
  int64_t scratch_bytes() const { return scratch_bytes_; }

 private:
  template <class R>
  status make_own(line_kind kind, int64_t n, int64_t lines);

  std::variant<std::monostate, radix_line<float>, radix_line<double>> radix_line_;
  std::variant<std::monostate, radix_columns<float>, radix_columns<double>> columns_;
  const line_library* library_ = nullptr;  // for the lengths that radix_line_ doesn't take
  void *one_ = nullptr, *many_ = nullptr;
  line_kind kind_ = line_kind::forward;
  int64_t length_ = 0, group_ = 1, panel_lines_ = 1, in_pitch_ = 0, out_pitch_ = 0;
  int64_t work_reals_ = 0, scratch_bytes_ = 0;
};

}  // namespace orvo::fft
