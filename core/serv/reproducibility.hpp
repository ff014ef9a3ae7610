// The reproducibility mode, which the user chooses with ORVO_REPRODUCIBILITY (orvo/serv.h).
#pragma once

#include "core/serv/services.hpp"

namespace orvo {

/// Answers of orvo_serv_cbwr_get; the instruction sets ascend.
enum reproducibility_mode : int {
  reproduce_off = 1,
  reproduce_automatic = 2,
  reproduce_compatible = 3,
  reproduce_sse4_1 = 7,
  reproduce_avx = 9,
  reproduce_avx2 = 10,
  reproduce_avx512 = 12
};

/// The names of the modes by their numbers; some numbers have none
inline constexpr const char* reproducibility_names[] = {nullptr, "OFF",        "AUTO",   "COMPATIBLE", "SSE2",
                                                        nullptr, "SSSE3",      "SSE4_1", "SSE4_2",     "AVX",
                                                        "AVX2",  "AVX512_ZEP", "AVX512"};

/// Whether equal calls on equal teams must give equal bits: nothing may then add up in the order of arrival.
inline bool must_reproduce() { return orvo_serv_cbwr_get(1) != reproduce_off; }

}  // namespace orvo
