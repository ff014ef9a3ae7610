// In-place transposition of a square matrix by a kernel of the caller's
#include "blas/transpose/plan.hpp"
#include "orvo/serv.h"
#include "orvo/trans.h"
#include "services/team.hpp"

using namespace orvo;

// Returns 1 if the kernel ran and 0 if the matrix was left untouched.
template <class T>
static int32_t orvo_trans_imatcopy_square_t_par(uint64_t n, T* a, uint64_t lda,
                                                void (*kernel)(uint64_t, T*, uint64_t, int32_t, int32_t)) {
  constexpr uint64_t line = 64 / sizeof(T);
  // With base, order and leading dimension all whole cache lines, each block of line x line
  // elements starts on a cache line boundary.
  if (reinterpret_cast<uintptr_t>(a) % 64 != 0 || n % line != 0 || lda % line != 0) return 0;
  int32_t done = 0;
  run_team(thread_budget(ORVO_DOMAIN_ALL, microseconds_to_copy(n * n * sizeof(T))), [&](int64_t t, int64_t team) {
    // All threads see the same numbers, so either all run the kernel or none does. For doubles, n
    // = 24 is 3 lines: a team of 3 works, a team of 2 leaves.
    if (team < 2 || n / line % team != 0) return;
    kernel(n, a, lda, static_cast<int32_t>(t), static_cast<int32_t>(team));
    if (t == 0) done = 1;
  });
  return done;
}

#define EXPORT_SQUARE_T(p, T)                                                                                    \
  int32_t orvo_trans_orvo_##p##imatcopy_square_t_par(uint64_t n, T* a, uint64_t lda,                             \
                                                     void (*kernel)(uint64_t, T*, uint64_t, int32_t, int32_t)) { \
    return orvo_trans_imatcopy_square_t_par(n, a, lda, kernel);                                                  \
  }
ORVO_FOR_EACH_PRECISION(EXPORT_SQUARE_T)
