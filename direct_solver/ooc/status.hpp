// How a failure of the store reaches the status of a factorization.
#pragma once

#include "direct_solver/factor/report.hpp"

namespace orvo::pds {

/// It stands there as its code less this, until the factorization returns.
inline constexpr int64_t store_status_shift = 1000;

/// Returns false.
inline bool fail_for_store(factor_status& status, int code) {
  status.fail(code - store_status_shift);
  return false;
}

}  // namespace orvo::pds
