// A card made of software: a limited memory and one thread that runs queued kernels. It makes nothing faster. It is as
// strict as a real device, so that a wrong schedule fails: every access must lie in a live buffer of this very card.
#pragma once

#include <array>
#include <atomic>
#include <condition_variable>
#include <cstring>
#include <list>
#include <mutex>
#include <thread>

#include "core/offload/runtime.hpp"
#include "core/offload/test_seam.h"

namespace orvo::offload {

class soft_card;

/// What a card can run. `run` returns false when it fails.
struct card_kernel {
  static constexpr int64_t most_bytes = 512, most_buffers = 8;
  const char* name;
  int64_t argument_bytes, buffers;
  bool (*run)(soft_card& card, const void* arguments, const card_address* buffers);
};

/// Counts an operation; false when the test seam wants it to fail.
bool may_do(orvo_card_operation operation);

class soft_card {
 public:
  // --- for the runtime
  int64_t allocated();
  card_address allocate(int64_t bytes, int64_t capacity);
  void free(card_address address);
  bool queue(const card_kernel& kernel, const void* arguments, std::span<const card_address> buffers);
  bool wait_until_idle();
  int state() const;

  /// Calls move(first element) on a block of the card's memory. A failed card can't be read, and a write may be what a
  /// kernel waits for.
  template <class T, class Move>
  bool transfer(orvo_card_operation operation, card_address address, int64_t rows, int64_t cols, int64_t ld,
                Move&& move) {
    const std::lock_guard guard(mutex_);
    T* const first = block<T>(address, rows, cols, ld);
    if (!first || (operation == orvo_card_operation::read && failed_)) return false;
    move(first);
    if (operation == orvo_card_operation::write) changed_.notify_all();
    return true;
  }

  // --- for kernels

  /// The first element of a block of rows x cols elements; null unless it lies in one buffer.
  template <class T>
  T* block(card_address address, int64_t rows, int64_t cols, int64_t ld) const {
    if (rows < 0 || cols < 0 || ld < rows || address.value % alignof(T) != 0) return nullptr;
    const int64_t elements = rows == 0 || cols == 0 ? 0 : (cols - 1) * ld + rows;
    return reinterpret_cast<T*>(find(address, elements * static_cast<int64_t>(sizeof(T))));
  }
  /// Sleeps until ready(the word at `flag`) holds. False when the kernel is cancelled or there is no such word.
  template <class Word, class Ready>
  bool wait_for_flag(card_address flag, Ready&& ready) {
    std::unique_lock guard(mutex_);
    const Word* const word = block<Word>(flag, 1, 1, 1);
    if (!word) return false;
    changed_.wait(guard, [&] { return cancelled_ || ready(*word); });
    return !cancelled_;
  }
  /// A host that reads the value also sees all that the kernel wrote before.
  template <class Word>
  bool store_flag(card_address flag, Word value) {
    const std::lock_guard guard(mutex_);
    Word* const word = block<Word>(flag, 1, 1, 1);
    if (!word || !may_do(orvo_card_operation::kernel)) return false;
    *word = value;
    return true;
  }

 private:
  struct buffer {
    std::atomic<uint64_t> address{0};  // 0: a free place. Stored last, since a running kernel looks without the lock.
    int64_t bytes = 0;
    std::byte* memory = nullptr;
  };
  struct job {
    const card_kernel* kernel;
    alignas(16) std::byte arguments[card_kernel::most_bytes];
    card_address buffers[card_kernel::most_buffers];
  };

  std::byte* find(card_address address, int64_t bytes) const;
  void run_kernels();

  std::mutex mutex_;  // held for each transfer, and by a kernel when it starts, ends or touches a flag
  std::condition_variable changed_;
  std::array<buffer, 32> buffers_;
  int64_t live_buffers_ = 0, allocated_ = 0;
  std::list<job> jobs_;  // the first one may be running
  std::atomic<int64_t> unfinished_{0};
  std::atomic<bool> failed_{false};
  bool cancelled_ = false, closing_ = false;
  std::thread thread_;  // lives from the first buffer to the last, so nothing runs between calls
};

}  // namespace orvo::offload
