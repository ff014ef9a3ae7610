/*
 * Hands a progress report to the hook of the thread that makes it, or else to the test seam, and
 * returns the answer.
 */
#include "core/serv/progress.hpp"

#include <cstring>
#include <utility>

#include "core/test_seam.h"

static thread_local orvo::progress_hook hook_of_thread;

orvo::progress_hook orvo_serv_exchange_progress_hook(orvo::progress_hook hook) {
  return std::exchange(hook_of_thread, hook);
}

int orvo_serv_progress(const int32_t* thread, const int32_t* step, const char* stage, int64_t length) {
  // The name ends at a null or after `length` characters, so it needs no terminator.
  const std::string_view name(stage, strnlen(stage, static_cast<size_t>(length)));
  const orvo::progress_hook hook = hook_of_thread;
  if (hook.report) return hook.report(hook.context, *thread, *step, name);
  if (orvo_core_seam.progress) return orvo_core_seam.progress(*thread, *step, name);
  return 0;
}
