// Who does what next in a hybrid factorization. A schedule knows no matrix and makes no transfer: it hands out tasks,
// and all its state changes under its one lock, when a task is handed out and when it is reported done.
//
// This class serves the cards; column_schedule and tile_schedule add the host's own work. Panel 0 is factored, and lies
// in slot 0 of every card, before the first task.
#pragma once

#include <atomic>
#include <functional>
#include <mutex>

#include "lapack/offload/services/division.hpp"

namespace orvo {

struct hybrid_task {
  enum {
    wait,       // nothing is ready
    finished,   // the last panel is factored, or the schedule was stopped
    host,       // apply `step` to `panel`, or to its tile beside panel `tile`, and factor what that completes
    load,       // send the card the blocks that it has started
    launch,     // queue `step` for them, with the factored panel in `slot`
    take_back,  // fetch the card's current block
    drop,       // send the factored `panel` into `slot`
  } kind = wait;
  int64_t panel = 0, tile = 0, step = 0, slot = 0;
  /// Its buffer, its started blocks and its steps stay as they are while it is loaded, launched or taken back.
  hybrid_card* card = nullptr;

  // What a thread that has to wait waits for
  uint64_t changes_seen = 0;
  uint32_t busy_cards = 0;  // a bit for each
};

class hybrid_schedule {
 public:
  using task = hybrid_task;
  /// Answers as orvo_ueaa_try_sync does
  using card_poll = std::function<int(int id)>;

  /// Takes note of a task that is done, and hands out the next. Never waits.
  task next(const task& done);
  /// The load of a card that has not been loaded, for those who want it done before the threads start
  task next_load(const task& done);
  /// After a task `wait`: whether the schedule has changed, or a kernel has ended that held something up
  bool worth_asking_again(const task& waiting) const;

  /// Every later answer is `finished`. The first status counts; it may be 0.
  void stop(int64_t status);
  int64_t status() const { return status_; }

  /// Cards get only the factored panels before this one.
  void limit_drops(int64_t end) { drop_end_ = end; }

 protected:
  /// A card takes step s only when panel s + lag is factored.
  hybrid_schedule(hybrid_division& division, card_poll poll, int64_t lag)
      : division_(division), poll_(std::move(poll)), lag_(lag), drop_end_(division.panels()) {}
  ~hybrid_schedule() = default;

  /// The number of steps that a panel or a tile has received, and whether a thread is applying the next
  struct stage {
    int64_t steps = 0;
    bool held = false;
  };

  /// The first task that is ready in a panel of the host
  virtual std::optional<task> pick_in(int64_t panel) = 0;
  /// Advances `factored_` when the task completes the next panel.
  virtual void host_task_done(const task& done) = 0;
  /// A panel comes back from a card that has applied so many steps.
  virtual void receive(int64_t panel, int64_t steps) = 0;

  hybrid_division& division_;
  int64_t factored_ = 0;  // the last panel that is complete

 private:
  using card = hybrid_card;

  void record(const task& done);
  void stop_locked(int64_t status);
  bool can_take_step(const card& holder) const;
  std::optional<task> pick_load();
  std::optional<task> pick_service(uint32_t& busy_cards);
  std::optional<task> pick_drop();
  std::optional<task> pick_host();

  const card_poll poll_;
  const int64_t lag_;
  int64_t drop_end_;
  std::mutex mutex_;
  card* adopting_ = nullptr;  // its current block is to come back; one at a time
  bool stopped_ = false;
  int64_t status_ = 0;
  alignas(64) std::atomic<uint64_t> changes_{0};
};

}  // namespace orvo
