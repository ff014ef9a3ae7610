// The serial OpenBLAS takes the work buffer of each call from a table that it does not guard against threads, and for
// which it asks the system for ever when there is no memory. This file stands between: it keeps the buffers itself, and
// each call claims a free one with one atomic exchange. Where memory is limited the threads share what there is, in
// turns; no routine holds two buffers, so whoever waits gets one.
#include <sys/mman.h>
#include <sys/resource.h>

#include <atomic>
#include <cstdint>
#include <cstdio>
#include <mutex>

#include "core/serv/services.hpp"
#include "platform/system.hpp"

extern "C" {
void* __real_blas_memory_alloc(int position);
void* __wrap_blas_memory_alloc(int position);
void __wrap_blas_memory_free(void* buffer);
/// OpenBLAS would forget its kernels when the process ends, while other threads may still call.
void __wrap_gotoblas_dynamic_quit() {}
}

namespace {

// OpenBLAS is built for this size: its widest panels fill it. Only the pages that a call touches take memory.
constexpr size_t buffer_bytes = size_t{128} << 20;
constexpr size_t guard_bytes = 4096;  // behind each buffer, so that a wider panel can't reach the next one

struct alignas(64) buffer_slot {
  std::atomic<bool> busy{false};
  void* buffer = nullptr;
};

constexpr int slot_count = 1024;
buffer_slot slots[slot_count];
std::atomic<int> filled{0};  // the first slots have a buffer, for good
std::mutex filling;
// A thread comes back to the slot that it used last: its buffer is warm and nobody else asks for it.
thread_local int own_slot = 0;

void* map_buffer() {
  void* buffer = mmap(nullptr, buffer_bytes + guard_bytes, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0);
  if (buffer == MAP_FAILED) return nullptr;
  mprotect(static_cast<char*>(buffer) + buffer_bytes, guard_bytes, PROT_NONE);
  return buffer;
}

/// Whether `count` buffers take no more than an eighth of the address space that the program may use: it needs the rest
/// more than its threads need buffers of their own.
bool within_limit(size_t count) {
  rlimit space;
  if (getrlimit(RLIMIT_AS, &space) != 0 || space.rlim_cur == RLIM_INFINITY) return true;
  return count * buffer_bytes <= space.rlim_cur / 8;
}

/// A new buffer, claimed for the caller, or null
void* add_buffer() {
  std::lock_guard<std::mutex> guard(filling);
  const int index = filled.load(std::memory_order_relaxed);
  if (index == slot_count || (index > 0 && !within_limit(index + 1))) return nullptr;
  void* buffer = map_buffer();
  if (!buffer) return nullptr;
  if (index == 0) {
    // OpenBLAS gets ready with a buffer of its own, for which there must be room. It takes that back when the process
    // ends, while other threads may still call: it serves only where the address space is too small for two.
    void* const room = within_limit(2) ? map_buffer() : nullptr;
    munmap(room ? room : buffer, buffer_bytes + guard_bytes);
    void* const taken_back = __real_blas_memory_alloc(0);
    if (!room) buffer = taken_back;
  }
  slots[index].buffer = buffer;
  slots[index].busy.store(true, std::memory_order_relaxed);
  filled.store(index + 1, std::memory_order_release);
  own_slot = index;
  return buffer;
}

void* claim_free_buffer() {
  const int count = filled.load(std::memory_order_acquire);
  int index = own_slot;
  for (int tried = 0; tried < count; ++tried, index = index + 1 < count ? index + 1 : 0) {
    buffer_slot& slot = slots[index];
    if (slot.busy.load(std::memory_order_relaxed) || slot.busy.exchange(true, std::memory_order_acquire)) continue;
    own_slot = index;
    return slot.buffer;
  }
  return nullptr;
}

/// The threads that held buffers aren't in a copy of the process.
void in_copy() {
  for (buffer_slot& slot : slots) slot.busy = false;
}
[[maybe_unused]] const int fork_waits = orvo::platform::hold_during_fork<filling>();
[[maybe_unused]] const int fork_is_watched = orvo::platform::on_fork(nullptr, in_copy);

}  // namespace

void* __wrap_blas_memory_alloc(int) {
  for (;;) {
    if (void* buffer = claim_free_buffer()) return buffer;
    if (void* buffer = add_buffer()) return buffer;
    if (filled.load(std::memory_order_relaxed) == 0) {
      fprintf(stderr, "ORVO ERROR: no memory for the work buffer of a dense kernel (%zu MiB)\n", buffer_bytes >> 20);
      orvo_serv_exit(1);
    }
    orvo_serv_thread_yield();
  }
}

void __wrap_blas_memory_free(void* buffer) {
  const int count = filled.load(std::memory_order_acquire);
  int index = own_slot;
  while (slots[index].buffer != buffer) index = index + 1 < count ? index + 1 : 0;
  slots[index].busy.store(false, std::memory_order_release);
}

namespace {

/// One buffer is taken when the library is loaded, so that there is one however much memory the program takes later.
const struct first_buffer {
  first_buffer() {
    if (void* buffer = add_buffer()) __wrap_blas_memory_free(buffer);
  }
} taken_at_load;

}  // namespace
