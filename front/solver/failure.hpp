// How a status travels from deep inside the solver's front to its C border.
#pragma once

#include <cstdint>
#include <new>
#include <stdexcept>

#include "front/refusal.hpp"
#include "orvo/solver.h"
#include "platform/system.hpp"

namespace orvo::solver {

struct failure {
  orvo_solver_status status;
};

inline void require(bool condition, orvo_solver_status otherwise) {
  if (!condition) throw failure{otherwise};
}

// What orvo_solver_status_text tells of BAD_ARGUMENT and of BAD_MATRIX
using bad_argument = refusal<orvo_solver>;
using bad_matrix = refusal<orvo_solver_matrix>;

/// `demand` says what the argument must be.
inline void require_argument(bool condition, const char* demand) {
  require(bad_argument::check(condition, demand), ORVO_SOLVER_BAD_ARGUMENT);
}

/// `what_otherwise` is wrong with the row.
inline void require_row(bool condition, int64_t row, const char* what_otherwise) {
  require(bad_matrix::check(condition, what_otherwise, "row", row), ORVO_SOLVER_BAD_MATRIX);
}

/// Runs step() and tells how it ended. A thread that is cancelled meanwhile ends later: here that would end the
/// process, or leave the solver busy for ever.
template <class Step>
orvo_solver_status status_of(Step&& step) {
  const platform::no_cancellation uninterrupted;
  bad_argument::forget();
  bad_matrix::forget();
  try {
    step();
    return ORVO_SOLVER_OK;
  } catch (const failure& failed) {
    return failed.status;
  } catch (const std::bad_alloc&) {
    return ORVO_SOLVER_NO_MEMORY;
  } catch (const std::length_error&) {
    return ORVO_SOLVER_NO_MEMORY;
  }
}

}  // namespace orvo::solver
