// Tuning answer of the reduction to tridiagonal form by way of a band
#include "core/lapack/tuning.hpp"

namespace orvo {
namespace {

/// The block size is the number of the band's off-diagonals.
tuning_answer syrdb_answer(const tuning_query& q) {
  if (q.ispec != ispec::block_size) return std::nullopt;
  return 64;
}
const tuning_row syrdb_row("SYRDB", syrdb_answer);

}  // namespace
}  // namespace orvo
