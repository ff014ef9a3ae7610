// A program that never starts MPI
#include <dlfcn.h>
#include <gtest/gtest.h>

#include <fstream>
#include <sstream>

#include "orvo/cluster.h"
#include "tests/support/solver/grid_matrix.hpp"

namespace orvo {
namespace {

TEST(cluster_solver, needs_neither_mpi_nor_its_adapter_on_one_process) {
  const test::grid_matrix<double> grid(ORVO_SOLVER_POSITIVE_DEFINITE, {6, 6, 6});
  const orvo_solver_matrix a = grid.description();
  orvo_cluster* solver;
  for (const orvo_cluster_analysis how : {ORVO_CLUSTER_CENTRAL, ORVO_CLUSTER_DISTRIBUTED}) {
    const orvo_cluster_options options = {how, {}};
    EXPECT_EQ(orvo_cluster_analyse(ORVO_CLUSTER_NO_MPI, &a, nullptr, &options, &solver), ORVO_SOLVER_OK);
    orvo_cluster_release(solver);
  }
  // The handle is never closed, so the layer and what it needs are still mapped when the maps are
  // read below.
  if (const char* layer = getenv("ORVO_LIBRARY")) {
    EXPECT_TRUE(dlopen(layer, RTLD_NOW));
  }
  // The maps name the file of each mapped library, also of those loaded on the way. They are read
  // before the calls with a communicator below, so only the analyses without MPI and the layer
  // count.
  std::ostringstream loaded;
  loaded << std::ifstream("/proc/self/maps").rdbuf();
  EXPECT_EQ(loaded.str().find("libmpi"), std::string::npos);
  EXPECT_EQ(loaded.str().find("liborvo_mpi"), std::string::npos);

  // MPI_Comm_c2f gives numbers from 0 on with Open MPI, and mostly negative ones with MPICH.
  for (const int32_t communicator : {0, INT32_MIN})
    EXPECT_EQ(orvo_cluster_analyse(communicator, &a, nullptr, nullptr, &solver), ORVO_SOLVER_NO_MPI);
}

}  // namespace
}  // namespace orvo
