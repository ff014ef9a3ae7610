#include "core/serv/callers.hpp"

#include <cmath>
#include <new>
#include <utility>

#include "core/serv/machine_load.hpp"
#include "core/serv/services.hpp"
#include "core/serv/team_or_alone.hpp"
#include "core/test_seam.h"
#include "platform/processors.hpp"
#include "platform/system.hpp"

namespace orvo {

namespace {

constexpr auto relaxed = std::memory_order_relaxed;

constexpr double until_asleep = 0.006;               // after their last region the runtime's threads spin so long
constexpr double to_wake = 300e-6, to_start = 5e-3;  // what a region then takes longer
constexpr double not_judged = 1000;                  // seconds; calls that state no time have far more
constexpr int64_t not_watched = -1;

/// What is known of a thread that calls the library; times in seconds
struct caller {
  // For the others, under the lock of the list
  caller* next = nullptr;
  int32_t thread = 0;
  std::atomic<int64_t> team{0};  // of its last region, 0 before the first
  std::atomic<double> region_ended{-1};

  // For the thread alone
  bool listed = false;
  double first_call = -1, last_call = -1;
  double alone = 0;                             // seconds of work since the runtime's threads sleep
  call_round round = {.expected = not_judged};  // the present one
  team_or_alone judgement;
  int64_t regions = 0;                     // since the last pause
  double watched_since = -1;               // for the next one
  int64_t preempted_before = not_watched;  // how often threads had been by then
  double counted = -1;                     // when it has counted the others
  company others;

  void enlist();
  void leave();
};
constinit thread_local caller this_caller;

/// Tells the end of a thread. Destructors of thread_local objects may all have run when it first calls the library,
/// from a destructor of its own.
const uint32_t thread_end = platform::TlsAlloc([](void* ended) { static_cast<caller*>(ended)->leave(); });

int32_t list_lock = 0, estimates_lock = 0;
caller* callers = nullptr;  // the latest first

std::atomic<double> next_look{0}, next_watch{0}, next_pause{0};
std::atomic<bool> short_in_pauses{false};  // of cores, between two calls
std::atomic<int64_t> left_by_others{1};
std::atomic<int64_t> busy_threads{0};  // of this process, that don't call
double busy_estimate = 0, last_watch = 0;
constexpr double not_yet = INFINITY;  // the end of a region that is open
steady_count steady_busy_threads;

/// A caller that is cancelled half-way would keep the lock for ever.
class turn {
 public:
  explicit turn(int32_t& lock) : lock_(lock) { orvo_serv_lock(&lock_); }
  ~turn() { orvo_serv_unlock(&lock_); }
  turn(const turn&) = delete;

 private:
  platform::no_cancellation uninterrupted_;
  int32_t& lock_;
};

/// Whether it's this thread's turn to do what is due by then; the next time is an interval later.
bool takes_turn(std::atomic<double>& due, double now) {
  double at = due.load(relaxed);
  return now >= at && due.compare_exchange_strong(at, now + load_estimate::interval, relaxed);
}

void note_busy_threads(double measured) {
  busy_estimate = (busy_estimate + measured) / 2;
  busy_threads.store(steady_busy_threads.update(busy_estimate), relaxed);
}

void look(double now) {
  const turn alone(estimates_lock);
  try {
    left_by_others.store(look_at_machine(), relaxed);
  } catch (const std::bad_alloc&) {  // what was known still holds
  }
  // Busy threads may have left no team to watch: half of what is known is forgotten.
  if (now - last_watch > load_estimate::interval) note_busy_threads(0);
}

struct activity {
  int32_t thread;
  int64_t team;
  double region_ended;
};

/// The cores that another caller holds: those of its team, also between the regions of one call and of calls in a row;
/// after that the one that it runs on. A thread that sleeps holds none.
int64_t cores_of(const activity& other, double now) {
  constexpr double between_regions = 0.01;
  if (other.region_ended != not_yet && !platform::is_running(other.thread)) return 0;
  return now < other.region_ended + between_regions ? std::max<int64_t>(1, other.team) : 1;
}

void put_first(caller& c) {
  c.next = callers;
  callers = &c;
}

void take_out(const caller& c) {
  caller** link = &callers;
  while (*link != &c) link = &(*link)->next;
  *link = c.next;
}

/// The other callers at work, or so many of them as are enough. To ask the system takes some microseconds for each:
/// only those that called last are asked for, and nobody waits for the list meanwhile.
company count_others(int64_t enough) {
  caller& self = this_caller;
  if (!self.listed) return {};
  const platform::no_cancellation uninterrupted;
  std::array<activity, 64> latest;
  int64_t known = 0;
  {
    const turn alone(list_lock);
    take_out(self);
    put_first(self);
    for (const caller* c = self.next; c && known < std::ssize(latest); c = c->next)
      latest[known++] = {c->thread, c->team.load(relaxed), c->region_ended.load(relaxed)};
  }
  const double now = platform::coarse_time();
  company others;
  for (int64_t k = 0; k < known && others.callers < enough; ++k) {
    const int64_t cores = cores_of(latest[k], now);
    others.cores += cores;
    others.callers += cores > 0;
  }
  return others;
}

void caller::enlist() {
  const turn alone(list_lock);
  if (!platform::TlsSetValue(thread_end, this)) return;
  thread = platform::this_thread();
  put_first(*this);
  listed = true;
}

void caller::leave() {
  if (!listed) return;  // in a copy of the process
  const turn alone(list_lock);
  take_out(*this);
  listed = false;
}

/// The copy has one thread, and the thread that was looking may not be there.
void in_copy() {
  callers = nullptr;
  this_caller.listed = false;
  this_caller.region_ended = -1;
  next_look = 0;
}
[[maybe_unused]] const int fork_is_watched = platform::on_fork(nullptr, in_copy);

/// From time to time the pause that may follow is watched. A team that sleeps tells nothing, so it first spins again.
void after_region(caller& self, double now) {
  constexpr double apart = 1e-3;  // to ask the system takes a microsecond, or several
  ++self.regions;
  if (now < std::max(next_pause.load(relaxed), self.watched_since + apart)) return;
  if (short_in_pauses.exchange(false, relaxed)) return;
  self.watched_since = now;
  self.preempted_before = platform::preempted_threads();
}

/// Cores are short if the team was in the way during the pause, unless to wake it for each of its regions costs more.
void before_call(caller& self, double now) {
  constexpr double stays_short = 0.5;
  const double length = now - self.region_ended.load(relaxed);
  if (length < to_wake) return;  // calls in a row
  const double waking = to_wake * static_cast<double>(std::exchange(self.regions, 0));
  const int64_t before = std::exchange(self.preempted_before, not_watched);
  if (before == not_watched) return;
  const int64_t preempted = platform::preempted_threads() - before;
  const bool is_short = waking < std::min(length, until_asleep) &&
                        was_in_the_way(self.team.load(relaxed), preempted, now - self.watched_since);
  short_in_pauses.store(is_short, relaxed);
  next_pause.store(now + (is_short ? stays_short : load_estimate::interval), relaxed);
}

/// How long a region that begins now waits for its team
double delay_of_team(const caller& self, double now) {
  if (now - self.region_ended.load(relaxed) < until_asleep) return 0;
  return self.team.load(relaxed) > 0 ? to_wake : to_start;
}

/// Whether one thread is done before the team is there. A thread gets its first one when it has called for as long as
/// starting that takes: a call may take much longer than it states.
bool ends_before_team_comes(caller& self, double now, double expected) {
  const double delay = delay_of_team(self, now);
  if (self.first_call < 0) self.first_call = now;
  // Where cores are short the team sleeps after each region, and for small calls waking it costs what it saves. Now and
  // then one gets it all the same, so that the busy threads are counted anew.
  if (expected < 2 * to_wake && cores_are_short() && now < next_watch.load(relaxed)) return true;
  if (delay == 0) return false;
  if (self.round.whole > until_asleep) self.alone = 0;
  self.alone += expected;
  return self.alone < to_wake || now - self.first_call + expected < delay;
}

}  // namespace

int64_t cores_for_call(int64_t least) {
  constexpr double count_holds = 0.005;
  caller& self = this_caller;
  if (!self.listed) self.enlist();
  const double now = platform::coarse_time();
  if (takes_turn(next_look, now)) look(now);
  const int64_t cores = cores_beside(busy_threads.load(relaxed), std::max(least, left_by_others.load(relaxed)));
  if (now - self.counted > count_holds) {
    self.others = count_others(cores - 1);  // one core each
    self.counted = now;
  }
  return share_of_call(cores, self.others);
}

bool cores_are_short() {
  if (short_in_pauses.load(relaxed)) return true;
  const int64_t busy = busy_threads.load(relaxed), left = left_by_others.load(relaxed);
  return busy + cores_beside(busy, left) > left;
}

bool better_alone(double microseconds) {
  if (!orvo_core_seam.follow_load) return false;
  caller& self = this_caller;
  const double now = platform::exact_time(), expected = 1e-6 * microseconds;
  before_call(self, now);
  self.round.whole = now - self.last_call;
  self.last_call = now;
  if (self.round.expected < not_judged) self.judgement.learn(self.round);
  const bool better = self.judgement.alone(expected) || ends_before_team_comes(self, now, expected);
  self.round = {.expected = expected};
  return better;
}

region_watch::region_watch(int64_t team, bool nested) : of_caller_(this_caller.listed && !nested) {
  if (!of_caller_) return;
  const double now = platform::exact_time();
  began_ = now + delay_of_team(this_caller, now);
  is_judged_ = team > 1 && !this_caller.round.had_team;
  if (is_judged_) this_caller.round.had_team = true;
  this_caller.team.store(team, relaxed);
  this_caller.region_ended.store(not_yet, relaxed);
  // Only a lone caller can tell its team from other threads.
  counts_others_ = this_caller.others.callers == 0 && takes_turn(next_watch, now);
}

void region_watch::add_this_thread() {
  const size_t place = joined_.fetch_add(1, relaxed);
  if (place < team_.size()) team_[place] = platform::this_thread();
}

region_watch::~region_watch() {
  if (!of_caller_) return;
  const double ended = platform::exact_time();
  if (is_judged_) this_caller.round.in_region = std::max(0.0, ended - began_);
  after_region(this_caller, ended);
  this_caller.region_ended.store(ended, relaxed);
  if (takes_turn(next_look, ended)) look(ended);  // a pause may follow
  if (!counts_others_) return;
  const int64_t busy = platform::running_beside({team_.data(), std::min(joined_.load(relaxed), team_.size())});
  if (count_others(1).callers > 0) return;  // their teams were among these threads
  const turn alone(estimates_lock);
  note_busy_threads(static_cast<double>(busy));
  last_watch = platform::coarse_time();
  // The threads of another library spin for a moment after its last call. When they stop, their cores are ours again.
  constexpr double soon = 0.02, any = 0.25;
  if (busy_estimate > any) next_watch.store(last_watch + soon, relaxed);
}

}  // namespace orvo
