// The scatter: solutions from the factor's order back into the caller's.
#include "direct_solver/solve/transfer.hpp"
#include "orvo/pds_solve.h"
#include "services/team.hpp"

namespace orvo::pds {
namespace {

/// One column into b. Each thread of a team takes its share of the rows.
template <class T, class I>
void scatter_column(const row_transfer<real_of<T>, I> transfer, const T* x, T* b, int64_t thread, int64_t team) {
  const range rows = transfer.share(thread, team);
  transfer.with_scaling([&](auto rescaled) {
    for (int64_t i = rows.first; i < rows.last; ++i) {
      const int64_t row = transfer.callers_row(i);
      b[row] = rescaled(x[i], row);
    }
  });
}

/// One column in place: permuted into `work`, and scaled on the way back
template <class T, class I>
void scatter_in_place(const row_transfer<real_of<T>, I> transfer, T* x, T* work, int64_t thread, int64_t team) {
  const range rows = transfer.share(thread, team);
  for (int64_t i = rows.first; i < rows.last; ++i) work[transfer.callers_row(i)] = x[i];
  team_barrier(team);
  // When all rows move, they come back in their own order.
  const bool all_rows = transfer.rows.first == 0;
  transfer.with_scaling([&](auto rescaled) {
    for (int64_t i = rows.first; i < rows.last; ++i) {
      const int64_t row = all_rows ? i : transfer.callers_row(i);
      x[row] = rescaled(work[row], row);
    }
  });
}

}  // namespace

template <class T, class I>
void orvo_pds_psol_bwscat(const transfer_arguments<real_of<T>, I>& arguments, transfer_split split, int64_t threads,
                          int64_t nrhs, int64_t result_in_b, T* x, T* b, T* work) {
  if (nrhs < 1 || (result_in_b != 0 && result_in_b != 1)) return;
  const row_transfer transfer(arguments, arguments.transpose_mode > 0, arguments.scale_divide != 0);
  const int64_t n = arguments.n;
  const bool by_rows = split == transfer_split::by_rows;
  run_team(by_rows ? threads : std::min(threads, nrhs), [&](int64_t thread, int64_t team) {
    const range columns = by_rows ? range{0, nrhs} : split_remainder_first(nrhs, team, thread);
    const int64_t member = by_rows ? thread : 0, sharing = by_rows ? team : 1;
    for (int64_t j = columns.first; j < columns.last; ++j) {
      if (result_in_b == 1) {
        scatter_column(transfer, x + j * n, b + j * n, member, sharing);
      } else {
        if (j > columns.first) team_barrier(sharing);  // the column before has left `work`
        scatter_in_place(transfer, x + j * n, by_rows ? work : work + thread * n, member, sharing);
      }
    }
  });
}

#define INSTANTIATE(T, I)                                                                                        \
  template void orvo_pds_psol_bwscat(const transfer_arguments<real_of<T>, I>&, transfer_split, int64_t, int64_t, \
                                     int64_t, T*, T*, T*);
ORVO_PDS_FOR_EACH_TYPE(INSTANTIATE)

}  // namespace orvo::pds

using namespace orvo::pds;

#define SCATTER(split, T, I)                                                                                           \
  orvo_pds_psol_bwscat<T, I>({*n, *mtype, perm, perm_q, scale, *scale_on, *scale_divide, *first_row, *transpose_mode}, \
                             transfer_split::split, *nthreads, *nrhs, *result_in_b, x, b, work)
#define EXPORT_OF(name, T, R, I)                               \
  extern "C" void name(ORVO_PDS_SCATTER_PARAMETERS(T, R, I)) { \
    *nthreads = std::min({*thread_cap, *nrhs, *nthreads});     \
    SCATTER(by_columns, T, I);                                 \
  }                                                            \
  extern "C" void name##_zep(ORVO_PDS_SCATTER_PARAMETERS(T, R, I)) { SCATTER(by_rows, T, I); }
#define EXPORT(copy, R, C, I)                              \
  EXPORT_OF(orvo_pds_##copy##psol_bwscat_zovuvod, R, R, I) \
  EXPORT_OF(orvo_pds_##copy##c_psol_bwscat_zovuvod, C, R, I)
ORVO_PDS_FOR_EACH_COPY(EXPORT)
