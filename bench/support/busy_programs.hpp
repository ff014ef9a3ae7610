// Other programs on the machine: endless loops of the benchmark's own.
#pragma once

#include <signal.h>
#include <sys/prctl.h>
#include <sys/wait.h>
#include <unistd.h>

#include <cstdio>
#include <cstdlib>
#include <vector>

namespace orvo::bench {

inline void loop_for_ever() {
  while (true) asm volatile("");
}

/// Programs that each keep a core busy when they are told to, or do other endless work. They end with this benchmark,
/// however it ends. Make them first: a copy of a process with large arrays would slow down its first writes to them.
class busy_programs {
 public:
  explicit busy_programs(int count, void (*work)() = loop_for_ever) {
    const pid_t benchmark = getpid();
    for (int k = 0; k < count; ++k) {
      const pid_t child = fork();
      if (child == 0) {
        prctl(PR_SET_PDEATHSIG, SIGKILL);
        if (getppid() != benchmark) _exit(0);  // it ended before the line above
        raise(SIGSTOP);
        work();
        _exit(0);
      }
      if (child < 0) {
        perror("starting a busy program");
        exit(1);
      }
      children_.push_back(child);
      waitpid(child, nullptr, WUNTRACED);  // until it has stopped
    }
  }
  ~busy_programs() {
    for (const pid_t child : children_) {
      kill(child, SIGKILL);
      waitpid(child, nullptr, 0);
    }
  }
  busy_programs(const busy_programs&) = delete;

  /// The first `count` run, the others don't.
  void keep_busy(int count) const {
    for (int k = 0; k < std::ssize(children_); ++k) kill(children_[k], k < count ? SIGCONT : SIGSTOP);
  }

 private:
  std::vector<pid_t> children_;
};

}  // namespace orvo::bench
