// Which panels of a factorization the host keeps and which go to the cards. No matrix, no thread.
//
//   0 | lead | card 1 | card 2 | card 1 | card 2 | tail
//            ^ the host takes the next block back when its factored panels come near
//
// Interleaved: the cards can hold all that lies between lead and tail, so it is dealt out at once, in turns.
// Blockwise: each card holds one block, and gets another for the one it gives back, until the rest can be dealt out.
#pragma once

#include <span>

#include "core/offload/framework.hpp"
#include "core/serv/work_buffer.hpp"
#include "lapack/offload/services/card_queue.hpp"
#include "lapack/offload/services/tuner.hpp"

namespace orvo {

/// In place of a status: the cards have too little room or too little to do. Nothing has been touched.
inline constexpr int64_t hybrid_undivided = -1;

class hybrid_division {
 public:
  using card = hybrid_card;
  static constexpr int64_t min_capacity = 2;

  /// Finds and measures the cards that take part. The caller has the cards; returns a status.
  int64_t init(bool single_precision);
  card& add_card(int id, double peak);
  std::span<card> cards() { return {cards_.data(), card_count_}; }

  /// Makes the first division, once the cards have their capacities, and starts their blocks. Returns a status, or
  /// hybrid_undivided.
  int64_t commit(int64_t panels, const hybrid_tuning& tuning);
  /// The host has the card's current block back. A card that holds no other starts its next blocks, or retires.
  void take_back(card& from);

  int64_t panels() const { return panels_; }
  /// The panels that the host has, beside panel 0
  range lead() const { return {1, lead_end_}; }
  range tail() const { return {unassigned_.last, panels_}; }
  /// Whether the card's current block is the next to go to the host, and it is time, with the panels up to `factored`
  /// done
  bool is_due(const card& holder, int64_t factored) const;
  bool interleaved() const { return interleaved_; }

 private:
  int64_t give(card& to, int64_t count);
  int64_t block_limit(const card& of) const;
  void deal(std::span<card* const> order, int64_t given_to_first);
  void rebalance(card& empty);

  std::array<card, orvo_most_cards> cards_;
  size_t card_count_ = 0;
  work_buffer<int64_t> lists_;
  hybrid_tuning tuning_{};
  int64_t panels_ = 0, lead_end_ = 0, capacity_sum_ = 0;
  range unassigned_{0, 0};  // ends where the tail begins
  bool interleaved_ = false;
};

}  // namespace orvo
