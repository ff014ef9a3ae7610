// Work in lines and steps for the threads of a team, shared so that no thread waits for a slower one.
//
// The lines are rows of a product, say, and the steps are blocks of its depth: every line goes through all steps in
// their order, and lines need nothing from each other. Each thread has a share of the lines, of which it takes a few at
// a time: first all of them through step 0, then through step 1 ... In the middle of step 2 a share looks like this:
//
//     lines   0               8       12              24
//             | done          | taken | waiting       |
//             | next: step 3  |       | next: step 2  |
//
// A thread without work looks for the share with the most work left, and gets up to half of that: lines that are done
// or lines that are waiting. They are its own share from then on, and others may take from it in turn. Whichever thread
// a line is with, it goes through its steps in their order, so that the result stays the same to the last bit.
#pragma once

#include <algorithm>
#include <atomic>
#include <mutex>
#include <span>

#include "core/range.hpp"
#include "core/types.hpp"

namespace orvo {

/// Lines that have the steps from `step` on before them. `origin` is the thread to which they belonged first.
struct line_task {
  int64_t origin;
  range lines;
  int64_t step;
};

struct line_plan {
  int64_t steps;
  int64_t unit;    // lines that stay together
  int64_t length;  // lines that a thread takes at a time: whole units
};

class alignas(64) line_share {
 public:
  /// Work that another thread could take over, in lines times steps
  int64_t left() const { return left_.load(std::memory_order_relaxed); }

  /// Sets up a thread's first share. Whoever needs it first does this: its own thread may come late.
  void begin(int64_t origin, range lines) {
    const std::lock_guard guard(lock_);
    if (begun_) return;
    begun_ = true;
    own_ = {origin, lines, 0};
    taken_ = {lines.first, lines.first};
  }

  /// The next lines for the thread that owns this share; no lines when it is done.
  line_task next(const line_plan& plan) {
    const std::lock_guard guard(lock_);
    if (taken_.last == own_.lines.last) {  // on to the next step
      taken_.last = own_.lines.first;
      if (++own_.step == plan.steps) own_.lines = taken_ = {0, 0};
    }
    taken_.first = taken_.last;
    const int64_t last_ones = round_up(count_left(plan) / 8, plan.unit);  // few, so that nobody waits long for them
    const int64_t half = round_up(own_.lines.size() / 2, plan.unit);  // so that others find something to take
    taken_.last += std::min({plan.length, std::max(std::min(last_ones, half), plan.unit), waiting()});
    count_left(plan);
    return {own_.origin, taken_, own_.step};
  }

  /// About half of the work that is left, for another thread. Cuts between units: a kernel may round differently in a
  /// unit that isn't whole.
  line_task give(const line_plan& plan) {
    const std::lock_guard guard(lock_);
    const int64_t left = count_left(plan), half = left / 2;
    if (left == 0) return {};  // others were faster
    const int64_t steps_of_waiting = plan.steps - own_.step, steps_of_done = steps_of_waiting - 1;
    range& lines = own_.lines;
    line_task given = own_;
    if (waiting() * steps_of_waiting >= done() * steps_of_done) {
      const int64_t kept = (waiting() - half / steps_of_waiting) / plan.unit * plan.unit;
      lines.last = taken_.last + kept;
      given.lines.first = lines.last;
    } else {
      lines.first += std::min(done(), round_up(half / steps_of_done, plan.unit));
      given.lines.last = lines.first;
      ++given.step;
    }
    count_left(plan);
    return given;
  }

  void take_over(const line_task& given, const line_plan& plan) {
    const std::lock_guard guard(lock_);
    own_ = given;
    taken_ = {given.lines.first, given.lines.first};
    count_left(plan);
  }

 private:
  int64_t done() const { return taken_.first - own_.lines.first; }
  int64_t waiting() const { return own_.lines.last - taken_.last; }
  int64_t count_left(const line_plan& plan) {
    const int64_t left = waiting() * (plan.steps - own_.step) + done() * (plan.steps - own_.step - 1);
    left_.store(left, std::memory_order_relaxed);
    return left;
  }

  std::mutex lock_;
  bool begun_ = false;
  line_task own_{};
  range taken_{};
  std::atomic<int64_t> left_{INT64_MAX};  // until it has begun
};

/// Every thread t of a team calls this with the same shares, one for each thread. first_lines(t) are the lines with
/// which thread t begins; work(task) takes the lines of a task through its step.
template <class FirstLines, class Work>
void work_off(std::span<line_share> shares, int64_t t, const line_plan& plan, FirstLines&& first_lines, Work&& work) {
  line_share& own = shares[t];
  own.begin(t, first_lines(t));
  for (;;) {
    for (line_task task = own.next(plan); !task.lines.empty(); task = own.next(plan)) work(task);
    const auto slowest = std::ranges::max_element(shares, {}, &line_share::left);
    if (slowest->left() == 0) return;
    const int64_t origin = slowest - shares.begin();
    slowest->begin(origin, first_lines(origin));
    own.take_over(slowest->give(plan), plan);
  }
}

}  // namespace orvo
