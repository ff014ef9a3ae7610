#include "core/serv/adapter.hpp"

#include <dlfcn.h>
#include <limits.h>

#include <cstdio>
#include <mutex>

#include "platform/system.hpp"

namespace orvo {

static std::mutex opening;  // a copy of the process can't open anything if another thread was just opening something
[[maybe_unused]] static const int fork_waits = platform::hold_during_fork<opening>();

void* open_adapter(const char* file, const char* symbol) {
  const std::lock_guard turn(opening);
  // The loader knows the folder from which it took the core. Neither the program's working directory nor a search path
  // has a say in which file is opened.
  Dl_info self;
  if (!dladdr(reinterpret_cast<void*>(&open_adapter), &self)) return nullptr;
  void* core = dlopen(self.dli_fname, RTLD_LAZY | RTLD_NOLOAD);
  if (!core) return nullptr;
  char folder[PATH_MAX];
  const bool found = dlinfo(core, RTLD_DI_ORIGIN, folder) == 0;
  dlclose(core);
  if (!found) return nullptr;

  char path[PATH_MAX];
  if (snprintf(path, sizeof path, "%s/%s", folder, file) >= static_cast<int>(sizeof path)) return nullptr;
  void* adapter = dlopen(path, RTLD_NOW | RTLD_LOCAL);
  return adapter ? dlsym(adapter, symbol) : nullptr;
}

}  // namespace orvo
