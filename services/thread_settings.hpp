// The process-wide thread settings behind every budget query.
#pragma once

#include <atomic>
#include <cstdint>

#include "services/topology.hpp"

struct orvo_serv_thread_settings {
  std::atomic<int32_t> num_threads{-1};                               // below 1: none
  std::atomic<int32_t> domain_num_threads[5] = {-1, -1, -1, -1, -1};  // [0] is not used
  std::atomic<int32_t> dynamic{-1};                                   // -1: not decided yet
  std::atomic<int32_t> omp_num_threads_mark{-1};                      // positive: OMP_NUM_THREADS asks for a count
  std::atomic<int32_t> mpi_ppn{-1};                                   // ranks on this node, -1: not known
  std::atomic<int32_t> mpi_thread_level{-1};
  std::atomic<int32_t> init_pending{1};
};

/// The processors of this process; complete after orvo_serv_ensure_initialized().
extern orvo_serv_topology orvo_topology;

/// Reads the environment and detects the topology, once per process.
void orvo_serv_ensure_initialized();
