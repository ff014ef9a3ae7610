// The graph of A + A^T without its diagonal, spread over the ranks as the rows of A are. Every list ascends.
//
//   upper triangle   list i = column i above the diagonal, then row i right of it
//   whole rows       list i = the union of column i and row i
#include "cluster_solver/transposed_block.hpp"
#include "services/budget.hpp"

namespace orvo::cluster {
namespace {

template <class I>
void share_row_ranges(structure<I>& s, const communicator& comm) {
  s.ranges[2 * comm.rank()] = s.first;
  s.ranges[2 * comm.rank() + 1] = s.last;
  comm.share(s.ranges, [](int r) { return 2 * r; });
  for (int r = 0; r < comm.size(); ++r) s.vtxdist[r + 1] = static_cast<I>(rows_of_rank(s, r).size());
  lengths_to_starts(s.vtxdist, comm.size());
}

/// t_colptr and t_row
template <class I>
void transpose_pattern(structure<I>& s) {
  std::fill_n(s.t_colptr, int64_t{s.n} + 1, 0);
  for (I k = 0; k < s.ia[s.nloc]; ++k) ++s.t_colptr[s.ja[k] + 1];
  lengths_to_starts(s.t_colptr, s.n);
  transpose_block(s, s.num_threads, s.t_row, [](I row, I) { return row; });
}

/// srccount, and the starts of the lists: of the columns, and for an upper triangle of the rows behind them
template <class I>
void count_lists(structure<I>& s, const communicator& comm) {
  I* const length = s.offd_ptr_local + 1;
  std::fill_n(s.srccount, int64_t{comm.size()} * s.nloc, 0);
  for (I i = 0; i < s.nloc; ++i) length[i] = s.full_rows ? -1 : s.ia[i + 1] - s.ia[i] - 2;  // less the diagonals

  const auto send = [&](int target) {
    const range columns = rows_of_rank(s, target);
    comm.send(s.t_colptr + columns.first, columns.size() + 1, target, tag::counts);
  };
  const auto receive = [&](int source) {
    const I* starts = source == comm.rank() ? s.t_colptr + s.first : s.count_buf;
    if (source != comm.rank()) comm.recv(s.count_buf, s.nloc + 1, source, tag::counts);
    I* const counts = s.srccount + int64_t{source} * s.nloc;
    for (I i = 0; i < s.nloc; ++i) {
      counts[i] = starts[i + 1] - starts[i];
      length[i] += counts[i];
    }
  };
  in_ordered_passes(s, comm, send, receive);
  lengths_to_starts(s.offd_ptr_local, s.nloc);
  s.offd_len_local = s.offd_ptr_local[s.nloc];
}

template <class I>
void fill_lists(structure<I>& s, const communicator& comm) {
  I* const next = s.counters;
  std::copy_n(s.offd_ptr_local, s.nloc, next);
  const auto append = [&](int64_t i, const I* first, const I* last) {
    const I* end = std::remove_copy(first, last, s.offd_col_local + next[i], s.first + i);
    next[i] = static_cast<I>(end - s.offd_col_local);
  };
  collect_columns(s, comm, s.num_threads, s.t_row, s.index_buf,
                  [&](int64_t i, const I* first, const I* last, bool own) {
                    append(i, first, last);
                    if (own && !s.full_rows) append(i, s.ja + s.ia[i], s.ja + s.ia[i + 1]);
                  });
}

/// Calls visit(j) for the union of list i and row i without its diagonal, ascending.
template <class I, class Visit>
void for_each_in_union(const structure<I>& s, int64_t i, Visit&& visit) {
  const I *list = s.offd_col_local + s.offd_ptr_local[i], *const end = s.offd_col_local + s.offd_ptr_local[i + 1];
  for (I k = s.ia[i]; k < s.ia[i + 1]; ++k) {
    while (list < end && *list < s.ja[k]) visit(*list++);
    if (list < end && *list == s.ja[k]) ++list;
    if (s.ja[k] != s.first + i) visit(s.ja[k]);
  }
  while (list < end) visit(*list++);
}

/// Replaces the lists of A^T by those of A + A^T; without memory they stay.
template <class I>
bool merge_with_rows(structure<I>& s) {
  const int64_t threads = thread_budget();
  auto starts = work_buffer<I>::zeroed(int64_t{s.nloc} + 1);
  if (!starts) return false;
  share_loop(threads, {0, s.nloc}, [&](int64_t i) { for_each_in_union(s, i, [&](I) { ++starts[i + 1]; }); });
  lengths_to_starts(starts.data(), s.nloc);
  work_buffer<I> lists(starts[s.nloc]);
  if (!lists) return false;
  share_loop(threads, {0, s.nloc}, [&](int64_t i) {
    I* next = &lists[starts[i]];
    for_each_in_union(s, i, [&](I j) { *next++ = j; });
  });
  orvo_serv_free(std::exchange(s.offd_ptr_local, starts.release()));
  orvo_serv_free(std::exchange(s.offd_col_local, lists.release()));
  return true;
}

/// From the starts of this rank's rows to those of all n
template <class I>
void share_starts(const structure<I>& s, const communicator& comm, const I* own, I* all) {
  for (I i = 0; i < s.nloc; ++i) all[s.first + i + 1] = own[i + 1] - own[i];
  comm.share(all + 1, [&](int r) { return s.vtxdist[r]; });
  lengths_to_starts(all, s.n);
}

template <class I>
int32_t orvo_cpds_create_pattern_for_metis_omp(structure<I>& s) {
  const communicator comm(s.comm);
  share_row_ranges(s, comm);
  transpose_pattern(s);
  count_lists(s, comm);
  if (comm.agree(orvo_cpds_f_alloc_data(s, allocation::adjacency) != 0)) return status_no_memory;
  fill_lists(s, comm);
  if (s.full_rows && comm.agree(!merge_with_rows(s))) return status_no_memory;

  share_starts(s, comm, s.offd_ptr_local, s.offd_ptr);
  if (s.full_rows)
    share_starts(s, comm, s.ia, s.full_ptr);
  else
    for (int64_t j = 0; j <= s.n; ++j) s.full_ptr[j] = static_cast<I>(s.offd_ptr[j] + j);
  return 0;
}

}  // namespace

#define EXPORT(infix, R, C, I) ORVO_CPDS_EXPORT_STEP(infix, create_pattern_for_metis_omp, I)
ORVO_PDS_FOR_EACH_COPY(EXPORT)

}  // namespace orvo::cluster
