// What the direct solver's routines return besides 0, on one machine and on several ranks.
#pragma once

#include <cstdint>

namespace orvo::pds {

/// A factorization also returns the caller's number of the column, from 1, where Cholesky failed.
inline constexpr int32_t status_failed = -1;  // an unusable pivot, or a stop
inline constexpr int32_t status_no_memory = -2;

}  // namespace orvo::pds
