// How a status travels from deep inside the solver's front to its C border.
#pragma once

#include <cstdint>
#include <new>
#include <stdexcept>

#include "orvo/solver.h"

namespace orvo::solver {

struct failure {
  orvo_solver_status status;
};

inline void require(bool condition, orvo_solver_status otherwise) {
  if (!condition) throw failure{otherwise};
}

/// Why the calling thread's last call refused a matrix; orvo_solver_status_text tells it.
struct matrix_fault {
  const char* what = nullptr;  // is wrong with the row
  int64_t row = 0;             // from 0
};
inline thread_local matrix_fault last_matrix_fault;

inline void require_row(bool condition, int64_t row, const char* what_otherwise) {
  if (condition) return;
  last_matrix_fault = {what_otherwise, row};
  throw failure{ORVO_SOLVER_BAD_MATRIX};
}

/// Runs step() and tells how it ended.
template <class Step>
orvo_solver_status status_of(Step&& step) {
  last_matrix_fault = {};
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
