// The pattern of A + A^T: each row of A merged with the same row of its transpose.
#include <algorithm>
#include <numeric>

#include "direct_solver/vbsr/vbsr.hpp"

namespace orvo::pds {
namespace {

/// Every thread reads all rows and fills the lists of its own columns, which leaves them ascending.
template <class I>
void transpose(sorted_rows<I> a, int64_t threads, I* trans_ptr, I* trans_idx, I* next) {
  // Columns count from 1, so the count for column c lands in trans_ptr[c] and leaves slot 0 free
  // for the first position.
  std::fill_n(trans_ptr, a.n + 1, 0);
  std::for_each(a.begin(0), a.begin(a.n), [&](I column) { ++trans_ptr[column]; });
  // With a 1 in front, the running sum turns counts into starts that count from 1: counts 2, 0, 1
  // become 1, 3, 3, 4.
  trans_ptr[0] = 1;
  std::partial_sum(trans_ptr, trans_ptr + a.n + 1, trans_ptr);
  // `next` holds the moving write positions, so that trans_ptr keeps the starts.
  std::copy_n(trans_ptr, a.n, next);
  run_team(threads, [&](int64_t t, int64_t team) {
    // Each column belongs to one thread, so no two threads advance the same element of `next` or
    // write the same slot, and no lock is needed.
    const range mine = split_ceil(a.n, team, t);
    for (int64_t i = 0; i < a.n; ++i)
      for (const I* column = a.begin(i); column < a.end(i); ++column)
        if (mine.holds(*column - 1)) trans_idx[next[*column - 1]++ - 1] = static_cast<I>(i + 1);
  });
}

}  // namespace

// Works in two passes over the rows of A and its transpose: the first counts each merged row, the
// second writes it to its final place. Both rely on ascending columns in each row.
template <class I>
bool prepare_full_pattern(sorted_rows<I> a, int64_t threads, symmetric_pattern<I>& full) {
  const int64_t n = a.n;
  work_buffer<I> trans_ptr(n + 1), trans_idx(a.row_ptr[n] - 1), next(n);
  full.start = work_buffer<int64_t>(n + 1);
  if (!trans_ptr || !trans_idx || !next || !full.start) return false;
  transpose(a, threads, trans_ptr.data(), trans_idx.data(), next.data());
  const sorted_rows<I> b{n, trans_ptr.data(), trans_idx.data()};

  full.start[0] = 0;
  shared_loop(n, threads, [&](int64_t i) {
    // The size of a union: rows {1, 2} and {2, 3} give 2 + 2 - 1 = 3.
    full.start[i + 1] =
        (a.end(i) - a.begin(i)) + (b.end(i) - b.begin(i)) - shared_columns(a.begin(i), a.end(i), b.begin(i), b.end(i));
  });
  // The sizes stand one place late, behind the 0, so the sum makes start[i] the first position of
  // row i and start[n] the total.
  std::partial_sum(&full.start[0], &full.start[n] + 1, &full.start[0]);
  full.columns = work_buffer<I>(full.start[n]);
  if (!full.columns) return false;
  // Rows fill separate stretches, whose lengths were fixed by the first pass, so the threads never
  // overlap.
  shared_loop(n, threads, [&](int64_t i) {
    std::set_union(a.begin(i), a.end(i), b.begin(i), b.end(i), full.columns.data() + full.start[i]);
  });
  return true;
}

// The template is defined in this source file, so the index types that others link against are
// instantiated here.
template bool prepare_full_pattern(sorted_rows<int32_t>, int64_t, symmetric_pattern<int32_t>&);
template bool prepare_full_pattern(sorted_rows<int64_t>, int64_t, symmetric_pattern<int64_t>&);

}  // namespace orvo::pds
