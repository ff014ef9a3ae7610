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
  // What was used during a pause says nothing of the present: until the next look all processors count as free. Before
  // it all that were ours may have worked until a look was due.
  const double just_before = interval * static_cast<double>(look.processors - count_.get());
  if (elapsed > long_ago && own - std::max(0.0, just_before) < elapsed / 2) return count_.update(0);
  return count_.update(std::max(0.0, look.busy - before.busy - own) / elapsed + unseen);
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

platform::busy_clock start_clock() { return {}; }

}  // namespace

int64_t look_at_machine() {
  const platform::busy_clock& clock = made_once<start_clock>();
  const int64_t quota = made_once<platform::GetProcessorQuota>();
  int64_t held = 0;
  if (const double busy = clock.seconds(); busy >= 0)
    held = estimate.update({.now = platform::exact_time(),
                            .busy = busy,
                            .own = platform::own_processor_time(),
                            .processors = clock.processors()});
  return std::min(quota, cores_left(clock.cores(), clock.processors(), held));
}

bool lost_threads_by_fork() { return threads_lost.load(std::memory_order_relaxed); }

}  // namespace orvo
