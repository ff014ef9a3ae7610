// The scratch of one thread for one pass.
#pragma once

#include "core/serv/work_buffer.hpp"

namespace orvo::fft {

/// `bytes` of scratch: what a caller lends, or else stack if that is enough, or else heap. False when there is none.
class thread_scratch {
 public:
  explicit thread_scratch(int64_t bytes, void* lent = nullptr) : data_(lent) {
    if (lent) return;
    if (bytes < stack_bytes) {
      data_ = stack_;
    } else {
      heap_ = work_buffer<char>(bytes, 64);
      data_ = heap_.data();
    }
  }
  thread_scratch(const thread_scratch&) = delete;

  explicit operator bool() const { return data_ != nullptr; }
  void* data() const { return data_; }

 private:
  static constexpr int64_t stack_bytes = 16384;
  void* data_;
  work_buffer<char> heap_;
  alignas(64) char stack_[stack_bytes];
};

}  // namespace orvo::fft
