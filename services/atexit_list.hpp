// What must be undone when the library is unloaded while the process goes on.
#pragma once

#include <cstdint>

/// Appends an entry; returns 0. There are 8 places: one more ends the process with code 3.
int32_t orvo_serv_atexit_register(void (*function)(void*), void* argument);
/// Runs and removes every entry, last registered first.
void orvo_serv_atexit_run();

enum : uint32_t { PROCESS_DETACH = 0, PROCESS_ATTACH = 1, THREAD_ATTACH = 2, THREAD_DETACH = 3 };
/// The load hook; returns 1. Runs the list at PROCESS_DETACH, unless the process itself ends: then `reserved` is set,
/// and the system reclaims everything.
int32_t orvo_serv_dll_main(void* module, uint32_t reason, void* reserved);
