// What was wrong with a call that was refused. The text of the family's status tells it.
#pragma once

#include <cinttypes>
#include <cstdint>
#include <cstdio>

namespace orvo {

/// Of the calling thread's last call that checked arguments of this family
template <class Family>
class refusal {
 public:
  static constexpr int longest_text = 128;

  /// Returns the condition. The first one that doesn't hold since forget() is remembered by `reason`, which tells what
  /// is asked for, or what is wrong with a place in the matrix: a "row", say, by its number from 0.
  static bool check(bool condition, const char* reason, const char* place = nullptr, int64_t number = 0) {
    if (!condition && !last_.reason) last_ = {reason, place, number};
    return condition;
  }
  static void forget() { last_ = {}; }

  /// Takes over the text of another process that has refused the same call.
  static void quote(const char* text) {
    snprintf(text_, sizeof text_, "%s", text);
    last_ = {text_};
  }

  static const char* text(const char* if_unknown = "an argument is missing or out of range") {
    if (!last_.reason) return if_unknown;
    if (!last_.place) return last_.reason;
    snprintf(text_, sizeof text_, "%s %" PRId64 " of the matrix, counted from 0, %s", last_.place, last_.number,
             last_.reason);
    return text_;
  }

 private:
  struct record {
    const char *reason = nullptr, *place = nullptr;
    int64_t number = 0;
  };
  inline static thread_local record last_;
  inline static thread_local char text_[longest_text];
};

}  // namespace orvo
