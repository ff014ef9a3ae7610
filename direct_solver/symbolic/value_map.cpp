// Where the entries of one triangle of a matrix go in its supernodal factor. First the whole permuted pattern is made,
// each entry with its position in the matrix; then the part of each row from the diagonal on, which mirrors a column of
// L, is looked up in the row list of its supernode. The arrays' contents count from 1.
#include <algorithm>
#include <cstdlib>
#include <numeric>

#include "direct_solver/shared_loop.hpp"
#include "orvo/pds.h"
#include "orvo/pds_analysis.h"

namespace orvo::pds {
namespace {

template <class I>
struct permuted_triangle {
  int64_t n;
  const I* row_ptr;
  const I* col_idx;
  const I* perm;
  const I* iperm;
};

/// A source is negative where the entry stands in the row that holds it in the matrix, off the diagonal.
template <class I>
struct full_pattern {
  int64_t* start;
  I* index;
  I* source;
};

template <class I>
struct supernodes {
  int64_t count;
  const I* first_col;
  const int64_t* rows_start;
  const I* rows;
  const int64_t* col_val_start;
};

template <class I>
struct value_map {
  I* start;
  I* source;
  int64_t* target;
  I* row;  // may be null
};

/// Leaves every row sorted without comparing: each row first gets its columns up to the diagonal, in any order.
/// Mirrored row after row, these give the columns beyond the diagonal in ascending order, and those mirrored again the
/// others. Every thread reads all entries, and appends to its own rows.
template <class I>
void fill_sorted(const permuted_triangle<I>& a, const full_pattern<I>& full, I* left_count, int64_t* cursor,
                 int64_t threads) {
  const int64_t n = a.n;
  run_team(threads, [&](int64_t t, int64_t team) {
    const range mine = split_even(n, team, t);
    const auto for_each_entry = [&](auto&& visit) {
      for (int64_t u = 0; u < n; ++u)
        for (int64_t p = a.row_ptr[u]; p < a.row_ptr[u + 1] - 1; ++p)
          visit(int64_t{a.iperm[u]} - 1, int64_t{a.iperm[a.col_idx[p] - 1]} - 1, static_cast<I>(p + 1));
    };
    const auto append = [&](int64_t row, int64_t column, I source) {
      if (!mine.holds(row)) return;
      const int64_t place = cursor[row]++;
      full.index[place] = static_cast<I>(column + 1);
      full.source[place] = source;
    };
    const auto to_starts = [&](int64_t k) { cursor[k] = full.start[k] - 1; };

    for (int64_t k = mine.first; k < mine.last; ++k) {
      left_count[k] = 0;
      full.start[k + 1] = 1;
    }
    for_each_entry([&](int64_t i, int64_t j, I) {
      if (mine.holds(i)) ++full.start[i + 1];
      if (mine.holds(j)) ++full.start[j + 1];
      if (const int64_t row = std::max(i, j); mine.holds(row)) ++left_count[row];
    });
    team_barrier(team);
    if (t == 0) std::partial_sum(full.start, full.start + n + 1, full.start);
    team_barrier(team);
    for (int64_t k = mine.first; k < mine.last; ++k) to_starts(k);
    for_each_entry([&](int64_t i, int64_t j, I position) {
      append(std::max(i, j), std::min(i, j), i > j ? -position : position);
    });
    team_barrier(team);

    for (int64_t k = 0; k < n; ++k) {
      const int64_t first = full.start[k] - 1;
      append(k, k, a.row_ptr[a.perm[k] - 1]);
      for (int64_t p = first; p < first + left_count[k]; ++p) append(full.index[p] - 1, k, -full.source[p]);
    }
    team_barrier(team);
    for (int64_t k = mine.first; k < mine.last; ++k) to_starts(k);
    for (int64_t k = 0; k < n; ++k)
      for (int64_t p = full.start[k] + left_count[k]; p < full.start[k + 1] - 1; ++p)
        append(full.index[p] - 1, k, -full.source[p]);
  });
}

template <class I>
void map_values(const permuted_triangle<I>& a, const supernodes<I>& super, const full_pattern<I>& full,
                const value_map<I>& map, I* work_a, int64_t* work_b) {
  constexpr int64_t least_rows = 10'000;  // for a thread
  full.start[0] = 1;
  map.start[0] = 1;
  if (a.n < 1) return;
  int64_t budget;
  orvo_pds_get_proc_zovuvod(&budget);
  const int64_t threads = std::clamp<int64_t>(a.n / least_rows, 1, budget);
  I* const left_count = work_a;
  fill_sorted(a, full, left_count, work_b, threads);

  for (int64_t c = 0; c < a.n; ++c)
    map.start[c + 1] = static_cast<I>(map.start[c] + full.start[c + 1] - full.start[c] - left_count[c]);
  shared_loop(super.count, threads, [&](int64_t s) {
    const I* const rows = super.rows + super.rows_start[s] - 1;
    const I* const end = super.rows + super.rows_start[s + 1] - 1;
    int64_t column_start = super.col_val_start[super.first_col[s] - 1];
    for (int64_t c = super.first_col[s] - 1; c < super.first_col[s + 1] - 1; ++c) {
      const I* place = rows;
      int64_t mapped = map.start[c] - 1;
      for (int64_t p = full.start[c] - 1 + left_count[c]; p < full.start[c + 1] - 1; ++p, ++mapped) {
        place = std::lower_bound(place, end, full.index[p]);
        const int64_t target = column_start + (place - rows);
        map.source[mapped] = std::abs(full.source[p]);
        map.target[mapped] = full.source[p] < 0 ? -target : target;
        if (map.row) map.row[mapped] = a.perm[full.index[p] - 1];
      }
      column_start += end - rows;
    }
  });
}

}  // namespace

#define EXPORT(copy, I)                                                                                                \
  extern "C" ORVO_API void orvo_pds_##copy##invs_perm_mod_zovuvod(                                                     \
      const I* n, const I* row_ptr, const I* col_idx, const I* perm, const I* iperm, const I* nsuper,                  \
      const I* super_col, const void*, const int64_t* super_row_ptr, const I* super_rows,                              \
      const int64_t* col_val_start, I* map_src, int64_t* full_ptr, I* full_idx, I* full_src, I* work_a,                \
      int64_t* work_b, void*, I* map_ptr, int64_t* map_dst, I* map_row, const I* want_map_row) {                       \
    map_values<I>({*n, row_ptr, col_idx, perm, iperm}, {*nsuper, super_col, super_row_ptr, super_rows, col_val_start}, \
                  {full_ptr, full_idx, full_src}, {map_ptr, map_src, map_dst, *want_map_row ? map_row : nullptr},      \
                  work_a, work_b);                                                                                     \
  }
ORVO_PDS_FOR_EACH_INDEX(EXPORT)

}  // namespace orvo::pds
