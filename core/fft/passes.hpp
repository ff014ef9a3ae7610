// The sequential kernels of the transforms. Each touches only its box, multiplies by the scale of every node along
// which it runs, and takes the first node's parallel_work_size bytes of scratch, aligned to 16 bytes.
#pragma once

#include "core/fft/layout/box.hpp"
#include "core/fft/layout/packing.hpp"

namespace orvo::fft {

/// Transforms every line of the box along the node's dimension.
template <class R>
ORVO_CORE_API void complex_lines(const orvo_dft_descriptor& node, direction way, const box<R>& data, void* scratch);

/// The same between n reals and their half spectrum. Backward never reads the imaginary parts of X0 and X(n/2).
template <class R>
ORVO_CORE_API void real_lines(const orvo_dft_descriptor& node, direction way, packing layout, const box<R>& data,
                              void* scratch);

// Several passes in a row (whole.cpp)

/// The passes along dimensions 0 and 1, slab by slab, of a complex transform or of a real one with complex storage.
/// The backward real one overwrites its source.
template <class R>
ORVO_CORE_API void slabs(const orvo_dft_descriptor& first, direction way, const box<R>& data, void* scratch);

/// The whole transforms of a box, of any kind and rank. Out of place the source is only read. In place, real data
/// whose rows don't coincide with their spectra go through a copy, for which there may be no memory.
template <class R>
ORVO_CORE_API status whole(const orvo_dft_descriptor& first, direction way, const box<R>& data, void* scratch);

}  // namespace orvo::fft
