// How a status travels from deep inside the solver's front to its C border.
#pragma once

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

/// Runs step() and tells how it ended.
template <class Step>
orvo_solver_status status_of(Step&& step) {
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
