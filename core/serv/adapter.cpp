#include "core/serv/adapter.hpp"

#include <dlfcn.h>
#include <limits.h>

#include <cerrno>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <mutex>

#include "platform/system.hpp"

namespace orvo {

static std::mutex opening;  // a copy of the process can't open anything if another thread was just opening something
[[maybe_unused]] static const int fork_waits = platform::hold_during_fork<opening>();

void* open_adapter(const char* file, const char* symbol, lookup order) {
  const std::lock_guard turn(opening);
  const int error_before = errno;  // a program counts on zero at its start, and METIS is opened before
  // The loader knows the folder from which it took the core. Neither the program's working directory nor a search path
  // has a say in which file is opened.
  // Its record of the core serves as a handle. So would what dlopen returns, but in a process that is just ending, that
  // would first start the core and the OpenMP runtime a second time.
  Dl_info self;
  void* core = nullptr;
  if (!dladdr1(reinterpret_cast<void*>(&open_adapter), &self, &core, RTLD_DL_LINKMAP)) return nullptr;
  char folder[PATH_MAX];
  Lmid_t name_space;
  if (dlinfo(core, RTLD_DI_ORIGIN, folder) != 0 || dlinfo(core, RTLD_DI_LMID, &name_space) != 0) return nullptr;

  char path[PATH_MAX];
  const auto open_in = [&](const char* place) -> void* {
    if (snprintf(path, sizeof path, "%s/%s", place, file) >= static_cast<int>(sizeof path)) return nullptr;
    constexpr int mode = RTLD_NOW | RTLD_LOCAL;
    // A sanitizer ends the program at a dlopen with RTLD_DEEPBIND, for the sake of memory that changes hands. It
    // doesn't look at dlmopen, which is the same within the core's own name space.
    return order == lookup::own_first ? dlmopen(name_space, path, mode | RTLD_DEEPBIND) : dlopen(path, mode);
  };
  void* adapter = open_in(folder);
  if (!adapter) {  // the core may have been found through a link that has no others beside it
    snprintf(path, sizeof path, "%s%s", folder, strrchr(self.dli_fname, '/'));
    char* const real = canonicalize_file_name(path);  // a program may have a realpath of its own
    if (real) {
      *strrchr(real, '/') = '\0';
      adapter = open_in(real);
    }
    free(real);
  }
  errno = error_before;
  return adapter ? dlsym(adapter, symbol) : nullptr;
}

}  // namespace orvo
