// The gather: right-hand sides from the caller's order into the factor's.
#include "direct_solver/solve/transfer.hpp"
#include "orvo/pds_solve.h"
#include "services/team.hpp"

namespace orvo::pds {
namespace {

template <class T, class I>
void gather_rows(const row_transfer<real_of<T>, I> transfer, range rows, const T* b, T* x) {
  transfer.with_scaling([&](auto rescaled) {
    for (int64_t i = rows.first; i < rows.last; ++i) {
      const int64_t row = transfer.callers_row(i);
      x[i] = rescaled(b[row], row);
    }
  });
}

}  // namespace

template <class T, class I>
void orvo_pds_psol_fwgath(const transfer_arguments<real_of<T>, I>& arguments, transfer_split split, int64_t threads,
                          int64_t nrhs, const T* b, T* x) {
  if (nrhs < 1) return;
  // For a general matrix the gather always multiplies.
  const row_transfer transfer(arguments, arguments.transpose_mode == 0,
                              arguments.scale_divide != 0 && !arguments.general());
  const bool by_rows = split == transfer_split::by_rows;
  run_team(by_rows ? threads : std::min(threads, nrhs), [&](int64_t thread, int64_t team) {
    const range rows = by_rows ? transfer.share(thread, team) : transfer.rows;
    const range columns = by_rows ? range{0, nrhs} : split_remainder_first(nrhs, team, thread);
    for (int64_t j = columns.first; j < columns.last; ++j)
      gather_rows(transfer, rows, b + j * arguments.n, x + j * arguments.n);
  });
}

#define INSTANTIATE(T, I)                                                                                        \
  template void orvo_pds_psol_fwgath(const transfer_arguments<real_of<T>, I>&, transfer_split, int64_t, int64_t, \
                                     const T*, T*);
ORVO_PDS_FOR_EACH_TYPE(INSTANTIATE)

}  // namespace orvo::pds

using namespace orvo::pds;

#define EXPORT_OF(name, split, T, R, I)                                                           \
  extern "C" void name(ORVO_PDS_GATHER_PARAMETERS(T, R, I)) {                                     \
    orvo_pds_psol_fwgath<T, I>(                                                                   \
        {*n, *mtype, perm, perm_q, scale, *scale_on, *scale_divide, *first_row, *transpose_mode}, \
        transfer_split::split, *nthreads, *nrhs, b, x);                                           \
  }
#define EXPORT(copy, R, C, I)                                            \
  EXPORT_OF(orvo_pds_##copy##psol_fwgath_zovuvod, by_columns, R, R, I)   \
  EXPORT_OF(orvo_pds_##copy##psol_fwgath_zovuvod_zep, by_rows, R, R, I)  \
  EXPORT_OF(orvo_pds_##copy##c_psol_fwgath_zovuvod, by_columns, C, R, I) \
  EXPORT_OF(orvo_pds_##copy##c_psol_fwgath_zovuvod_zep, by_rows, C, R, I)
ORVO_PDS_FOR_EACH_COPY(EXPORT)
