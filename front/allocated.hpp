// Objects that a user holds by a handle.
#pragma once

#include "core/serv/services.hpp"

namespace orvo {

/// What derives from this lives in the core's memory, and `new` gives null when there is none.
struct allocated {
  static void* operator new(size_t bytes) noexcept { return orvo_serv_allocate(bytes, 64); }
  static void operator delete(void* block) { orvo_serv_deallocate(block); }
};

}  // namespace orvo
