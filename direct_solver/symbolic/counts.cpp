// The counts of a factor's rows and columns.
#include "direct_solver/symbolic/counts.hpp"

#include "orvo/pds.h"
#include "orvo/pds_analysis.h"

namespace orvo::pds {
namespace {

// For n below 1 it returns with total, the counts and status untouched. Without memory only status
// is written, as 1. colcount is added to, so plain counts need zeros in it on entry.
template <class I>
void count_factor(const permuted_pattern<I>& a, int64_t* total, I* rowcount, I* colcount, I* status) {
  const int64_t n = a.n;
  if (n < 1) return;
  int64_t budget;
  orvo_pds_get_proc_zovuvod(&budget);
  // A large n shrinks the team: with 10,000,000 rows at 8 bytes each, a budget of 16 is halved to
  // 4.
  const row_counter<I> counter(n, counting_team(n, budget));
  *status = counter ? 0 : 1;
  // total and colcount include the diagonal, rowcount does not.
  if (counter) *total = counter.count(a, rowcount, colcount, [](int64_t) { return true; });
}

}  // namespace

#define EXPORT(copy, I)                                                                                               \
  extern "C" ORVO_API void orvo_pds_##copy##lnnt_zovuvod(                                                             \
      const I* n, const I* row_ptr, const I* col_idx, const I* perm, const I* iperm, const I* parent, int64_t* total, \
      I* rowcount, I* colcount, const void*, I* status) {                                                             \
    count_factor<I>({*n, row_ptr, col_idx, perm, iperm, parent}, total, rowcount, colcount, status);                  \
  }
ORVO_PDS_FOR_EACH_INDEX(EXPORT)

}  // namespace orvo::pds
