#include "services/topology.hpp"

#include <omp.h>

#include "orvo/serv.h"
#include "services/thread_settings.hpp"

orvo_serv_topology orvo_topology;

void orvo_serv_detect_topology(int32_t& cpus, int32_t& cores, int32_t& logical) {
  cpus = 1;
  cores = logical = omp_get_num_procs();
}

int32_t orvo_serv_get_ncpus() {
  orvo_serv_ensure_initialized();
  return orvo_topology.cpus;
}

int32_t orvo_serv_get_ncorespercpu() {
  orvo_serv_ensure_initialized();
  return orvo_topology.cores_per_cpu;
}

int32_t orvo_serv_get_ht() {
  orvo_serv_ensure_initialized();
  return orvo_topology.ht;
}

int32_t orvo_serv_get_nlogicalcores() {
  orvo_serv_ensure_initialized();
  return orvo_topology.logical;
}
