// The deflation of a merge. The calling thread goes through the eigenvalues; the team moves the eigenvectors.
#include "lapack/auxiliary/auxiliary.hpp"
#include "lapack/divide_conquer/merge.hpp"

namespace orvo {
namespace {

/// Copies the columns that indx lists into q2, and their eigenvalues to `values`. The deflated ones then go back to the
/// end of q and d. Returns the number of the others.
template <class R>
int64_t pack_columns(const merge_problem<R>& merge, const int64_t* counts, R* values, int64_t threads) {
  const packed_vectors<R> packed(merge.n, merge.n1, counts, merge.q2);
  // The entries of indx count from 1, hence the - 1. Only to.rows rows from first_row on are
  // copied, so the zero half of a column is passed over.
  const auto gather = [&](range places, int64_t first_row, matrix_view<R> to, int64_t thread, int64_t team) {
    const range mine = split_remainder_first(places.size(), team, thread);
    for (int64_t j = mine.first; j < mine.last; ++j)
      std::copy_n(merge.q.at(first_row, merge.indx[places.first + j] - 1), to.rows, to.at(0, j));
  };
  // Each thread takes its share of all three groups and writes columns of its own in q2, while q
  // is only read. No barrier is needed between the groups.
  lapack_region(threads, [&](int64_t thread, int64_t team) {
    gather(packed.with_upper, 0, packed.upper, thread, team);
    gather(packed.with_lower, merge.n1, packed.lower, thread, team);
    gather(packed.deflated, 0, packed.finished, thread, team);
  });
  // The values take the same order as the columns in q2. They must be read before the copy into d
  // below overwrites its end.
  for (int64_t j = 0; j < merge.n; ++j) values[j] = merge.d[merge.indx[j] - 1];

  const int64_t k = packed.deflated.first;
  // This waits for the end of the region: the columns of q from k on may be sources for any thread
  // until then.
  orvo_lapack_lacpy('A', merge.n, merge.n - k, packed.finished.data, merge.n, merge.q.at(0, k), merge.q.ld);
  std::copy(values + k, values + merge.n, merge.d + k);
  return k;
}

template <class R>
int64_t checked_laed2(int64_t* k, const merge_problem<R>& merge) {
  if (merge.n < 0) return refuse<R>("LAED2", 2);
  if (merge.q.ld < std::max<int64_t>(1, merge.n)) return refuse<R>("LAED2", 6);
  // n1 must lie between 1 and n / 2, or be 0 where n / 2 is 0: for n = 5 it may be 1 or 2, for n =
  // 1 only 0.
  if (merge.n1 < std::min<int64_t>(1, merge.n / 2) || merge.n1 > merge.n / 2) return refuse<R>("LAED2", 3);
  *k = orvo_lapack_laed2(merge, lapack_budget());
  return 0;
}

}  // namespace

template <class R>
int64_t orvo_lapack_laed2(const merge_problem<R>& merge, int64_t threads) {
  if (threads == 1 || merge.n <= largest_sequential_deflation<R>) return orvo_lapack_xlaed2(merge);
  const R tolerance = merge.prepare();
  if (merge.is_negligible(tolerance)) {
    // With the first three groups empty all n columns count as deflated, so k is 0 and no secular
    // equation is left to solve.
    const int64_t all_deflated[] = {0, 0, 0, merge.n};
    return pack_columns(merge, all_deflated, merge.dlamda, threads);
  }
  merge.deflate(tolerance);
  // The eigenvalues pass through z here, whose contents are lost; dlamda is left as deflate set
  // it.
  return pack_columns(merge, merge.coltyp, merge.z, threads);
}

#define INSTANTIATE(p, R) template int64_t orvo_lapack_laed2(const merge_problem<R>&, int64_t);
ORVO_FOR_EACH_REAL(INSTANTIATE)

}  // namespace orvo

#define EXPORT(p, R)                                                                                               \
  void orvo_lapack_##p##laed2(int64_t* k, const int64_t* n, const int64_t* n1, R* d, R* q, const int64_t* ldq,     \
                              int64_t* indxq, R* rho, R* z, R* dlamda, R* w, R* q2, int64_t* indx, int64_t* indxc, \
                              int64_t* indxp, int64_t* coltyp, int64_t* info) {                                    \
    *info = orvo::checked_laed2<R>(                                                                                \
        k, {*n, *n1, d, {q, *n, *n, *ldq}, indxq, rho, z, dlamda, w, q2, indx, indxc, indxp, coltyp});             \
  }
ORVO_FOR_EACH_REAL(EXPORT)
