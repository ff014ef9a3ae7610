// Adapters: small libraries that hold all that touches another library, so that who doesn't use it doesn't need it.
#pragma once

namespace orvo {

/// Whose functions the adapter and the libraries behind it find, where the program has some of the same names. With
/// own_first that may also be malloc, so no memory may be allocated on one side and freed on the other.
enum class lookup { program_first, own_first };

/// Opens the adapter `file` in the folder of the core library, for good, and returns the address of its `symbol`; null
/// when either is missing. Callers keep the result.
void* open_adapter(const char* file, const char* symbol, lookup order = lookup::program_first);

}  // namespace orvo
