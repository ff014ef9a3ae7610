#include "services/atexit_list.hpp"

#include <dlfcn.h>
#include <gtest/gtest.h>
#include <limits.h>
#include <pthread.h>

#include <string>

#include "orvo/serv.h"

static pthread_key_t slot = PTHREAD_KEYS_MAX;  // in which the library keeps a thread's own count
static int released = 0;
static bool ending = false;

// Stands before the system's function
extern "C" int pthread_key_delete(pthread_key_t key) noexcept {
  if (key == slot) {
    if (ending) _exit(9);
    ++released;
  }
  static const auto real = reinterpret_cast<int (*)(pthread_key_t)>(dlsym(RTLD_NEXT, "pthread_key_delete"));
  return real(key);
}

namespace {

/// The built library, loaded for the life of this object
class library {
 public:
  library() : handle_(dlopen(getenv("ORVO_LIBRARY"), RTLD_NOW | RTLD_LOCAL)) {}
  ~library() { dlclose(handle_); }
  static bool loaded() { return dlopen(getenv("ORVO_LIBRARY"), RTLD_NOW | RTLD_NOLOAD) != nullptr; }
  /// Asks for the budget, and sees where the library keeps what it was told.
  int32_t ask() const {
    find<int32_t(int32_t)>("orvo_serv_set_num_threads_local")(4321);
    slot = 0;
    while (slot < PTHREAD_KEYS_MAX && pthread_getspecific(slot) != reinterpret_cast<void*>(4321)) ++slot;
    return find<int32_t()>("orvo_serv_get_max_threads")();
  }

 private:
  template <class Function>
  Function* find(const char* name) const {
    return reinterpret_cast<Function*>(dlsym(handle_, name));
  }
  void* handle_;
};

std::string order;
template <char Name>
void note(void* argument) {
  order += Name;
  if (argument) orvo_serv_atexit_register(note<'C'>, nullptr);
}

}  // namespace

TEST(atexit_list, runs_last_first_when_the_library_is_unloaded) {
  orvo_serv_atexit_register(note<'A'>, nullptr);
  orvo_serv_atexit_register(note<'B'>, &order);  // registers C while the list runs
  int process_ends;
  EXPECT_EQ(orvo_serv_dll_main(nullptr, PROCESS_DETACH, &process_ends), 1);
  for (const uint32_t reason : {1, 2, 3, 7}) EXPECT_EQ(orvo_serv_dll_main(nullptr, reason, nullptr), 1);
  EXPECT_EQ(order, "");
  EXPECT_EQ(orvo_serv_dll_main(nullptr, PROCESS_DETACH, nullptr), 1);
  EXPECT_EQ(order, "BCA");
  orvo_serv_dll_main(nullptr, PROCESS_DETACH, nullptr);
  EXPECT_EQ(order, "BCA");
}

TEST(atexit_list, a_ninth_entry_ends_the_process) {
  const auto fill = [](int entries) {
    for (int i = 0; i < entries; ++i) orvo_serv_atexit_register(note<'A'>, nullptr);
    _exit(0);
  };
  EXPECT_EXIT(fill(8), testing::ExitedWithCode(0), "");
  EXPECT_EXIT(fill(9), testing::ExitedWithCode(3), "");
}

// More rounds than the system has slots: a single one kept would show.
TEST(atexit_list, unloading_gives_the_slot_back_and_loading_again_works) {
  for (int round = 0; round < PTHREAD_KEYS_MAX + 10; ++round) {
    {
      const library layer;
      ASSERT_EQ(layer.ask(), 4321);
      released = 0;
    }
    ASSERT_FALSE(library::loaded());
    ASSERT_EQ(released, 1);
  }
}

TEST(atexit_list, the_end_of_the_process_runs_nothing) {
  const auto leave = [] {
    const library layer;  // stays loaded: exit() destroys no local object
    layer.ask();
    ending = true;
    exit(slot < PTHREAD_KEYS_MAX ? 0 : 1);
  };
  GTEST_FLAG_SET(death_test_style, "threadsafe");  // in a fresh process, not in a copy of this one
  EXPECT_EXIT(leave(), testing::ExitedWithCode(0), "");

  // The same with a library that the program has from its start, as when it is linked with it
  setenv("LD_PRELOAD", getenv("ORVO_LIBRARY"), 1);
  setenv("ASAN_OPTIONS", "verify_asan_link_order=0", 1);
  EXPECT_EXIT(leave(), testing::ExitedWithCode(0), "");
  unsetenv("LD_PRELOAD");
}
