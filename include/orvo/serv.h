/* Thread services: how many threads a call may use, and what the machine has.
 *
 * A budget is, first found first taken: the calling thread's own setting; 1 inside a parallel region under dynamic
 * mode; the domain's setting, the global setting, what the OpenMP runtime would take. Dynamic mode (on unless switched
 * off) lowers the last three to the machine's cores. Under an MPI launcher it lowers the last one, unless
 * OMP_NUM_THREADS is set, to one thread, or to the process's share of the cores if the launcher tells that MPI allows
 * threads.
 *
 * A call takes at most its budget, and one thread for small work. Under dynamic mode the cores are divided too: other
 * programs and other threads that call the library keep theirs, and busy threads of the process up to half of the rest.
 * In a forked copy of a process that had threads every call runs on one, whatever these functions answer.
 *
 * Read once, at the first query: ORVO_NUM_THREADS, ORVO_DOMAIN_NUM_THREADS, ORVO_DYNAMIC, OMP_NUM_THREADS, ORVO_MPI_PPN
 * and the variables of the MPI launchers. A value set through a function before that wins.
 *
 * ORVO_REPRODUCIBILITY, read once too, is OFF or unset, or AUTO: then equal calls on equal teams give equal bits on one
 * machine. Updates wait for their turn, and what could only be added up in the order of arrival runs on one thread: the
 * direct solver's solves with one right-hand side, and csrmultd with a transposed matrix that isn't square. The only
 * exception are calls that software cards take part in. COMPATIBLE, SSE2, SSSE3, SSE4_1, SSE4_2, AVX, AVX2, AVX512_ZEP
 * and AVX512 do the same and choose the ways of the drivers for that instruction set. */
#ifndef ORVO_SERV_H
#define ORVO_SERV_H

#include "orvo/types.h"

ORVO_BEGIN_DECLS

enum orvo_thread_domain {
  ORVO_DOMAIN_ALL = 0, /* the global setting */
  ORVO_DOMAIN_BLAS = 1,
  ORVO_DOMAIN_FFT = 2,
  ORVO_DOMAIN_VML = 3,
  ORVO_DOMAIN_ZOVUVOD = 4 /* the direct sparse solver: orvo/solver.h, orvo/cluster.h */
};

/* The global thread count; a value below 1 changes nothing. */
ORVO_API void orvo_serv_set_num_threads(int32_t n);
/* The calling thread's own count, 0 to have none; returns the former one. */
ORVO_API int32_t orvo_serv_set_num_threads_local(int32_t n);
/* A domain's count, 0 to have none; returns 1, or 0 for a negative count or an unknown domain. */
ORVO_API int32_t orvo_serv_domain_set_num_threads(int32_t n, int32_t domain);
ORVO_API void orvo_serv_set_dynamic(int32_t flag);
ORVO_API int32_t orvo_serv_get_max_threads(void);
ORVO_API int32_t orvo_serv_domain_get_max_threads(int32_t domain);
ORVO_API int32_t orvo_serv_get_dynamic(void);

/* The same functions under further names */
ORVO_API void orvo_serv_orvo_set_num_threads(int32_t n);
ORVO_API int32_t orvo_serv_orvo_set_num_threads_local(int32_t n);
ORVO_API int32_t orvo_serv_orvo_domain_set_num_threads(int32_t n, int32_t domain);
ORVO_API void orvo_serv_orvo_set_dynamic(int32_t flag);
ORVO_API int32_t orvo_serv_orvo_get_max_threads(void);
ORVO_API int32_t orvo_serv_orvo_domain_get_max_threads(int32_t domain);
ORVO_API int32_t orvo_serv_orvo_get_dynamic(void);
ORVO_API int32_t orvo_pds_lp64_get_dynamic_zovuvod(void); /* orvo_serv_get_dynamic */

/* Whether the caller runs inside an active parallel region */
ORVO_API int32_t orvo_serv_omp_in_parallel(void);
/* MPI ranks on this node, -1 when no launcher tells */
ORVO_API int32_t orvo_serv_mpi_get_ppn(void);
/* The identifier of this threading layer: 0 */
ORVO_API int32_t orvo_serv_get_thread_layer(void);

/* Processors (NUMA nodes), cores per processor, whether cores run several threads, logical processors */
ORVO_API int32_t orvo_serv_get_ncpus(void);
ORVO_API int32_t orvo_serv_get_ncorespercpu(void);
ORVO_API int32_t orvo_serv_get_ht(void);
ORVO_API int32_t orvo_serv_get_nlogicalcores(void);

/* Prints one line about a call of a library function: its text, the seconds that it took and the thread settings; before
 * the first one a line about the library and the machine. `interface_code`: 1 lp64, 2 ilp64, 0 not told. */
ORVO_API int32_t orvo_serv_print_verbose_info(int32_t interface_code, const char* call, double seconds);

/* Releases an array that a sparse routine has allocated for its caller. */
ORVO_API void orvo_serv_free(void* array);

ORVO_END_DECLS

#endif
