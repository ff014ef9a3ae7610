// Reports of progress from long computations, and the answer that stops them.
#pragma once

#include <cstdint>
#include <string_view>

#include "core/types.hpp"

namespace orvo {

/// Who hears the reports that one thread makes. `stage` names the routine or phase; a result other than 0 stops it.
struct progress_hook {
  int (*report)(void* context, int thread, int step, std::string_view stage) = nullptr;
  void* context = nullptr;
};

}  // namespace orvo

/// Tells the calling thread's hook that `thread` has come to `step` of a stage, whose name has at most `length`
/// characters. A result other than 0 asks the caller to stop; without a hook it is 0.
extern "C" ORVO_CORE_API int orvo_serv_progress(const int32_t* thread, const int32_t* step, const char* stage,
                                                int64_t length);

/// Sets the calling thread's hook and returns the one before.
ORVO_CORE_API orvo::progress_hook orvo_serv_exchange_progress_hook(orvo::progress_hook hook);

namespace orvo {

/// The calling thread's hook for the span of one scope
class scoped_progress_hook {
 public:
  explicit scoped_progress_hook(progress_hook hook) : before_(orvo_serv_exchange_progress_hook(hook)) {}
  ~scoped_progress_hook() { orvo_serv_exchange_progress_hook(before_); }
  scoped_progress_hook(const scoped_progress_hook&) = delete;

 private:
  progress_hook before_;
};

}  // namespace orvo
