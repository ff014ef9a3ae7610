// The graph of a pattern: each row's neighbours, without the row itself. The arrays' contents count from 1.
#include <algorithm>

#include "direct_solver/shared_loop.hpp"
#include "orvo/pds_analysis.h"

namespace orvo::pds {
namespace {

template <class I>
struct pattern {
  int64_t n;
  const I* row_ptr;
  const I* col_idx;
};

/// Each row loses exactly its diagonal entry, so all know their place at once.
template <class I>
void from_whole_pattern(pattern<I> a, int64_t threads, I* adj_ptr, I* adj_idx) {
  shared_loop(a.n, threads, [&](int64_t i) {
    adj_ptr[i] = static_cast<I>(a.row_ptr[i] - i);
    std::remove_copy(a.col_idx + (a.row_ptr[i] - 1), a.col_idx + (a.row_ptr[i + 1] - 1), adj_idx + (adj_ptr[i] - 1),
                     i + 1);
  });
  adj_ptr[a.n] = static_cast<I>(a.row_ptr[a.n] - a.n);
}

/// counts[j] += the entries of these rows in column j, off the diagonal
template <class I>
void count_mirrored(pattern<I> a, range rows, I* counts) {
  for (int64_t i = rows.first; i < rows.last; ++i)
    for (int64_t p = a.row_ptr[i]; p < a.row_ptr[i + 1] - 1; ++p) ++counts[a.col_idx[p] - 1];
}

template <class I>
void find_starts(pattern<I> a, I* adj_ptr) {
  std::fill_n(adj_ptr, a.n + 1, 0);
  count_mirrored(a, {0, a.n}, adj_ptr + 1);
  adj_ptr[0] = 1;
  for (int64_t i = 0; i < a.n; ++i) adj_ptr[i + 1] += adj_ptr[i] + (a.row_ptr[i + 1] - a.row_ptr[i] - 1);
}

/// Appends each entry of these rows to both of its lists.
template <class I>
void append(pattern<I> a, range rows, I* cursors, I* adj_idx) {
  for (int64_t i = rows.first; i < rows.last; ++i) {
    for (int64_t p = a.row_ptr[i]; p < a.row_ptr[i + 1] - 1; ++p) {
      const I j = a.col_idx[p];
      adj_idx[cursors[i]++ - 1] = j;
      adj_idx[cursors[j - 1]++ - 1] = static_cast<I>(i + 1);
    }
  }
}

template <class I>
void from_triangle(pattern<I> a, I* adj_ptr, I* adj_idx) {
  find_starts(a, adj_ptr);
  append(a, {0, a.n}, adj_ptr, adj_idx);
  // Each cursor has reached the start of the next list.
  std::copy_backward(adj_ptr, adj_ptr + a.n, adj_ptr + a.n + 1);
  adj_ptr[0] = 1;
}

/// Two blocks of rows at once. The second block's cursors start behind what the first one will append.
template <class I>
void from_upper_triangle(pattern<I> a, int64_t threads, I* adj_ptr, I* adj_idx, I* work) {
  const int64_t n = a.n;
  const int64_t border = std::max<int64_t>(static_cast<int64_t>(0.48f * static_cast<float>(n)) - 1, 0);
  const range blocks[2] = {{0, border}, {border, n}};
  I* const cursors[2] = {work, work + n + 1};
  find_starts(a, adj_ptr);
  for (I* some : cursors) std::copy_n(adj_ptr, n + 1, some);
  count_mirrored(a, blocks[0], cursors[1]);
  shared_loop(2, std::min<int64_t>(threads, 2), [&](int64_t b) { append(a, blocks[b], cursors[b], adj_idx); });
}

template <class I>
void make_adjacency(pattern<I> a, bool one_triangle, bool sequential, int64_t threads, I* adj_ptr, I* adj_idx,
                    I* work) {
  if (!one_triangle)
    from_whole_pattern(a, threads, adj_ptr, adj_idx);
  else if (sequential)
    from_triangle(a, adj_ptr, adj_idx);
  else
    from_upper_triangle(a, threads, adj_ptr, adj_idx, work);
}

}  // namespace

#define EXPORT(copy, I)                                                                                          \
  extern "C" ORVO_API void orvo_pds_##copy##ladj_mod_zovuvod(                                                    \
      const I* n, const void*, const void*, const I* nthreads, const I* sequential, const I* row_ptr,            \
      const I* col_idx, const void*, I* adj_ptr, I* adj_idx, I* work, const I* one_triangle) {                   \
    make_adjacency<I>({*n, row_ptr, col_idx}, *one_triangle == 1, *sequential != 0, *nthreads, adj_ptr, adj_idx, \
                      work);                                                                                     \
  }
ORVO_PDS_FOR_EACH_INDEX(EXPORT)

}  // namespace orvo::pds
