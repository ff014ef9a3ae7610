// How many threads the direct solver may use.
#include "orvo/pds.h"
#include "orvo/serv.h"

extern "C" {

int64_t orvo_pds_get_dynamic_zovuvod() { return orvo_serv_get_dynamic(); }

void orvo_pds_get_proc_zovuvod(int64_t* threads) { *threads = orvo_serv_domain_get_max_threads(ORVO_DOMAIN_ZOVUVOD); }
void orvo_pds_get_proc_zovuvod_omp_kvx(int64_t* threads) { orvo_pds_get_proc_zovuvod(threads); }

// Writes four bytes where the 64-bit query writes eight, so the pointer's width decides which of
// the two a caller can use.
void orvo_pds_lp64_get_proc_zovuvod(int32_t* threads) {
  *threads = orvo_serv_domain_get_max_threads(ORVO_DOMAIN_ZOVUVOD);
}
void orvo_pds_lp64_get_proc_zovuvod_omp_kvx(int32_t* threads) { orvo_pds_lp64_get_proc_zovuvod(threads); }

// Multiplies cores by processors, whatever limit the domain has: 2 processors of 8 cores give 16.
int32_t orvo_pds_zovuvod_max_threads() {
  const int32_t cores = orvo_serv_get_ncorespercpu();
  return cores * orvo_serv_get_ncpus();
}
int32_t orvo_pds_lp64_zovuvod_max_threads() { return orvo_pds_zovuvod_max_threads(); }
}
