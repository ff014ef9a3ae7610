// What a driver takes of a card, given back on every path out.
#pragma once

#include <cstdio>
#include <initializer_list>

#include "core/offload/runtime.hpp"

namespace orvo {

/// `count` elements of a card's memory, or false when it has none for them
template <class T>
class card_buffer {
 public:
  card_buffer(int card, int64_t count) : card_(card) { orvo_ueaa_alloc(&address_, sizeof(T), count, card); }
  ~card_buffer() {
    if (address_) orvo_ueaa_free(address_, card_);
  }
  card_buffer(const card_buffer&) = delete;

  explicit operator bool() const { return static_cast<bool>(address_); }
  int card() const { return card_; }
  card_address at(int64_t element) const { return address_ + element * static_cast<int64_t>(sizeof(T)); }

 private:
  int card_;
  card_address address_;
};

/// Host memory that a card knows for its transfers. If it can't be made known, they work without.
class card_registration {
 public:
  card_registration(int card, const void* first, const void* end) : card_(card), first_(first) {
    registered_ = orvo_ueaa_register(first, static_cast<const char*>(end) - static_cast<const char*>(first), card) == 0;
  }
  ~card_registration() {
    if (registered_) orvo_ueaa_unregister(first_, card_);
  }
  card_registration(const card_registration&) = delete;

 private:
  int card_;
  const void* first_;
  bool registered_;
};

/// Queues the kernel <domain><letter of T><operation>, and tells whether that worked:
///   launch_kernel<double>(card, "orvo_blas_", "gemm_ao_worker", arguments, {a, b, c})
template <class T, class Arguments>
bool launch_kernel(int card, const char* domain, const char* operation, const Arguments& arguments,
                   std::initializer_list<card_address> buffers) {
  char name[64];
  snprintf(name, sizeof name, "%s%c%s", domain, scalar_traits<T>::letter, operation);
  return orvo_ueaa_invoke(name, &arguments, sizeof arguments, {buffers.begin(), buffers.size()}, card) == 0;
}

}  // namespace orvo
