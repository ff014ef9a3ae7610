// What must be undone when the library is unloaded while the process goes on.
#pragma once

extern "C" {
/// Appends an entry; entries run last registered first. There are 8 places: one more ends the process with code 3.
int orvo_serv_atexit_register(void (*function)(void*), void* argument);
/// Runs and removes every entry.
void orvo_serv_atexit_run();
}
