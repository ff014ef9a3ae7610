// How the threads of a region tell each other, and the caller, of a failure.
#pragma once

#include <atomic>

namespace orvo {

/// The status of a team, on a cache line of its own; 0 is success. The first failure stays: later ones may only be its
/// consequence.
template <class Code>
class alignas(64) team_status {
 public:
  Code get() const { return code_.load(std::memory_order_acquire); }
  bool failed() const { return get() != success; }
  /// A code of 0 changes nothing, so any result may be handed in.
  void fail(Code code) {
    Code none = success;
    if (code != success) code_.compare_exchange_strong(none, code, std::memory_order_acq_rel);
  }

 private:
  static constexpr Code success{};
  std::atomic<Code> code_{success};
};

}  // namespace orvo
