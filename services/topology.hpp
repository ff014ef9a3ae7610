// Finds out what processors the machine has. The thread settings ask once, and keep the answer.
#pragma once

#include <bitset>
#include <cstdint>

/// Under a quota of processor time a process counts no more processors than the quota gives time for.
struct orvo_serv_topology {
  int32_t logical = 1;
  int32_t cores = -1;
  int32_t cpus = -1;  // NUMA nodes; packages where the system keeps no list of its processors
  int32_t cores_per_cpu = -1;
  int32_t ht = -1;  // 1 when cores run several threads
};

/// The processors that this process may use: from the system's list, or by the legacy way where it keeps none. Where
/// either fails, the machine counts as one processor with one core. False without memory: it is worth another look.
bool orvo_serv_detect_topology(int32_t& cpus, int32_t& cores, int32_t& logical);
/// Visits every processor and reads its identifier. Only for a process that may use all of the machine's (64 at most).
void orvo_serv_legacy_cpu_topology(int32_t& cpus, int32_t& cores, int32_t& logical);

/// What a processor tells about its package
struct package_shape {
  int32_t logical = 1, cores = 1;
};

/// Collects the identifiers of the processors that were visited.
class apic_census {
 public:
  explicit apic_census(int32_t threads_per_core) : threads_per_core_(threads_per_core) {}
  void add(uint32_t apic, package_shape package);
  void result(int32_t& cpus, int32_t& cores, int32_t& logical) const;

 private:
  int32_t threads_per_core_, visited_ = 0;
  std::bitset<256> identifiers_, packages_, cores_;
};
