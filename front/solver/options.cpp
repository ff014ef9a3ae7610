#include "front/solver/options.hpp"

#include <cmath>

#include "front/solver/failure.hpp"
#include "orvo/pds.h"

namespace orvo::solver {

orvo_solver_options checked_options(const orvo_solver_matrix& a, const orvo_solver_options* given) {
  orvo_solver_options o = given ? *given : orvo_solver_options{};
  require(known(o.scheme, ORVO_SOLVER_TREE_LEVELS) && known(o.last_use, ORVO_SOLVER_SCHUR_AND_FACTOR),
          ORVO_SOLVER_BAD_ARGUMENT);
  require(o.threads >= 0 && std::isfinite(o.small_pivot) && o.memory_bytes >= 0, ORVO_SOLVER_BAD_ARGUMENT);
  require(o.merge_percent >= 0 && o.merge_percent <= 100, ORVO_SOLVER_BAD_ARGUMENT);
  require(o.last_count >= 0 && o.last_count <= a.n && (o.last_rows || o.last_count == 0), ORVO_SOLVER_BAD_ARGUMENT);

  const bool merges = o.merge_percent > 0;
  const bool schur = o.last_count > 0 && o.last_use != ORVO_SOLVER_PARTIAL_SOLVES;
  if (o.directory) {
    require(a.block_size <= 1 && !merges && o.last_count == 0, ORVO_SOLVER_NOT_SUPPORTED);
    o.scheme = ORVO_SOLVER_QUEUE;  // the factor on disk has its own
  }
  if (schur || o.keep_diagonals)
    require(o.scheme == ORVO_SOLVER_QUEUE && a.block_size <= 1 && !merges, ORVO_SOLVER_NOT_SUPPORTED);
  if (merges) require(a.block_size <= 1 && o.last_count == 0, ORVO_SOLVER_NOT_SUPPORTED);

  if (o.threads == 0) {
    int32_t budget;
    orvo_pds_lp64_get_proc_zovuvod(&budget);
    o.threads = budget;
  }
  return o;
}

orvo_solve_options checked_options(const orvo_solve_options* given) {
  const orvo_solve_options o = given ? *given : orvo_solve_options{};
  require(known(o.operation, ORVO_SOLVER_CONJUGATE_TRANSPOSED) && known(o.step, ORVO_SOLVER_BACKWARD) &&
              known(o.sweeps, ORVO_SOLVER_BY_LEVEL) && std::isfinite(o.tolerance) && o.tolerance >= 0,
          ORVO_SOLVER_BAD_ARGUMENT);
  return o;
}

}  // namespace orvo::solver
