// Tuning answers of the auxiliary routines
#include "core/lapack/tuning.hpp"

namespace orvo {
namespace {

/// n1 x n2 is the matrix; the crossover is the least number of columns for threads.
tuning_answer laset_answer(const tuning_query& q) {
  constexpr int64_t elements_for_threads = 100'000;
  if (q.ispec == ispec::shares_work) return 1;
  if (q.ispec == ispec::crossover) return q.n1 * q.n2 >= elements_for_threads ? 2 : std::numeric_limits<int64_t>::max();
  return {};
}
const tuning_row laset_row("LASET", laset_answer);

}  // namespace
}  // namespace orvo
