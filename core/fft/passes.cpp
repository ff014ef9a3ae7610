// One pass: all lines of a box along one dimension.
#include "core/fft/passes.hpp"

#include "core/fft/node.hpp"
#include "core/fft/panel.hpp"

namespace orvo::fft {
namespace {

/// Half spectra of n reals. In a panel they are n / 2 + 1 complex values.
template <class R>
struct spectrum_side {
  lines<R> array;
  int64_t n;
  packing layout;
  bool is_kept;  // by the plan

  bool contiguous() const { return array.stride == (layout == packing::complex ? 2 : 1); }
  // A plan that overwrites its input must not read the caller's spectrum directly; is_kept is then
  // false and the lines go through the panel.
  bool as_the_plan_has_it() const { return is_kept && layout == packing::complex && contiguous(); }

  template <move Way>
  void transfer(range which, R* panel, int64_t pitch) const {
    const spectrum_places places = places_of(layout, n, array.stride);
    const lines<R> pairs{array.at(0, which.first) + places.first_pair, places.pair_stride, array.step,
                         places.imaginary};
    // These are the values between the first and the middle one, so the panel is entered one
    // complex value in. Both n = 8 and n = 7 have 3 of them; only n = 8 also has a middle value,
    // at reals 8 and 9 of the panel line.
    move_lines<Way, 2>(pairs, (n - 1) / 2, which.size(), panel + 2, pitch);

    const bool even = n % 2 == 0;
    for (int64_t line = which.first; line < which.last; ++line) {
      R* outside = array.at(0, line);
      R* inside = panel + (line - which.first) * pitch;
      if constexpr (Way == move::gather) {
        // The first and the middle value of a real signal's spectrum are real, so the panel gets
        // zeros as imaginary parts, whatever the array holds there.
        inside[0] = outside[0];
        inside[1] = 0;
        if (even) {
          inside[n] = outside[places.middle];
          inside[n + 1] = 0;
        }
      } else {
        outside[0] = inside[0];
        if (even) outside[places.middle] = inside[n];
        // Only these two layouts have a place for the zero imaginary parts; in the others nothing
        // may be written for them.
        if (layout == packing::complex || layout == packing::padded) outside[places.imaginary] = 0;
        if (layout == packing::padded || (layout == packing::complex && even))
          outside[places.middle + places.imaginary] = 0;
      }
    }
  }
};

/// Whether the lines are columns of two arrays that hold complex numbers side by side
template <class R>
bool are_columns(const lines<R>& from, const lines<R>& to) {
  // A step of 2 reals puts neighbouring lines one complex value apart. If both strides are 2 as
  // well, the lines are contiguous and transform_lines takes them.
  const bool are_neighbours = from.step == 2 && to.step == 2 && from.imaginary == 1 && to.imaginary == 1;
  return are_neighbours && (from.stride != 2 || to.stride != 2);
}

}  // namespace

template <class R>
void complex_lines(const orvo_dft_descriptor& node, direction way, const box<R>& data, void* scratch) {
  const int64_t n = node.length;
  const R scale = scale_of<R>(node, way);
  // The transform of one element is the element itself, so in place and with a scale of 1 nothing
  // is left to do.
  if (n == 1 && scale == R(1) && data.from.data == data.to.data) return;
  for_each_run(data, node.dimension_index, [&](const lines<R>& from, const lines<R>& to, int64_t count) {
    const line_plan& plan = complex_plan(node, way);
    // The columns apply the scale themselves, so this path has no finish.
    if (const radix_columns<R>* columns = plan.columns<R>(); columns && are_columns(from, to))
      return columns->run(way, from, to, count, scale, static_cast<R*>(scratch));
    transform_lines<R>(plan, plain_side<2, R>{from, n}, plain_side<2, R>{to, n}, count, scratch, scaling(scale, 2 * n));
  });
}

template <class R>
void real_lines(const orvo_dft_descriptor& node, direction way, packing layout, const box<R>& data, void* scratch) {
  const int64_t n = node.length;
  const R scale = scale_of<R>(node, way);
  // A further dimension of length 1 carries no scale, and gets no padding.
  if (n == 1 && node.parent && data.from.data == data.to.data) return;
  for_each_run(data, node.dimension_index, [&](const lines<R>& from, const lines<R>& to, int64_t count) {
    const line_plan& plan = plan_of(node, way == forward ? line_kind::real_forward : line_kind::real_backward);
    const plain_side<1, R> signal{way == forward ? from : to, n};
    const spectrum_side<R> spectrum{way == forward ? to : from, n, layout, plan.keeps_input()};
    // The scale is applied to the plan's own format, before any scatter into the layout: n / 2 + 1
    // complex values, thus 10 reals for n = 8 and 8 for n = 7.
    if (way == forward)
      transform_lines<R>(plan, signal, spectrum, count, scratch, scaling(scale, 2 * (n / 2 + 1)));
    else
      transform_lines<R>(plan, spectrum, signal, count, scratch, scaling(scale, n));
  });
}

#define INSTANTIATE(p, R)                                                                   \
  template void complex_lines(const orvo_dft_descriptor&, direction, const box<R>&, void*); \
  template void real_lines(const orvo_dft_descriptor&, direction, packing, const box<R>&, void*);
ORVO_FOR_EACH_REAL(INSTANTIATE)

}  // namespace orvo::fft
