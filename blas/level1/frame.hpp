// What the threaded vector operations share: how many threads a call is worth, which part of the vectors each thread
// takes, and the partial results.
#pragma once

#include <algorithm>

#include "core/serv/work_buffer.hpp"
#include "core/vector_part.hpp"
#include "orvo/serv.h"
#include "services/speed.hpp"
#include "services/split.hpp"
#include "services/team.hpp"

namespace orvo::level1 {

/// The vectors of a call, or of one thread's part of it
template <class X, class Y = X>
struct orvo_blas_l1_ctx {
  int64_t n;
  X* x;
  int64_t incx;
  Y* y = nullptr;  // null in operations on one vector
  int64_t incy = 1;
  int64_t first = 0;  // where the part begins in the whole vectors

  /// Elements that are worth a thread: 32 KB of one vector, 16 KB of each of two
  constexpr int64_t part_size() const { return (y ? 16384 : 32768) / static_cast<int64_t>(sizeof(X)); }

  /// How long one thread takes, which takes in so much of a vector that lies in its cache, or of two side by side
  constexpr double microseconds() const {
    const double bytes_a_microsecond = y ? 135000 : 110000;
    const double bytes = static_cast<double>(n * (y ? 2 : 1) * static_cast<int64_t>(sizeof(X)));
    return bytes / bytes_a_microsecond + microseconds_from_memory(bytes);
  }

  /// Threads to ask for. Short vectors don't look up the budget. With increment 0 all steps meet in one element, and
  /// must keep their order.
  int64_t threads() const {
    if (n < 2 * part_size() || incx == 0 || incy == 0) return 1;
    const int64_t budget = thread_budget(ORVO_DOMAIN_BLAS, microseconds());
    return std::clamp<int64_t>(budget, 1, ceil_div(n, part_size()));
  }

  orvo_blas_l1_ctx part(int64_t t, int64_t team) const {
    const range r = split_remainder_first(n, team, t);
    return {.n = r.size(),
            .x = orvo_blas_l1_part_base(x, r.first, r.size(), n, incx),
            .incx = incx,
            .y = y ? orvo_blas_l1_part_base(y, r.first, r.size(), n, incy) : nullptr,
            .incy = incy,
            .first = r.first};
  }
};

/// kernel(part) on each thread
template <class Call, class Kernel>
void run_parts(const Call& call, const Kernel& kernel) {
  run_team(call.threads(), [&](int64_t t, int64_t team) { kernel(call.part(t, team)); });
}

/// combine(p, m) of the m partial results p[t] = kernel(part t), in the order of the parts. If there is no memory for
/// them, one thread does it all and the warning names `routine`.
template <class Call, class Kernel, class Combine>
auto reduce_parts(const char* routine, const Call& call, const Kernel& kernel, const Combine& combine) {
  using partial = decltype(kernel(call));
  const int64_t threads = call.threads();
  if (threads == 1) return kernel(call);

  constexpr int64_t stack_slots = 512;
  alignas(64) std::byte stack[stack_slots * sizeof(partial)];
  auto* partials = reinterpret_cast<partial*>(stack);
  work_buffer<partial> heap;
  if (threads > stack_slots) {
    heap = work_buffer<partial>(threads);
    if (orvo_serv_check_ptr_and_warn(heap.data(), routine)) return kernel(call);
    partials = heap.data();
  }
  int64_t parts = 0;
  run_team(threads, [&](int64_t t, int64_t team) {
    partials[t] = kernel(call.part(t, team));
    if (t == 0) parts = team;
  });
  return combine(partials, parts);
}

}  // namespace orvo::level1
