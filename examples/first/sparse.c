/*
 * Solves a small symmetric system in three steps, analysis, factorization and solution, that share
 * one solver handle. Each step runs only if the one before it succeeded.
 */
#include <orvo/solver.h>
#include <stdio.h>

int main(void) {
  /* The upper triangle of [4 -1 0; -1 4 -1; 0 -1 4], row by row */
  const int32_t row_start[] = {0, 2, 4, 5}, columns[] = {0, 1, 1, 2, 2};
  /* The right-hand side belongs to the solution 1, 2, 3: the middle row gives -1 + 8 - 3 = 4. */
  const double values[] = {4, -1, 4, -1, 4}, b[] = {2, 4, 10};
  const orvo_solver_matrix a = {.kind = ORVO_SOLVER_POSITIVE_DEFINITE,
                                .value_type = ORVO_SOLVER_DOUBLE,
                                .index_type = ORVO_SOLVER_INT32,
                                .n = 3,
                                .row_start = row_start,
                                .columns = columns,
                                .values = values};
  double x[3];
  orvo_solver* solver;
  orvo_solver_status status = orvo_solver_analyse(&a, NULL, &solver);
  if (status == ORVO_SOLVER_OK) status = orvo_solver_factor(solver, values);
  if (status == ORVO_SOLVER_OK) status = orvo_solver_solve(solver, 1, b, x, NULL);
  /* Stands before the status check, so that success and failure both pass through it. */
  orvo_solver_release(solver);
  if (status != ORVO_SOLVER_OK) {
    fprintf(stderr, "%s\n", orvo_solver_status_text(status));
    return 1;
  }
  printf("x = [%g %g %g]\n", x[0], x[1], x[2]);
  return 0;
}
