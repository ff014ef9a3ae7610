// The entries in the rows and columns of a factor, counted by all ranks. Rank 0 has the pattern and gets the result.
// The rows are dealt out in blocks of 100, round and round, as the later ones take longer.
#include "core/cluster/communicator.hpp"
#include "core/cluster/structure.hpp"
#include "direct_solver/symbolic/counts.hpp"
#include "orvo/cpds.h"
#include "orvo/pds.h"

namespace orvo::cluster {
namespace {

/// The arrays of one rank; rank 0's inputs are only read.
template <class I>
struct counting {
  int64_t n;
  I *starts, *columns, *perm, *inverse, *parent;
  I *row_counts, *column_counts;
};

/// Counts, and leaves the sums on rank 0. Returns the entries of L there, or status_no_memory on all ranks.
template <class I>
int64_t count_together(const communicator& comm, counting<I> mine, bool has_memory) {
  const int64_t n = mine.n;
  if (comm.agree(!has_memory)) return status_no_memory;
  comm.bcast(mine.inverse, n);
  comm.bcast(mine.parent, n);
  comm.bcast(mine.perm, n);
  comm.bcast(mine.starts, n + 1);
  const int64_t entries = mine.starts[n] - 1;
  work_buffer<I> columns;
  if (comm.rank() != 0) {
    columns = work_buffer<I>(entries);
    mine.columns = columns.data();
  }

  // With little memory fewer threads will do.
  int64_t budget;
  orvo_pds_get_proc_zovuvod(&budget);
  pds::row_counter<I> counter(n, pds::counting_team(n, budget, 2 * sizeof(I)));
  while (!counter && counter.threads > 1) counter = pds::row_counter<I>(n, counter.threads / 2);
  if (comm.agree(!counter || (comm.rank() != 0 && !columns))) return status_no_memory;
  comm.bcast(mine.columns, entries);

  constexpr int64_t block = 100;
  std::fill_n(mine.row_counts, n, 0);
  std::fill_n(mine.column_counts, n, 0);
  const pds::permuted_pattern<I> pattern{n, mine.starts, mine.columns, mine.perm, mine.inverse, mine.parent};
  int64_t total = counter.count(pattern, mine.row_counts, mine.column_counts,
                                [&](int64_t row) { return row / block % comm.size() == comm.rank(); });
  comm.reduce(mine.column_counts, mine.column_counts, n);
  comm.reduce(mine.row_counts, mine.row_counts, n);
  comm.reduce(&total, &total, 1);
  return total;
}

template <class I>
void orvo_pds_lnnt_czovuvod(const communicator& comm, const counting<I>& all, int64_t* nnz_factor, I* error) {
  *nnz_factor = 0;
  if (all.n < 1) return;
  const int64_t total = count_together(comm, all, true);
  if (total == status_no_memory)
    *error = status_no_memory;
  else
    *nnz_factor = total;
}

template <class I>
void orvo_pds_lnnt_czovuvod_slave(const communicator& comm, int64_t n) {
  if (n < 1) return;
  const work_buffer<I> starts(n + 1), perm(n), inverse(n), parent(n), row_counts(n), column_counts(n);
  count_together<I>(
      comm,
      {n, starts.data(), nullptr, perm.data(), inverse.data(), parent.data(), row_counts.data(), column_counts.data()},
      starts && perm && inverse && parent && row_counts && column_counts);
}

}  // namespace

#define EXPORT(infix, I)                                                                                               \
  extern "C" ORVO_API void orvo_pds_##infix##lnnt_czovuvod(                                                            \
      const I* n, const I* ia, const I* ja, const I* perm, const I* invp, const I* parent, int64_t* nnz_factor,        \
      I* row_nnz, I* col_nnz, const void*, I* error, const int32_t* comm) {                                            \
    orvo_pds_lnnt_czovuvod<I>(communicator::from_number(*comm),                                                        \
                              {*n, const_cast<I*>(ia), const_cast<I*>(ja), const_cast<I*>(perm), const_cast<I*>(invp), \
                               const_cast<I*>(parent), row_nnz, col_nnz},                                              \
                              nnz_factor, error);                                                                      \
  }                                                                                                                    \
  extern "C" ORVO_API void orvo_pds_##infix##lnnt_czovuvod_slave(const I* n, const int32_t* comm) {                    \
    orvo_pds_lnnt_czovuvod_slave<I>(communicator::from_number(*comm), *n);                                             \
  }
ORVO_PDS_FOR_EACH_INDEX(EXPORT)

}  // namespace orvo::cluster
