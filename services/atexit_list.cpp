#include "services/atexit_list.hpp"

#include <atomic>
#include <cstdint>
#include <cstdlib>

#include "core/serv/services.hpp"

namespace {

struct entry {
  void (*function)(void*);
  void* argument;
};
constexpr int32_t capacity = 8;
entry entries[capacity];
std::atomic<int32_t> count{0};
int32_t register_lock = 0, run_lock = 0;

}  // namespace

int orvo_serv_atexit_register(void (*function)(void*), void* argument) {
  orvo_serv_lock(&register_lock);
  if (count >= capacity) {
    orvo_serv_unlock(&register_lock);
    orvo_serv_exit(3);
  }
  entries[count] = {function, argument};
  ++count;
  orvo_serv_unlock(&register_lock);
  return 0;
}

void orvo_serv_atexit_run() {
  orvo_serv_lock(&run_lock);
  while (count > 0) {
    const entry last = entries[--count];
    last.function(last.argument);
  }
  orvo_serv_unlock(&run_lock);
}
