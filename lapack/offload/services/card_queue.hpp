// A card as a hybrid sees it: a list of blocks of panels, and six slots for the factored panels that it applies to
// them. Step s applies the factored panel s. A card takes the steps 0, 1, 2, ... on all blocks that it has started.
//
//   blocks     given back | current ... | not started            slots   0 1 2 | 3 4 5
//                         ^ cursor      ^ started     ^ blocks           panels 0 to 2, for good | later ones, in turn
#pragma once

#include <array>
#include <optional>

#include "core/offload/runtime.hpp"
#include "core/range.hpp"

namespace orvo {

struct hybrid_card {
  static constexpr int64_t slots = 6, fixed_slots = 3, no_panel = -1;
  enum class phase { unloaded, free, serviced, retired };

  int id = 0;            // the framework's number
  int64_t memory = 0;    // free bytes
  double peak = 0;       // operations a second
  int64_t capacity = 0;  // panels
  card_address buffer;

  int64_t *block_first = nullptr, *block_count = nullptr;
  int64_t blocks = 0, started = 0, cursor = 0;
  int64_t returned = 0;  // panels given back since the blocks were started: the current one lies behind their places
  int64_t steps = 0;     // launched on the started blocks

  std::array<int64_t, slots> slot_panel{0, no_panel, no_panel, no_panel, no_panel, no_panel};
  int64_t dropped = 1;    // the panels before this one have been sent
  bool dropping = false;  // the next one is on its way
  phase state = phase::unloaded;

  range block(int64_t i) const { return {block_first[i], block_first[i] + block_count[i]}; }
  range current_block() const { return block(cursor); }
  int64_t panels_held() const;

  void append(range panels);
  /// Starts all blocks that the card has been given, from step 0. Without any it retires.
  void start_blocks();
  void return_current_block();

  /// The slot that holds the panel of the next step
  std::optional<int64_t> find_ready_slot() const;
  /// The slot for the next panel to be dropped, unless all are still needed
  std::optional<int64_t> find_free_slot() const;
};

}  // namespace orvo
