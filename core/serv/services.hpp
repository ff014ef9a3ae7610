// Services of the core library that every room uses: memory, locks, environment, processor, messages.
#pragma once

#include <cstdarg>
#include <cstddef>
#include <cstdint>

#include "core/types.hpp"

extern "C" {

// --- memory: a block aligned to `alignment` bytes (0: the machine's default), or null. The two pairs are one
// allocator.
ORVO_CORE_API void* orvo_serv_allocate(size_t bytes, size_t alignment);
ORVO_CORE_API void orvo_serv_deallocate(void* block);
ORVO_CORE_API void* orvo_serv_malloc(size_t bytes, size_t alignment);
ORVO_CORE_API void orvo_serv_free(void* block);
/// `count` elements of `size` bytes, all zero. With alignment 0 large blocks take memory only where they are touched.
ORVO_CORE_API void* orvo_serv_calloc(size_t count, size_t size, size_t alignment);
/// For a null block prints a warning that names the routine and returns 1; otherwise returns 0.
ORVO_CORE_API int orvo_serv_check_ptr_and_warn(const void* block, const char* routine);
/// The same without the warning.
ORVO_CORE_API int orvo_serv_check_ptr(const void* block);
/// 0 while the pooling memory manager is in use; this library hands memory back at once, so it answers 1.
ORVO_CORE_API int orvo_serv_get_fast_mm_status();
/// Bytes of memory that is faster than the main memory; all ones when the machine makes no difference.
ORVO_CORE_API int64_t orvo_serv_check_fast_memory_size();

// --- threads: mutual exclusion on a word that is zero when free. In a copy of the process every word is free.
ORVO_CORE_API void orvo_serv_lock(int32_t* word);
ORVO_CORE_API void orvo_serv_unlock(int32_t* word);
ORVO_CORE_API void orvo_serv_thread_yield();

// --- process
/// Copies a variable's value, cut to size - 1 characters, and returns the length copied; 0 when it is unset.
ORVO_CORE_API int orvo_serv_getenv(const char* name, char* buffer, int size);
[[noreturn]] ORVO_CORE_API void orvo_serv_exit(int code);

// --- processor
/// The processor code by which drivers choose partitioners and thresholds.
ORVO_CORE_API int orvo_serv_cpu_detect();
/// Nonzero on the processors that the threaded drivers are tuned for.
ORVO_CORE_API int orvo_serv_tavrin_cpu();
/// The reproducibility mode: 1 off, 2 automatic, 3 and up a fixed instruction set.
ORVO_CORE_API int orvo_serv_cbwr_get(int what);
/// The mode that the automatic setting resolves to.
ORVO_CORE_API int orvo_serv_cbwr_get_auto_branch();
/// Finer distinctions, asked by the older generation of the matrix drivers: the later models of code 2, and two
/// families that the drivers are not tuned for.
ORVO_CORE_API int orvo_serv_cpuhasvlk();
ORVO_CORE_API int orvo_serv_cpuisitbarcelona();
ORVO_CORE_API int orvo_serv_cpuisbulldozer();
/// Bytes of the data cache of level 1, 2 or 3 that one core uses; 0: of the last level.
ORVO_CORE_API int64_t orvo_serv_get_cache_size(int level);
/// GHz; 0 when the system does not tell.
ORVO_CORE_API double orvo_serv_get_max_cpu_frequency();

// --- messages
struct orvo_serv_version {
  int32_t major, minor, update;
  const char *status, *build, *processor, *platform;
};
ORVO_CORE_API void orvo_serv_get_version(orvo_serv_version* version);
/// Prints to the standard output; `count` is the number of arguments after it. Returns what printf returns.
ORVO_CORE_API int orvo_serv_format_print(int stream, const char* format, int count, ...);
/// Prints message `number` of the catalogue with `count` (0 or 1) texts.
ORVO_CORE_API void orvo_serv_print(int stream, int number, int count, const char* text);
/// As snprintf over size bytes, with at most `count` characters; -1 when the text was cut.
ORVO_CORE_API int orvo_serv_vsnprintf_s(char* buffer, size_t size, size_t count, const char* format, va_list arguments);
/// Reports that argument `*position` of a routine had an illegal value.
ORVO_CORE_API void orvo_serv_xerbla(const char* routine, const int64_t* position, int64_t length);
}
