// The plan and the kernels of the four-step transform of one line of n1 n2 points.
#pragma once

#include "core/fft/layout/lines.hpp"

namespace orvo::fft {

/// exp(-2 pi i k / n) for 0 <= k < n
ORVO_CORE_API std::complex<double> root_of_unity(int64_t k, int64_t n);

/// Builds the node's four_step_plan. It declines, with a status other than 0, a length without two large factors.
template <class R>
ORVO_CORE_API status init_data_1d_via_2d(orvo_dft_descriptor& node);

/// Steps 1 and 2: transforms the given ones of the n2 lines of n1 points, and multiplies element k of line j by
/// exp(-+2 pi i j k / (n1 n2)). The scratch is that of the plan's first_step.
template <class R>
ORVO_CORE_API void four_step_columns(const orvo_dft_four_step_plan& plan, direction way, const lines<R>& from,
                                     const lines<R>& to, range columns, void* scratch);

/// Steps 3 and 4: transforms and scales the given ones of the n1 lines of n2 points, with the scratch of second_step.
template <class R>
ORVO_CORE_API void four_step_rows(const orvo_dft_four_step_plan& plan, direction way, const lines<R>& from,
                                  const lines<R>& to, range rows, R scale, void* scratch);

}  // namespace orvo::fft
