#include "core/serv/machine_load.hpp"

#include <algorithm>
#include <atomic>
#include <cmath>
#include <utility>

#include "core/test_seam.h"
#include "platform/processors.hpp"
#include "platform/system.hpp"

namespace orvo {

/// A look counts half after one interval, and nearly whole after a long pause. The count changes only when the estimate
/// is clearly away from it: each change costs the runtime's team, and two programs that make room for each other must
/// not swing.
int64_t load_estimate::update(const machine_look& look) {
  constexpr double clearly_away = 0.7;
  const machine_look before = std::exchange(last_, look);
  const double elapsed = look.now - before.now;
  const bool comparable = std::exchange(started_, true) && elapsed > 0;
  if (!comparable) return count_;

  const double others = look.busy - before.busy - (look.own - before.own);
  const double held = std::max(0.0, others / elapsed);
  const double kept = known_ ? std::exp2(-elapsed / interval) : 0;
  held_ = kept * held_ + (1 - kept) * held;
  known_ = true;
  if (std::abs(held_ - static_cast<double>(count_)) > clearly_away) count_ = std::lround(held_);
  return count_;
}

namespace {

std::atomic<double> next_look{0};
std::atomic<int64_t> free_now{all_cores};
std::atomic_flag looking;
load_estimate estimate;  // of the thread that is looking

void look_at_machine(double now) {
  static const platform::busy_clock clock;
  if (const double busy = clock.seconds(); busy >= 0) {
    const int64_t held = estimate.update({now, busy, platform::own_processor_time()});
    free_now.store(held == 0 ? all_cores : std::max<int64_t>(1, clock.cores() - held), std::memory_order_relaxed);
  }
  next_look.store(now + load_estimate::interval, std::memory_order_relaxed);
}

std::atomic<bool> threads_lost{false};
bool had_threads = false;  // when the process was last copied

void before_fork() { had_threads = platform::thread_count() != 1; }

/// The copy's own clock begins anew, and the thread that was looking may not be there.
void in_copy() {
  if (had_threads) threads_lost = true;
  estimate = {};
  free_now = all_cores;
  next_look = 0;
  looking.clear();
}

[[maybe_unused]] const int fork_is_watched = platform::on_fork(before_fork, in_copy);

}  // namespace

int64_t free_cores() {
  if (!orvo_core_seam.follow_load) return all_cores;
  const double now = platform::coarse_time();
  if (now >= next_look.load(std::memory_order_relaxed) && !looking.test_and_set(std::memory_order_acquire)) {
    look_at_machine(now);
    looking.clear(std::memory_order_release);
  }
  return free_now.load(std::memory_order_relaxed);
}

bool lost_threads_by_fork() { return threads_lost.load(std::memory_order_relaxed); }

}  // namespace orvo
