// The answers that steer the LAPACK drivers, for tests to change while no call of the library runs.
#pragma once

#include <functional>

#include "core/lapack/tuning.hpp"

struct orvo_lapack_answers {
  /// Asked before the tuning table, from any thread
  std::function<orvo::tuning_answer(const orvo::tuning_query&)> tuning;
};

extern ORVO_CORE_API orvo_lapack_answers orvo_lapack_seam;
