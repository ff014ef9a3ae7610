/*
 * Hands out the tasks of a factorization that host threads and cards share. A thread reports its
 * finished task to `next`, which records it and picks another in a fixed order: load, card
 * service, drop, host work. Picking marks what the task uses as taken and recording releases it,
 * both under `mutex_`, so nothing is handed out twice. A thread that got `wait` can ask
 * `worth_asking_again`, which takes no lock.
 */
#include "lapack/offload/services/schedule.hpp"

#include <bit>

#include "orvo/offload.h"

namespace orvo {

using phase = hybrid_card::phase;

hybrid_task hybrid_schedule::next(const task& done) {
  const std::lock_guard guard(mutex_);
  // Recorded first, so the thread that completes the last panel gets `finished` from the same
  // call.
  record(done);
  if (stopped_ || factored_ == division_.panels() - 1) return {.kind = task::finished};

  // The cards come first: they can do nothing for themselves.
  uint32_t busy_cards = 0;
  if (const auto load = pick_load()) return *load;
  if (const auto service = pick_service(busy_cards)) return *service;
  if (const auto drop = pick_drop()) return *drop;
  if (const auto work = pick_host()) return *work;
  return {.kind = task::wait, .changes_seen = changes_, .busy_cards = busy_cards};
}

hybrid_task hybrid_schedule::next_load(const task& done) {
  const std::lock_guard guard(mutex_);
  record(done);
  return pick_load().value_or(task{.kind = task::finished});
}

bool hybrid_schedule::worth_asking_again(const task& waiting) const {
  if (changes_.load(std::memory_order_acquire) != waiting.changes_seen) return true;
  // Each round clears the lowest set bit: 0b101 polls card 0, then card 2. A failed card is not
  // busy either, so it too sends the thread back to `next`.
  for (uint32_t rest = waiting.busy_cards; rest != 0; rest &= rest - 1)
    if (poll_(std::countr_zero(rest)) != orvo_card_busy) return true;
  return false;
}

void hybrid_schedule::stop(int64_t status) {
  const std::lock_guard guard(mutex_);
  stop_locked(status);
}

// For callers that already hold `mutex_`, as `pick_service` does. The count goes up so that
// waiting threads ask again and learn of the stop.
void hybrid_schedule::stop_locked(int64_t status) {
  if (!stopped_) status_ = status;
  stopped_ = true;
  ++changes_;
}

void hybrid_schedule::record(const task& done) {
  card* const served = done.card;
  switch (done.kind) {
    case task::wait:
    // These leave `changes_` alone, or idle threads would keep waking one another.
    case task::finished: return;
    case task::host: host_task_done(done); break;
    case task::load: served->state = phase::free; break;
    case task::launch:
      ++served->steps;
      served->state = phase::free;
      break;
    case task::take_back:
      // Must come before `division_.take_back`, after which the card may have another current
      // block.
      for (int64_t p = served->current_block().first; p < served->current_block().last; ++p) receive(p, served->steps);
      served->state = phase::free;
      division_.take_back(*served);
      adopting_ = nullptr;
      break;
    case task::drop:
      served->slot_panel[done.slot] = done.panel;
      ++served->dropped;
      served->dropping = false;
      break;
  }
  ++changes_;
}

std::optional<hybrid_task> hybrid_schedule::pick_load() {
  for (card& each : division_.cards()) {
    if (each.state != phase::unloaded) continue;
    each.state = phase::serviced;
    return task{.kind = task::load, .card = &each};
  }
  return std::nullopt;
}

/// A panel's last step must be the host's, whose task also factors it. It is: the host's lead ends before a block until
/// that has come back, so the block is due by the time that its left neighbour is factored.
bool hybrid_schedule::can_take_step(const card& holder) const {
  const int64_t step = holder.steps;
  // With a lag of 2, step 3 waits until panel 5 is factored, and panel 3 must have reached the
  // card.
  return step + lag_ <= factored_ && step < holder.dropped;
}

std::optional<hybrid_task> hybrid_schedule::pick_service(uint32_t& busy_cards) {
  for (card& each : division_.cards()) {
    if (each.state != phase::free) continue;
    if (!adopting_ && division_.is_due(each, factored_)) {
      adopting_ = &each;
      ++changes_;  // threads that wait now have this card to watch
    }
    // New blocks may follow a take-back and empty the slots, so no panel may be on its way into one.
    const bool going_back = adopting_ == &each;
    // Skipped before the poll, so `busy_cards` names only cards whose kernel holds something up.
    if (going_back ? each.dropping : !can_take_step(each)) continue;

    const int answer = poll_(each.id);
    if (answer == orvo_card_busy) {
      busy_cards |= uint32_t{1} << each.id;
      continue;
    }
    const std::optional<int64_t> slot = each.find_ready_slot();
    if (answer == orvo_card_failed || (!going_back && !slot)) {
      stop_locked(ORVO_AO_STOPPED);
      return task{.kind = task::finished};
    }
    each.state = phase::serviced;
    if (going_back) return task{.kind = task::take_back, .card = &each};
    return task{.kind = task::launch, .step = each.steps, .slot = *slot, .card = &each};
  }
  return std::nullopt;
}

std::optional<hybrid_task> hybrid_schedule::pick_drop() {
  for (card& each : division_.cards()) {
    // A card that is to give its block back gets no new panel, as each drop would put the
    // take-back off.
    if (each.state == phase::retired || each.dropping || adopting_ == &each) continue;
    if (each.dropped > factored_ || each.dropped >= drop_end_) continue;
    if (const std::optional<int64_t> slot = each.find_free_slot()) {
      each.dropping = true;
      return task{.kind = task::drop, .panel = each.dropped, .slot = *slot, .card = &each};
    }
  }
  return std::nullopt;
}

// Goes from left to right, the lead before the tail. With `factored_` at 4 and a lead that starts
// at 1, the search begins at panel 5.
std::optional<hybrid_task> hybrid_schedule::pick_host() {
  for (const range section : {division_.lead(), division_.tail()})
    for (int64_t panel = std::max(section.first, factored_ + 1); panel < section.last; ++panel)
      if (const std::optional<task> ready = pick_in(panel)) return ready;
  return std::nullopt;
}

}  // namespace orvo
