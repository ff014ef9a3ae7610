// What the threads of the direct solver meet on: counters that hand out panels, flags that say a panel is done, and a
// lock. Groups of threads meet at group_barrier.
#pragma once

#include <atomic>
#include <cstdint>

#include "core/serv/services.hpp"
#include "services/team.hpp"

namespace orvo::pds {

using orvo_pds_spin_cell = barrier_cell;

/// The next position of a queue, on a cache line of its own
struct alignas(64) panel_counter {
  std::atomic<int64_t> next{0};
};

/// Takes a position, or the first of `count`: callers that share a counter get consecutive ones, each once.
inline int64_t orvo_pds_get_jpanel(panel_counter& counter, int64_t count = 1) {
  return counter.next.fetch_add(count, std::memory_order_relaxed);
}

/// Sets a panel's flag. Who sees it set also sees all that was written before.
template <class I>
void publish(I& flag, std::type_identity_t<I> value = 1) {
  std::atomic_ref<I>(flag).store(value, std::memory_order_release);
}

template <class I>
I read_flag(I& flag) {
  return std::atomic_ref<I>(flag).load(std::memory_order_acquire);
}

/// Waits until the flag is not 0.
template <class I>
void wait_for(I& flag) {
  spin_wait([&] { return read_flag(flag) != 0; });
}

/// A lock on a cache line of its own, for std::lock_guard
class alignas(64) word_lock {
 public:
  void lock() { orvo_serv_lock(&word_); }
  void unlock() { orvo_serv_unlock(&word_); }

 private:
  int32_t word_ = 0;
};

/// Every factorization adds its threads' counts of pivots under this lock.
inline word_lock orvo_pds_factor_count_lock;

}  // namespace orvo::pds
