#include "platform/thread_slots.hpp"

#include <atomic>

namespace {

constexpr uint32_t slot_count = 64;

// A slot's round is odd while it is in use. A thread's value counts only if it was stored in the present round: so a
// slot that is taken again reads zero everywhere, without a walk over all threads.
std::atomic<uint32_t> round_of[slot_count];

struct slot_value {
  uint32_t round;
  void* value;
};
thread_local slot_value values[slot_count];

bool in_use(uint32_t index) { return index < slot_count && round_of[index].load(std::memory_order_relaxed) % 2 == 1; }

}  // namespace

uint32_t TlsAlloc() {
  for (uint32_t index = 0; index < slot_count; ++index) {
    uint32_t round = round_of[index].load(std::memory_order_relaxed);
    if (round % 2 == 0 && round_of[index].compare_exchange_strong(round, round + 1)) return index;
  }
  return ~uint32_t{0};
}

void* TlsGetValue(uint32_t index) {
  if (index >= slot_count) return nullptr;
  const slot_value& own = values[index];
  return own.round == round_of[index].load(std::memory_order_relaxed) ? own.value : nullptr;
}

int TlsSetValue(uint32_t index, void* value) {
  if (!in_use(index)) return 0;
  values[index] = {round_of[index].load(std::memory_order_relaxed), value};
  return 1;
}

int TlsFree(uint32_t index) {
  if (!in_use(index)) return 0;
  round_of[index].fetch_add(1);
  return 1;
}
