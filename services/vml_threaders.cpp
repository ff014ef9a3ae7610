// Vector math on threads: one contiguous part of the vectors for each, all with the error handling of the caller
#include <omp.h>

#include <algorithm>
#include <atomic>
#include <string>

#include "core/serv/made_once.hpp"
#include "core/serv/services.hpp"
#include "orvo/serv.h"
#include "orvo/threaders.h"
#include "platform/system.hpp"
#include "services/split.hpp"
#include "services/team.hpp"

namespace {

/// What the kernels keep per thread. These functions belong to the module that holds the kernels.
struct kernel_services {
  void* (*GetErrorCallBack)();
  void (*SetErrorCallBack)(void* callback);
  int32_t (*GetMode)();
  void (*SetMode)(int32_t mode);
  void (*SetInterfInputVectorPointer)(const void* vector);
  int32_t (*GetErrStatus)();
  int32_t (*SetErrStatus)(int32_t status);
};

template <class Function>
void find(Function& function, void* module, const std::string& name) {
  function = reinterpret_cast<Function>(orvo::platform::GetProcAddress(module, ("orvo_vml_kernel_" + name).c_str()));
  if (function) return;
  constexpr int missing_function = 759;  // in the catalogue of messages
  orvo_serv_print(1, missing_function, 1, ("_vml" + name).c_str());
  orvo_serv_exit(2);
}

kernel_services orvo_vml_bind_kernel_services(void* module) {
  if (!module) orvo_serv_exit(2);
  kernel_services bound;
#define FIND(name) find(bound.name, module, #name)
  FIND(GetErrorCallBack);
  FIND(SetErrorCallBack);
  FIND(GetMode);
  FIND(SetMode);
  FIND(SetInterfInputVectorPointer);
  FIND(GetErrStatus);
  FIND(SetErrStatus);
#undef FIND
  return bound;
}

/// The first call that needs them binds the services, for all kernels of the process.
const kernel_services& bound_services(void* module) {
  static const kernel_services services = orvo_vml_bind_kernel_services(module);
  return services;
}

/// Threads that a unit of cost is worth. A further thread pays from 9000 units on when it has a processor of its own,
/// 60000 on another core and 500000 on a core that it shares; the machine's mixture of the three gives the mean.
float threads_per_cost() {
  const int32_t logical = orvo_serv_get_nlogicalcores(), cpus = orvo_serv_get_ncpus();
  const int32_t cores_per_cpu = orvo_serv_get_ncorespercpu();
  if (logical == 1) return 0;
  const int32_t threads_per_core = logical / (cpus * cores_per_cpu), logical_per_cpu = logical / cpus;
  const auto share = [=](double others) { return static_cast<float>(others / (logical - 1)); };
  return 2 / (9000 * share(double{1} * logical_per_cpu * (cpus - 1)) +
              60000 * share(double{1} * (cores_per_cpu - 1) * threads_per_core) + 500000 * share(threads_per_core - 1));
}

/// Vectors begin at the part, scalars are the same for all.
template <class T>
T* at(T* vector, int64_t first) {
  return vector + first;
}
template <class T>
T at(T scalar, int64_t) {
  return scalar;
}

template <class Vector, class... Others>
int32_t orvo_vml_serv_threader(int32_t (*kernel)(int32_t, Vector, Others...), int32_t n, float cost, void* module,
                               std::type_identity_t<Vector> a, std::type_identity_t<Others>... others) {
  if (n < 100) return kernel(n, a, others...);
  int32_t threads = orvo::thread_budget(ORVO_DOMAIN_VML);
  if (threads > 1 && orvo_serv_get_dynamic()) orvo_vml_serv_GetMinN(&threads, n, cost);
  if (threads <= 1) return kernel(n, a, others...);

  const kernel_services& services = bound_services(module);
  void* const callback = services.GetErrorCallBack();
  const int32_t mode = services.GetMode();
  std::atomic<int32_t> status{0};
  orvo::run_team(threads, [&](int64_t thread, int64_t team) {
    services.SetErrorCallBack(callback);
    services.SetMode(mode);
    services.SetInterfInputVectorPointer(a);
    services.SetErrStatus(0);
    const orvo::range part = orvo::split_remainder_first(n, team, thread);
    if (part.empty()) return;
    kernel(static_cast<int32_t>(part.size()), at(a, part.first), at(others, part.first)...);
    if (const int32_t own = services.GetErrStatus()) status.store(own, std::memory_order_relaxed);
  });
  services.SetInterfInputVectorPointer(nullptr);
  return services.SetErrStatus(status);
}

}  // namespace

int32_t orvo_vml_serv_GetMinN(int32_t* threads, int32_t n, float cost) {
  const float factor = orvo::made_once<threads_per_cost>();
  const float worth = cost * static_cast<float>(n) * factor;
  if (worth < static_cast<float>(*threads)) *threads = static_cast<int32_t>(std::max(1.0f, worth));
  return *threads;
}

int32_t orvo_vml_serv_openmp_get_num_procs() { return omp_get_num_procs(); }

#define ARGUMENTS_1I_1O a, r
#define ARGUMENTS_2I_1O a, b, r
#define ARGUMENTS_1I_2O a, r1, r2
#define ARGUMENTS_1I_SCALAR_1O a, s, r
#define ARGUMENTS_2I_4SCALARS_1O a, b, s1, s2, s3, s4, r
#define EXPORT(name, shape, A, R)                                                                      \
  int32_t orvo_vml_serv_threader_##name(int32_t (*kernel)(int32_t, ORVO_VML_##shape(A, R)), int32_t n, \
                                        ORVO_VML_##shape(A, R), float cost, void* module) {            \
    return orvo_vml_serv_threader(kernel, n, cost, module, ARGUMENTS_##shape);                         \
  }
ORVO_FOR_EACH_VML_THREADER(EXPORT)
