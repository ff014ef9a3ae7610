// A program that has another METIS: functions of its own under the same names, for other arguments
#include <gtest/gtest.h>

#include "tests/support/solver/sparse_system.hpp"

#define OWN_FUNCTION(name) \
  extern "C" __attribute__((visibility("default"))) void name() { abort(); }
OWN_FUNCTION(METIS_SetDefaultOptions)
OWN_FUNCTION(METIS_ComputeVertexSeparator)
OWN_FUNCTION(libmetis__SetupCtrl)
OWN_FUNCTION(gk_malloc)

namespace orvo::test {
namespace {

TEST(separator, comes_from_our_metis_whatever_the_program_has) {
  const auto a = dominant_grid<double>(ORVO_SOLVER_POSITIVE_DEFINITE, 15);
  const caller_matrix<double> stored(a);
  const solver_handle solver(stored.description());
  ASSERT_EQ(solver.status, ORVO_SOLVER_OK);
  ASSERT_EQ(solver.factor(stored.values), ORVO_SOLVER_OK);
  const std::vector<double> b(a.n(), 1);
  std::vector<double> x;
  ASSERT_EQ(solver.solve(b, x), ORVO_SOLVER_OK);
  EXPECT_LT(a.backward_error(b, x), 10);
}

}  // namespace
}  // namespace orvo::test
