// Adapters: small libraries that hold all that touches another library, so that who doesn't use it doesn't need it.
#pragma once

namespace orvo {

/// Opens the adapter `file` in the folder of the core library, for good, and returns the address of its `symbol`; null
/// when either is missing. Callers keep the result.
void* open_adapter(const char* file, const char* symbol);

}  // namespace orvo
