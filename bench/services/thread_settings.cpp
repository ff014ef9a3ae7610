// The questions that every call of the library asks first, from one thread and from all at once
#include <benchmark/benchmark.h>

#include "orvo/serv.h"

static void budget(benchmark::State& state) {
  for (auto _ : state) benchmark::DoNotOptimize(orvo_serv_domain_get_max_threads(ORVO_DOMAIN_BLAS));
}
BENCHMARK(budget)->Threads(1)->Threads(8);

static void own_count(benchmark::State& state) {
  orvo_serv_set_num_threads_local(2);
  for (auto _ : state) benchmark::DoNotOptimize(orvo_serv_domain_get_max_threads(ORVO_DOMAIN_BLAS));
  orvo_serv_set_num_threads_local(0);
}
BENCHMARK(own_count);

BENCHMARK_MAIN();
