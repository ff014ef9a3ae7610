// The threaded OpenBLAS, loaded beside the library so that both are measured in one run.
#pragma once

#include <dlfcn.h>

#include <cstdio>
#include <cstdlib>

namespace orvo::bench {

/// A routine of the threaded OpenBLAS with 64-bit integers:   auto dgemm = rival<gemm_type>("dgemm_");
template <class Function>
Function* rival(const char* name) {
  static void* library = [] {
    // its own symbols first: the process may hold another BLAS
    void* handle =
        dlopen("/usr/lib/x86_64-linux-gnu/openblas64-openmp/libopenblas64.so.0", RTLD_NOW | RTLD_LOCAL | RTLD_DEEPBIND);
    if (!handle) {
      fprintf(stderr, "%s\n", dlerror());
      exit(1);
    }
    if (auto* kernels = reinterpret_cast<const char* (*)()>(dlsym(handle, "openblas_get_corename")))
      printf("The peer is OpenBLAS with its kernels for %s.\n", kernels());
    return handle;
  }();
  return reinterpret_cast<Function*>(dlsym(library, name));
}

}  // namespace orvo::bench
