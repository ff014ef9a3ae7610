// The counts of a factor's rows and columns. Threads take chunks of rows and count the columns each for itself.
#include "direct_solver/symbolic/counts.hpp"

#include "core/serv/work_buffer.hpp"
#include "orvo/pds.h"
#include "orvo/pds_analysis.h"
#include "services/split.hpp"
#include "services/team.hpp"

namespace orvo::pds {
namespace {

template <class I>
void count_factor(const permuted_pattern<I>& a, int64_t* total, I* rowcount, I* colcount, I* status) {
  constexpr int64_t chunk = 100;
  const int64_t n = a.n;
  if (n < 1) return;
  int64_t budget;
  orvo_pds_get_proc_zovuvod(&budget);
  const int64_t threads = std::min(counting_team(n, budget), ceil_div(n, chunk));
  work_buffer<I> counts(threads * n), marks(threads * n);
  *status = counts && marks ? 0 : 1;
  if (*status != 0) return;

  std::atomic<int64_t> next{0}, sum{n};
  run_team(threads, [&](int64_t t, int64_t team) {
    I* const own_counts = &counts[t * n];
    I* const mark = &marks[t * n];
    std::fill_n(own_counts, n, 0);
    std::fill_n(mark, n, 0);
    int64_t own_sum = 0;
    for (int64_t first = next.fetch_add(chunk); first < n; first = next.fetch_add(chunk)) {
      // From the last row on: those are the longest.
      for (int64_t r = n - first; r > std::max<int64_t>(n - first - chunk, 0); --r) {
        rowcount[r - 1] = count_row(a, static_cast<I>(r), mark, own_counts);
        own_sum += rowcount[r - 1];
      }
    }
    sum += own_sum;
    team_barrier(team);

    const range mine = split_even(n, team, t);
    for (int64_t k = mine.first; k < mine.last; ++k) ++colcount[k];
    for (int64_t other = 0; other < team; ++other)
      for (int64_t k = mine.first; k < mine.last; ++k) colcount[k] += counts[other * n + k];
  });
  *total = sum;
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
