// The device runtime over software cards
#include "core/offload/runtime.hpp"

#include <algorithm>
#include <atomic>

#include "core/offload/framework.hpp"
#include "core/offload/kernels/table.hpp"
#include "core/offload/settings.hpp"
#include "core/offload/soft_card.hpp"
#include "core/transpose/omatcopy2.hpp"
#include "platform/system.hpp"

using namespace orvo::offload;

namespace {

/// Made when they are first used, and never deleted: a call may still run when the process ends.
std::atomic<soft_card*> cards{nullptr};

/// A copy of the process has neither the cards' threads nor the call that had them, and begins with new ones.
[[maybe_unused]] const int fork_is_watched = orvo::platform::on_fork(nullptr, [] {
  cards = nullptr;
  orvo_aa_fw_leave();
});

// Threads that race here may each make an array, but only one exchange succeeds. The loser deletes
// its own, which has no thread or buffer yet, and returns the winner's, which the failed exchange
// has put into `known`.
soft_card* all_cards() {
  soft_card* known = cards;
  if (known) return known;
  soft_card* const made = new soft_card[orvo_most_cards];
  if (cards.compare_exchange_strong(known, made)) return made;
  delete[] made;
  return known;
}

/// Null for a number that no card has
soft_card* find_card(int number) {
  // Card 1 is element 0 of the array. The range test comes first, so an unknown number doesn't
  // cause the array to be made.
  return number < 1 || number > settings().count ? nullptr : all_cards() + number - 1;
}

/// The status of one operation, which attempt(card) carries out
template <class Attempt>
int operate(orvo_card_operation operation, int number, Attempt&& attempt) {
  soft_card* const card = find_card(number);
  // The order matters: an unknown card never reaches may_do and isn't counted there, and an
  // operation that the seam fails never touches the card. Either way it ends as a counted failure.
  if (card && may_do(operation) && attempt(*card)) return 0;
  ++orvo_offload_counted.failures;
  return orvo_card_failed;
}

}  // namespace

int orvo_ueaa_get_device_mem(int number, int64_t* bytes) {
  return operate(orvo_card_operation::memory_query, number, [&](soft_card& card) {
    *bytes = settings().card[number].memory - card.allocated();
    return true;
  });
}

int orvo_ueaa_alloc(card_address* address, int64_t element_size, int64_t count, int number) {
  return operate(orvo_card_operation::alloc, number, [&](soft_card& card) {
    int64_t bytes;
    // A product beyond 64 bits is refused before it reaches the card: 2^60 elements of 8 bytes
    // would be 2^63. A count of 0 passes and still gets an address of its own.
    if (count < 0 || __builtin_mul_overflow(element_size, count, &bytes)) return false;
    const card_address fresh = card.allocate(bytes, settings().card[number].memory);
    if (fresh) *address = fresh;
    return static_cast<bool>(fresh);
  });
}

// Doesn't go through operate, so the seam can't make it fail, and an unknown card or address is
// ignored without being counted.
void orvo_ueaa_free(card_address address, int number) {
  if (soft_card* const card = find_card(number)) card->free(address);
}

int orvo_ueaa_register(const void*, int64_t, int number) {
  return operate(orvo_card_operation::register_memory, number, [](soft_card&) {
    ++orvo_offload_counted.registrations;
    return true;
  });
}

void orvo_ueaa_unregister(const void*, int) { --orvo_offload_counted.registrations; }

template <class T>
int orvo_ueaa_write(char letter, int64_t rows, int64_t cols, const T* host, int64_t host_ld, card_address target,
                    int64_t card_ld, int number) {
  // rows and cols describe the host's block. With T or C the card's block is turned: 3 x 5 on the
  // host becomes 5 x 3 on the card, with card_ld at least 5.
  const bool plain = orvo::upper(letter) == 'N';
  const auto move = [&](T* first) {
    if constexpr (std::is_integral_v<T>) {
      for (int64_t j = 0; j < cols; ++j) std::copy_n(host + j * host_ld, rows, first + j * card_ld);
    } else {
      orvo_trans_omatcopy2_seq('C', letter, rows, cols, T(1), host, host_ld, 1, first, card_ld, 1);
    }
  };
  return operate(orvo_card_operation::write, number, [&](soft_card& card) {
    return card.transfer<T>(orvo_card_operation::write, target, plain ? rows : cols, plain ? cols : rows, card_ld,
                            move);
  });
}

template <class T>
int orvo_ueaa_read(int64_t rows, int64_t cols, card_address source, int64_t card_ld, T beta, T* host, int64_t host_ld,
                   int number) {
  const auto move = [&](const T* first) {
    for (int64_t j = 0; j < cols; ++j) {
      const T* const from = first + j * card_ld;
      T* const to = host + j * host_ld;
      // The plain copy also keeps a NaN in old host memory out of the result. With another beta
      // the old value counts: 3 on the card, beta 2 and 5 on the host give 13.
      if (beta == T(0))
        std::copy_n(from, rows, to);
      else
        for (int64_t i = 0; i < rows; ++i) to[i] = from[i] + orvo::scaled(beta, to[i]);
    }
  };
  return operate(orvo_card_operation::read, number, [&](soft_card& card) {
    return card.transfer<T>(orvo_card_operation::read, source, rows, cols, card_ld, move);
  });
}

// Bypasses operate, so neither operations nor failures are counted. The words travel as one column
// under the card's lock, which store_flag takes too. A failed card can't be read, so a host that
// waits learns of the failure here.
int orvo_ueaa_poll(card_address flags, std::span<int64_t> words, int number) {
  soft_card* const card = find_card(number);
  const int64_t count = std::ssize(words);
  const auto move = [&](const int64_t* first) { std::copy_n(first, count, words.data()); };
  const bool done = card && card->transfer<int64_t>(orvo_card_operation::read, flags, count, 1, count, move);
  return done ? 0 : orvo_card_failed;
}

int orvo_ueaa_invoke(const char* name, const void* arguments, int64_t bytes, std::span<const card_address> buffers,
                     int number) {
  return operate(orvo_card_operation::launch, number, [&](soft_card& card) {
    const card_kernel* const found = find_kernel(name);
    // Sizes must match exactly, because queue copies argument_bytes from the caller's block. For
    // kernels from make_kernel this also keeps both copies within the fixed arrays of a job.
    if (!found || found->argument_bytes != bytes || found->buffers != std::ssize(buffers)) return false;
    return card.queue(*found, arguments, buffers);
  });
}

int orvo_ueaa_sync(int number) {
  soft_card* const card = find_card(number);
  // An empty queue isn't enough for success: after a failed or cancelled kernel this reports
  // failure until the last buffer is freed.
  return card && card->wait_until_idle() ? 0 : orvo_card_failed;
}

int orvo_ueaa_try_sync(int number) {
  const soft_card* const card = find_card(number);
  return card ? card->state() : orvo_card_failed;
}

#define INSTANTIATE(p, T)                                                                              \
  template int orvo_ueaa_write(char, int64_t, int64_t, const T*, int64_t, card_address, int64_t, int); \
  template int orvo_ueaa_read(int64_t, int64_t, card_address, int64_t, T, T*, int64_t, int);
ORVO_FOR_EACH_PRECISION(INSTANTIATE)
INSTANTIATE(, int64_t)
