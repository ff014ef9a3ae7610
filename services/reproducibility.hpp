// Whose results a call must reproduce.
#pragma once

#include "core/serv/services.hpp"

namespace orvo {

/// The instruction set that the reproducibility mode asks for, the automatic mode resolved: 1 any, 3 to 7 those before
/// AVX, 9 AVX, 10 AVX2, above later ones
inline int reproduced_set() {
  const int mode = orvo_serv_cbwr_get(1), automatic = orvo_serv_cbwr_get_auto_branch();
  return mode == 2 ? automatic : mode;
}
inline bool reproduces_before_avx() {
  const int set = reproduced_set();
  return set >= 3 && set <= 7;
}

}  // namespace orvo
