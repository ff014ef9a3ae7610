// The transform steps: every line along x or y is gathered into a workspace, transformed by the core, and put back.
#include "core/poisson/trig.hpp"
#include "poisson/line_loop.hpp"

namespace orvo::poisson {
namespace {

using block_type = orvo_pdepl_task_params;
using fft::backward;
using fft::direction;
using fft::forward;

enum class shape { rows_2d, along_x, along_y };

/// Where the grid lines of a step lie. One line of the loop is a sheet of them: a row, or a plane of constant z.
struct geometry {
  int64_t intervals, stride;  // of a grid line
  int64_t per_sheet, step;    // its neighbours in a sheet
  int64_t sheets;
  const void* const* handle;
  axis_sets sets;
};

geometry geometry_of(shape kind, const block_type& b) {
  if (kind == shape::rows_2d) return {b.nx, 1, 1, b.nx + 1, b.ny + 1, &b.handle_2d, sets_along_x};
  if (kind == shape::along_x) return {b.nx, 1, b.ny + 1, b.nx + 1, b.nz + 1, &b.handle_x, sets_along_x};
  return {b.ny, b.nx + 1, b.nx + 1, 1, b.nz + 1, &b.handle_y, sets_along_y};
}

/// Points of a grid line
template <class R>
struct grid_line {
  R* first;
  int64_t stride;

  R& operator[](int64_t i) const { return first[i * stride]; }
  grid_line reversed(int64_t n) const { return {first + n * stride, -stride}; }
  void gather(range points, R* w) const {
    for (int64_t i = points.first; i < points.last; ++i) w[i] = (*this)[i];
  }
  void scatter(range points, const R* w) const {
    for (int64_t i = points.first; i < points.last; ++i) (*this)[i] = w[i];
  }
};

/// The core's transform with the parameters of a thread's block
template <class R>
struct line_transformer {
  const block_type& block;
  const geometry& lines;
  direction way;
  int64_t status = done;

  R* workspace(int m) const { return static_cast<R*>(block.work[m].data); }
  void transform(R* w, parameter_set set) {
    const R* reals = field_of<R>(block.real_params_s, block.real_params_d) + block.int_params[set.reals] - 1;
    orvo_pdett_trig_transform(way, w, lines.handle, block.int_params + set.integers, reals, &status,
                              block.work[transform_scratch].data);
  }

  /// An end of given value is left out. The equation of an end of given slope is halved, and forward doubles it again.
  /// The signal of dn is read and written backwards, as one of nd.
  void plain(ends pair, grid_line<R> line) {
    const int64_t n = lines.intervals;
    const range points{pair == ends::dd ? 1 : 0, pair == ends::nn ? n + 1 : n};
    const grid_line<R> signal = pair == ends::dn ? line.reversed(n) : line;
    R* w = workspace(0);
    (way == forward ? signal : line).gather(points, w);
    if (way == forward && pair != ends::dd && !points.empty()) w[0] *= 2;
    if (way == forward && pair == ends::nn) w[n] *= 2;
    transform(w, lines.sets.plain);
    (way == forward ? line : signal).scatter(points, w);
    if (way == backward && pair == ends::dn) line[0] = 0;
  }

  /// The line is folded into an even and an odd half. The modes of the first go to 0..n/2, those of the second
  /// backwards from n - 1.
  void periodic(grid_line<R> line) {
    const int64_t n = lines.intervals, half = n / 2;
    const grid_line<R> mirror = line.reversed(n);
    R *even = workspace(0), *odd = workspace(1);
    odd[0] = 0;
    odd[half] = 0;
    if (way == forward) {
      for (int64_t i = 0; i <= half; ++i) even[i] = line[i] + mirror[i];
      for (int64_t i = 1; i < half; ++i) odd[i] = line[i] - mirror[i];
    } else {
      line.gather({0, half + 1}, even);
      mirror.gather({1, half}, odd);
    }
    transform(even, lines.sets.even_half);
    transform(odd, lines.sets.plain);
    if (way == forward) {
      for (int64_t i = 0; i <= half; ++i) line[i] = R(0.5) * even[i];
      for (int64_t i = 1; i < half; ++i) mirror[i] = R(0.5) * odd[i];
      line[n] = line[0];
    } else {
      for (int64_t i = 0; i <= half; ++i) line[i] = even[i] + odd[i];
      for (int64_t i = 0; i <= half; ++i) mirror[i] = even[i] - odd[i];
    }
  }
};

template <class R>
[[gnu::noinline]] bool transform_sheets(shape kind, ends pair, direction way, const block_type& block, range sheets) {
  const geometry lines = geometry_of(kind, block);
  if (lines.intervals < 0) return true;
  line_transformer<R> transformer{block, lines, way};
  for (int64_t sheet = sheets.first; sheet < sheets.last; ++sheet) {
    R* first = field_of<R>(block.grid_s, block.grid_d) + sheet * lines.per_sheet * (lines.intervals + 1);
    for (int64_t k = 0; k < lines.per_sheet; ++k) {
      const grid_line<R> line{first + k * lines.step, lines.stride};
      if (pair == ends::pp)
        transformer.periodic(line);
      else
        transformer.plain(pair, line);
    }
  }
  return transformer.status == done;
}

template <class R, shape Kind, ends Pair, direction Way>
int64_t transform_step(block_type block) {
  const geometry lines = geometry_of(Kind, block);
  block.line_count = lines.sheets;
  block.work[0].bytes = sizeof(R) * ((Pair == ends::pp ? lines.intervals / 2 : lines.intervals) + 1);
  if (Pair == ends::pp) block.work[1].bytes = block.work[0].bytes;
  const auto task = [](const block_type& own, range sheets) {
    return transform_sheets<R>(Kind, Pair, Way, own, sheets);
  };
  return orvo_pdepl_pl_parallel_for(task, block, step_time<R>(block, Kind == shape::rows_2d ? 2 : 3));
}

}  // namespace
}  // namespace orvo::poisson

#define EXPORT_BOTH_WAYS(p, R, pair, name, kind)                                         \
  int64_t orvo_pdepl_##p##_ft_##name##_##pair(const orvo_pdepl_task_params* block) {     \
    using namespace orvo::poisson;                                                       \
    return transform_step<R, shape::kind, ends::pair, orvo::fft::forward>(*block);       \
  }                                                                                      \
  int64_t orvo_pdepl_##p##_inv_ft_##name##_##pair(const orvo_pdepl_task_params* block) { \
    using namespace orvo::poisson;                                                       \
    return transform_step<R, shape::kind, ends::pair, orvo::fft::backward>(*block);      \
  }
#define EXPORT(p, R, pair)                    \
  EXPORT_BOTH_WAYS(p, R, pair, 2d, rows_2d)   \
  EXPORT_BOTH_WAYS(p, R, pair, 3d_x, along_x) \
  EXPORT_BOTH_WAYS(p, R, pair, 3d_y, along_y)
ORVO_PDEPL_FOR_EACH_STEP(EXPORT)
