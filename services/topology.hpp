// What the machine has, detected once by the first query of the thread settings.
#pragma once

#include <cstdint>

struct orvo_serv_topology {
  int32_t logical = 1;
  int32_t cores = -1;
  int32_t cpus = -1;  // NUMA nodes
  int32_t cores_per_cpu = -1;
  int32_t ht = -1;  // 1 when cores run several threads
};

/// The record of this process; complete after orvo_serv_ensure_initialized().
extern orvo_serv_topology orvo_topology;

void orvo_serv_detect_topology(int32_t& cpus, int32_t& cores, int32_t& logical);
