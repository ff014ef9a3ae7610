// What the steps on the solver's record share: their loops, and how their four copies are exported.
#pragma once

#include <atomic>

#include "core/cluster/communicator.hpp"
#include "core/cluster/structure.hpp"
#include "core/range.hpp"
#include "orvo/cpds.h"
#include "services/split.hpp"
#include "services/team.hpp"

/// Defines orvo_cpds_<infix><name>(structure) as the template orvo_cpds_<name> on the record of index type I.
#define ORVO_CPDS_EXPORT_STEP(infix, name, I)                         \
  extern "C" ORVO_API int32_t orvo_cpds_##infix##name(void* record) { \
    return orvo_cpds_##name(*static_cast<structure<I>*>(record));     \
  }

/// Defines the real and the complex entry of one copy as the template orvo_cpds_<name>.
#define ORVO_CPDS_EXPORT_FOR_VALUES(infix, name, R, C, I)                     \
  extern "C" ORVO_API int32_t orvo_cpds_##infix##name##_real(void* record) {  \
    return orvo_cpds_##name<R>(*static_cast<structure<I>*>(record));          \
  }                                                                           \
  extern "C" ORVO_API int32_t orvo_cpds_##infix##name##_cmplx(void* record) { \
    return orvo_cpds_##name<C>(*static_cast<structure<I>*>(record));          \
  }

namespace orvo::cluster {

/// Runs body(k) for all k of a range; the threads draw chunks of 100.
template <class Body>
void share_loop(int64_t threads, range all, Body&& body) {
  constexpr int64_t chunk = 100;
  std::atomic<int64_t> next{all.first};
  run_team(std::min(threads, ceil_div(all.size(), chunk)), [&](int64_t, int64_t) {
    for (int64_t first = next.fetch_add(chunk); first < all.last; first = next.fetch_add(chunk))
      for (int64_t k = first; k < std::min(first + chunk, all.last); ++k) body(k);
  });
}

/// starts[1 .. count] hold the lengths of lists, and become where they end if the first one starts at `base`.
template <class I>
void lengths_to_starts(I* starts, int64_t count, std::type_identity_t<I> base = 0) {
  starts[0] = base;
  for (int64_t k = 0; k < count; ++k) starts[k + 1] += starts[k];
}

}  // namespace orvo::cluster
