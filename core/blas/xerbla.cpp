// Where the hidden OpenBLAS reports an argument that it refuses: this library's own message.
#include "core/serv/services.hpp"

extern "C" void xerbla_(const char* routine, const int64_t* position, int64_t length) {
  while (length > 0 && routine[length - 1] <= ' ') --length;  // names come padded
  orvo_serv_xerbla(routine, position, length);
}
