// What the drivers make of a reproducibility mode that names an instruction set
#pragma once

#include "core/serv/reproducibility.hpp"

namespace orvo {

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
