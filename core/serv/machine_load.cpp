#include "core/serv/machine_load.hpp"

#include <algorithm>
#include <atomic>
#include <cmath>
#include <utility>

#include "core/serv/made_once.hpp"
#include "platform/processors.hpp"
#include "platform/system.hpp"

namespace orvo {

int64_t load_estimate::update(const machine_look& look) {
  constexpr double long_ago = 0.5;
  // Beside a team that leaves them no idle processor, others get somewhat less than they want.
  constexpr double unseen = 0.1;
  const machine_look before = std::exchange(last_, look);
  const double elapsed = look.now - before.now, own = look.own - before.own;
  if (elapsed <= 0) return count_.get();
  const double others = std::max(0.0, look.busy - before.busy - own) / elapsed;
  // Before a pause all that were ours may have worked until a look was due.
  const double just_before = interval * static_cast<double>(look.processors - count_.get());
  if (elapsed > long_ago && own - std::max(0.0, just_before) < elapsed / 2) {
    // What others used meanwhile may have ended: those count that still run. More than half of the processors may
    // belong to a program that calls this library, too, and makes room when it sees us.
    const int64_t still = std::min(std::lround(others), look.running);
    return count_.update(2 * still > look.processors ? 0 : static_cast<double>(still));
  }
  return count_.update(others + unseen);
}

namespace {

load_estimate estimate;  // of the thread that is looking

std::atomic<bool> threads_lost{false};
bool had_threads = false;  // when the process was last copied

void before_fork() { had_threads = platform::thread_count() != 1; }

/// The copy's own clock begins anew.
void in_copy() {
  if (had_threads) threads_lost = true;
  estimate = {};
}

[[maybe_unused]] const int fork_is_watched = platform::on_fork(before_fork, in_copy);

/// Never deleted: other threads may still look when the process ends.
const platform::busy_clock* start_clock() { return new platform::busy_clock; }

int64_t running_threads_of_others() {
  return std::max<int64_t>(0, platform::running_threads() - 1 - platform::running_beside());
}

}  // namespace

int64_t look_at_machine() {
  const platform::busy_clock& clock = *made_once<start_clock>();
  const int64_t quota = made_once<platform::GetProcessorQuota>();
  int64_t held = 0;
  if (const double busy = clock.seconds(); busy >= 0)
    held = estimate.update({.now = platform::exact_time(),
                            .busy = busy,
                            .own = platform::own_processor_time(),
                            .processors = clock.processors(),
                            .running = running_threads_of_others()});
  return std::min(quota, cores_left(clock.cores(), clock.processors(), held));
}

bool lost_threads_by_fork() { return threads_lost.load(std::memory_order_relaxed); }

}  // namespace orvo
