/*
 * Does the bookkeeping of one card's blocks and slots, without moving any data. Blocks are
 * appended, started together from step 0, and given back in order by advancing the cursor.
 */
#include "lapack/offload/services/card_queue.hpp"

#include <numeric>

namespace orvo {

int64_t hybrid_card::panels_held() const {
  return std::accumulate(block_count + cursor, block_count + started, int64_t{0});
}

void hybrid_card::append(range panels) {
  if (panels.empty()) return;
  block_first[blocks] = panels.first;
  block_count[blocks] = panels.size();
  ++blocks;
}

void hybrid_card::start_blocks() {
  state = cursor < blocks ? phase::unloaded : phase::retired;
  started = blocks;
  returned = 0;
  steps = 0;
  // Panels 0 to 2 stay in their slots and aren't sent again, while later ones are forgotten:
  // dropped = 7 becomes 3, dropped = 2 stays.
  dropped = std::min(dropped, fixed_slots);
  std::fill(slot_panel.begin() + fixed_slots, slot_panel.end(), no_panel);
}

void hybrid_card::return_current_block() {
  returned += block_count[cursor];
  ++cursor;
}

std::optional<int64_t> hybrid_card::find_ready_slot() const {
  for (int64_t slot = 0; slot < slots; ++slot)
    if (slot_panel[slot] == steps) return slot;
  return std::nullopt;
}

std::optional<int64_t> hybrid_card::find_free_slot() const {
  if (dropped < fixed_slots) return dropped;
  // The step launched last may still be running. Before the first, the blocks may yet go back unused.
  const int64_t running = steps - 1;
  if (running < 0) return std::nullopt;
  // With steps = 5, step 4 may be running, so a slot with panel 3 or no_panel is free.
  for (int64_t slot = fixed_slots; slot < slots; ++slot)
    if (slot_panel[slot] < running) return slot;
  return std::nullopt;
}

}  // namespace orvo
