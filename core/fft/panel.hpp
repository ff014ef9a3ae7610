// How lines reach their plan. It takes only contiguous, aligned lines, out of place; all others are gathered into a
// panel, a few neighbours at a time, transformed there and scattered.
#pragma once

#include <cstring>

#include "core/fft/layout/lines.hpp"
#include "core/fft/line_plan.hpp"
#include "core/prefetch.hpp"
#include "core/transpose/tile.hpp"

namespace orvo::fft {

enum class move { gather, scatter };

/// Moves elements `rows` of the given lines between an array and a panel, one by one. An element has `Reals` reals.
template <move Way, int Reals, class R>
void move_elements(const lines<R>& array, range rows, range which, R* panel, int64_t pitch) {
  const auto element = [&](int64_t i, int64_t line) {
    for (int part = 0; part < Reals; ++part) {
      R& outside = array.at(i, line)[part * array.imaginary];
      R& inside = panel[line * pitch + i * Reals + part];
      if constexpr (Way == move::gather)
        inside = outside;
      else
        outside = inside;
    }
  };
  if (which.size() > 1 && std::abs(array.step) < std::abs(array.stride)) {
    for (int64_t i = rows.first; i < rows.last; ++i)
      for (int64_t line = which.first; line < which.last; ++line) element(i, line);
  } else {
    for (int64_t line = which.first; line < which.last; ++line)
      for (int64_t i = rows.first; i < rows.last; ++i) element(i, line);
  }
}

/// Moves `count` lines of n elements between an array and a panel.
template <move Way, int Reals, class R>
void move_lines(const lines<R>& array, int64_t n, int64_t count, R* panel, int64_t pitch) {
  const bool whole_elements = Reals == 1 || array.imaginary == 1;
  if (whole_elements && array.stride == Reals) {
    for (int64_t line = 0; line < count; ++line) {
      if constexpr (Way == move::gather)
        memcpy(panel + line * pitch, array.at(0, line), n * Reals * sizeof(R));
      else
        memcpy(array.at(0, line), panel + line * pitch, n * Reals * sizeof(R));
    }
    return;
  }
  if (!whole_elements || array.step != Reals || array.stride % Reals != 0)
    return move_elements<Way, Reals>(array, {0, n}, {0, count}, panel, pitch);

  // Adjacent lines: a transposition. The rows lie too far apart for the processor to foresee them.
  using T = std::conditional_t<Reals == 1, R, std::complex<R>>;
  constexpr int64_t side = tile_side<T>, rows_ahead = 16;
  const int64_t tiled_rows = n / side * side, tiled_lines = count / side * side;
  for (int64_t i = 0; i < tiled_rows; i += side) {
    for (int64_t ahead = i + rows_ahead; ahead < std::min(i + rows_ahead + side, n); ++ahead) {
      for (int64_t line = 0; line < count; line += side) prefetch<cache_level::second>(array.at(ahead, line));
      prefetch<cache_level::second>(array.at(ahead, count - 1));
    }
    for (int64_t line = 0; line < tiled_lines; line += side) {
      T* outside = reinterpret_cast<T*>(array.at(i, line));
      T* inside = reinterpret_cast<T*>(panel + line * pitch) + i;
      if constexpr (Way == move::gather)
        transpose_tile(outside, array.stride / Reals, inside, pitch / Reals);
      else
        transpose_tile(inside, pitch / Reals, outside, array.stride / Reals);
    }
    if (tiled_lines < count) move_elements<Way, Reals>(array, {i, i + side}, {tiled_lines, count}, panel, pitch);
  }
  move_elements<Way, Reals>(array, {tiled_rows, n}, {0, count}, panel, pitch);
}

/// One side of a run of lines whose elements have `Reals` reals
template <int Reals, class R>
struct plain_side {
  lines<R> array;
  int64_t n;

  bool contiguous() const { return array.stride == Reals && (Reals == 1 || array.imaginary == 1); }
  /// Whether the plan could read or write a line where it lies
  bool as_the_plan_has_it() const { return contiguous(); }
  template <move Way>
  void transfer(range which, R* panel, int64_t pitch) const {
    move_lines<Way, Reals>(array.from_line(which.first), n, which.size(), panel, pitch);
  }
};

/// Transforms `count` lines from one side to the other, which may be the same memory. finish(line, values) gets each
/// result while it is in the cache.
template <class R, class From, class To, class Finish>
void transform_lines(const line_plan& plan, const From& from, const To& to, int64_t count, void* scratch,
                     Finish&& finish) {
  const int64_t group = plan.group(), in_pitch = plan.in_pitch(), out_pitch = plan.out_pitch();
  const auto direct = [&](const auto& side, int64_t pitch) {
    if (!side.as_the_plan_has_it() || reinterpret_cast<uintptr_t>(side.array.data) % line_alignment != 0) return false;
    if (count == 1) return true;
    return group > 1 ? side.array.step == pitch : side.array.step * sizeof(R) % line_alignment == 0;
  };
  const bool read_directly = direct(from, in_pitch);
  const bool write_directly = direct(to, out_pitch) && !(read_directly && from.array.data == to.array.data);
  const int64_t width = from.contiguous() && to.contiguous() ? group : plan.panel_lines();
  R* const work = static_cast<R*>(scratch);
  R* const results = work + plan.work_reals();
  R* const inputs = results + plan.lead(width);

  in_blocks({0, count}, width, [&](range panel) {
    if (!read_directly) from.template transfer<move::gather>(panel, inputs, in_pitch);
    for (int64_t line = panel.first; line < panel.last;) {
      const R* in = read_directly ? from.array.at(0, line) : inputs + (line - panel.first) * in_pitch;
      R* out = write_directly ? to.array.at(0, line) : results + (line - panel.first) * out_pitch;
      const int64_t taken = panel.last - line >= group ? group : 1;
      if (write_directly && line + taken < count)
        prefetch_for_writing(to.array.at(0, line + taken), taken * out_pitch * static_cast<int64_t>(sizeof(R)));
      if (taken == group)
        plan.run_group(in, out, work);
      else
        plan.run_one(in, out, work);
      for (int64_t k = 0; k < taken; ++k) finish(line + k, out + k * out_pitch);
      line += taken;
    }
    if (!write_directly) to.template transfer<move::scatter>(panel, results, out_pitch);
  });
}

/// A finish that multiplies the first `reals` values
template <class R>
auto scaling(R scale, int64_t reals) {
  return [=](int64_t, R* values) {
    if (scale == R(1)) return;
    for (int64_t i = 0; i < reals; ++i) values[i] *= scale;
  };
}

}  // namespace orvo::fft
