// The serial OpenBLAS takes the work buffer of each call from a table that it does not guard against threads. This
// file stands between: a few slots, each keeping one buffer of the table for the next call, claimed with one atomic
// exchange. Only when every slot is busy does a call go to the table itself, under a lock.
#include <atomic>
#include <mutex>

extern "C" {
void* __real_blas_memory_alloc(int position);
void __real_blas_memory_free(void* buffer);
void* __wrap_blas_memory_alloc(int position);
void __wrap_blas_memory_free(void* buffer);
}

namespace {

struct alignas(64) buffer_slot {
  std::atomic<bool> busy{false};
  std::atomic<void*> buffer{nullptr};  // set once, by the thread that holds the slot
};

constexpr int slot_count = 64;
buffer_slot slots[slot_count];
std::mutex table;
std::atomic<int> threads{0};
// A thread comes back to the slot that it used last: its buffer is warm and nobody else asks for it.
thread_local int own_slot = -1;

}  // namespace

void* __wrap_blas_memory_alloc(int position) {
  if (own_slot < 0) own_slot = threads.fetch_add(1, std::memory_order_relaxed) % slot_count;
  for (int tried = 0; tried < slot_count; ++tried) {
    const int index = (own_slot + tried) % slot_count;
    buffer_slot& slot = slots[index];
    if (slot.busy.load(std::memory_order_relaxed) || slot.busy.exchange(true, std::memory_order_acquire)) continue;
    void* buffer = slot.buffer.load(std::memory_order_relaxed);
    if (!buffer) {
      std::lock_guard<std::mutex> guard(table);
      buffer = __real_blas_memory_alloc(position);
      slot.buffer.store(buffer, std::memory_order_relaxed);
    }
    own_slot = index;
    return buffer;
  }
  std::lock_guard<std::mutex> guard(table);
  return __real_blas_memory_alloc(position);
}

void __wrap_blas_memory_free(void* buffer) {
  // A routine that holds two buffers gives the first back while own_slot names the second: hence the search.
  for (int tried = 0; tried < slot_count; ++tried) {
    buffer_slot& slot = slots[(own_slot + slot_count - tried) % slot_count];
    if (slot.buffer.load(std::memory_order_relaxed) == buffer) {
      slot.busy.store(false, std::memory_order_release);
      return;
    }
  }
  std::lock_guard<std::mutex> guard(table);
  __real_blas_memory_free(buffer);
}
