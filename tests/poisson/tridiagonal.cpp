// The solves on a block of their own: zero pivots, and columns too short for the front.
#include <gtest/gtest.h>

#include "core/poisson/records.hpp"
#include "orvo/poisson_steps.h"

namespace {

using numbers = std::vector<double>;

// Checks single columns by hand-sized numbers. Given end values come back unchanged and do not
// enter the equations; a slope end counts with half the diagonal, so 4 and 6 give 6 / 2 = 3. In
// the first singular column the pivots are 1 and 1 - 1 = 0, hence -1. For nn, the 2-D step accepts
// the singular column with singular_line0 1, the 3-D step with 0.
TEST(Tridiagonal, SingularAndShortColumns) {
  const struct {
    int64_t (*step)(const orvo_pdepl_task_params*);
    double diagonal;
    int64_t singular_line0;
    numbers f;
    int64_t status;
    numbers u;  // empty: any
  } cases[] = {{orvo_pdepl_d_lu_2d_dd, 4, 0, {5, 6}, 0, {5, 6}},
               {orvo_pdepl_d_lu_2d_dn, 4, 0, {5, 6}, 0, {5, 3}},
               {orvo_pdepl_d_lu_2d_nd, 4, 0, {5, 6}, 0, {2.5, 6}},
               {orvo_pdepl_d_lu_2d_pp, 4, 0, {0, 6, 9}, 0, {1, 2, 1}},
               {orvo_pdepl_d_lu_2d_dd, 1, 0, {9, 1, 1, 9}, -1, {9, 3, 2, 9}},
               {orvo_pdepl_d_lu_2d_nd, 0, 0, {5, 6}, -1, {5, 6}},
               {orvo_pdepl_d_lu_2d_nn, 2, 1, {1, 0, 7}, 0, {2, 1, 0}},
               {orvo_pdepl_d_lu_2d_nn, 2, 0, {1, 0, -1}, -1, {4, 3, 2}},
               {orvo_pdepl_d_lu_3d_nn, 2, 0, {1, 0, -1}, 0, {2, 1, 0}},
               {orvo_pdepl_d_lu_3d_nn, 2, 1, {1, 0, 7}, -1, {4, 3, 2}},
               {orvo_pdepl_d_lu_2d_pp, 2, 1, {3, 0, -3, 9}, 0, {2, 1, 0, 2}},
               {orvo_pdepl_d_lu_2d_pp, 2, 0, {3, 0, -3, 9}, -1, {}},
               {orvo_pdepl_d_lu_2d_pp, 4, 0, {5, 6}, -1, {5, 6}},
               {orvo_pdepl_d_lu_2d_dn, 4, 0, {5}, -1, {5}},
               {orvo_pdepl_d_lu_sph_2d_dd, -2, 0, {9, 1, 9}, -1, {9, 1, 9}}};
  for (const auto& c : cases) {
    SCOPED_TRACE(&c - cases);
    numbers grid = c.f;
    const double zero = 0, weights[] = {1, 1, 1};
    // nx stays 0, so the block is one column, along ny or, for the 3-D step, along nz.
    orvo_pdepl_task_params block{};
    block.grid_d = grid.data();
    block.diag_d = block.diag_x_d = &c.diagonal;
    block.diag_y_d = &zero;
    block.sph_weights_d = weights;
    block.singular_line0 = c.singular_line0;
    (c.step == orvo_pdepl_d_lu_3d_nn ? block.nz : block.ny) = std::ssize(grid) - 1;

    // A block that has already failed must be passed through: the step returns the old status and
    // leaves the grid alone.
    block.status = -1;
    EXPECT_EQ(c.step(&block), -1);
    EXPECT_EQ(grid, c.f);
    block.status = 0;
    EXPECT_EQ(c.step(&block), c.status);
    for (size_t j = 0; j < c.u.size(); ++j) EXPECT_NEAR(grid[j], c.u[j], 1e-14) << j;
  }
}

TEST(Tridiagonal, AWholeSphereWithoutQMustBeAnnounced) {
  double grid[6] = {1, 1, 0, 0, -1, -1};
  // Both lines have diagonal 0 and singular_line0 stays 0, so the zero pivot has to be reported
  // although the right-hand side, 1, 0, -1 in each line, sums to 0.
  const double diagonal[2] = {}, weights[] = {0, 1, 0};
  orvo_pdepl_task_params block{};
  block.grid_d = grid;
  block.diag_d = diagonal;
  block.sph_weights_d = weights;
  block.nx = 1;
  block.ny = 2;
  EXPECT_EQ(orvo_pdepl_d_lu_sph_2d_pp(&block), -1);
}

}  // namespace
