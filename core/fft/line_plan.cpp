// Line plans: the shape of their panels, and the way to the adapter.
#include "core/fft/line_plan.hpp"

#include <algorithm>
#include <bit>
#include <mutex>

#include "core/serv/adapter.hpp"
#include "core/serv/made_once.hpp"
#include "platform/system.hpp"

namespace orvo::fft {
namespace {

constexpr int64_t codelet_bytes = 1024;   // so many bytes of reals FFTW transforms at once, and faster than we
constexpr int64_t longest_column = 8192;  // beyond, the columns of a register don't fit into the second cache
constexpr int64_t short_line = 128;       // below so many points a call costs about as much as the transform
constexpr int64_t group_points = 512;     // what one call should get of those
constexpr int64_t largest_group = 32;     // or small arrays would never fill one
constexpr int64_t panel_row_bytes = 256;  // taken from each row of a strided array
constexpr int64_t panel_bytes = 1 << 20;
constexpr int64_t cache_line = 64;

std::mutex planner;  // held while a plan of the adapter is made or destroyed
[[maybe_unused]] const int fork_waits = platform::hold_during_fork<planner>();

int64_t power_of_two_within(int64_t n) { return std::bit_floor(static_cast<uint64_t>(std::max<int64_t>(n, 1))); }

}  // namespace

/// Both stay empty where the length has no such plan.
template <class R>
status line_plan::make_own(line_kind kind, int64_t n, int64_t lines) {
  if (n * int64_t{sizeof(R)} >= codelet_bytes) {
    auto& line = radix_line_.emplace<radix_line<R>>();
    const status made = line.make(kind, n);
    if (made == no_memory) return made;
    if (made == success)
      work_reals_ = line.work_reals();
    else
      radix_line_.emplace<std::monostate>();
  }
  const bool real = kind == line_kind::real_forward || kind == line_kind::real_backward;
  if (real || lines == 1 || n > longest_column) return success;
  auto& columns = columns_.emplace<radix_columns<R>>();
  const status made = columns.make(n);
  if (made == no_memory) return made;
  if (made == success)
    scratch_bytes_ = columns.work_reals() * sizeof(R);
  else
    columns_.emplace<std::monostate>();
  return success;
}

/// Null where it is not installed
static const adapter* open_library() {
  return static_cast<const adapter*>(open_adapter("liborvo_fftw.so", "orvo_fft_adapter"));
}

status line_plan::make(int32_t precision, line_kind kind, int64_t n, int64_t lines) {
  const adapter* const installed = made_once<open_library>();
  clear();
  if (!installed) return not_installed;
  const bool single = precision == single_precision;
  const int64_t real_bytes = single ? sizeof(float) : sizeof(double);
  const bool real = kind == line_kind::real_forward || kind == line_kind::real_backward;
  library_ = single ? &installed->single_precision : &installed->double_precision;
  kind_ = kind;
  length_ = n;

  // Short lines lie densely, as callers have them. Long ones get a cache line more, or a panel of a power of two would
  // fall into a few sets of the cache.
  const auto pitch = [&](int64_t reals) {
    if (n < short_line) return round_up(reals, line_alignment / real_bytes);
    return round_up(reals, cache_line / real_bytes) + cache_line / real_bytes;
  };
  const int64_t signal = pitch(real ? n : 2 * n);
  const int64_t spectrum = pitch(real ? 2 * (n / 2 + 1) : 2 * n);
  in_pitch_ = kind == line_kind::real_backward ? spectrum : signal;
  out_pitch_ = kind == line_kind::real_backward ? signal : spectrum;

  const int64_t element_bytes = real ? real_bytes : 2 * real_bytes;
  group_ = n < short_line ? power_of_two_within(std::min({largest_group, lines, group_points / n})) : 1;
  const int64_t panel = std::min(panel_row_bytes, power_of_two_within(panel_bytes / n)) / element_bytes;
  panel_lines_ = std::clamp(panel, group_, round_up(lines, group_));

  const status own = single ? make_own<float>(kind, n, lines) : make_own<double>(kind, n, lines);
  if (own != success) return own;
  if (radix_line_.index() == 0) {
    const std::lock_guard turn(planner);
    one_ = library_->make(kind, n, 1, in_pitch_, out_pitch_);
    if (group_ > 1) many_ = library_->make(kind, n, group_, in_pitch_, out_pitch_);
    if (!one_ || (group_ > 1 && !many_)) return no_memory;
  }
  const int64_t panel_reals = lead(panel_lines_) + panel_lines_ * in_pitch_;
  scratch_bytes_ = std::max(scratch_bytes_, (work_reals_ + panel_reals) * real_bytes);
  return success;
}

void line_plan::clear() {
  if (one_ || many_) {
    const std::lock_guard turn(planner);
    if (one_) library_->destroy(one_);
    if (many_) library_->destroy(many_);
  }
  one_ = nullptr;
  many_ = nullptr;
  radix_line_.emplace<std::monostate>();
  columns_.emplace<std::monostate>();
  work_reals_ = 0;
  scratch_bytes_ = 0;
}

int64_t line_plan::lead(int64_t lines) const {
  return group_ * out_pitch_ + (lines - group_) * std::max<int64_t>(out_pitch_ - in_pitch_, 0);
}

}  // namespace orvo::fft
