// The software cards that the user, or a test, has asked for.
#pragma once

#include "core/offload/test_seam.h"

namespace orvo::offload {

struct card_settings {
  int count;
  std::array<orvo_card_answers, orvo_most_cards + 1> card;  // by number
};

/// From the test seam, or else from ORVO_SOFT_CARDS, ORVO_SOFT_CARD_MIB and ORVO_CARD_SHARES, which are read once
card_settings settings();

}  // namespace orvo::offload
