// liborvo_metis.so: all that touches METIS. The core opens it so that METIS finds its own functions and this library's
// before those of the program.
#include <metis.h>

#include <algorithm>
#include <cmath>
#include <limits>
#include <new>
#include <vector>

#include "core/direct_solver/ordering/adapter.hpp"

#define EXPORTED extern "C" __attribute__((visibility("default")))

// METIS draws its random numbers from the C library. Threads would fight for the lock of rand(), order differently in
// every run, and reseed the program's sequence. Here it finds these two instead, and each thread has its own generator.
static thread_local uint64_t random_state;

EXPORTED void srand(unsigned seed) noexcept { random_state = seed; }

EXPORTED int rand() noexcept {
  random_state = random_state * 6364136223846793005u + 1442695040888963407u;  // Knuth's MMIX generator
  return static_cast<int>(random_state >> 33);
}

// A METIS that was built with GKRAND has a generator of its own, whose state all threads share. It finds these instead.
EXPORTED void gk_randinit(uint64_t seed) { srand(static_cast<unsigned>(seed)); }
EXPORTED uint32_t gk_randint32() { return static_cast<uint32_t>(rand()); }
EXPORTED uint64_t gk_randint64() {
  const uint64_t upper = gk_randint32();
  return upper << 32 | gk_randint32();
}

/// Returns METIS's status. `Index` is its integer; where that has 64 bits, METIS gets copies.
template <class Index>
static int separate(const orvo::pds::separator_task& task, Index* options) {
  Index n = task.n, separator_weight = 0;
  if constexpr (sizeof(Index) == sizeof(int32_t)) {
    return METIS_ComputeVertexSeparator(&n, task.xadj, task.adjncy, task.weights, options, &separator_weight,
                                        task.side);
  } else {
    try {
      std::vector<Index> xadj(task.xadj, task.xadj + n + 1), adjncy(task.adjncy, task.adjncy + xadj[n]);
      std::vector<Index> weights(task.weights, task.weights + n), side(n);
      const int status = METIS_ComputeVertexSeparator(&n, xadj.data(), adjncy.data(), weights.data(), options,
                                                      &separator_weight, side.data());
      std::copy(side.begin(), side.end(), task.side);
      return status;
    } catch (const std::bad_alloc&) {
      return METIS_ERROR_MEMORY;
    }
  }
}

EXPORTED orvo::pds::ordering_status orvo_metis_adapter(const orvo::pds::separator_task& task) {
  constexpr int64_t most = std::numeric_limits<idx_t>::max();
  idx_t options[METIS_NOPTIONS];
  METIS_SetDefaultOptions(options);
  options[METIS_OPTION_NSEPS] = static_cast<idx_t>(std::clamp<int64_t>(task.tries, 1, most));
  options[METIS_OPTION_UFACTOR] = static_cast<idx_t>(std::max(1L, std::lround((task.balance - 1) * 1000)));
  // 4 passes instead of 10, from a separator instead of a cut through edges: as good, and faster
  options[METIS_OPTION_NITER] = 4;
  options[METIS_OPTION_IPTYPE] = METIS_IPTYPE_NODE;
  if (task.trial > 0) options[METIS_OPTION_SEED] = task.trial;
  const int status = separate(task, options);
  if (status == METIS_OK) return orvo::pds::ordered;
  return status == METIS_ERROR_MEMORY ? orvo::pds::ordering_no_memory : orvo::pds::ordering_failed;
}
