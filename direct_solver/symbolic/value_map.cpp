// Where the entries of one triangle of a matrix go in its supernodal factor. First the whole permuted pattern is made,
// each entry with its position in the matrix; then the part of each row from the diagonal on, which mirrors a column of
// L, is looked up in the row list of its supernode. The arrays' contents count from 1.
#include <algorithm>
#include <cstdlib>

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
/// others.
template <class I>
void fill_sorted(const permuted_triangle<I>& a, const full_pattern<I>& full, I* left_count, int64_t* cursor) {
  const int64_t n = a.n;
  const auto for_each_entry = [&](auto&& visit) {
    for (int64_t u = 0; u < n; ++u)
      for (int64_t p = a.row_ptr[u]; p < a.row_ptr[u + 1] - 1; ++p)
        visit(a.iperm[u], a.iperm[a.col_idx[p] - 1], static_cast<I>(p + 1));
  };
  const auto append = [&](int64_t row, int64_t column, I source) {
    const int64_t place = cursor[row]++;
    full.index[place] = static_cast<I>(column + 1);
    full.source[place] = source;
  };

  std::fill_n(left_count, n, 0);
  std::fill_n(full.start + 1, n, 1);
  for_each_entry([&](I i, I j, I) {
    ++full.start[i];
    ++full.start[j];
    ++left_count[std::max(i, j) - 1];
  });
  for (int64_t k = 0; k < n; ++k) {
    full.start[k + 1] += full.start[k];
    cursor[k] = full.start[k] - 1;
  }
  for_each_entry(
      [&](I i, I j, I position) { append(std::max(i, j) - 1, std::min(i, j) - 1, i > j ? -position : position); });

  for (int64_t k = 0; k < n; ++k) {
    const int64_t first = full.start[k] - 1;
    append(k, k, a.row_ptr[a.perm[k] - 1]);
    for (int64_t p = first; p < first + left_count[k]; ++p) append(full.index[p] - 1, k, -full.source[p]);
  }
  for (int64_t k = 0; k < n; ++k) cursor[k] = full.start[k] - 1;
  for (int64_t k = 0; k < n; ++k)
    for (int64_t p = full.start[k] + left_count[k]; p < full.start[k + 1] - 1; ++p)
      append(full.index[p] - 1, k, -full.source[p]);
}

template <class I>
void map_values(const permuted_triangle<I>& a, const supernodes<I>& super, const full_pattern<I>& full,
                const value_map<I>& map, I* work_a, int64_t* work_b) {
  full.start[0] = 1;
  map.start[0] = 1;
  if (a.n < 1) return;
  I* const left_count = work_a;
  fill_sorted(a, full, left_count, work_b);

  int64_t* const place_in_list = work_b;
  I mapped = 0;
  for (int64_t s = 0; s < super.count; ++s) {
    const I* const rows = super.rows + super.rows_start[s] - 1;
    const int64_t height = super.rows_start[s + 1] - super.rows_start[s];
    for (int64_t t = 0; t < height; ++t) place_in_list[rows[t] - 1] = t;

    int64_t column_start = super.col_val_start[super.first_col[s] - 1];
    for (int64_t c = super.first_col[s] - 1; c < super.first_col[s + 1] - 1; ++c) {
      for (int64_t p = full.start[c] - 1 + left_count[c]; p < full.start[c + 1] - 1; ++p) {
        const int64_t row = full.index[p] - 1;
        const int64_t target = column_start + place_in_list[row];
        map.source[mapped] = std::abs(full.source[p]);
        map.target[mapped] = full.source[p] < 0 ? -target : target;
        if (map.row) map.row[mapped] = a.perm[row];
        ++mapped;
      }
      map.start[c + 1] = mapped + 1;
      column_start += height;
    }
  }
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
