// Calls of the operating system that need no more than a line over Linux.
#pragma once

#include <dlfcn.h>
#include <pthread.h>

#include <cstdint>

namespace orvo::platform {

/// A thread-local slot, zero in every thread; all bits set when none is free.
inline uint32_t TlsAlloc() {
  pthread_key_t index;
  return pthread_key_create(&index, nullptr) == 0 ? index : ~uint32_t{0};
}
inline void* TlsGetValue(uint32_t index) { return pthread_getspecific(index); }
inline bool TlsSetValue(uint32_t index, void* value) { return pthread_setspecific(index, value) == 0; }
inline bool TlsFree(uint32_t index) { return pthread_key_delete(index) == 0; }

/// A function of a loaded module, or null.
inline void* GetProcAddress(void* module, const char* name) { return dlsym(module, name); }

}  // namespace orvo::platform
