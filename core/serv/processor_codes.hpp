// The answers of orvo_serv_cpu_detect: generations of processors, for which drivers keep thresholds of their own.
#pragma once

#include <cstdint>

enum orvo_serv_processor_code : int32_t {
  cpu_generic = 0,
  cpu_sse2 = 1,
  cpu_ssse3 = 2,  // the first one that all drivers are tuned for
  cpu_sse4_2 = 3,
  cpu_avx = 4,
  cpu_avx2 = 5,
  cpu_many_core = 6,  // many slow cores with several threads each, and a fast memory beside the main one
  cpu_avx512 = 7
};
