/*
 * Turns what a C caller passes, or the defaults for a null pointer, into a copy whose values are
 * in range, and throws at the first one that isn't. For a factorization the single values are
 * checked first, then their combinations, and the thread count is filled in last. The caller's
 * struct is left as it was.
 */
#include "front/solver/options.hpp"

#include <cmath>

#include "front/solver/failure.hpp"
#include "orvo/pds.h"

namespace orvo::solver {

orvo_solver_options checked_options(const orvo_solver_matrix& a, const orvo_solver_options* given) {
  orvo_solver_options o = given ? *given : orvo_solver_options{};
  require_argument(o.threads >= 0, "threads must be 0 or positive");
  require_argument(known(o.scheme, ORVO_SOLVER_TREE_LEVELS), "scheme must be ORVO_SOLVER_QUEUE or _TREE_LEVELS");
  require_argument(std::isfinite(o.small_pivot), "small_pivot must be finite");
  require_argument(o.merge_percent >= 0 && o.merge_percent <= 100, "merge_percent must be 0 to 100");
  require_argument(o.last_count >= 0 && o.last_count <= a.n, "last_count must be 0 to n");
  require_argument(o.last_rows || o.last_count == 0, "last_rows must have last_count rows");
  require_argument(known(o.last_use, ORVO_SOLVER_SCHUR_AND_FACTOR),
                   "last_use must be ORVO_SOLVER_PARTIAL_SOLVES, _SCHUR_ONLY or _SCHUR_AND_FACTOR");
  require_argument(o.memory_bytes >= 0, "memory_bytes must be 0 or positive");

  const bool merges = o.merge_percent > 0;
  const bool schur = o.last_count > 0 && o.last_use != ORVO_SOLVER_PARTIAL_SOLVES;
  if (o.directory) {
    require(a.block_size <= 1 && !merges && o.last_count == 0, ORVO_SOLVER_NOT_SUPPORTED);
    // This must come before the next check: a caller who names the tree levels along with a
    // directory and keep_diagonals then passes it.
    o.scheme = ORVO_SOLVER_QUEUE;  // the factor on disk has its own
  }
  if (schur || o.keep_diagonals)
    require(o.scheme == ORVO_SOLVER_QUEUE && a.block_size <= 1 && !merges, ORVO_SOLVER_NOT_SUPPORTED);
  // Catches the partial solves too, for which schur is false: merge_percent 80 with last_count 10
  // can pass the check above and is refused here.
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
  require_argument(known(o.operation, ORVO_SOLVER_CONJUGATE_TRANSPOSED),
                   "operation must be ORVO_SOLVER_PLAIN, _TRANSPOSED or _CONJUGATE_TRANSPOSED");
  require_argument(known(o.step, ORVO_SOLVER_BACKWARD),
                   "step must be ORVO_SOLVER_WHOLE, _FORWARD, _MIDDLE or _BACKWARD");
  require_argument(known(o.sweeps, ORVO_SOLVER_BY_LEVEL),
                   "sweeps must be ORVO_SOLVER_FASTEST, _BY_VECTOR, _BY_BLOCK or _BY_LEVEL");
  // The comparison alone would let an infinite tolerance through.
  require_argument(std::isfinite(o.tolerance) && o.tolerance >= 0, "tolerance must be 0 or positive, and finite");
  return o;
}

}  // namespace orvo::solver
