// Sparse matrices like those that people have, in compressed rows that count from 1.
#pragma once

#include <algorithm>
#include <cstdint>
#include <cstdlib>
#include <random>
#include <set>
#include <vector>

namespace orvo::bench {

struct sparse {
  int32_t rows;
  std::vector<int32_t> start{1}, column{};
  std::vector<double> value{};

  void add(int64_t j) { column.push_back(static_cast<int32_t>(j + 1)), value.push_back(1.0 / (1 + j % 7)); }
  void end_row() { start.push_back(static_cast<int32_t>(column.size() + 1)); }
  double gigabytes() const { return 1e-9 * (12.0 * column.size() + 4.0 * start.size()); }
  sparse upper() const {
    sparse u{rows};
    for (int32_t i = 0; i < rows; ++i, u.end_row())
      for (int32_t p = start[i] - 1; p < start[i + 1] - 1; ++p)
        if (column[p] > i) u.add(column[p] - 1);
    return u;
  }
  /// Every element in the place of a block that is full
  sparse blown_up(int32_t lb) const {
    sparse a{rows * lb};
    for (int32_t i = 0; i < rows * lb; ++i, a.end_row())
      for (int32_t p = start[i / lb] - 1; p < start[i / lb + 1] - 1; ++p)
        for (int32_t j = 0; j < lb; ++j) a.add(int64_t{column[p] - 1} * lb + j);
    return a;
  }
};

/// Grid points of a cube that are coupled to their 6 or 26 neighbours
inline sparse laplacian(int32_t side, int points) {
  sparse a{side * side * side};
  for (int32_t z = 0; z < side; ++z)
    for (int32_t y = 0; y < side; ++y)
      for (int32_t x = 0; x < side; ++x, a.end_row())
        for (int neighbour = 0; neighbour < 27; ++neighbour) {
          const int dx = neighbour % 3 - 1, dy = neighbour / 3 % 3 - 1, dz = neighbour / 9 - 1;
          if (points == 7 && std::abs(dx) + std::abs(dy) + std::abs(dz) > 1) continue;
          if (std::min({x + dx, y + dy, z + dz}) < 0 || std::max({x + dx, y + dy, z + dz}) >= side) continue;
          a.add(((z + dz) * side + y + dy) * side + x + dx);
        }
  return a;
}

/// Every row is coupled to the `reach` rows before it and after it.
inline sparse band(int32_t rows, int32_t reach) {
  sparse a{rows};
  for (int32_t i = 0; i < rows; ++i, a.end_row())
    for (int32_t j = std::max(i - reach, 0); j <= std::min(i + reach, rows - 1); ++j) a.add(j);
  return a;
}

/// Every row but the first one is coupled to any row before it.
inline sparse random_tree(int32_t rows) {
  std::vector<std::vector<int32_t>> neighbours(rows);
  std::mt19937 random(1);
  for (int32_t i = 0; i < rows; ++i) {
    if (i > 0) neighbours[i].push_back(random() % i);
    neighbours[i].push_back(i);
    if (i > 0) neighbours[neighbours[i][0]].push_back(i);
  }
  sparse a{rows};
  for (int32_t i = 0; i < rows; ++i, a.end_row())
    for (const int32_t j : neighbours[i]) a.add(j);
  return a;
}

/// A random tree with further links, most of which end at a few hubs. It has no good cut, and nearly all of its factor
/// is one dense end.
inline sparse hubs(int32_t rows, int32_t links) {
  std::vector<std::set<int32_t>> neighbours(rows);
  std::minstd_rand random(1);
  const auto below = [&](int32_t count) { return static_cast<int32_t>(random() % count); };
  for (int32_t i = 0; i < rows + links; ++i) {
    const int32_t from = i < rows ? i : below(rows), to = i < rows ? below(i + 1) : below(below(rows) + 1);
    neighbours[from].insert(to);
    neighbours[to].insert(from);
  }
  sparse a{rows};
  for (int32_t i = 0; i < rows; ++i, a.end_row()) {
    neighbours[i].insert(i);
    for (const int32_t j : neighbours[i]) a.add(j);
  }
  return a;
}

/// So many copies of a matrix, which nothing couples
inline sparse side_by_side(const sparse& one, int32_t copies) {
  sparse a{one.rows * copies};
  for (int32_t i = 0; i < a.rows; ++i, a.end_row())
    for (int32_t p = one.start[i % one.rows] - 1; p < one.start[i % one.rows + 1] - 1; ++p)
      a.add(i / one.rows * one.rows + one.column[p] - 1);
  return a;
}

/// Most rows hold a few entries, few hold many thousands: the links of a network. With `neighbours` the links of a row
/// lie as near to it as there is room; else they go anywhere, and fetching x costs more than reading the matrix.
inline sparse network(int32_t rows, double entries, bool neighbours) {
  std::vector<int32_t> length(rows);
  for (int32_t i = 0; i < rows; ++i) length[i] = 1 + static_cast<int32_t>(entries / 15 / (i + 1));
  std::mt19937 random(1);
  std::shuffle(length.begin(), length.end(), random);
  sparse a{rows};
  std::vector<int32_t> row;
  for (int32_t i = 0; i < rows; ++i, a.end_row()) {
    row.resize(length[i]);
    const int32_t reach = neighbours ? std::min(rows, 4 * length[i]) : rows;
    const int32_t first = std::clamp(i - reach / 2, 0, rows - reach);
    for (int32_t& j : row) j = first + random() % reach;
    std::sort(row.begin(), row.end());
    for (const int32_t j : row) a.add(j);
  }
  return a;
}

}  // namespace orvo::bench
