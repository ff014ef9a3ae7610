// Real transforms with a packed spectrum on a team. A batch is cut into runs of whole transforms. Of single transforms
// only one of rank 2 is divided: its rows, then its real columns on the caller, then its pairs of columns; backward in
// the reverse order.
#include "fft/call.hpp"

namespace orvo::fft {
namespace {

template <class R>
void par_2d(call<R>& c, const box<R>& data) {
  const int64_t pairs = (c.first.length - 1) / 2, rows = data.extent[1];
  if (c.way == backward) return c.backward_to_real_2d(data, pairs, rows);
  const packing layout = packing_of(c.first);
  c.row_pass(layout, data, rows);
  if (rows == 1) return;
  const spectrum_parts<R> columns = split_spectrum(data.within_target(), c.first, layout, layout);
  c.real_columns(columns);
  c.complex_pass(1, columns.pairs, 0, pairs);
}

template <class R>
int32_t compute_packed(orvo_dft_descriptor* const* handle, direction way, const void* in, void* out, void* work,
                       bool same_array) {
  if (!in || !out) return bad_pointer;
  call<R> c(**handle, way, work);
  const box<R> data = box_of<R>(c.first, way, in, out, same_array);
  const int64_t count = data.extent[batch];
  if (count != 1)
    c.divide_batch(data, count, 1, [&](int64_t) { return count; });
  else if (c.first.transform_rank == 2)
    par_2d(c, data);
  else
    c.sequential(data);
  return c.result();
}

}  // namespace
}  // namespace orvo::fft

ORVO_DFT_EXPORT_DRIVERS(s, orvo::fft::compute_packed<float>)
ORVO_DFT_EXPORT_DRIVERS(d, orvo::fft::compute_packed<double>)
