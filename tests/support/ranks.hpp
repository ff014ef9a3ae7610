// Tests on real MPI ranks. Every rank runs every test (ranks.cpp has the main), so between two collectives use EXPECT,
// never ASSERT: a rank that leaves alone makes the others wait.
#pragma once

#include <gtest/gtest.h>

#include <functional>
#include <initializer_list>

#include "core/cluster/communicator.hpp"
#include "core/cluster/test_answers.hpp"
#include "tests/support/settings.hpp"

namespace orvo::test {

/// For each count p, runs body on the first p ranks while the others sleep. A count of -1 is one process without MPI.
/// mpirun starts 4 ranks, or N for a file that says   // ranks: N   on a line of its own.
void on_ranks(std::initializer_list<int> counts, const std::function<void(const cluster::communicator&)>& body);

/// Messages in chunks of 7 elements, and sends that wait for their receive, for the span of one scope
class with_awkward_messages {
 public:
  with_awkward_messages() { static_cast<orvo_cluster_answers&>(orvo_cluster_seam) = {7, true}; }
  ~with_awkward_messages() { static_cast<orvo_cluster_answers&>(orvo_cluster_seam) = answers_; }
  with_awkward_messages(const with_awkward_messages&) = delete;

 private:
  orvo_cluster_answers answers_ = orvo_cluster_seam;
};

/// Which allocations are to fail: all of the first ones, and then every step-th
struct allocation_sample {
  int64_t first = 0, step = 1;
};

/// Runs call() on all ranks while one allocation of rank `victim` fails, each of the sample in turn, until it asks for
/// no more than that. After each run check(whether one failed) looks at the result. No run may keep memory or
/// communicators.
template <class Call, class Check>
void with_failing_allocations_on(const cluster::communicator& comm, int victim, allocation_sample sample, Call&& call,
                                 Check&& check) {
  with_core core;
  for (int64_t n = 0;; n += n < sample.first ? 1 : sample.step) {
    SCOPED_TRACE(testing::Message() << "allocation " << n << " of rank " << victim);
    const int64_t blocks = core->live_blocks, communicators = orvo_cluster_seam.live_communicators;
    core->allocations = 0;
    if (comm.rank() == victim) core->fail_allocation = n;
    call();
    core->fail_allocation = -1;
    const bool failed = comm.agree(comm.rank() == victim && core->allocations > n);
    check(failed);
    EXPECT_EQ(core->live_blocks, blocks);
    EXPECT_EQ(orvo_cluster_seam.live_communicators, communicators);
    if (!failed) return;
  }
}

}  // namespace orvo::test
