// One matrix on rank 0 from the pieces of all ranks.
//
//   pieces that don't overlap   ------------------------------------------+
//   every rank has all rows     sum_copies:     one row block a rank  ----+--> gathered on rank 0
//   any other overlap           merge_overlap:  one row block a rank  ----+
#pragma once

#include "cluster_solver/io/piece.hpp"
#include "core/cluster/part_table.hpp"

namespace orvo::cluster {

/// Consecutive rows of a matrix in compressed form
template <class T, class I>
struct row_block {
  range rows = {0, 0};
  int64_t start_base = 0, column_base = 0;
  const I* starts = nullptr;  // not read if there are no rows
  const I* columns = nullptr;
  const T* values = nullptr;

  /// Where the entries of some of its rows lie, from 0
  range entries_of(range some) const {
    if (some.empty()) return {0, 0};
    return {starts[some.first - rows.first] - start_base, starts[some.last - rows.first] - start_base};
  }
};

template <class T, class I>
struct row_storage {
  work_buffer<I> starts, columns;
  work_buffer<T> values;

  row_storage() = default;
  row_storage(int64_t rows, int64_t entries, int64_t width)
      : starts(rows + 1), columns(entries), values(entries * width) {}
  explicit operator bool() const { return starts && columns && values; }
};

/// One call, as one rank sees it
template <class T, class I>
struct assembly {
  communicator comm;
  int64_t n;
  int64_t width;          // values of an entry; 0 if none are wanted
  row_block<T, I> mine;   // this rank's piece; afterwards its block of the sum
  row_storage<T, I> sum;  // where that block lies
  I* error;
};

/// Both replace every rank's piece by its block of the sum, and are false on all ranks after a failure.
template <class T, class I>
bool sum_copies(assembly<T, I>& call);
template <class T, class I>
bool merge_overlap(assembly<T, I>& call);

}  // namespace orvo::cluster
