#include "core/serv/callers.hpp"

#include <algorithm>
#include <atomic>
#include <cmath>

#include "core/serv/machine_load.hpp"
#include "core/serv/services.hpp"
#include "core/test_seam.h"
#include "platform/processors.hpp"
#include "platform/system.hpp"

namespace orvo {

namespace {

constexpr auto relaxed = std::memory_order_relaxed;

/// What is known of a thread that calls the library; times in seconds
struct caller {
  // For whoever looks, under the lock of the list
  caller* next = nullptr;
  clockid_t clock = 0;
  double worked = 0, looked = 0;    // by that clock, and when
  std::atomic<bool> calls{false};   // since the last look
  std::atomic<bool> called{false};  // between the two last looks
  std::atomic<int64_t> region_size{0};

  // For the thread alone
  bool listed = false;
  int64_t processors = 1;
  double processors_asked = -1;
  double region_ended = -1;
  double last_call = -1, alone = 0;  // since the runtime's threads sleep: when, and microseconds of work

  void enlist();
  void leave();
};
constinit thread_local caller this_caller;

/// Tells the end of a thread. Destructors of thread_local objects may all have run when it first calls the library,
/// from a destructor of its own.
const uint32_t thread_end = platform::TlsAlloc([](void* ended) { static_cast<caller*>(ended)->leave(); });

int32_t list_lock = 0;
caller* callers = nullptr;

// What the last look has found
std::atomic<double> next_look{0};
std::atomic<int64_t> left_by_others{1};
std::atomic<int64_t> sharing{0};       // callers that keep a core busy
std::atomic<int64_t> newcomers{0};     // threads that began to call since
std::atomic<int64_t> busy_threads{0};  // of this process, that don't call
std::atomic<bool> region_to_watch{false};
constexpr double never = INFINITY;
std::atomic<double> next_watch{never};  // where that is sooner than the next look

steady_count steady_callers, steady_busy_threads;
double busy_estimate = 0;

/// A caller that is cancelled half-way would keep the lock for ever.
class list_turn {
 public:
  list_turn() { orvo_serv_lock(&list_lock); }
  ~list_turn() { orvo_serv_unlock(&list_lock); }
  list_turn(const list_turn&) = delete;

 private:
  platform::no_cancellation uninterrupted_;
};

void note_busy_threads(double measured) {
  busy_estimate = (busy_estimate + measured) / 2;
  busy_threads.store(steady_busy_threads.update(busy_estimate), relaxed);
}

void look() {
  const list_turn turn;
  const double now = platform::exact_time();
  double busy_callers = 0;
  int64_t active = 0, threads = 0;
  for (caller* c = callers; c; c = c->next) {
    const double worked = platform::seconds_of(c->clock);
    const bool calls = c->calls.exchange(false, relaxed);
    c->called.store(calls, relaxed);
    if (calls) {
      ++active;
      threads += std::max<int64_t>(1, c->region_size.load(relaxed));
      busy_callers += std::clamp((worked - c->worked) / (now - c->looked), 0.0, 1.0);
    }
    c->worked = worked;
    c->looked = now;
  }
  left_by_others.store(look_at_machine(threads), relaxed);
  newcomers.store(0, relaxed);
  sharing.store(steady_callers.update(busy_callers), relaxed);
  // Only a lone caller can tell its team from other threads. Where no region was watched since the last look, half of
  // what is known is forgotten: the busy threads may have left no team to watch.
  const bool lone = active <= 1;
  const bool was_watched = !region_to_watch.exchange(lone, relaxed);
  next_watch.store(never, relaxed);
  if (!lone || !was_watched) note_busy_threads(0);
}

void caller::enlist() {
  const list_turn turn;
  if (!platform::TlsSetValue(thread_end, this)) return;
  clock = platform::clock_of(platform::this_thread());
  worked = platform::seconds_of(clock);
  looked = platform::exact_time();
  next = callers;
  callers = this;
  listed = true;
}

void caller::leave() {
  if (!listed) return;  // in a copy of the process
  const list_turn turn;
  caller** link = &callers;
  while (*link != this) link = &(*link)->next;
  *link = next;
  listed = false;
  if (calls.exchange(false, relaxed) && !called) newcomers.fetch_sub(1, relaxed);
}

/// The copy has one thread, whose clock begins anew, and the thread that was looking may not be there.
void in_copy() {
  list_lock = 0;
  callers = nullptr;
  this_caller.listed = false;
  this_caller.region_ended = -1;
  next_look = 0;
  newcomers = 0;
}
[[maybe_unused]] const int fork_is_watched = platform::on_fork(nullptr, in_copy);

}  // namespace

int64_t cores_for_call(int64_t least) {
  if (!orvo_core_seam.follow_load) return all_cores;
  caller& self = this_caller;
  if (!self.listed) self.enlist();
  if (!self.calls.load(relaxed)) {
    self.calls.store(true, relaxed);
    if (!self.called.load(relaxed)) newcomers.fetch_add(1, relaxed);
  }
  const double now = platform::coarse_time();
  double due = next_look.load(relaxed);
  if (now >= due && next_look.compare_exchange_strong(due, now + load_estimate::interval)) look();
  if (now >= next_watch.load(relaxed)) {
    next_watch.store(never, relaxed);
    region_to_watch.store(true, relaxed);
  }
  if (now >= self.processors_asked + load_estimate::interval) {
    self.processors = platform::processors_of_this_thread();
    self.processors_asked = now;
  }
  const int64_t cores = std::max(least, left_by_others.load(relaxed)) - busy_threads.load(relaxed);
  const int64_t parts = std::max<int64_t>(1, sharing.load(relaxed) + newcomers.load(relaxed));
  return std::clamp<int64_t>(cores / parts, 1, self.processors);
}

bool finishes_before_team_wakes(double microseconds) {
  constexpr double until_asleep = 0.006, to_wake = 300;
  if (!orvo_core_seam.follow_load) return false;
  caller& self = this_caller;
  const double now = platform::coarse_time();
  if (now - self.region_ended < until_asleep) return false;
  if (now - self.last_call > until_asleep) self.alone = 0;
  self.last_call = now;
  self.alone += microseconds;
  return self.alone < to_wake;
}

int64_t last_region_size() { return this_caller.region_size.load(relaxed); }

region_watch::region_watch(int64_t opened) {
  this_caller.region_size.store(opened, relaxed);
  if (!region_to_watch.load(relaxed) || !region_to_watch.exchange(false, relaxed)) return;
  const platform::no_cancellation uninterrupted;
  std::array<int32_t, std::tuple_size_v<decltype(clocks_)>> threads;
  watched_ = platform::threads_of_process(threads.data(), std::ssize(threads));
  for (int64_t k = 0; k < watched_; ++k) {
    clocks_[k].thread.store(threads[k], relaxed);
    clocks_[k].worked = platform::seconds_of(platform::clock_of(threads[k]));
    clocks_[k].now = platform::exact_time();
  }
}

void region_watch::leave_out_this_thread() {
  const int32_t self = platform::this_thread();
  for (int64_t k = 0; k < watched_; ++k)
    if (clocks_[k].thread.load(relaxed) == self) clocks_[k].thread.store(0, relaxed);
}

region_watch::~region_watch() {
  this_caller.region_ended = platform::coarse_time();
  if (watched_ == 0) return;
  double busy = 0;
  for (int64_t k = 0; k < watched_; ++k) {
    const thread_clock& t = clocks_[k];
    if (t.thread.load(relaxed) == 0) continue;
    const double worked = platform::seconds_of(platform::clock_of(t.thread)) - t.worked;
    busy += std::clamp(worked / (platform::exact_time() - t.now), 0.0, 1.0);
  }
  const list_turn turn;
  note_busy_threads(busy);
  // The threads of another library spin for a moment after its last call. When they stop, their cores are ours again.
  constexpr double soon = 0.02, any = 0.25;
  if (busy_estimate > any) next_watch.store(platform::coarse_time() + soon, relaxed);
}

}  // namespace orvo
