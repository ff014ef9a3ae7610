// Questions to a new process, for what the library decides once per process.
#pragma once

#include <sys/wait.h>
#include <unistd.h>

#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <map>
#include <optional>
#include <string>

#ifdef __SANITIZE_THREAD__
#define ORVO_THREAD_SANITIZER
#elif defined(__has_feature)
#if __has_feature(thread_sanitizer)
#define ORVO_THREAD_SANITIZER
#endif
#endif

namespace orvo::test {

/// A sanitizer has memory of its own, and takes terabytes of address space.
#if defined(__SANITIZE_ADDRESS__) || defined(__SANITIZE_THREAD__)
inline constexpr bool under_sanitizer = true;
#elif defined(__has_feature)
inline constexpr bool under_sanitizer = __has_feature(address_sanitizer) || __has_feature(thread_sanitizer);
#else
inline constexpr bool under_sanitizer = false;
#endif

using environment = std::map<std::string, std::string>;

/// Leaves none of the variables that the library reads.
inline void clear_settings() {
  for (char** variable = environ; *variable;) {
    const std::string name(*variable, strcspn(*variable, "="));
    const auto starts = [&](const char* with) { return name.rfind(with, 0) == 0; };
    if (starts("ORVO_") || starts("OMP_NUM") || starts("OMPI_") || starts("MPI_") || starts("Q_MPI_"))
      unsetenv(name.c_str());
    else
      ++variable;
  }
}

/// What ask() returns in a copy of this process that has these settings alone; nothing when the copy fails. The test
/// program must not have opened a parallel region before, nor asked the library: the copy would inherit the answers.
template <class Ask>
auto in_process(const environment& variables, Ask&& ask) {
  std::optional<decltype(ask())> answer;
  int ends[2];
  if (pipe(ends) != 0) return answer;
  fflush(nullptr);
  const pid_t child = fork();
  if (child == 0) {
    clear_settings();
    for (const auto& [name, value] : variables) setenv(name.c_str(), value.c_str(), 1);
    const auto own = ask();
    _exit(write(ends[1], &own, sizeof own) == sizeof own ? 0 : 1);
  }
  close(ends[1]);
  decltype(ask()) sent;
  if (read(ends[0], &sent, sizeof sent) == sizeof sent) answer = sent;
  close(ends[0]);
  if (child > 0) waitpid(child, nullptr, 0);
  return answer;
}

/// Whether a copy of this process as it stands gets through this work. A copy has only the thread that made it, and
/// hangs where another one held a lock.
template <class Work>
bool copy_gets_through(Work&& work) {
  const pid_t child = fork();
  if (child == 0) {
    alarm(20);
    work();
    _exit(0);
  }
  int status = -1;
  waitpid(child, &status, 0);
  return status == 0;
}

}  // namespace orvo::test
