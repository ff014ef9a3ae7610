// A 3-D Laplacian of a million rows in other formats, beside the same operation with compressed rows; and its diagonals
// beside a plain threaded read of them.
#include <algorithm>
#include <numeric>
#include <random>

#include "bench/support/ratio.hpp"
#include "orvo/spblas.h"

using namespace orvo::bench;

// Stores one 7-point matrix as compressed rows, as coordinates in three orders and as diagonals,
// then times products and lower triangular solves on them. A single loop over the rows fills the
// coordinates, the row starts and the bands together, so the formats hold the same numbers. The
// operations share x and y: x stays all ones and y is overwritten by each call.
constexpr int32_t side = 100, rows = side * side * side, columns = 16;
constexpr double one = 1, zero = 0;

struct coordinates {
  std::vector<int32_t> row, column;
  std::vector<double> value;

  // Takes indices from 1. The value follows from the place alone, 6 on the diagonal and -1
  // elsewhere.
  void add(int32_t i, int32_t j) { row.push_back(i), column.push_back(j), value.push_back(i == j ? 6 : -1); }
  int32_t count() const { return static_cast<int32_t>(row.size()); }
  // Works out the values again through add instead of copying them, which gives the same matrix
  // only while a value depends on nothing but its row and column.
  coordinates in_order(const std::vector<int32_t>& order) const {
    coordinates c;
    for (const int32_t p : order) c.add(row[p], column[p]);
    return c;
  }
};

int main() {
  const std::vector<int32_t> offsets{-side * side, -side, -1, 0, 1, side, side * side};
  const int32_t diagonals = static_cast<int32_t>(offsets.size());
  coordinates a;
  std::vector<int32_t> start{1};
  // One column of length rows for each diagonal. Places whose neighbour lies outside the cube keep
  // the 0 they start with.
  std::vector<double> bands(int64_t{rows} * diagonals);
  for (int32_t i = 0; i < rows; ++i) {
    for (int32_t d = 0; d < diagonals; ++d) {
      const int32_t j = i + offsets[d];
      // A step of 1 must stay in its line and a step of side in its plane: i = 99 with offset 1
      // gives j = 100, but 99 / 100 is 0 and 100 / 100 is 1, so it is skipped. A step of side *
      // side needs only the range test.
      if (j < 0 || j >= rows || (std::abs(offsets[d]) == 1 && i / side != j / side) ||
          (std::abs(offsets[d]) == side && i / (side * side) != j / (side * side)))
        continue;
      // The offsets ascend, so the columns within a row do too.
      a.add(i + 1, j + 1);
      bands[i + int64_t{d} * rows] = a.value.back();
    }
    // Where the next row starts, from 1. Row 0 keeps the offsets 0, 1, 100 and 10000, so the
    // second start is 5.
    start.push_back(a.count() + 1);
  }
  std::vector<int32_t> order(a.count());
  std::iota(order.begin(), order.end(), 0);
  // Stable, so that the rows still ascend within each column.
  std::stable_sort(order.begin(), order.end(), [&](int32_t p, int32_t q) { return a.column[p] < a.column[q]; });
  const coordinates by_columns = a.in_order(order);
  // A fixed seed gives the same disorder in each run.
  std::shuffle(order.begin(), order.end(), std::mt19937(1));
  const coordinates shuffled = a.in_order(order);
  std::vector<double> x(int64_t{rows} * columns, 1), y(x.size());

  // In the descriptors G, S and T mean general, symmetric and triangular, L the lower triangle, N
  // a diagonal that isn't taken as ones, and F indices from 1. A row ends where the next begins,
  // hence start shifted by one as the ends.
  const auto csr = [&](const char* d) {
    orvo_spblas_lp64_orvo_dcsrmv("N", &rows, &rows, &one, d, a.value.data(), a.column.data(), start.data(),
                                 start.data() + 1, x.data(), &zero, y.data());
  };
  const auto csr_columns = [&] {
    orvo_spblas_lp64_orvo_dcsrmm("N", &rows, &columns, &rows, &one, "GLNF", a.value.data(), a.column.data(),
                                 start.data(), start.data() + 1, x.data(), &rows, &zero, y.data(), &rows);
  };
  // The whole matrix is passed, but T and L make the solve use only the diagonal and what lies
  // below it.
  const auto csr_solve = [&] {
    orvo_spblas_lp64_orvo_dcsrsv("N", &rows, &one, "TLNF", a.value.data(), a.column.data(), start.data(),
                                 start.data() + 1, x.data(), y.data());
  };
  const auto coo = [&](const coordinates& c, const char* d) {
    const int32_t count = c.count();
    orvo_spblas_lp64_orvo_dcoomv("N", &rows, &rows, &one, d, c.value.data(), c.row.data(), c.column.data(), &count,
                                 x.data(), &zero, y.data());
  };
  const auto coo_columns = [&](const coordinates& c) {
    const int32_t count = c.count();
    orvo_spblas_lp64_orvo_dcoomm("N", &rows, &columns, &rows, &one, "GLNF", c.value.data(), c.row.data(),
                                 c.column.data(), &count, x.data(), &rows, &zero, y.data(), &rows);
  };
  const auto coo_solve = [&](const coordinates& c) {
    const int32_t count = c.count();
    orvo_spblas_lp64_orvo_dcoosv("N", &rows, &one, "TLNF", c.value.data(), c.row.data(), c.column.data(), &count,
                                 x.data(), y.data());
  };
  const auto dia = [&](const char* d) {
    orvo_spblas_lp64_orvo_ddiamv("N", &rows, &rows, &one, d, bands.data(), &rows, offsets.data(), &diagonals, x.data(),
                                 &zero, y.data());
  };
  const auto dia_columns = [&] {
    orvo_spblas_lp64_orvo_ddiamm("N", &rows, &columns, &rows, &one, "GLNF", bands.data(), &rows, offsets.data(),
                                 &diagonals, x.data(), &rows, &zero, y.data(), &rows);
  };
  const auto dia_solve = [&] {
    orvo_spblas_lp64_orvo_ddiasv("N", &rows, &one, "TLNF", bands.data(), &rows, offsets.data(), &diagonals, x.data(),
                                 y.data());
  };
  // Adds up the bands, padding included. The volatile sink keeps the compiler from dropping a sum
  // that nobody uses.
  const auto read = [&] {
    static volatile double sink;
    const int64_t n = bands.size();
    double total = 0;
#pragma omp parallel for simd reduction(+ : total) schedule(static)
    for (int64_t i = 0; i < n; ++i) total += bands[i];
    sink = total;
    (void)sink;
  };

  // An entry costs a multiplication and an addition, hence the 2: with 6,940,000 entries a product
  // counts as 0.01388 GF.
  const auto line = [&](const char* what, double products, auto&& ours, auto&& theirs) {
    report(what, 2e-9 * products, "GF/s", compare(ours, theirs, 0.3));
  };
  const double size = a.count();
  line(
      "coo by rows : csr", size, [&] { coo(a, "GLNF"); }, [&] { csr("GLNF"); });
  line(
      "coo by columns : csr", size, [&] { coo(by_columns, "GLNF"); }, [&] { csr("GLNF"); });
  line(
      "coo shuffled : csr", size, [&] { coo(shuffled, "GLNF"); }, [&] { csr("GLNF"); });
  // Only the lower triangle is read, but each entry off the diagonal acts twice, so the work is
  // still that of all the entries.
  line(
      "coo by rows, symmetric : csr", size, [&] { coo(a, "SLNF"); }, [&] { csr("SLNF"); });
  line(
      "coo by rows, 16 columns : csr", size * columns, [&] { coo_columns(a); }, csr_columns);
  line(
      "coo shuffled, 16 columns : csr", size * columns, [&] { coo_columns(shuffled); }, csr_columns);
  line(
      "dia : csr", size, [&] { dia("GLNF"); }, [&] { csr("GLNF"); });
  line(
      "dia : read", size, [&] { dia("GLNF"); }, read);
  line(
      "dia, symmetric : csr", size, [&] { dia("SLNF"); }, [&] { csr("SLNF"); });
  line("dia, 16 columns : csr", size * columns, dia_columns, csr_columns);
  // Half the entries stand for the lower triangle: 3,470,000, against 3,970,000 with the full
  // diagonal.
  line(
      "coo by rows, solve : csr", size / 2, [&] { coo_solve(a); }, csr_solve);
  line(
      "coo shuffled, solve : csr", size / 2, [&] { coo_solve(shuffled); }, csr_solve);
  line("dia, solve : csr", size / 2, dia_solve, csr_solve);
}
