// Thread-local slots that are taken and given back at run time.
#pragma once

#include <cstdint>

#include "core/types.hpp"

extern "C" {
/// A new slot, zero in every thread; all bits set when none is free.
ORVO_CORE_API uint32_t TlsAlloc();
ORVO_CORE_API void* TlsGetValue(uint32_t index);
/// Both return 1, or 0 for an index that is not in use.
ORVO_CORE_API int TlsSetValue(uint32_t index, void* value);
ORVO_CORE_API int TlsFree(uint32_t index);
}
