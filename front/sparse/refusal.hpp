// Why the calling thread's last call refused a value: orvo_sparse_status_text tells it.
#pragma once

#include <cstdint>

#include "orvo/sparse_handle.h"

namespace orvo::handles {

struct refusal {
  const char* reason = nullptr;
  const char* place = nullptr;  // "row", "column" or "entry" if the reason speaks of one
  int64_t number = 0;           // of that one, from 0
};
inline thread_local refusal last_refusal;

inline int refuse(refusal why) {
  last_refusal = why;
  return ORVO_SPARSE_INVALID_VALUE;
}

}  // namespace orvo::handles
