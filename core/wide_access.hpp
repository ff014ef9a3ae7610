// Clang's thread sanitizer passes over loads and stores of more than 16 bytes, so those of whole registers tell it of
// themselves. In any other build these functions are empty.
#pragma once

#include <cstdint>

#ifdef __clang__
#if __has_feature(thread_sanitizer)
#define ORVO_TELLS_THREAD_SANITIZER
extern "C" void __tsan_read_range(void* from, unsigned long bytes);
extern "C" void __tsan_write_range(void* to, unsigned long bytes);
#endif
#endif

namespace orvo {

// Always in place: kernels for one processor may share no function with others.
#ifdef ORVO_TELLS_THREAD_SANITIZER
[[gnu::always_inline]] inline void will_read(const void* from, int64_t bytes) {
  __tsan_read_range(const_cast<void*>(from), bytes);
}
[[gnu::always_inline]] inline void will_write(void* to, int64_t bytes) { __tsan_write_range(to, bytes); }
#else
[[gnu::always_inline]] inline void will_read(const void*, int64_t) {}
[[gnu::always_inline]] inline void will_write(void*, int64_t) {}
#endif

}  // namespace orvo
