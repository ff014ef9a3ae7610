#include "lapack/offload/services/division.hpp"

#include "orvo/offload.h"

using namespace orvo;

int64_t hybrid_division::init(bool single_precision) {
  for (int id = 1; id <= orvo_aa_fw_get_device_count(); ++id) {
    if (orvo_aa_fw_get_workdivision(id) == 0) continue;
    const double peak = orvo_aa_fw_get_device_peak_flops(id, single_precision, orvo_aa_fw_get_device_num_threads(id));
    if (orvo_ueaa_get_device_mem(id, &add_card(id, peak).memory) != 0) return ORVO_AO_MEMORY_QUERY_FAILED;
  }
  return card_count_ == 0 ? ORVO_AO_NO_CARD : 0;
}

hybrid_card& hybrid_division::add_card(int id, double peak) {
  card& added = cards_[card_count_++];
  added.id = id;
  added.peak = peak;
  return added;
}

int64_t hybrid_division::commit(int64_t panels, const hybrid_tuning& tuning) {
  tuning_ = tuning;
  panels_ = panels;
  lead_end_ = tuning.lead + 1;
  unassigned_ = {lead_end_, panels - tuning.tail};
  if (unassigned_.empty()) return hybrid_undivided;
  for (const card& each : cards()) {
    if (each.capacity < min_capacity) return hybrid_undivided;
    capacity_sum_ += each.capacity;
  }

  lists_ = work_buffer<int64_t>(2 * panels * std::ssize(cards()));
  if (!lists_) return ORVO_AO_NO_MEMORY;
  std::array<card*, orvo_most_cards> order;
  for (size_t i = 0; i < card_count_; ++i) {
    order[i] = &cards_[i];
    cards_[i].block_first = lists_.data() + 2 * panels * i;
    cards_[i].block_count = cards_[i].block_first + panels;
  }

  // The first card's block is what keeps the others from being dealt out, and one panel more.
  if (const int64_t excess = unassigned_.size() + 1 - capacity_sum_; excess > 0) {
    give(cards_[0], std::min(excess, block_limit(cards_[0])));
    for (card& later : cards().subspan(1)) give(later, block_limit(later));
  } else {
    deal({order.data(), card_count_}, 0);
  }
  for (card& each : cards()) each.start_blocks();
  return 0;
}

bool hybrid_division::is_due(const card& holder, int64_t factored) const {
  return holder.current_block().first == lead_end_ && lead_end_ - 1 - factored <= tuning_.lookahead;
}

void hybrid_division::take_back(card& from) {
  lead_end_ = from.current_block().last;
  from.return_current_block();
  if (from.cursor < from.started) return;
  if (!interleaved_) rebalance(from);
  from.start_blocks();
}

/// The next `count` panels, or all that are left, become one block; returns how many they are.
int64_t hybrid_division::give(card& to, int64_t count) {
  count = std::min(count, unassigned_.size());
  to.append({unassigned_.first, unassigned_.first + count});
  unassigned_.first += count;
  return count;
}

int64_t hybrid_division::block_limit(const card& of) const {
  return std::max<int64_t>(1, of.capacity * tuning_.block_share / 100);
}

/// In each turn the slowest card gets one grain, and one that is twice as fast two. The cards have room for all.
void hybrid_division::deal(std::span<card* const> order, int64_t given_to_first) {
  interleaved_ = true;
  const double slowest = std::ranges::min(cards(), {}, &card::peak).peak;
  std::array<int64_t, orvo_most_cards> given{given_to_first};
  while (!unassigned_.empty())
    for (size_t i = 0; i < order.size(); ++i) {
      const int64_t grains = slowest > 0 ? static_cast<int64_t>(order[i]->peak / slowest) : 1;
      given[i] += give(*order[i], std::min(grains * tuning_.grain, order[i]->capacity - given[i]));
    }
}

void hybrid_division::rebalance(card& empty) {
  if (unassigned_.size() > capacity_sum_) {
    give(empty, block_limit(empty));
    return;
  }

  // The rest fits: it is dealt out, beginning with this card and the one whose block goes back next.
  const auto holds_next = [&](const card& c) { return c.cursor < c.blocks && c.current_block().first == lead_end_; };
  const auto second = std::ranges::find_if(cards(), holds_next);
  const bool has_second = second != cards().end();
  const size_t from = has_second ? second - cards().begin() : 0;
  std::array<card*, orvo_most_cards> order{&empty};
  size_t listed = 1;
  for (size_t i = 0; i < card_count_; ++i)
    if (card& next = cards_[(from + i) % card_count_]; &next != &empty) order[listed++] = &next;

  // The others start their new blocks only when they are done with the present ones. So this card first gets as many
  // panels as it can bring up to date while the second one does that with its block.
  int64_t chunk = card_count_ > 1 ? tuning_.grain : 0;
  if (has_second && second->peak > 0) {
    const range block = second->current_block();
    const int64_t updates_left = (block.first - second->steps + 1) * block.size();
    const int64_t updates_of_new_panel = unassigned_.first;
    const double speed = empty.peak / second->peak;
    chunk = std::max(chunk, static_cast<int64_t>(speed * updates_left / updates_of_new_panel));
  }
  deal({order.data(), listed}, give(empty, std::min(chunk, empty.capacity)));
}
