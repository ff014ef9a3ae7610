// The first stage of syrdb: a full symmetric matrix to a band.
#pragma once

#include "core/lapack/basics.hpp"
#include "core/offload/band_stage.hpp"

namespace orvo {

/// Leaves the band in A and the reflectors beside it. tau has n elements, one for each column. Unless z.data is null, Z
/// is multiplied by Q. work has 3 n nb elements. The first card helps if it can; the result is complete in any case.
template <class T>
void reduce_to_band(const band_stage& stage, T* a, T* tau, matrix_view<T> z, T* work, int64_t threads);

}  // namespace orvo
