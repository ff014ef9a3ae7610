// The scratch of one thread for one pass, and memory for whole transforms.
#pragma once

#include <atomic>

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

/// Memory that a transform keeps from call to call, since the system takes long to give much of it anew
struct kept_memory {
  std::atomic<bool> lent{false};
  int64_t bytes = 0;
  work_buffer<char> buffer;
};

/// What a transform keeps if no other call has it, else memory of this call's own. False when there is none.
class borrowed_memory {
 public:
  borrowed_memory(kept_memory& kept, int64_t bytes, size_t alignment) {
    if (kept.lent.exchange(true, std::memory_order_acquire)) {
      own_ = work_buffer<char>(bytes, alignment);
      data_ = own_.data();
      return;
    }
    lender_ = &kept;
    if (kept.bytes < bytes) {
      kept.buffer = work_buffer<char>(bytes, alignment);
      kept.bytes = kept.buffer ? bytes : 0;
    }
    data_ = kept.buffer.data();
  }
  borrowed_memory(const borrowed_memory&) = delete;
  ~borrowed_memory() {
    if (lender_) lender_->lent.store(false, std::memory_order_release);
  }

  explicit operator bool() const { return data_ != nullptr; }
  void* data() const { return data_; }

 private:
  kept_memory* lender_ = nullptr;
  work_buffer<char> own_;
  void* data_ = nullptr;
};

}  // namespace orvo::fft
