// The values of a matrix on their way into the factor:
//
//   a --complete_rows--> full_values --by position, and to the ranks that need them--> g_values --place--> L and U
#pragma once

#include "cluster_solver/rank_factor.hpp"
#include "cluster_solver/transposed_block.hpp"
#include "services/budget.hpp"

namespace orvo::cluster {

/// The whole rows of this rank's block, and the lengths of all rows; by the caller's numbers
template <class T, class I>
struct whole_rows {
  const T* values;
  const I* starts;  // n + 1
  I first;

  int64_t length(I row) const { return starts[row + 1] - starts[row]; }
  const T* begin(I row) const { return values + (starts[row] - starts[first]); }
};

/// Of an upper triangle, row i is column i above the diagonal and then the stored row; nothing is conjugated yet.
template <class T, class I>
whole_rows<T, I> complete_rows(const structure<I>& s, const communicator& comm, int64_t threads) {
  const T* const a = static_cast<const T*>(s.a);
  if (s.full_rows) return {a, s.full_ptr, s.first};

  T* const by_columns = static_cast<T*>(s.t_values);
  transpose_block(s, threads, by_columns, [&](I, I k) { return a[k]; });
  T* const rows = static_cast<T*>(s.full_values);
  I* const next = s.counters;
  for (I i = 0; i < s.nloc; ++i) next[i] = s.full_ptr[s.first + i] - s.full_ptr[s.first];
  collect_columns(s, comm, threads, by_columns, static_cast<T*>(s.recv_values),
                  [&](int64_t i, const T* first, const T* last, bool own) {
                    if (own) --last;  // the diagonal ends the column, and comes with the row
                    T* end = std::copy(first, last, rows + next[i]);
                    if (own) end = std::copy(a + s.ia[i], a + s.ia[i + 1], end);
                    next[i] = static_cast<I>(end - rows);
                  });
  return {rows, s.full_ptr, s.first};
}

/// Allocates storage for the pieces `stored`, and notes where the levels of the rank's row of the map begin.
template <class T, class I>
bool allocate_factor(structure<I>& s, int64_t rank, const rank_pieces& stored) {
  const rank_pieces mine = rank_pieces::of(structure_of(s), s.full_rows, s.panel_bounds, s.num_levels, rank, 0);
  s.l_size = stored.size().l;
  s.u_size = s.full_rows ? stored.size().u : 1;
  if (orvo_cpds_f_alloc_data(s, allocation::factor, sizeof(T)) != 0) return false;
  if (!renew(s.l_level_offsets, s.num_levels) || !renew(s.u_level_offsets, s.num_levels)) return false;
  s.l_level0 = mine.starts[1].l;
  s.u_level0 = mine.starts[1].u;
  for (int64_t level = 0; level < s.num_levels; ++level) {
    s.l_level_offsets[level] = mine.starts[level + 1].l - s.l_level0;
    s.u_level_offsets[level] = mine.starts[level + 1].u - s.u_level0;
  }
  return true;
}

/// Clears the stored pieces and puts the values of g_values in. One thread does both to a column.
template <class T, class I>
void place_values(const structure<I>& s, const rank_pieces& stored, int64_t threads) {
  const pds::factor_structure<I> f = structure_of(s);
  const T* const given = static_cast<const T*>(s.g_values);
  const bool hermitian = s.mtype != 3 && s.mtype != 6 && s.mtype != 13;
  const auto fill = [&](T* column, int64_t c, const int64_t* starts, const I* map, const int64_t* dst, const I* src) {
    std::fill_n(column, starts[c + 1] - starts[c], T(0));
    for (I k = map[c]; k < map[c + 1]; ++k) {
      const T value = given[std::abs(src[k])];
      column[dst[k] - (starts[c] - 1)] = src[k] < 0 && hermitian ? conjugate(value) : value;
    }
  };
  for (int64_t level = 0; level < stored.levels; ++level) {
    const range columns = columns_in(f, stored.pieces[level]);
    share_loop(threads, columns, [&](int64_t c) {
      T* const l = static_cast<T*>(s.l_values) + stored.starts[level].l;
      fill(l + (s.xlnz[c] - s.xlnz[columns.first]), c, s.xlnz, s.l_map_ptr, s.l_map_dst, s.l_map_src);
      if (!s.full_rows) return;
      T* const u = static_cast<T*>(s.u_values) + stored.starts[level].u;
      fill(u + (s.xunz[c] - s.xunz[columns.first]), c, s.xunz, s.u_map_ptr, s.u_map_dst, s.u_map_src);
    });
  }
}

/// The team of the phases that follow
template <class I>
void take_thread_budget(structure<I>& s) {
  s.num_threads = static_cast<I>(std::clamp<int64_t>(s.n, 1, thread_budget()));
}

}  // namespace orvo::cluster
