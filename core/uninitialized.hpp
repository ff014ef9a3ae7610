// Room for an array on the stack.
#pragma once

#include <cstddef>
#include <cstdint>

namespace orvo {

/// An array of complex numbers would be cleared first.
template <class T, int64_t count>
class uninitialized {
 public:
  T* data() { return reinterpret_cast<T*>(bytes_); }

 private:
  alignas(64) std::byte bytes_[count * sizeof(T)];
};

}  // namespace orvo
