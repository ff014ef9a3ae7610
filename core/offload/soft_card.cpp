/*
 * Keeps a card's buffers and runs its queued kernels on one thread, which the first buffer starts
 * and the last free joins. Callers and that thread share the queue and the state flags under one
 * mutex, and one condition variable announces each change. A failed or cancelled kernel empties
 * the queue and leaves the card failed until no buffer is live.
 */
#include "core/offload/soft_card.hpp"

#include <algorithm>
#include <chrono>

#include "core/serv/work_buffer.hpp"

namespace orvo::offload {

bool may_do(orvo_card_operation operation) {
  const orvo_offload_answers& seam = orvo_offload_seam;
  // Only operations of the chosen kind advance the counter. It is compared before it grows, so
  // fail_number 0 hits the first one.
  return operation != seam.fail_kind || orvo_offload_counted.operations++ != seam.fail_number;
}

/// No address is used twice, on any card, and buffers never touch: one that is stale or another card's finds nothing.
static uint64_t fresh_address(int64_t bytes) {
  // Starting at one page keeps 0 free as "no place". 5000 bytes take 8192 plus a gap of 4096, so
  // after 4096 the next address is 16384.
  constexpr int64_t page = 4096;
  static std::atomic<uint64_t> next{page};
  return next.fetch_add(round_up(bytes, page) + page, std::memory_order_relaxed);
}

int64_t soft_card::allocated() {
  const std::lock_guard guard(mutex_);
  return allocated_;
}

card_address soft_card::allocate(int64_t bytes, int64_t capacity) {
  const std::lock_guard guard(mutex_);
  const auto place = std::find_if(buffers_.begin(), buffers_.end(), [](const buffer& b) { return b.address == 0; });
  if (place == buffers_.end() || bytes > capacity - allocated_) return {};
  work_buffer<std::byte> memory(bytes);
  if (!memory) return {};
  if (orvo_offload_seam.fresh_memory_is_nan) memset(memory.data(), 0xff, bytes);
  // If the thread can't start, no count has changed yet and `memory` still owns the block, so
  // returning is enough.
  if (live_buffers_ == 0) {
    closing_ = false;
    try {
      thread_ = std::thread([this] { run_kernels(); });
    } catch (const std::exception&) {
      return {};
    }
  }
  ++live_buffers_;
  ++orvo_offload_counted.live_buffers;
  allocated_ += bytes;
  place->bytes = bytes;
  place->memory = memory.release();
  place->address = fresh_address(bytes);
  return {place->address};
}

void soft_card::free(card_address address) {
  std::unique_lock guard(mutex_);
  const auto place =
      std::find_if(buffers_.begin(), buffers_.end(), [&](const buffer& b) { return b.address == address.value; });
  // Address 0 must be refused by itself, since it would match a free place.
  if (!address || place == buffers_.end()) return;

  // Wakes a kernel that sleeps in wait_for_flag. The card's thread then clears the queue, and only
  // after that may the memory go, as a kernel uses it without the lock.
  cancelled_ = true;
  changed_.notify_all();
  changed_.wait(guard, [&] { return jobs_.empty(); });
  cancelled_ = false;

  place->address = 0;
  orvo_serv_deallocate(place->memory);
  allocated_ -= place->bytes;
  --orvo_offload_counted.live_buffers;
  if (--live_buffers_ > 0) return;
  failed_ = false;
  closing_ = true;
  changed_.notify_all();
  // The thread needs the mutex to see closing_ and return, so joining with it held would never
  // end.
  guard.unlock();
  thread_.join();
}

std::byte* soft_card::find(card_address address, int64_t bytes) const {
  for (const buffer& b : buffers_) {
    const uint64_t first = b.address;
    if (first == 0 || address.value < first) continue;
    const uint64_t offset = address.value - first;
    // The offset is tested first, so the subtraction can't go negative. In a buffer of 100 bytes,
    // offset 64 leaves room for 36, and offset 100 for an empty block.
    if (offset <= static_cast<uint64_t>(b.bytes) && bytes <= b.bytes - static_cast<int64_t>(offset))
      return b.memory + offset;
  }
  return nullptr;
}

bool soft_card::queue(const card_kernel& kernel, const void* arguments, std::span<const card_address> buffers) {
  const std::lock_guard guard(mutex_);
  if (failed_ || live_buffers_ == 0) return false;
  try {
    jobs_.emplace_back();
  } catch (const std::bad_alloc&) {
    return false;
  }
  job& added = jobs_.back();
  added.kernel = &kernel;
  memcpy(added.arguments, arguments, kernel.argument_bytes);
  std::copy(buffers.begin(), buffers.end(), added.buffers);
  ++unfinished_;
  changed_.notify_all();
  return true;
}

bool soft_card::wait_until_idle() {
  std::unique_lock guard(mutex_);
  changed_.wait(guard, [&] { return jobs_.empty(); });
  return !failed_;
}

int soft_card::state() const {
  const bool idle = unfinished_ == 0;  // read first: a failure is stored before the count drops
  if (failed_) return orvo_card_failed;
  return idle ? orvo_card_idle : orvo_card_busy;
}

void soft_card::run_kernels() {
  std::unique_lock guard(mutex_);
  for (;;) {
    changed_.wait(guard, [&] { return closing_ || !jobs_.empty(); });
    if (closing_) return;
    bool done = false;
    if (!cancelled_) {
      const job& current = jobs_.front();
      // Without the lock, transfers and flags work while the kernel runs. `current` stays valid,
      // because adding to a list moves no element and the job is removed only after it ends.
      guard.unlock();
      std::this_thread::sleep_for(std::chrono::microseconds(orvo_offload_seam.kernel_delay));
      done = may_do(orvo_card_operation::kernel) && current.kernel->run(*this, current.arguments, current.buffers);
      guard.lock();
    }
    if (done) {
      ++orvo_offload_counted.kernels_run;
      jobs_.pop_front();
    } else {
      // A cancelled kernel isn't counted as a failure, but it does fail the card.
      if (!cancelled_) ++orvo_offload_counted.failures;
      failed_ = true;
      jobs_.clear();
    }
    unfinished_ = static_cast<int64_t>(jobs_.size());
    changed_.notify_all();
  }
}

}  // namespace orvo::offload
