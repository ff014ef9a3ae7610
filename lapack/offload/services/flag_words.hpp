// How the host talks to a kernel that runs through a whole call: by 64-bit words in the card's memory.
#pragma once

#include "core/offload/runtime.hpp"
#include "core/serv/barrier.hpp"

namespace orvo {

inline bool write_flags(int card, card_address flags, std::span<const int64_t> words) {
  const int64_t count = std::ssize(words);
  return orvo_ueaa_write('N', count, 1, words.data(), count, flags, count, card) == 0;
}

inline bool write_flag(int card, card_address flag, int64_t word) { return write_flags(card, flag, {&word, 1}); }

/// Reads the flags into `words` until answered() holds. False when the card has failed, or its kernel has ended without
/// the answer.
template <class Answered>
bool wait_for_answer(int card, card_address flags, std::span<int64_t> words, Answered&& answered) {
  bool has_answer = false;
  spin_wait([&] {
    const bool ended = orvo_ueaa_try_sync(card) != orvo_card_busy;  // before the read: the answer may be its last act
    if (orvo_ueaa_poll(flags, words, card) != 0) return true;
    has_answer = answered();
    return has_answer || ended;
  });
  return has_answer;
}

}  // namespace orvo
