// Answers that are found at their first use and never change.
#pragma once

#include <atomic>

namespace orvo {

/// What make() returned to its first caller, for good. Threads that come first together each call it, and one
/// of the results stays. A static variable with an initializer would make the others wait, and a copy of the process,
/// forked meanwhile, would wait for ever for a thread that it doesn't have. Nothing is destroyed: other threads may
/// still call when the process ends.
template <auto make>
const auto& made_once() {
  using value = decltype(make());
  static std::atomic<const value*> kept{nullptr};
  const value* known = kept.load(std::memory_order_acquire);
  if (known) return *known;
  const value* const made = new value(make());
  if (kept.compare_exchange_strong(known, made, std::memory_order_acq_rel, std::memory_order_acquire)) return *made;
  delete made;
  return *known;
}

}  // namespace orvo
