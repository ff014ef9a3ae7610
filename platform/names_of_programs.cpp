// ISO C leaves these names to programs. The loader would take a program's function of that name for ours, so this
// library has hidden ones, which its archives find, too. They lead to libc's by other names.
#include <sys/types.h>

#include <cstdio>

extern "C" {

int __close(int file);
ssize_t __read(int file, void* to, size_t bytes);
// libc's other name for sincos. Only the assembler sees it: a compiler that knows it would call sincos below, for ever.
void sine_and_cosine(double x, double* sine, double* cosine) noexcept __asm__("sincosf64");

int close(int file) { return __close(file); }
ssize_t read(int file, void* to, size_t bytes) { return __read(file, to, bytes); }
int unlink(const char* path) { return remove(path); }
/// Compilers also make it of a sine and a cosine of the same angle.
void sincos(double x, double* sine, double* cosine) noexcept { sine_and_cosine(x, sine, cosine); }

}  // extern "C"
