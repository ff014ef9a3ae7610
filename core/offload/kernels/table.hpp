// The kernels that a card knows, by name. Each file of this folder has a list of its own.
#pragma once

#include <span>

#include "core/offload/soft_card.hpp"

namespace orvo::offload {

/// The entry for a function bool(soft_card&, const Arguments&, const card_address* buffers)
template <class Arguments, auto function, int64_t buffers>
constexpr card_kernel make_kernel(const char* name) {
  static_assert(sizeof(Arguments) <= card_kernel::most_bytes && buffers <= card_kernel::most_buffers);
  return {name, sizeof(Arguments), buffers, [](soft_card& card, const void* block, const card_address* list) {
            Arguments arguments;
            memcpy(static_cast<void*>(&arguments), block, sizeof arguments);
            return function(card, arguments, list);
          }};
}

std::span<const card_kernel> band_kernels();
std::span<const card_kernel> front_kernels();
std::span<const card_kernel> blas_kernels();
std::span<const card_kernel> lu_qr_kernels();
std::span<const card_kernel> accumulating_kernels();

/// Null for an unknown name
const card_kernel* find_kernel(const char* name);

}  // namespace orvo::offload
