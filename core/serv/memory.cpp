#include <malloc.h>
#include <sys/mman.h>

#include <algorithm>
#include <atomic>
#include <bit>
#include <cstdio>
#include <cstdlib>
#include <cstring>

#include "core/serv/heap.hpp"
#include "core/serv/services.hpp"
#include "core/test_seam.h"

orvo_test_seam orvo_core_seam;

/// Counts an allocation; false when the test seam wants it to fail.
static bool may_allocate() {
  orvo_test_seam& seam = orvo_core_seam;
  const int64_t fail = seam.fail_allocation.load(std::memory_order_relaxed);
  const int64_t number = seam.allocations.fetch_add(1, std::memory_order_relaxed);
  return fail < 0 || number < fail || number >= fail + seam.fail_count;
}

static void* count_block(void* block) {
  if (block) orvo_core_seam.live_blocks.fetch_add(1, std::memory_order_relaxed);
  return block;
}

/// Blocks from this size on go back to the system when they are released, and each call has them mapped anew. In pages
/// of the usual size that takes longer than most work on them.
constexpr size_t mapped_anew = 32 << 20;

/// In a young process that size is 128 KB, and no more free memory than that stays with it. Both grow when a larger
/// block is released, unless the program has set them. A call takes several blocks at a time, so they follow the
/// largest one that the library has asked for: a program that makes small calls keeps its own ways with memory.
static void keep_blocks_of(size_t bytes) {
  constexpr size_t blocks_at_a_time = 4;
  static std::atomic<size_t> kept{32 << 10};
  if (bytes >= mapped_anew || bytes <= kept.load(std::memory_order_relaxed)) return;
  const size_t size = std::bit_ceil(bytes);
  kept.store(size, std::memory_order_relaxed);
  void* volatile block = malloc(std::min(blocks_at_a_time * size, mapped_anew - (64 << 10)));
  free(block);
}

void* orvo_serv_allocate(size_t bytes, size_t alignment) {
  if (!may_allocate()) return nullptr;
  keep_blocks_of(bytes);
  if (alignment < sizeof(void*)) alignment = alignof(std::max_align_t);
  constexpr size_t huge_page = 2 << 20;
  if (bytes >= mapped_anew) alignment = std::max(alignment, huge_page);
  void* block = nullptr;
  if (posix_memalign(&block, alignment, bytes ? bytes : 1) != 0) return nullptr;
  // Whoever factors or solves once would else spend half of the time on the first touch of small pages.
  if (bytes >= 2 * huge_page) {
    const size_t before_page = -reinterpret_cast<uintptr_t>(block) % huge_page;
    madvise(static_cast<char*>(block) + before_page, bytes - before_page, MADV_HUGEPAGE);
  }
  return count_block(block);
}

void* orvo_serv_calloc(size_t count, size_t size, size_t alignment) {
  // The system's own zeroed pages cost nothing until they are touched, but come with the default alignment only.
  if (alignment <= alignof(std::max_align_t)) return may_allocate() ? count_block(calloc(count, size)) : nullptr;
  size_t bytes;
  if (__builtin_mul_overflow(count, size, &bytes)) return nullptr;
  void* block = orvo_serv_allocate(bytes, alignment);
  return block ? memset(block, 0, bytes) : nullptr;
}

void orvo_serv_deallocate(void* block) {
  if (!block) return;
  orvo_core_seam.live_blocks.fetch_sub(1, std::memory_order_relaxed);
  free(block);
}

void* orvo_serv_malloc(size_t bytes, size_t alignment) { return orvo_serv_allocate(bytes, alignment); }
void orvo_serv_free(void* block) { orvo_serv_deallocate(block); }

void orvo_serv_trim_heap() { malloc_trim(0); }

int orvo_serv_check_ptr(const void* block) { return block == nullptr; }

int orvo_serv_check_ptr_and_warn(const void* block, const char* routine) {
  if (block) return 0;
  fprintf(stderr, "ORVO WARNING: %s: no memory for a work buffer, a slower way is taken\n", routine);
  return 1;
}

int orvo_serv_get_fast_mm_status() { return 1; }
int64_t orvo_serv_check_fast_memory_size() { return orvo_core_seam.fast_memory; }
