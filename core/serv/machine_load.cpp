#include "core/serv/machine_load.hpp"

#include <algorithm>
#include <atomic>
#include <cmath>
#include <utility>

#include "core/serv/made_once.hpp"
#include "platform/processors.hpp"
#include "platform/system.hpp"

namespace orvo {

/// A look counts half after one interval, and nearly whole after a long pause.
int64_t load_estimate::update(const machine_look& look) {
  const machine_look before = std::exchange(last_, look);
  const double elapsed = look.now - before.now;
  const bool first = !std::exchange(started_, true);
  if (first) return count_.update(static_cast<double>(look.held_now));
  if (elapsed <= 0) return count_.get();

  const double own = look.own - before.own, others = std::max(0.0, look.busy - before.busy - own);
  double held = others / elapsed;
  // Where no processor was idle, others got less than they want, in the measure in which our threads did:
  //   8 processors, 8 own threads got 5.3 and others 2.7 -> they want 4
  const bool saturated = look.busy - before.busy > 0.95 * elapsed * static_cast<double>(look.processors);
  if (saturated && own > 0) held *= std::max(1.0, elapsed * static_cast<double>(look.threads) / own);
  const double kept = known_ ? std::exp2(-elapsed / interval) : 0;
  held_ = kept * held_ + (1 - kept) * held;
  known_ = true;
  return count_.update(held_);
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

int64_t look_at_machine(int64_t threads) {
  const platform::busy_clock& clock = made_once<start_clock>();
  const int64_t quota = made_once<platform::GetProcessorQuota>();
  int64_t held = 0;
  if (const double busy = clock.seconds(); busy >= 0) {
    // Another user of this library holds all cores until both make room: it must not talk a newcomer down for good.
    const int64_t others_now = std::min(platform::running_threads() - 1, clock.cores() / 2);
    held = estimate.update({.now = platform::exact_time(),
                            .busy = busy,
                            .own = platform::own_processor_time(),
                            .held_now = others_now,
                            .threads = threads,
                            .processors = clock.processors()});
  }
  return std::min(quota, cores_left(clock.cores(), clock.processors(), held));
}

bool lost_threads_by_fork() { return threads_lost.load(std::memory_order_relaxed); }

}  // namespace orvo
