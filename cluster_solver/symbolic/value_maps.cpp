// Where in the factor each value of the matrix belongs. The values are those of g_values: whole rows, by position.
#include <span>

#include "cluster_solver/steps.hpp"

namespace orvo::cluster {
namespace {

/// The place of a row in the list of the supernode that holds a column, all from 0
template <class I>
int64_t place_in_list(const structure<I>& s, I row, I column) {
  const I k = s.snode[column] - 1;
  const I* list = s.lindx + s.xlindx[k] - 1;
  return std::lower_bound(list, list + (s.xlindx[k + 1] - s.xlindx[k]), row + 1) - list;
}

// The matrix is symmetric, so column i of L is read off row i. In g_values that has its diagonal between the entries
// that the caller has left of it, which are already those of a column, and the others, which a Hermitian matrix
// conjugates.
template <class I>
int32_t orvo_cpds_matrix2factor_omp(structure<I>& s) {
  const auto row_of = [&](int64_t i) {
    return std::span<const I>(s.perm_offd_col + s.perm_offd_ptr[i], s.perm_offd_col + s.perm_offd_ptr[i + 1]);
  };
  share_loop(s.num_threads, {0, s.n}, [&](int64_t i) {
    s.l_map_ptr[i + 1] = static_cast<I>(1 + std::ranges::count_if(row_of(i), [&](I old) { return s.iperm[old] >= i; }));
  });
  lengths_to_starts(s.l_map_ptr, s.n);

  share_loop(s.num_threads, {0, s.n}, [&](int64_t column) {
    const I i = static_cast<I>(column), diagonal = s.l_map_ptr[i];
    s.l_map_dst[diagonal] = s.xlnz[i] - s.xsuper[s.snode[i] - 1] + i;
    s.l_map_src[diagonal] = s.perm_offd_ptr[i] + i;
    for (I k = s.perm_offd_ptr[i], next = diagonal + 1; k < s.perm_offd_ptr[i + 1]; ++k) {
      const bool left = s.perm_offd_col[k] < s.perm[i];
      if (left) ++s.l_map_src[diagonal];
      const I row = s.iperm[s.perm_offd_col[k]];
      if (row < i) continue;
      s.l_map_dst[next] = s.xlnz[i] - 1 + place_in_list(s, row, i);
      s.l_map_src[next++] = left ? i + k : -(i + k + 1);
    }
  });
  return 0;
}

/// Calls to_l(row, column, k) for the entries in some columns that belong to L, which has the whole diagonal blocks,
/// and to_u(row, column, k) for the other entries in the rows of these numbers; rows ascending.
template <class I, class ToL, class ToU>
void for_each_entry(const structure<I>& s, range mine, ToL&& to_l, ToU&& to_u) {
  for (I i = 0; i < s.n; ++i) {
    const I last_of_block = s.xsuper[s.snode[i]] - 2;
    if (last_of_block < mine.first) continue;
    for (I k = s.perm_ptr[i]; k < s.perm_ptr[i + 1]; ++k) {
      const I c = s.iperm[s.perm_col[k]];
      if (c <= last_of_block && mine.holds(c)) to_l(i, c, k);
      if (c > last_of_block && mine.holds(i)) to_u(i, c, k);
    }
  }
}

// Every thread reads all rows, and writes only its own columns of L and rows of U.
template <class I>
int32_t orvo_cpds_matrix2factor_nonsym_omp(structure<I>& s) {
  const work_buffer<I> l_next(s.n), u_next(s.n);
  if (!l_next || !u_next) return status_no_memory;
  std::fill_n(s.l_map_ptr, int64_t{s.n} + 1, 0);
  std::fill_n(s.u_map_ptr, int64_t{s.n} + 1, 0);
  run_team(s.num_threads, [&](int64_t t, int64_t team) {
    const range mine = split_even(s.n, team, t);
    for_each_entry(
        s, mine, [&](I, I c, I) { ++s.l_map_ptr[c + 1]; }, [&](I i, I, I) { ++s.u_map_ptr[i + 1]; });
    team_barrier(team);
    if (t == 0) {
      lengths_to_starts(s.l_map_ptr, s.n);
      lengths_to_starts(s.u_map_ptr, s.n);
      std::copy_n(s.l_map_ptr, s.n, l_next.data());
      std::copy_n(s.u_map_ptr, s.n, u_next.data());
    }
    team_barrier(team);

    const auto to_l = [&](I i, I c, I k) {
      s.l_map_dst[l_next[c]] = s.xlnz[c] - 1 + place_in_list(s, i, c);
      s.l_map_src[l_next[c]++] = k;
    };
    const auto to_u = [&](I i, I c, I k) {
      const I width = s.xsuper[s.snode[i]] - s.xsuper[s.snode[i] - 1];
      s.u_map_dst[u_next[i]] = s.xunz[i] - 1 + place_in_list(s, c, i) - width;
      s.u_map_src[u_next[i]++] = k;
    };
    for_each_entry(s, mine, to_l, to_u);
  });
  return 0;
}

}  // namespace

#define EXPORT(infix, R, C, I)                       \
  ORVO_CPDS_EXPORT_STEP(infix, matrix2factor_omp, I) \
  ORVO_CPDS_EXPORT_STEP(infix, matrix2factor_nonsym_omp, I)
ORVO_PDS_FOR_EACH_COPY(EXPORT)

}  // namespace orvo::cluster
