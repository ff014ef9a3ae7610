// Complex transforms on a team. A batch is cut into runs of whole transforms; one transform into passes:
//
//   rank 2      along 0, divided by 1;  along 1, divided by 0
//   rank r > 2  along 0 and 1, then 2, ..., r - 2, each divided by r - 1;  along r - 1, divided by r - 2
#include "fft/call.hpp"

namespace orvo::fft {
namespace {

/// Things that lie side by side are handed out in whole cache lines.
template <class R>
int64_t granule_at(int64_t stride_in_reals) {
  return stride_in_reals == 2 ? 64 / sizeof(std::complex<R>) : 1;
}

template <class R>
void par_2d(call<R>& c, const box<R>& data) {
  const int64_t rows = granule_at<R>(data.to.stride[1]), columns = granule_at<R>(data.to.stride[0]);
  c.complex_pass(0, data, 1, data.extent[1] / rows, rows);
  if (data.extent[1] > 1) c.complex_pass(1, data.within_target(), 0, data.extent[0] / columns, columns);
}

template <class R>
int32_t compute_complex(orvo_dft_descriptor* const* handle, direction way, const void* in, void* out, void* work,
                        bool same_array) {
  if (!in || !out) return bad_pointer;
  if (four_step_fn* four_step = four_step_entry<R>(**handle, way)) {
    if (same_array != ((*handle)->placement == in_place)) return not_supported;  // its plan serves one placement
    return four_step(in, out, *handle);
  }
  call<R> c(**handle, way, work);
  box<R> data = box_of<R>(c.first, way, in, out, same_array);
  if (!divides_each_transform(c.first, orvo_serv_get_ncorespercpu())) {
    const int64_t count = data.extent[batch], granule = granule_at<R>(data.from.stride[batch]);
    data = c.divide_batch(data, c.budget, granule,
                          [&](int64_t team) { return complex_batch_in_team(count, granule, team, c.is_large()); });
  }
  c.one_by_one(data, [&](const box<R>& one) {
    if (c.first.transform_rank == 2)
      par_2d(c, one);
    else
      c.slabs_then_further_dimensions(one);
  });
  return c.result();
}

}  // namespace
}  // namespace orvo::fft

ORVO_DFT_EXPORT_DRIVERS(c, orvo::fft::compute_complex<float>)
ORVO_DFT_EXPORT_DRIVERS(z, orvo::fft::compute_complex<double>)
