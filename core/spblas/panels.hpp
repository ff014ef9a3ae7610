// In what portions the kernels go through the columns of dense operands: one pass over the matrix serves a panel.
#pragma once

#include <cstddef>

#include "core/range.hpp"

namespace orvo::spblas {

struct panel {
  int width;
  bool neighbours;  // columns next to each other in memory, or a leading dimension apart

  constexpr ptrdiff_t at(int64_t row, int column, ptrdiff_t ld) const {
    return neighbours ? row * ld + column : row + column * ld;
  }
};
/// Neighbouring columns fill up to four vector registers; columns that lie apart are read element by element.
template <class T>
constexpr panel panels[] = {{1, false}, {4, false}, {1, true}, {32 / sizeof(T), true}, {128 / sizeof(T), true}};

/// Calls serve(some rows), from the first to the last or backwards, with so few that their entries stay in the cache
/// while all panels pass over them. entries(i) tells about how many row i has.
template <class Entries, class Serve>
void in_cached_rows(range rows, bool backwards, Entries&& entries, Serve&& serve) {
  constexpr int64_t cached_entries = 2048;
  while (!rows.empty()) {
    range some = backwards ? range{rows.last, rows.last} : range{rows.first, rows.first};
    for (int64_t count = 0; some.size() < rows.size() && count < cached_entries;) {
      const int64_t row = backwards ? some.first - 1 : some.last;
      some = backwards ? range{row, some.last} : range{some.first, row + 1};
      count += 1 + entries(row);
    }
    serve(some);
    if (backwards)
      rows.last = some.first;
    else
      rows.first = some.last;
  }
}

/// Calls run.template operator()<index of a panel>(some rows, first column) until n columns of all rows are served.
template <class T, class Entries, class Run>
void for_each_panel(range rows, bool backwards, int64_t n, bool neighbours, Entries&& entries, Run&& run) {
  const auto serve = [&](range some) {
    int64_t column = 0;
    const auto fill = [&]<int index> {  // as many panels as there are columns for
      for (constexpr int width = panels<T>[index].width; column + width <= n; column += width)
        run.template operator()<index>(some, column);
    };
    if (neighbours) {
      fill.template operator()<4>();
      fill.template operator()<3>();
      fill.template operator()<2>();
    } else {
      fill.template operator()<1>();
      fill.template operator()<0>();
    }
  };
  if (n == 1)
    serve(rows);
  else
    in_cached_rows(rows, backwards, entries, serve);
}

}  // namespace orvo::spblas
