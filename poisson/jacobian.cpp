// The Jacobian by central differences: each thread takes consecutive columns, with a copy of the point of its own.
#include "orvo/jacobian.h"

#include <limits>

#include "core/serv/work_buffer.hpp"
#include "services/split.hpp"
#include "services/team.hpp"

namespace orvo {
namespace {

template <class R>
struct difference {
  // The two trial values of the variable, and the signed distance from behind to ahead.
  R ahead, behind, width;
};

/// Relative to the variable, unless that is about 0
template <class R>
difference<R> difference_at(R v, R eps) {
  // A relative step would shrink to nothing here, and for v = 0 the width would be 0 and its
  // inverse infinite.
  if (std::abs(v) <= eps) return {v + eps, v - eps, eps + eps};
  // With v = 2 and eps = 0.001 this gives 2.002, 1.998 and 0.004. For a negative v all three turn
  // negative, so ahead lies below v, but the quotient keeps its sign.
  return {static_cast<R>(v * (1.0 + eps)), static_cast<R>(v * (1.0 - eps)), static_cast<R>(v * (2.0 * eps))};
}

template <class R, class Function, class... Extra>
int32_t jacobian(Function* f, const int64_t* variables, const int64_t* values, R* fjac, const R* x, const R* step,
                 Extra*... user_data) {
  // Without user_data the fold over the empty pack is false, so only the variant that takes
  // user_data refuses a null one.
  if (!f || !variables || !values || !fjac || !x || !step || (!user_data || ...)) return ORVO_TRS_BAD_ARGUMENT;
  const int64_t n = *variables, m = *values;
  const R eps = *step;
  if (n <= 0 || m <= 0 || eps <= 0) return ORVO_TRS_BAD_ARGUMENT;

  // Each thread's part begins on a cache line.
  const int64_t threads = thread_budget();
  constexpr int64_t line = 64 / sizeof(R);
  // Rounding up adds less than one line, so past this check neither a pitch nor its product with
  // the threads can overflow.
  if (std::max(n, m) > std::numeric_limits<int64_t>::max() / threads - line) return ORVO_TRS_NO_MEMORY;
  const int64_t value_pitch = round_up(m, line), point_pitch = round_up(n, line);
  const work_buffer<R> plus(threads * value_pitch, 64), minus(threads * value_pitch, 64),
      points(threads * point_pitch, 64);
  if (!plus || !minus || !points) return ORVO_TRS_NO_MEMORY;
  // All copies are made before the team starts; from then on each thread changes only its own.
  for (int64_t t = 0; t < threads; ++t) std::copy_n(x, n, &points[t * point_pitch]);

  run_foreign(threads, [&](int64_t thread, int64_t team) {
    R *point = &points[thread * point_pitch], *ahead = &plus[thread * value_pitch],
      *behind = &minus[thread * value_pitch];
    // f gets pointers through which it may write, so it is handed copies: the loop bounds and the
    // other threads don't depend on them.
    int64_t own_m = m, own_n = n;
    const range columns = split_remainder_first(n, team, thread);
    for (int64_t j = columns.first; j < columns.last; ++j) {
      const R v = point[j];
      const difference<R> d = difference_at(v, eps);
      point[j] = d.ahead;
      f(&own_m, &own_n, point, ahead, user_data...);
      point[j] = d.behind;
      f(&own_m, &own_n, point, behind, user_data...);
      // The saved value goes back, not one computed from the step, so that no rounding is left in
      // the point and the next column differs from x in its own variable only.
      point[j] = v;
      const R scale = 1 / d.width;
      // Column after column: with m = 3, value 1 by variable 2 lands at 1 + 3 * 2 = 7. Threads
      // have different j, so they write here without a lock.
      for (int64_t i = 0; i < m; ++i) fjac[i + m * j] = (ahead[i] - behind[i]) * scale;
    }
  });
  return ORVO_TRS_SUCCESS;
}

}  // namespace
}  // namespace orvo

#define EXPORT(p, R)                                                                                               \
  int32_t orvo_trs_##p##jacobi(void (*f)(int64_t*, int64_t*, R*, R*), const int64_t* n, const int64_t* m, R* fjac, \
                               const R* x, const R* eps) {                                                         \
    return orvo::jacobian(f, n, m, fjac, x, eps);                                                                  \
  }                                                                                                                \
  int32_t orvo_trs_##p##jacobix(void (*f)(int64_t*, int64_t*, R*, R*, void*), const int64_t* n, const int64_t* m,  \
                                R* fjac, const R* x, const R* eps, void* user_data) {                              \
    return orvo::jacobian(f, n, m, fjac, x, eps, user_data);                                                       \
  }
ORVO_FOR_EACH_REAL(EXPORT)
