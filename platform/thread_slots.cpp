/*
 * Thread-local slots as plain numbers over pthread keys; they have no destructor, so values left
 * in one aren't freed.
 */
#include "platform/thread_slots.hpp"

#include <pthread.h>

uint32_t TlsAlloc() {
  pthread_key_t index;
  return pthread_key_create(&index, nullptr) == 0 ? index : ~uint32_t{0};
}

void* TlsGetValue(uint32_t index) { return pthread_getspecific(index); }
int TlsSetValue(uint32_t index, void* value) { return pthread_setspecific(index, value) == 0; }
int TlsFree(uint32_t index) { return pthread_key_delete(index) == 0; }
