// Work memory that every path out of a routine releases.
#pragma once

#include <utility>

#include "core/serv/services.hpp"

namespace orvo {

/// `count` uninitialised elements, or false when there is no memory for them.
template <class T>
class work_buffer {
 public:
  work_buffer() = default;
  explicit work_buffer(int64_t count, size_t alignment = 128) {
    size_t bytes;
    if (count >= 0 && !__builtin_mul_overflow(static_cast<size_t>(count), sizeof(T), &bytes))
      data_ = static_cast<T*>(orvo_serv_allocate(bytes, alignment));
  }
  /// `count` zeros, which take memory only where they are touched
  static work_buffer zeroed(int64_t count) {
    work_buffer buffer;
    if (count >= 0) buffer.data_ = static_cast<T*>(orvo_serv_calloc(static_cast<size_t>(count), sizeof(T), 0));
    return buffer;
  }
  work_buffer(work_buffer&& other) noexcept : data_(std::exchange(other.data_, nullptr)) {}
  work_buffer& operator=(work_buffer&& other) noexcept {
    std::swap(data_, other.data_);
    return *this;
  }
  ~work_buffer() { orvo_serv_deallocate(data_); }

  explicit operator bool() const { return data_ != nullptr; }
  T* data() const { return data_; }
  /// Hands the memory over: orvo_serv_deallocate gives it back.
  T* release() { return std::exchange(data_, nullptr); }
  T& operator[](int64_t i) const { return data_[i]; }

 private:
  T* data_ = nullptr;
};

}  // namespace orvo
