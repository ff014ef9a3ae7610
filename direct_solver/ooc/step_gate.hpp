// Steps that a team takes in order, without a barrier between them.
//
// A barrier waits for every thread, also for one that has no work and no processor; on a shared machine each then costs
// a time slice. Here a step ends when those who have come have done its work, and a thread that was away misses it.
#pragma once

#include "core/serv/barrier.hpp"

namespace orvo::pds {

class alignas(64) step_gate {
 public:
  /// Every thread calls this. work() takes tasks of the present step until none is left to take, and returns false if
  /// the steps are over. The last thread to leave a step calls prepare_next(), alone.
  template <class Work, class Prepare>
  void take_steps(Work&& work, Prepare&& prepare_next) {
    for (uint64_t next = 0;;) {
      next = enter(next) + 1;
      if (!work()) return;  // without leaving, so the others can still enter and learn the same
      if (!leave()) continue;
      prepare_next();
      word_.store(next * one_step, std::memory_order_seq_cst);  // not to be passed by the look for sleepers
      word_.notify_all();
    }
  }

 private:
  // The word is the step's number times one_step, plus the threads inside or `closed`.
  static constexpr uint64_t one_step = 1 << 20, closed = one_step - 1;

  /// Enters this step or a later one, and returns its number. No step waits for a thread, so it may well sleep.
  uint64_t enter(uint64_t earliest) {
    for (int polls = 0;; ++polls) {
      uint64_t word = word_.load(std::memory_order_relaxed);
      if (word / one_step >= earliest && word % one_step != closed) {
        if (word_.compare_exchange_weak(word, word + 1, std::memory_order_acquire)) return word / one_step;
      } else if (polls < pauses_before_yield) {
        __builtin_ia32_pause();
      } else {
        word_.wait(word, std::memory_order_relaxed);
      }
    }
  }

  /// The last one closes the step, and gets true.
  bool leave() {
    uint64_t word = word_.load(std::memory_order_relaxed);
    for (;;) {
      const bool last = word % one_step == 1;
      if (word_.compare_exchange_weak(word, last ? word - 1 + closed : word - 1, std::memory_order_acq_rel))
        return last;
    }
  }

  std::atomic<uint64_t> word_{0};
};

}  // namespace orvo::pds
