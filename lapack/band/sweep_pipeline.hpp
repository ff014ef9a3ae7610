// The sweeps of a bulge chase, on several threads at once. A step shares elements of the matrix with the same step of
// the sweep before it and with the two after that, so each sweep stays three steps behind:
//
//     sweep 0   0 1 2 3 4 5 6 7
//     sweep 1         0 1 2 3 4 5 6 7
//     sweep 2               0 1 2 3 4 5 6        -> time
//
// Every element sees the sweeps in their order, whatever the team. Sweeps are handed out in order too: the oldest one
// that runs never waits.
#pragma once

#include <atomic>
#include <limits>
#include <memory>

#include "core/serv/barrier.hpp"
#include "core/serv/work_buffer.hpp"

namespace orvo {

class sweep_pipeline {
 public:
  static constexpr int64_t lag = 3;

  /// The threads that sweeps of at most so many steps can keep busy
  static constexpr int64_t useful_threads(int64_t steps) { return steps / lag + 1; }

  explicit sweep_pipeline(int64_t sweeps) : sweep_mark_(sweeps) {
    if (sweep_mark_) std::uninitialized_value_construct_n(sweep_mark_.data(), sweeps);
  }
  /// False without memory
  explicit operator bool() const { return static_cast<bool>(sweep_mark_); }

  /// Takes sweeps until all below `limit` have been started, and runs step(sweep, s) for s < steps(sweep). Any number
  /// of threads may call it at once.
  template <class Steps, class Step>
  void run(int64_t limit, Steps&& steps, Step&& step) {
    int64_t sweep = sweeps_started_.load();
    while (sweep < limit) {
      if (!sweeps_started_.compare_exchange_weak(sweep, sweep + 1)) continue;
      run_sweep(sweep, steps(sweep), step);
      sweep = sweeps_started_.load();
    }
  }

 private:
  static constexpr int64_t finished = std::numeric_limits<int64_t>::max();

  struct alignas(64) mark {
    std::atomic<int64_t> steps_done{0};
  };

  template <class Step>
  void run_sweep(int64_t sweep, int64_t steps, Step&& step) {
    int64_t seen = sweep == 0 ? finished : 0;  // the mark before ours is read only when this isn't enough
    const auto wait_for = [&](int64_t needed) {
      if (seen >= needed) return;
      spin_wait([&] {
        seen = sweep_mark_[sweep - 1].steps_done.load(std::memory_order_acquire);
        return seen >= needed;
      });
    };
    for (int64_t s = 0; s < steps; ++s) {
      wait_for(s + lag);
      step(sweep, s);
      sweep_mark_[sweep].steps_done.store(s + 1, std::memory_order_release);
    }
    wait_for(finished);  // so that a finished sweep speaks for all before it
    sweep_mark_[sweep].steps_done.store(finished, std::memory_order_release);
  }

  work_buffer<mark> sweep_mark_;
  alignas(64) std::atomic<int64_t> sweeps_started_{0};
};

}  // namespace orvo
