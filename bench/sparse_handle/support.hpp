// The benchmarks' matrices behind handles.
#pragma once

#include <memory>
#include <string>

#include "bench/support/ratio.hpp"
#include "bench/support/sparse.hpp"
#include "orvo/sparse.h"

namespace orvo::bench {

using handle = std::unique_ptr<orvo_sparse, decltype(&orvo_sparse_release)>;

inline void check(int status) {
  if (status == ORVO_SPARSE_OK) return;
  fprintf(stderr, "status %d\n", status);
  exit(1);
}

/// The result of make(&made)
template <class Make>
handle made_by(Make&& make) {
  // Read only after check has passed; on an error status the program ends first.
  orvo_sparse* made;
  check(make(&made));
  return {made, orvo_sparse_release};
}

// The result points into a, which must therefore stay alive and must not grow while the
// description is in use.
inline orvo_sparse_arrays arrays_of(sparse& a) {
  orvo_sparse_arrays arrays{};
  arrays.value_type = ORVO_SPARSE_DOUBLE;
  arrays.format = ORVO_SPARSE_CSR;
  arrays.index_bytes = 4;
  arrays.base = 1;
  arrays.rows = arrays.cols = a.rows;
  arrays.start = a.start.data();
  arrays.index = a.column.data();
  arrays.values = a.value.data();
  return arrays;
}

inline handle wrap(const orvo_sparse_arrays& arrays) {
  return made_by([&](orvo_sparse** made) { return orvo_sparse_wrap(&arrays, made); });
}

/// The diagonal, and in each row the columns that others(row, add) names
template <class Others>
sparse with_diagonal(int32_t rows, Others&& others) {
  sparse a{rows};
  for (int32_t i = 0; i < rows; ++i) {
    // Starts with the diagonal, so it is there whatever others names. Columns out of range are
    // ignored, which lets callers name i - 1 even for row 0.
    std::vector<int32_t> row{i};
    others(i, [&](int64_t j) {
      if (j >= 0 && j < rows) row.push_back(static_cast<int32_t>(j));
    });
    // Ascending and without repeats: others may name a column twice or the diagonal again.
    std::sort(row.begin(), row.end());
    row.erase(std::unique(row.begin(), row.end()), row.end());
    for (const int32_t j : row) a.add(j);
    a.end_row();
  }
  return a;
}

// Repeated draws are merged, so a row has at most each + 1 entries, and can have fewer. The fixed
// seed gives the same matrix each time.
inline sparse random_columns(int32_t rows, int each) {
  std::mt19937 random(1);
  return with_diagonal(rows, [&](int32_t, auto add) {
    for (int k = 0; k < each; ++k) add(random() % rows);
  });
}

}  // namespace orvo::bench
