// Answers that are found at their first use and never change.
#pragma once

#include <atomic>
#include <type_traits>

namespace orvo {

/// What make() returns, kept for good. Threads that come first together each call it, and one of the results stays. A
/// static variable with an initializer would make the others wait, and a copy of the process, forked meanwhile, would
/// wait for ever for a thread that it doesn't have; this way such a copy calls make() each time. Nothing is allocated,
/// as a first call may find no memory, and nothing destroyed: other threads may still call when the process ends.
template <auto make>
auto made_once() {
  using value = decltype(make());
  static_assert(std::is_trivially_copyable_v<value>);
  enum { none, on_its_way, kept };
  static constinit std::atomic<int> state{none};
  static constinit value answer{};
  if (state.load(std::memory_order_acquire) == kept) return answer;
  const value made = make();
  int before = none;
  if (state.compare_exchange_strong(before, on_its_way, std::memory_order_relaxed)) {
    answer = made;
    state.store(kept, std::memory_order_release);
  }
  return made;
}

}  // namespace orvo
