// Software cards for the span of one scope.
#pragma once

#include <gtest/gtest.h>

#include "core/offload/test_seam.h"
#include "tests/support/settings.hpp"

namespace orvo::test {

/// Cards with NaN in fresh memory and a short delay before each kernel. In the end nothing may be left on them.
class with_cards : public with_answers<orvo_offload_answers> {
 public:
  explicit with_cards(int count) : with_answers(orvo_offload_seam) {
    orvo_offload_seam.cards = count;
    orvo_offload_seam.fresh_memory_is_nan = true;
    orvo_offload_seam.kernel_delay = 50;
  }
  ~with_cards() {
    EXPECT_EQ(orvo_offload_counted.live_buffers, 0);
    EXPECT_EQ(orvo_offload_counted.registrations, 0);
  }
};

/// Runs call(), which must not meet a failing operation, and returns how many kernels ran in it. The host makes good
/// whatever a card fails to do, so a right result alone says nothing about the cards.
template <class Call>
int64_t kernels_run_by(Call&& call) {
  const int64_t kernels = orvo_offload_counted.kernels_run, failures = orvo_offload_counted.failures;
  call();
  EXPECT_EQ(orvo_offload_counted.failures, failures);
  return orvo_offload_counted.kernels_run - kernels;
}

/// How many blocks of memory call() asks for, on the host or a card
template <class Call>
int64_t allocations_by(Call&& call) {
  const int64_t before = orvo_core_seam.allocations;
  call();
  return orvo_core_seam.allocations - before;
}

/// Runs call_and_check() with the first operation of a kind failing, then the second, and so on until none does; and
/// that for every kind.
template <class Call>
void with_failing_operations(Call&& call_and_check) {
  with_answers seam(orvo_offload_seam);
  for (int kind = 0; kind < static_cast<int>(orvo_card_operation::none); ++kind) {
    seam->fail_kind = static_cast<orvo_card_operation>(kind);
    for (int64_t n = 0;; ++n) {
      SCOPED_TRACE(testing::Message() << "operation " << n << " of kind " << kind << " fails");
      seam->fail_number = n;
      orvo_offload_counted.operations = 0;
      call_and_check();
      EXPECT_EQ(orvo_offload_counted.live_buffers, 0);
      if (orvo_offload_counted.operations <= n) break;
    }
  }
}

}  // namespace orvo::test
