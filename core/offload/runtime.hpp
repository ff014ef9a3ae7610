// The device runtime: the whole interface of a card. A card has memory of its own, which the host reaches only by
// transfers, and runs kernels one after the other. Cards count from 1; a status of 0 is success.
//
// Transfers are done when they return, also while a kernel runs; only kernels are queued. When a kernel fails, the
// queue is dropped, and read, invoke, sync and try_sync fail until the card's last buffer is freed. So a result that is
// unfinished never reaches the host.
#pragma once

#include <cstdint>
#include <span>

#include "core/types.hpp"

/// A place in a card's memory. It takes offsets in bytes, and is no pointer. 0 is no place.
struct card_address {
  uint64_t value = 0;

  constexpr card_address operator+(int64_t bytes) const { return {value + static_cast<uint64_t>(bytes)}; }
  constexpr explicit operator bool() const { return value != 0; }
};

/// The card's capacity, less what is allocated
ORVO_CORE_API int orvo_ueaa_get_device_mem(int card, int64_t* bytes);
/// `count` elements, which may be none. After a failure the address is as it was.
ORVO_CORE_API int orvo_ueaa_alloc(card_address* address, int64_t element_size, int64_t count, int card);
/// First ends the card's work: kernels that are queued or wait for a flag are cancelled, one that computes is awaited.
/// So it is safe on every path.
ORVO_CORE_API void orvo_ueaa_free(card_address address, int card);

/// Makes host memory known for transfers. They also work without, so a failure may be ignored.
ORVO_CORE_API int orvo_ueaa_register(const void* host, int64_t bytes, int card);
ORVO_CORE_API void orvo_ueaa_unregister(const void* host, int card);

/// target = op(block), by the letter N, T or C. The block has rows x cols elements as it is stored on the host.
/// T is one of the four precisions; 64-bit integers travel too, with the letter N.
template <class T>
ORVO_CORE_API int orvo_ueaa_write(char letter, int64_t rows, int64_t cols, const T* host, int64_t host_ld,
                                  card_address target, int64_t card_ld, int card);
/// host block = source + beta host block; with beta 0 that is not read. Fails before its first byte or not at all.
template <class T>
ORVO_CORE_API int orvo_ueaa_read(int64_t rows, int64_t cols, card_address source, int64_t card_ld, T beta, T* host,
                                 int64_t host_ld, int card);
/// The read of flag words that a host repeats while it waits for a running kernel. How often is a matter of timing, so
/// the test seam doesn't count it.
ORVO_CORE_API int orvo_ueaa_poll(card_address flags, std::span<int64_t> words, int card);

/// Queues the kernel of that name (core/offload/kernels/) with copies of its argument block and its list of buffers.
ORVO_CORE_API int orvo_ueaa_invoke(const char* kernel, const void* arguments, int64_t bytes,
                                   std::span<const card_address> buffers, int card);
/// Sleeps until all queued kernels have ended.
ORVO_CORE_API int orvo_ueaa_sync(int card);

enum : int { orvo_card_failed = -1, orvo_card_idle = 0, orvo_card_busy = 1 };
/// One of these three, at once; takes no lock.
ORVO_CORE_API int orvo_ueaa_try_sync(int card);
