// The arrays of the front: standard vectors over the core's allocator.
#pragma once

#include <new>
#include <utility>
#include <vector>

#include "core/serv/services.hpp"

namespace orvo {

/// Throws std::bad_alloc without memory, so never use it inside a parallel region.
template <class T>
struct array_allocator {
  using value_type = T;

  array_allocator() = default;
  template <class U>
  array_allocator(const array_allocator<U>&) {}

  T* allocate(size_t count) {
    void* block = orvo_serv_allocate(count * sizeof(T), 64);
    if (!block) throw std::bad_alloc();
    return static_cast<T*>(block);
  }
  void deallocate(T* block, size_t) { orvo_serv_deallocate(block); }

  template <class U>
  void construct(U* place) {
    ::new (static_cast<void*>(place)) U;
  }
  template <class U, class... Arguments>
  void construct(U* place, Arguments&&... arguments) {
    ::new (static_cast<void*>(place)) U(std::forward<Arguments>(arguments)...);
  }
  bool operator==(const array_allocator&) const = default;
};

/// array<int>(n) and resize(n) leave numbers uninitialised; array<int>(n, 0) holds zeros.
template <class T>
using array = std::vector<T, array_allocator<T>>;

/// For work space: at least `count` elements, in which nothing is kept when it grows
template <class T>
void make_room(array<T>& space, int64_t count) {
  if (std::ssize(space) >= count) return;
  space = array<T>();  // the old one goes first
  space.resize(count);
}

}  // namespace orvo
