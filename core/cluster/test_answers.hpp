// What a test may change about the cluster solver's messages, alike on all ranks and while no call runs.
#pragma once

#include <atomic>
#include <cstdint>

#include "core/types.hpp"

struct orvo_cluster_answers {
  int64_t chunk = 100'000'000;     // the most elements in one message
  bool synchronous_sends = false;  // every send waits for its receive, as MPI may make it do
};

struct orvo_cluster_test_seam : orvo_cluster_answers {
  std::atomic<int64_t> live_communicators{0};  // split off and not yet freed
};

extern ORVO_CORE_API orvo_cluster_test_seam orvo_cluster_seam;
