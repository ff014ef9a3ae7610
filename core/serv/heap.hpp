// The process's heap as a whole.
#pragma once

#include "core/types.hpp"

/// Gives the system back the pages that are free inside the heap. Threads that have made and released many small blocks
/// leave theirs resident, where a large block can't reuse them. Takes milliseconds.
ORVO_CORE_API void orvo_serv_trim_heap();
