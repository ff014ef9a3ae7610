#include "services/atexit_list.hpp"

#include <cstdlib>
#include <utility>

#include "core/serv/services.hpp"

namespace {

struct entry {
  void (*function)(void*);
  void* argument;
};
constexpr int32_t capacity = 8;
entry entries[capacity];
int32_t count = 0;
// One word guards the list, the other lets a single run go on: a function that runs may register another.
int32_t list_lock = 0, run_lock = 0;

bool take_last(entry& last) {
  orvo_serv_lock(&list_lock);
  const bool any = count > 0;
  if (any) last = entries[--count];
  orvo_serv_unlock(&list_lock);
  return any;
}

// exit() calls what atexit registered before it unloads libraries; dlclose calls it after the library's destructors.
// The mark is registered with the first entry. A constructor would be too early for a library that is linked into the
// program: the loader registers its own handler later, which then runs first.
bool process_ends = false;
bool end_is_watched = false;  // under list_lock

void watch_for_the_end() {
  if (std::exchange(end_is_watched, true)) return;
  atexit([] { process_ends = true; });
}

__attribute__((destructor)) void unloaded() {
  orvo_serv_dll_main(nullptr, PROCESS_DETACH, process_ends ? &process_ends : nullptr);
}

}  // namespace

int32_t orvo_serv_dll_main(void*, uint32_t reason, void* reserved) {
  if (reason == PROCESS_DETACH && !reserved) orvo_serv_atexit_run();
  return 1;
}

int32_t orvo_serv_atexit_register(void (*function)(void*), void* argument) {
  orvo_serv_lock(&list_lock);
  watch_for_the_end();
  const bool full = count >= capacity;
  if (!full) entries[count++] = {function, argument};
  orvo_serv_unlock(&list_lock);
  if (full) orvo_serv_exit(3);
  return 0;
}

void orvo_serv_atexit_run() {
  orvo_serv_lock(&run_lock);
  for (entry last; take_last(last);) last.function(last.argument);
  orvo_serv_unlock(&run_lock);
}
