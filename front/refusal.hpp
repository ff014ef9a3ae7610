// What was wrong with the arguments of a call that was refused. The text of the family's status tells it.
#pragma once

namespace orvo {

/// Of the calling thread's last call that checked arguments of this family
template <class Family>
class refusal {
 public:
  /// Returns the condition. The first one that doesn't hold since forget() is remembered by what it asks for.
  static bool check(bool condition, const char* demand) {
    if (!condition && !unmet_) unmet_ = demand;
    return condition;
  }
  static void forget() { unmet_ = nullptr; }
  static const char* text() { return unmet_ ? unmet_ : "an argument is missing or out of range"; }

 private:
  inline static thread_local const char* unmet_ = nullptr;
};

}  // namespace orvo
