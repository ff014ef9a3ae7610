// Products of large matrices in compressed rows with a vector, beside a plain threaded read of the same arrays; with
// half the matrix, beside the product with all of it; with 16 vectors at once, beside 16 products with one.
#include <omp.h>

#include <algorithm>
#include <random>

#include "bench/support/ratio.hpp"
#include "orvo/spblas.h"

using namespace orvo::bench;

struct sparse {
  int32_t rows;
  std::vector<int32_t> start{1}, column;
  std::vector<double> value;

  explicit sparse(int32_t rows) : rows(rows) {}
  void add(int64_t j) { column.push_back(static_cast<int32_t>(j + 1)), value.push_back(1.0 / (1 + j % 7)); }
  void end_row() { start.push_back(static_cast<int32_t>(column.size() + 1)); }
  double gigabytes() const { return 1e-9 * (12.0 * column.size() + 4.0 * start.size()); }
  sparse upper() const {
    sparse u(rows);
    for (int32_t i = 0; i < rows; ++i, u.end_row())
      for (int32_t p = start[i] - 1; p < start[i + 1] - 1; ++p)
        if (column[p] > i) u.add(column[p] - 1);
    return u;
  }
};

/// Grid points of a cube that are coupled to their 6 or 26 neighbours
static sparse laplacian(int32_t side, int points) {
  sparse a(side * side * side);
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

/// Most rows hold a few entries, few hold many thousands: the links of a network. With `neighbours` the links of a row
/// lie as near to it as there is room; else they go anywhere, and fetching x costs more than reading the matrix.
static sparse network(int32_t rows, double entries, bool neighbours) {
  std::vector<int32_t> length(rows);
  for (int32_t i = 0; i < rows; ++i) length[i] = 1 + static_cast<int32_t>(entries / 15 / (i + 1));
  std::mt19937 random(1);
  std::shuffle(length.begin(), length.end(), random);
  sparse a(rows);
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

/// Reads what a product reads and writes
static double read(const sparse& a, const std::vector<double>& x, const std::vector<double>& y) {
  const auto sum = [](const auto& array, int64_t n) {
    std::decay_t<decltype(array[0])> total = 0;
    const auto* data = array.data();
#pragma omp parallel for simd reduction(+ : total) schedule(static)
    for (int64_t i = 0; i < n; ++i) total += data[i];
    return total;
  };
  return sum(a.value, a.value.size()) + sum(a.column, a.column.size()) + sum(a.start, a.start.size()) + sum(x, a.rows) +
         sum(y, a.rows);
}

static void measure(const char* name, sparse a) {
  constexpr int32_t columns = 16;
  const int64_t n = a.rows;
  std::vector<double> x(columns * n, 1), y(columns * n);
  const double one = 1, zero = 0;
  const auto mv = [&](const sparse& m, const char* matdescra, const char* transa = "N") {
    orvo_spblas_lp64_orvo_dcsrmv(transa, &m.rows, &m.rows, &one, matdescra, m.value.data(), m.column.data(),
                                 m.start.data(), m.start.data() + 1, x.data(), &zero, y.data());
  };
  const auto mm = [&](const char* matdescra, const int32_t* ld) {
    orvo_spblas_lp64_orvo_dcsrmm("N", &a.rows, &columns, &a.rows, &one, matdescra, a.value.data(), a.column.data(),
                                 a.start.data(), a.start.data() + 1, x.data(), ld, &zero, y.data(), ld);
  };
  const auto line = [&](const char* what, double gigabytes, const comparison& c) {
    report((std::string(name) + what).c_str(), gigabytes, "GB/s", c);
  };
  const double size = a.gigabytes();
  volatile double total;  // so that the sums are formed
  const auto all = [&] { mv(a, "GLNF"); };
  line(", general : read", size, compare(all, [&] { total = read(a, x, y); }));
  line(", transposed : general", size, compare([&] { mv(a, "GLNF", "T"); }, all));
  const sparse upper = a.upper();
  line(", symmetric : general", upper.gigabytes(), compare([&] { mv(upper, "SUNF"); }, all));
  const auto one_by_one = [&] {
    for (int32_t j = 0; j < columns; ++j) all();
  };
  line(", 16 columns : 16 products", size, compare([&] { mm("GLNF", &a.rows); }, one_by_one));
  for (int32_t& j : a.column) --j;
  for (int32_t& p : a.start) --p;
  line(", 16 columns, by rows : 16 products", size,
       compare([&] { mm("GLNC", &columns); },
               [&] {
                 for (int32_t j = 0; j < columns; ++j) mv(a, "GLNC");
               }));
}

int main() {
  measure("7 points", laplacian(100, 7));
  measure("27 points", laplacian(100, 27));
  measure("uneven", network(1000000, 2e7, true));
  measure("scattered", network(1000000, 2e7, false));
}
