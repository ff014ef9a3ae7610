// The reproducibility mode: a caller may ask for the same bits as an older instruction set would give.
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
  reproduce_avx2 = 10
};

/// The instruction set that the mode asks for, the automatic mode resolved
inline int reproduced_set() {
  const int mode = orvo_serv_cbwr_get(1), automatic = orvo_serv_cbwr_get_auto_branch();
  return mode == reproduce_automatic ? automatic : mode;
}
inline bool reproduces_before_avx() {
  const int set = reproduced_set();
  return set >= reproduce_compatible && set <= reproduce_sse4_1;
}
inline bool reproduces_any_or_avx() {
  const int set = reproduced_set();
  return set == reproduce_off || set == reproduce_avx || set == reproduce_avx2;
}

}  // namespace orvo
