// What the drivers ask about the processor
#include <unistd.h>

#include <cstdio>
#include <cstring>

#include "core/serv/made_once.hpp"
#include "core/serv/reproducibility.hpp"
#include "core/test_seam.h"

int orvo_serv_cpu_detect() { return orvo_core_seam.cpu_code; }
int orvo_serv_tavrin_cpu() { return orvo_core_seam.tavrin_cpu; }

static int read_reproducibility() {
  char value[256];
  // Unset and empty both give length 0, so either means off without a warning.
  if (orvo_serv_getenv("ORVO_REPRODUCIBILITY", value, sizeof value) == 0) return orvo::reproduce_off;
  // The index of a name is its mode, so entries without a name must be counted too: "AVX2" stands
  // at 10, which is reproduce_avx2.
  for (int mode = 0; const char* name : orvo::reproducibility_names) {
    if (name && strcmp(name, value) == 0) return mode;
    ++mode;
  }
  fprintf(stderr, "ORVO WARNING: ORVO_REPRODUCIBILITY=\"%s\" is not a mode; taken as OFF\n", value);
  return orvo::reproduce_off;
}

int orvo_serv_cbwr_get(int) {
  // The seam is asked at each call and goes first; the environment's answer is kept, so a later
  // change of the variable has no effect.
  if (orvo_core_seam.cbwr != 0) return orvo_core_seam.cbwr;
  return orvo::made_once<read_reproducibility>();
}

static int best_instruction_set() {
  __builtin_cpu_init();
  // From the widest set down, for a processor with AVX-512 also reports AVX2 and AVX.
  if (__builtin_cpu_supports("avx512f")) return orvo::reproduce_avx512;
  if (__builtin_cpu_supports("avx2")) return orvo::reproduce_avx2;
  return __builtin_cpu_supports("avx") ? orvo::reproduce_avx : orvo::reproduce_sse4_1;
}

int orvo_serv_cbwr_get_auto_branch() {
  if (orvo_core_seam.cbwr_branch != 0) return orvo_core_seam.cbwr_branch;
  return orvo::made_once<best_instruction_set>();
}

int orvo_serv_cpuhasvlk() { return orvo_core_seam.cpuhasvlk; }
int orvo_serv_cpuisitbarcelona() { return orvo_core_seam.cpu_family == 1; }
int orvo_serv_cpuisbulldozer() { return orvo_core_seam.cpu_family == 2; }

int64_t orvo_serv_get_cache_size(int level) {
  if (level == 0) level = 3;
  if (level < 1 || level > 3) return 0;
  if (const int64_t set = orvo_core_seam.cache_size[level - 1]) return set;
  static constexpr int name[] = {_SC_LEVEL1_DCACHE_SIZE, _SC_LEVEL2_CACHE_SIZE, _SC_LEVEL3_CACHE_SIZE};
  static constexpr int64_t usual[] = {32 << 10, 512 << 10, 8 << 20};  // where the system does not tell
  const long bytes = sysconf(name[level - 1]);
  // sysconf gives 0 or -1 for a size that it doesn't know, and both lead to the usual one.
  return bytes > 0 ? bytes : usual[level - 1];
}

double orvo_serv_get_max_cpu_frequency() {
  double khz = 0;
  if (FILE* f = fopen("/sys/devices/system/cpu/cpu0/cpufreq/cpuinfo_max_freq", "r")) {
    if (fscanf(f, "%lf", &khz) != 1) khz = 0;
    fclose(f);
  }
  // The file counts in kHz: 3500000 -> 3.5 GHz.
  if (khz > 0) return khz * 1e-6;
  double mhz = 0;  // virtual machines have no such file, but tell the present frequency
  if (FILE* f = fopen("/proc/cpuinfo", "r")) {
    char line[256];
    // Stops at the first processor's line that matches. Failed matches set mhz back to 0, so
    // without one the result is 0.
    while (mhz == 0 && fgets(line, sizeof line, f))
      if (sscanf(line, "cpu MHz : %lf", &mhz) != 1) mhz = 0;
    fclose(f);
  }
  return mhz * 1e-3;
}
