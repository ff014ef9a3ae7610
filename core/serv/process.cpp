// Locks, environment and messages
#include <sched.h>

#include <atomic>
#include <cstdio>
#include <cstdlib>
#include <cstring>

#include "core/serv/barrier.hpp"
#include "core/serv/services.hpp"
#include "core/test_seam.h"
#include "platform/system.hpp"

static bool has_real_time_priority() {
  sched_param own;
  return sched_getparam(0, &own) == 0 && own.sched_priority > 0;
}

/// A yield of a thread with real-time priority lets no ordinary one run, and it may wait for one: so now and then it
/// sleeps.
void orvo_serv_thread_yield() {
  constexpr uint32_t yields_before_sleep = 64;
  constexpr timespec a_moment = {0, 20'000};
  static thread_local uint32_t yields = 0;
  if (++yields % yields_before_sleep != 0 || !has_real_time_priority()) {
    sched_yield();
    return;
  }
  const orvo::platform::no_cancellation uninterrupted;
  nanosleep(&a_moment, nullptr);
}

/// What a lock reads while a thread of this process has it. A copy of the process lacks the threads that held locks in
/// the original, so there it's another number, and those locks are free. What they guarded may be half changed.
alignas(64) static int32_t taken = 1;
[[maybe_unused]] static const int fork_is_watched = orvo::platform::on_fork(nullptr, [] { ++taken; });

void orvo_serv_lock(int32_t* word) {
  std::atomic_ref<int32_t> lock(*word);
  while (lock.exchange(taken, std::memory_order_acquire) == taken)
    orvo::spin_wait([&] { return lock.load(std::memory_order_relaxed) != taken; });
}

void orvo_serv_unlock(int32_t* word) { std::atomic_ref<int32_t>(*word).store(0, std::memory_order_release); }

int orvo_serv_getenv(const char* name, char* buffer, int size) {
  if (size < 1) return 0;
  buffer[0] = 0;
  const char* value = getenv(name);
  if (!value) return 0;
  const size_t length = strnlen(value, size - 1);
  memcpy(buffer, value, length);
  buffer[length] = 0;
  return static_cast<int>(length);
}

void orvo_serv_exit(int code) {
  fflush(nullptr);
  _Exit(code);
}

int orvo_serv_format_print(int, const char* format, int count, ...) {
  va_list arguments;
  va_start(arguments, count);
  const int printed = vprintf(format, arguments);
  va_end(arguments);
  fflush(stdout);
  return printed;
}

void orvo_serv_print(int, int number, int count, const char* text) {
  const char* format = number == 759 ? "ORVO ERROR: the vector math kernels have no function %s" : "ORVO message %s";
  printf(format, count > 0 ? text : "");
  printf(" (%d)\n", number);
  fflush(stdout);
}

int orvo_serv_vsnprintf_s(char* buffer, size_t size, size_t count, const char* format, va_list arguments) {
  if (size == 0) return -1;
  const size_t room = count < size ? count + 1 : size;
  const int length = vsnprintf(buffer, room, format, arguments);
  return length >= 0 && static_cast<size_t>(length) < room ? length : -1;
}

void orvo_serv_xerbla(const char* routine, const int64_t* position, int64_t length) {
  if (orvo_core_seam.xerbla) return orvo_core_seam.xerbla({routine, static_cast<size_t>(length)}, *position);
  fprintf(stderr, "ORVO ERROR: argument %lld of %.*s has an illegal value\n", static_cast<long long>(*position),
          static_cast<int>(length), routine);
}

void orvo_serv_get_version(orvo_serv_version* version) {
  *version = {1, 0, 0, "Product", __DATE__, "x86-64 processors", "Linux 64-bit"};
}
