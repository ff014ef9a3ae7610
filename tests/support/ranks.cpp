/*
 * Runs one GoogleTest program on all MPI ranks at once and hands test bodies a communicator of the
 * leading ranks. MPI starts before the tests, and the ranks' results are merged after them. Each
 * count ends in a barrier, so no rank begins the next one early.
 */
#include "tests/support/ranks.hpp"

#include <mpi.h>
#include <unistd.h>

#include <cstdio>

namespace orvo::test {
namespace {

/// A barrier that leaves the processor to the ranks that still work
void sleep_until_all_arrive() {
  MPI_Request request;
  MPI_Ibarrier(MPI_COMM_WORLD, &request);
  for (int done = 0;; usleep(500)) {
    MPI_Test(&request, &done, MPI_STATUS_IGNORE);
    if (done) return;
  }
}

/// All that ranks other than 0 print
class failures_only : public testing::EmptyTestEventListener {
 public:
  explicit failures_only(int rank) : rank_(rank) {}
  void OnTestPartResult(const testing::TestPartResult& result) override {
    if (!result.failed()) return;
    printf("[rank %d] %s:%d: %s\n", rank_, result.file_name() ? result.file_name() : "", result.line_number(),
           result.message());
    fflush(stdout);
  }

 private:
  int rank_;
};

}  // namespace

void on_ranks(std::initializer_list<int> counts, const std::function<void(const cluster::communicator&)>& body) {
  const auto world = cluster::communicator::from_number(MPI_Comm_c2f(MPI_COMM_WORLD));
  for (const int count : counts) {
    SCOPED_TRACE(testing::Message() << count << " ranks");
    // Every rank compares the same two numbers, so a failure here makes all of them return
    // together.
    ASSERT_LE(count, world.size()) << "start this test with mpirun, as ctest does";
    // For -1, rank 0 alone runs the body, with a default-constructed communicator.
    const bool chosen = world.rank() < std::abs(count);
    // The split is collective, so the ranks left out must call it too.
    const cluster::owned_communicator some = world.split(chosen ? 0 : 1);
    if (chosen) body(count > 0 ? cluster::communicator(some) : cluster::communicator());
    sleep_until_all_arrive();
  }
}

}  // namespace orvo::test

int main(int argc, char** argv) {
  int provided, rank;
  MPI_Init_thread(&argc, &argv, MPI_THREAD_FUNNELED, &provided);
  MPI_Comm_rank(MPI_COMM_WORLD, &rank);
  testing::InitGoogleTest(&argc, argv);
  if (rank != 0) {
    testing::TestEventListeners& listeners = testing::UnitTest::GetInstance()->listeners();
    // Release passes ownership to the caller, hence the delete.
    delete listeners.Release(listeners.default_result_printer());
    listeners.Append(new orvo::test::failures_only(rank));
  }
  int failed = RUN_ALL_TESTS();
  // With the maximum, a failure on one rank makes every process return nonzero.
  MPI_Allreduce(MPI_IN_PLACE, &failed, 1, MPI_INT, MPI_MAX, MPI_COMM_WORLD);
  MPI_Finalize();
  return failed;
}
