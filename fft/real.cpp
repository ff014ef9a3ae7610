// Real transforms with a complex half spectrum on a team. A batch is cut into runs of whole transforms; one transform
// into passes:
//
//               forward                                     backward
//   rank 2      rows; barrier; columns                      pairs of columns; real columns on the caller; rows
//   rank r > 2  along 0 and 1; 2, ..., r - 2; r - 1         along r - 1; 2, ..., r - 2; 1 and 0
#include <optional>

#include "fft/call.hpp"

namespace orvo::fft {
namespace {

// One team runs both passes, so threads keep their place between them. The first pass turns real
// rows into half-spectrum rows in the output, and the second transforms the columns there in
// place.
template <class R>
void forward_2d(call<R>& c, const box<R>& data) {
  const int64_t columns = data.extent[0], rows = data.extent[1];
  barrier_cell between_passes;
  shared_pieces shared_rows, shared_columns;
  // The larger of the two counts bounds the team, so the longer pass can use all of it. With 4
  // rows and 9 columns up to 9 threads start, though the row pass has work for only 4 of them.
  run_team(std::min(c.budget, std::max(rows, columns)), [&](int64_t thread, int64_t team) {
    c.take_parts(
        shared_rows, thread, team, data, 1, 1, [&](int64_t t) { return split_ceil(rows, team, t); },
        [&](const box<R>& part, void* scratch) { real_lines(c.first, forward, packing::complex, part, scratch); });
    // A column takes one value from each row, so no thread may start on columns before the last
    // row is written.
    group_barrier(between_passes, thread, team);
    // Past the barrier a failure in anyone's rows can be seen by the whole team, which then skips
    // the columns. With a single row the columns have length 1 and need no transform.
    if (c.failed() || rows == 1) return;
    c.take_parts(
        shared_columns, thread, team, data.within_target(), 0, 1,
        [&](int64_t t) { return split_half_spectrum(columns, team, t); },
        [&](const box<R>& part, void* scratch) { complex_lines(*c.first.next, forward, part, scratch); });
  });
}

/// The spectrum is larger than the output, so out of place the complex passes work in a compact buffer.
template <class R>
void backward_3d(call<R>& c, const box<R>& data) {
  // Declared out here because the last pass still reads from it; the memory goes back only when
  // the function ends.
  std::optional<borrowed_memory> compact;
  view<R> spectrum = data.from;
  // Only in place and with coinciding rows may the input itself hold the intermediate spectrum, as
  // it is overwritten anyway.
  if (c.first.placement == out_of_place || !rows_coincide(data, backward)) {
    const size_t alignment = orvo_serv_cpu_detect() == cpu_avx ? 4096 : 256;
    // Each complex point takes two reals: 320 points in single precision need 2560 bytes.
    compact.emplace(c.first.state->half_spectrum, 2 * data.points() * int64_t{sizeof(R)}, alignment);
    if (!*compact) return c.note(no_memory);
    spectrum = dense_view(static_cast<R*>(compact->data()), data.extent, 2);
  }
  const int last = c.first.transform_rank - 1;
  const int64_t threads = data.extent[last - 1];
  // This pass alone reads the caller's spectrum. It leaves its result in `spectrum`, where the
  // passes after it work in place, until the slab pass writes the real output.
  c.complex_pass(last, {data.from, spectrum, data.extent}, last - 1, threads);
  // Empty for rank 3, where `last` is 2; rank 4 makes one round, with k = 2.
  for (int k = 2; k < last; ++k) c.complex_pass(k, {spectrum, spectrum, data.extent}, last, threads);
  c.slab_pass({spectrum, data.to, data.extent});
}

// Chooses the passes for a single transform by direction and rank, once the layout allows dividing
// it at all.
template <class R>
void split_transform(call<R>& c, const box<R>& data, bool same_array) {
  const bool layout_fits = rows_coincide(data, c.way) && data.from.stride[batch] >= data.to.stride[batch];
  // In place, a thread's output could otherwise land on rows that another thread has yet to read,
  // so such a transform is not divided.
  if (same_array && !layout_fits) return c.sequential(data);
  if (c.way == forward)
    return c.first.transform_rank == 2 ? forward_2d(c, data) : c.slabs_then_further_dimensions(data);
  if (c.first.transform_rank > 2) return backward_3d(c, data);
  // Of 16 points the spectrum has 9 columns; the first and last are real, which leaves 7 pairs.
  // With 4 rows the bound is then 7 for either pass.
  const int64_t threads = std::max((c.first.length - 1) / 2, data.extent[1]);
  c.backward_to_real_2d(data, threads, threads);
}

/// Whether in place no transform's output can reach the input of another
template <class R>
bool transforms_keep_apart(const call<R>& c, const box<R>& data) {
  const int64_t distance = data.from.stride[batch];
  if (data.from.data != data.to.data || data.to.stride[batch] != distance) return false;
  if (rows_coincide(data, c.way)) return true;
  const view<R>& signal = c.way == forward ? data.from : data.to;
  const view<R>& spectrum = c.way == forward ? data.to : data.from;
  // Offsets count reals, and an imaginary part lies one real after its real part, hence the start
  // at 1.
  int64_t last_real = 0, last_imaginary = 1;
  for (const orvo_dft_descriptor* node = &c.first; node; node = node->next) {
    const int64_t k = node->dimension_index;
    // With a negative stride the sums below would no longer give the furthest element, so the
    // answer is the cautious one.
    if (signal.stride[k] < 0 || spectrum.stride[k] < 0) return false;
    last_real += (node->length - 1) * signal.stride[k];
    last_imaginary += (node->complex_length - 1) * spectrum.stride[k];
  }
  // A line of 8 reals with unit stride ends at offset 7, its 5 complex values with stride 2 at 1 +
  // 4 * 2 = 9. A distance of 10 keeps such transforms apart, 9 does not.
  return std::max(last_real, last_imaginary) < std::abs(distance);
}

template <class R>
int32_t compute_real(orvo_dft_descriptor* const* handle, direction way, const void* in, void* out, void* work,
                     bool same_array) {
  if (!in || !out) return bad_pointer;
  call<R> c(**handle, way, work);
  box<R> data = box_of<R>(c.first, way, in, out);
  const int64_t count = data.extent[batch];
  if (count != 1) {
    // Where one output may reach another's input, the result depends on the order of the
    // transforms, so no team gets them.
    if (same_array && !transforms_keep_apart(c, data)) {
      c.sequential(data);
      return c.result();
    }
    const bool large = c.is_large() && c.first.transform_rank > 1;
    // What the batch leaves over comes back in `data` and is divided transform by transform below.
    // Of 9 large ones over 4 threads, 8 go whole and 1 is left; of 7, none is left.
    data = c.divide_batch(data, count, 1, [&](int64_t team) { return real_batch_in_team(count, team, large); });
  }
  c.one_by_one(data, [&](const box<R>& one) { split_transform(c, one, same_array); });
  return c.result();
}

}  // namespace
}  // namespace orvo::fft

// The two entry points differ only in `same_array`: the plain one works in place and takes the
// overlap checks, the `_out` one skips them.
#define EXPORT(way, letters, R)                                                                                       \
  int32_t orvo_dft_compute_##way##_##letters##_par(orvo_dft_descriptor* const* handle, const void* in, void* out,     \
                                                   void* work) {                                                      \
    return orvo::fft::compute_real<R>(handle, orvo::fft::way, in, out, work, true);                                   \
  }                                                                                                                   \
  int32_t orvo_dft_compute_##way##_##letters##_out_par(orvo_dft_descriptor* const* handle, const void* in, void* out, \
                                                       void* work) {                                                  \
    return orvo::fft::compute_real<R>(handle, orvo::fft::way, in, out, work, false);                                  \
  }
EXPORT(forward, sc, float)
EXPORT(forward, dz, double)
EXPORT(backward, cs, float)
EXPORT(backward, zd, double)
