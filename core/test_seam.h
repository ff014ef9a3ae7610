// What the core library answers to the queries that steer the threaded drivers. The preset answers are those that run
// fastest; a test changes them to reach every partitioner and every fallback on any machine. Change them only while no
// call of the library runs.
//
// Only what every family asks stands here. The answers for one family are a struct in its own room of the core, as in
// core/blas/test_seam.h.
#pragma once

#include <atomic>
#include <cstdint>
#include <string_view>

#include "core/types.hpp"

struct orvo_core_answers {
  // processor and mode
  int cpu_code = 7;            // orvo_serv_cpu_detect, 0..7
  int tavrin_cpu = 1;          // orvo_serv_tavrin_cpu
  bool cpuhasvlk = false;      // orvo_serv_cpuhasvlk
  int cpu_family = 0;          // 1: orvo_serv_cpuisitbarcelona, 2: orvo_serv_cpuisbulldozer
  int cbwr = 0;                // orvo_serv_cbwr_get(1); 0: as ORVO_REPRODUCIBILITY has it
  int cbwr_branch = 0;         // orvo_serv_cbwr_get_auto_branch; 0: as the processor is
  int64_t cache_size[3] = {};  // 0: as the machine has it
  int64_t fast_memory = -1;    // orvo_serv_check_fast_memory_size

  // the machine
  const char* system_files = "";             // a folder that holds sys/ and proc/ in the place of the system's own
  const char* allowed_processors = nullptr;  // "0-3,8" are the only ones to use; null: as the system has it
  bool follow_load = true;                   // leave alone the cores that other programs and threads hold
  bool teams_for_any_work = false;           // also for calls that one thread finishes sooner

  // who hears of refused arguments (null: they are printed) and of progress (null: nobody), from any thread
  void (*xerbla)(std::string_view routine, int64_t position) = nullptr;
  int (*progress)(int thread, int step, std::string_view stage) = nullptr;

  int64_t fail_count = 1;  // allocations that fail in a row
};

struct orvo_test_seam : orvo_core_answers {
  // memory: allocation number `fail_allocation` (from 0, -1: none) and the fail_count - 1 after it give null
  std::atomic<int64_t> fail_allocation{-1};
  std::atomic<int64_t> allocations{0};  // asked for so far
  std::atomic<int64_t> live_blocks{0};  // not yet released
};

extern ORVO_CORE_API orvo_test_seam orvo_core_seam;
