// Tuning answers of the solves that share out right-hand sides: the crossover is the number of them from which threads
// are used.
#include <limits>

#include "core/lapack/tuning.hpp"

namespace orvo {
namespace {

tuning_answer crossover(const tuning_query& q, double operations) {
  constexpr double worth_threads = 1e5;
  if (q.ispec != ispec::crossover) return std::nullopt;
  return operations >= worth_threads ? 2 : std::numeric_limits<int64_t>::max();
}

/// n1 is the order, n2 the number of diagonals beside the main one, n3 that of the right-hand sides.
tuning_answer band_answer(const tuning_query& q) { return crossover(q, 2.0 * q.n1 * (q.n2 + 1.0) * q.n3); }
const tuning_row gbtrs_row("GBTRS", band_answer);
const tuning_row pbtrs_row("PBTRS", band_answer);
const tuning_row tbtrs_row("TBTRS", band_answer);

/// n1 is the order, n2 the number of right-hand sides. A row takes as long as some 16 operations of a band solve, since
/// it waits for the row before.
tuning_answer tridiagonal_answer(const tuning_query& q) { return crossover(q, 16.0 * q.n1 * q.n2); }
const tuning_row gttrs_row("GTTRS", tridiagonal_answer);
const tuning_row pttrs_row("PTTRS", tridiagonal_answer);
const tuning_row dttrsb_row("DTTRSB", tridiagonal_answer);

/// n1 is the order, n2 the thread count. With fewer right-hand sides than the answer, they are handed out singly.
tuning_answer tptrs_answer(const tuning_query& q) {
  return q.ispec == ispec::crossover ? tuning_answer(q.n2) : std::nullopt;
}
const tuning_row tptrs_row("TPTRS", tptrs_answer);

}  // namespace
}  // namespace orvo
