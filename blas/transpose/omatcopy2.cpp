// B = alpha op(A), out of place
#include "core/transpose/omatcopy2.hpp"
#include "blas/transpose/plan.hpp"
#include "core/serv/services.hpp"
#include "orvo/serv.h"
#include "orvo/trans.h"
#include "services/team.hpp"

using namespace orvo;

// Each thread picks its own piece of A from the sizes alone and runs the sequential routine on it,
// so the threads exchange nothing.
template <class T>
static void orvo_trans_omatcopy2_par(char ordering, char trans, int64_t rows, int64_t cols, T alpha, const T* a,
                                     int64_t lda, int64_t stridea, T* b, int64_t ldb, int64_t strideb) {
  const bool by_rows = upper(ordering) == 'R', transposed = upper(trans) == 'T' || upper(trans) == 'C';
  // An unknown letter here or in trans returns before any thread starts, and B stays as it was.
  if (!by_rows && upper(ordering) != 'C') return;
  if (!transposed && upper(trans) != 'N' && upper(trans) != 'R') return;

  // With ld 10 and stride 2, element (3, 4) lies at 38 by rows and at 46 by columns.
  const auto offset = [by_rows](int64_t i, int64_t j, int64_t ld, int64_t stride) {
    return by_rows ? i * ld + j * stride : i * stride + j * ld;
  };
  const int32_t processor = orvo_serv_cpu_detect();
  run_team(thread_budget(ORVO_DOMAIN_ALL, microseconds_to_copy(rows * cols * sizeof(T))), [&](int64_t t, int64_t team) {
    // Starts as the whole matrix, so a split by lines narrows one side and keeps the other whole.
    matrix_piece own{{0, rows}, {0, cols}};
    if (tiles_evenly(processor, rows, cols, team))
      own = orvo_trans_par_tile2d(rows, cols, team, t);
    else if (by_rows != transposed)  // whole lines of B
      own.rows = orvo_trans_par_split1d(rows, team, t);
    else
      own.cols = orvo_trans_par_split1d(cols, team, t);
    // A team larger than the number of lines leaves some threads without work: 3 rows over 4
    // threads give 0 1 1 1.
    if (own.rows.empty() || own.cols.empty()) return;
    const int64_t i = own.rows.first, j = own.cols.first;
    // The piece at (i, j) of A lands at (j, i) of B when transposed, hence the swapped indices for
    // B alone.
    orvo_trans_omatcopy2_seq(ordering, trans, own.rows.size(), own.cols.size(), alpha, a + offset(i, j, lda, stridea),
                             lda, stridea, b + (transposed ? offset(j, i, ldb, strideb) : offset(i, j, ldb, strideb)),
                             ldb, strideb);
  });
}

#define EXPORT_OMATCOPY2(p, T)                                                                              \
  void orvo_trans_orvo_##p##omatcopy2_par(char ordering, char trans, uint64_t rows, uint64_t cols, T alpha, \
                                          const T* a, uint64_t lda, uint64_t stridea, T* b, uint64_t ldb,   \
                                          uint64_t strideb) {                                               \
    orvo_trans_omatcopy2_par<T>(ordering, trans, rows, cols, alpha, a, lda, stridea, b, ldb, strideb);      \
  }
ORVO_FOR_EACH_PRECISION(EXPORT_OMATCOPY2)
