// What the offload framework and the software cards answer, and what they count; see core/test_seam.h.
#pragma once

#include <array>
#include <atomic>
#include <cstdint>

#include "core/offload/framework.hpp"

/// The operations of a card that can be made to fail. A kernel counts when it starts and for each flag that it stores.
enum class orvo_card_operation { memory_query, alloc, register_memory, write, read, launch, kernel, none };

struct orvo_card_answers {
  int64_t memory = int64_t{2048} << 20;  // bytes
  double share = orvo_share_automatic;
};

struct orvo_offload_answers {
  int cards = -1;  // -1: the environment says how many there are, and `card` doesn't count
  std::array<orvo_card_answers, orvo_most_cards + 1> card{};  // by number; [0] is not used
  double resource_limit = 0;                                  // orvo_serv_zep_get_resource_limit
  int status = 0;                                             // orvo_serv_zep_get_status
  int kernel_delay = 0;                                       // microseconds before each kernel
  bool fresh_memory_is_nan = false;
  // Operation number `fail_number` (from 0, by orvo_offload_counts::operations) of this kind fails.
  orvo_card_operation fail_kind = orvo_card_operation::none;
  int64_t fail_number = 0;
};

struct orvo_offload_counts {
  std::atomic<int64_t> offers{0};       // calls offered to the cards
  std::atomic<int64_t> operations{0};   // of the kind that is to fail
  std::atomic<int64_t> failures{0};     // of operations, for any reason
  std::atomic<int64_t> kernels_run{0};  // to their end
  std::atomic<int64_t> live_buffers{0}, registrations{0};
};

extern ORVO_CORE_API orvo_offload_answers orvo_offload_seam;
extern ORVO_CORE_API orvo_offload_counts orvo_offload_counted;
