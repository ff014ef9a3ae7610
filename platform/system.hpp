// Calls of the operating system that need no more than a line over Linux.
#pragma once

#include <dirent.h>
#include <dlfcn.h>
#include <fcntl.h>
#include <pthread.h>
#include <sys/resource.h>
#include <sys/stat.h>
#include <time.h>
#include <unistd.h>

#include <cstdint>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <mutex>

namespace orvo::platform {

/// A thread-local slot, zero in every thread; all bits set when none is free. A thread that ends calls `at_end` with
/// its value unless that is zero.
inline uint32_t TlsAlloc(void (*at_end)(void*) = nullptr) {
  pthread_key_t index;
  return pthread_key_create(&index, at_end) == 0 ? index : ~uint32_t{0};
}
inline void* TlsGetValue(uint32_t index) { return pthread_getspecific(index); }
inline bool TlsSetValue(uint32_t index, void* value) { return pthread_setspecific(index, value) == 0; }
inline bool TlsFree(uint32_t index) { return pthread_key_delete(index) == 0; }

/// A function of a loaded module, or null.
inline void* GetProcAddress(void* module, const char* name) { return dlsym(module, name); }

/// Calls `before` whenever this process is about to be copied, and `in_copy` first thing in the copy. Returns 0 or an
/// error number.
inline int on_fork(void (*before)(), void (*in_copy)()) { return pthread_atfork(before, nullptr, in_copy); }

/// Has every fork wait until nobody holds this lock: the copy then finds it free, and whole what it guards.
template <std::mutex& lock>
int hold_during_fork() {
  return pthread_atfork([] { lock.lock(); }, [] { lock.unlock(); }, [] { lock.unlock(); });
}

/// The threads of this process, or 0 when the system doesn't tell: each has a folder.
inline int thread_count() {
  struct stat folder;
  constexpr int itself_and_parent = 2;
  return stat("/proc/self/task", &folder) == 0 ? static_cast<int>(folder.st_nlink) - itself_and_parent : 0;
}

/// While one stands, pthread_cancel waits.
class no_cancellation {
 public:
  no_cancellation() { pthread_setcancelstate(PTHREAD_CANCEL_DISABLE, &former_); }
  ~no_cancellation() { pthread_setcancelstate(former_, nullptr); }
  no_cancellation(const no_cancellation&) = delete;

 private:
  int former_;
};

inline int32_t this_thread() { return gettid(); }

/// Writes the numbers of this process's threads and returns how many there are; 0 when that is more than `most`, and
/// when the system doesn't tell.
inline int64_t threads_of_process(int32_t* numbers, int64_t most) {
  dirent** entries;
  const int found = scandir("/proc/self/task", &entries, nullptr, nullptr);
  if (found < 0) return 0;
  int64_t count = 0;
  for (int e = 0; e < found; ++e) {
    if (const int32_t number = atoi(entries[e]->d_name); number > 0) {
      if (count < most) numbers[count] = number;
      ++count;
    }
    free(entries[e]);
  }
  free(entries);
  return count <= most ? count : 0;
}

/// Whether that thread of this process runs, or waits for a processor. Its file says so behind its name:
/// "11206 (solver) R 1 ..."
inline bool is_running(int32_t thread) {
  char text[64];
  snprintf(text, sizeof text, "/proc/self/task/%d/stat", thread);
  const int file = open(text, O_RDONLY | O_CLOEXEC);
  if (file < 0) return false;
  const ssize_t length = read(file, text, sizeof text - 1);
  close(file);
  text[length > 0 ? length : 0] = '\0';
  const char* const name_end = strrchr(text, ')');
  return name_end && strncmp(name_end, ") R", 3) == 0;
}

inline double seconds(const timespec& t) {
  return static_cast<double>(t.tv_sec) + 1e-9 * static_cast<double>(t.tv_nsec);
}
inline double seconds_of(clockid_t clock) {
  timespec t;
  clock_gettime(clock, &t);
  return seconds(t);
}
/// In steps of some milliseconds, but in a few nanoseconds
inline double coarse_time() { return seconds_of(CLOCK_MONOTONIC_COARSE); }
inline double exact_time() { return seconds_of(CLOCK_MONOTONIC); }
/// What all threads of this process have worked
inline double own_processor_time() { return seconds_of(CLOCK_PROCESS_CPUTIME_ID); }

/// How often threads of this process have lost their processor to another one
inline int64_t preempted_threads() {
  rusage used;
  getrusage(RUSAGE_SELF, &used);
  return used.ru_nivcsw;
}

}  // namespace orvo::platform
