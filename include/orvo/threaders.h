/* Threaders: domains that keep their algorithms to themselves borrow a team of threads here. Each function takes a
 * callback and runs it on the threads of one team, whose size follows the thread settings (orvo/serv.h). It must
 * return: an exception, longjmp or pthread_exit may end the process. */
#ifndef ORVO_THREADERS_H
#define ORVO_THREADERS_H

#include "orvo/types.h"

ORVO_BEGIN_DECLS

/* ---- neural networks and convolutions: one call on each thread */

typedef void (*orvo_dnn_team_fn)(int32_t thread, int32_t threads, void* context);

typedef struct orvo_dnn_ttl {
  /* The budget at the first call; 0 once the settings give another one, and do_parallel then uses one thread. */
  int32_t (*get_num_threads)(void);
  void (*do_parallel)(orvo_dnn_team_fn fn, void* context);
  void (*barrier)(void); /* of the team that do_parallel runs */
} orvo_dnn_ttl;

ORVO_API const orvo_dnn_ttl* orvo_dnn_getTtl_F32(void);
ORVO_API const orvo_dnn_ttl* orvo_dnn_getTtl_F64(void);
ORVO_API void orvo_conv_do_parallel(orvo_dnn_team_fn fn, void* context);

/* ---- statistics (vsl) and data fitting (df): loops over n items, by at most max_threads threads (below 1: no limit)
 */

typedef void (*orvo_loop_fn)(int64_t item, int64_t thread, int64_t threads, void* context);
typedef void (*orvo_ordered_fn)(void* a1, void* a2, void* a3, void* a4);

/* for: each thread takes one contiguous block of the items.
 * for_ordered: the same; an item's callback may call the ordered threader once, and these calls run in the items'
 * order. sections: one call on each thread, its number in the place of the item. */
#define ORVO_DECLARE_LOOP_THREADERS(domain)                                                                        \
  ORVO_API void orvo_##domain##_serv_threader_for(int64_t n, int64_t max_threads, void* context, orvo_loop_fn fn); \
  ORVO_API void orvo_##domain##_serv_threader_for_ordered(int64_t n, int64_t max_threads, void* context,           \
                                                          orvo_loop_fn fn);                                        \
  ORVO_API void orvo_##domain##_serv_threader_sections(int64_t max_threads, void* context, orvo_loop_fn fn);       \
  ORVO_API void orvo_##domain##_serv_threader_ordered(void* a1, void* a2, void* a3, void* a4, orvo_ordered_fn fn); \
  ORVO_API int64_t orvo_##domain##_serv_threader_get_num_threads_limit(void);
ORVO_DECLARE_LOOP_THREADERS(vsl)
ORVO_DECLARE_LOOP_THREADERS(df)
#undef ORVO_DECLARE_LOOP_THREADERS

/* ---- vector math: a kernel on the parts of its vectors
 *
 *   int32_t orvo_vml_serv_threader_s_2i_1o(kernel, n, a, b, r, cost, module)
 *
 * calls kernel(m, a + i, b + i, r + i) on each thread and returns the error status of the whole. `cost` is what one
 * element costs, and keeps small calls on few threads. Kernels keep their error callback, mode and status per thread;
 * `module` is the loaded module (dlopen) with the functions orvo_vml_kernel_GetMode and so on that carry them over. */

// The arguments of each shape of kernel; A is the type of the inputs, R that of the results.
#define ORVO_VML_1I_1O(A, R) const A *a, R *r
#define ORVO_VML_2I_1O(A, R) const A *a, const A *b, R *r
#define ORVO_VML_1I_2O(A, R) const A *a, R *r1, R *r2
#define ORVO_VML_1I_SCALAR_1O(A, R) const A *a, A s, R *r
#define ORVO_VML_2I_4SCALARS_1O(A, R) const A *a, const A *b, A s1, A s2, A s3, A s4, R *r

// X(name, shape, A, R)
#define ORVO_FOR_EACH_VML_THREADER(X)                           \
  X(s_1i_1o, 1I_1O, float, float)                               \
  X(d_1i_1o, 1I_1O, double, double)                             \
  X(c_1i_1o, 1I_1O, orvo_complex8, orvo_complex8)               \
  X(z_1i_1o, 1I_1O, orvo_complex16, orvo_complex16)             \
  X(c_1i_s_1o, 1I_1O, orvo_complex8, float)                     \
  X(z_1i_d_1o, 1I_1O, orvo_complex16, double)                   \
  X(s_1i_c_1o, 1I_1O, float, orvo_complex8)                     \
  X(d_1i_z_1o, 1I_1O, double, orvo_complex16)                   \
  X(s_2i_1o, 2I_1O, float, float)                               \
  X(d_2i_1o, 2I_1O, double, double)                             \
  X(c_2i_1o, 2I_1O, orvo_complex8, orvo_complex8)               \
  X(z_2i_1o, 2I_1O, orvo_complex16, orvo_complex16)             \
  X(s_1i_2o, 1I_2O, float, float)                               \
  X(d_1i_2o, 1I_2O, double, double)                             \
  X(c_1i_2o, 1I_2O, orvo_complex8, orvo_complex8)               \
  X(z_1i_2o, 1I_2O, orvo_complex16, orvo_complex16)             \
  X(s_cs_2i_s_1o, 1I_SCALAR_1O, float, float)                   \
  X(d_cd_2i_d_1o, 1I_SCALAR_1O, double, double)                 \
  X(c_cc_2i_c_1o, 1I_SCALAR_1O, orvo_complex8, orvo_complex8)   \
  X(z_cz_2i_z_1o, 1I_SCALAR_1O, orvo_complex16, orvo_complex16) \
  X(s_6i_1o, 2I_4SCALARS_1O, float, float)                      \
  X(d_6i_1o, 2I_4SCALARS_1O, double, double)

#define ORVO_DECLARE(name, shape, A, R)                                                                           \
  ORVO_API int32_t orvo_vml_serv_threader_##name(int32_t (*kernel)(int32_t m, ORVO_VML_##shape(A, R)), int32_t n, \
                                                 ORVO_VML_##shape(A, R), float cost, void* module);
ORVO_FOR_EACH_VML_THREADER(ORVO_DECLARE)
#undef ORVO_DECLARE

/* Lowers *threads to what n elements of this cost are worth, and returns it. */
ORVO_API int32_t orvo_vml_serv_GetMinN(int32_t* threads, int32_t n, float cost);
ORVO_API int32_t orvo_vml_serv_openmp_get_num_procs(void);

ORVO_END_DECLS

#endif
