// The frame of a factorization on the host and all cards: divide the panels, take the memory, factor the first panel,
// and let a team work through the schedule. What is computed and what travels is told by a policy:
//
//   schedule                      column_schedule or tile_schedule
//   loads_in_region               whether the first loads are left to the team, which has begun its own panels then
//   panels(), drop_end()          all panels; a card gets only the factored ones before drop_end
//   room(memory)                  the panels that a card can hold beside all else; may be negative
//   buffer_bytes(capacity)        the one buffer of a card
//   allocate(threads)             host memory; false without
//   factor_first_panel(threads)   false if the factorization can't go on
//   work(task, thread)            a host task; to stop it returns a status, which may be 0
//   load, launch, take_back, drop the tasks of a card; false on a failure
//
// All memory is taken before the matrix is touched, and given back on every path.
#pragma once

#include "core/offload/card_buffer.hpp"
#include "lapack/frame.hpp"
#include "lapack/offload/services/schedule.hpp"
#include "orvo/offload.h"

namespace orvo {

/// `order` columns in panels of nb. A card's panels are whole, since the host keeps the last.
struct panel_grid {
  int64_t order, nb;

  int64_t panels() const { return ceil_div(order, nb); }
  range columns(int64_t panel) const { return nth_block(order, nb, panel); }
  range columns(range block) const { return {block.first * nb, block.last * nb}; }
};

/// How every card's buffer begins: the slots, then the panels that it holds, each nb columns with the leading dimension
/// ld. What else a kernel needs lies behind them.
template <class T>
struct card_layout {
  int64_t nb, ld;

  static constexpr int64_t bytes(int64_t elements) { return elements * static_cast<int64_t>(sizeof(T)); }
  int64_t panel_bytes() const { return bytes(nb * ld); }
  int64_t room(int64_t memory) const { return memory / panel_bytes() - hybrid_card::slots; }
  int64_t panels_end(int64_t capacity) const { return round_up(panel_bytes() * (hybrid_card::slots + capacity), 8); }

  card_address slot(const hybrid_card& card, int64_t number, int64_t row) const {
    return card.buffer + number * panel_bytes() + bytes(row);
  }
  /// Panel k of those that the card still holds
  card_address held(const hybrid_card& card, int64_t k, int64_t row) const {
    return slot(card, hybrid_card::slots + card.returned + k, row);
  }
  card_address behind_panels(const hybrid_card& card) const { return card.buffer + panels_end(card.capacity); }
};

/// What a call asks the tuner. A test may fix the answers.
template <class T>
struct hybrid_question {
  routine_name<T> name;
  int64_t m, n;
  const hybrid_tuning* fixed;
  int64_t threads = lapack_budget();

  int64_t panel_width() const {
    return fixed ? fixed->nb : hybrid_answer(hybrid_mode::panel_width, name, m, n, threads, cards_not_counted);
  }
  hybrid_tuning answers(int64_t cards) const { return fixed ? *fixed : tune_hybrid(name, m, n, threads, cards); }
};

struct hybrid_outcome {
  int64_t status;  // 0, a code, or hybrid_undivided
  bool from_region = false;

  /// As the dense factorizations report it
  int64_t dense_status() const { return from_region && status < 0 ? int64_t{ORVO_AO_STOPPED} : status; }
};

/// Has the cards from its construction, for which it waits, to its end.
template <class T>
class hybrid_frame {
 public:
  explicit hybrid_frame(const hybrid_question<T>& question)
      : question_(question),
        session_(card_session::wait),
        status_(session_ ? division_.init(std::is_same_v<real_of<T>, float>) : int64_t{ORVO_AO_NO_CARD}) {}

  /// Not 0 when no card can take part
  int64_t status() const { return status_; }
  std::span<const hybrid_card> cards() { return division_.cards(); }

  template <class Policy>
  hybrid_outcome run(Policy& policy) {
    if (status_ != 0) return {status_};
    if (const int64_t status = divide(policy)) return {status};
    typename Policy::schedule schedule(division_, orvo_ueaa_try_sync);
    if (!schedule || !policy.allocate(question_.threads)) return {ORVO_AO_NO_MEMORY};
    schedule.limit_drops(policy.drop_end());

    std::array<std::optional<card_buffer<std::byte>>, orvo_most_cards + 1> buffers;
    for (hybrid_card& card : division_.cards()) {
      if (card.state == hybrid_card::phase::retired) continue;
      const auto& buffer = buffers[card.id].emplace(card.id, policy.buffer_bytes(card.capacity));
      if (!buffer) return {ORVO_AO_NO_CARD_MEMORY};
      card.buffer = buffer.at(0);
    }

    if (!policy.factor_first_panel(question_.threads)) return {ORVO_AO_STOPPED};
    if (!send_first(policy, schedule)) return {ORVO_AO_WRITE_FAILED};
    lapack_region(question_.threads, [&](int64_t thread, int64_t) { take_tasks(policy, schedule, thread); });
    return {schedule.status(), true};
  }

 private:
  template <class Policy>
  int64_t divide(const Policy& policy) {
    const hybrid_tuning tuning = question_.answers(std::ssize(cards()));
    for (hybrid_card& card : division_.cards())
      card.capacity = std::min(policy.room(card.memory) * tuning.memory_share / 100, policy.panels() + 1);
    return division_.commit(policy.panels(), tuning);
  }

  template <class Policy>
  bool send_first(Policy& policy, hybrid_schedule& schedule) {
    for (const hybrid_card& card : cards())
      if (card.buffer && !policy.drop(card, 0, 0, 0)) return false;
    if (Policy::loads_in_region) return true;
    for (hybrid_task task = schedule.next_load({}); task.kind == hybrid_task::load; task = schedule.next_load(task))
      if (!policy.load(*task.card)) return false;
    return true;
  }

  template <class Policy>
  static void take_tasks(Policy& policy, hybrid_schedule& schedule, int64_t thread) {
    for (hybrid_task task = schedule.next({}); task.kind != hybrid_task::finished; task = schedule.next(task)) {
      if (task.kind == hybrid_task::wait)
        spin_wait([&] { return schedule.worth_asking_again(task); });
      else if (const std::optional<int64_t> status = perform(policy, task, thread))
        return schedule.stop(*status);
    }
  }

  /// A status, if the schedule is to stop
  template <class Policy>
  static std::optional<int64_t> perform(Policy& policy, const hybrid_task& task, int64_t thread) {
    if (task.kind == hybrid_task::host) return policy.work(task, thread);
    const hybrid_card& card = *task.card;
    if (task.kind == hybrid_task::load && !policy.load(card)) return ORVO_AO_WRITE_FAILED;
    if (task.kind == hybrid_task::drop && !policy.drop(card, task.panel, task.slot, thread))
      return ORVO_AO_WRITE_FAILED;
    if (task.kind == hybrid_task::launch && !policy.launch(card, task.step, task.slot)) return ORVO_AO_LAUNCH_FAILED;
    // Before its first step a card has nothing that the host lacks, and an accumulating one only unwritten memory.
    if (task.kind == hybrid_task::take_back && card.steps > 0 && !policy.take_back(card)) return ORVO_AO_READ_FAILED;
    return std::nullopt;
  }

  const hybrid_question<T> question_;
  const card_session session_;
  hybrid_division division_;
  const int64_t status_;
};

}  // namespace orvo
