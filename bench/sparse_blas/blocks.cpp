// Matrices made of small blocks, stored as blocks, beside the same matrix in compressed rows.
#include "bench/support/ratio.hpp"
#include "bench/support/sparse.hpp"
#include "orvo/spblas.h"

using namespace orvo::bench;

// Times products of block matrices with one vector or several columns, each against the same
// product by the single rows that blown_up() makes of the same pattern. Both sides of a comparison
// share x and y, and the factor zero makes a call overwrite y, so neither depends on what ran
// before. The reported amounts count the stored block values alone, not the indices.
constexpr double one = 1, zero = 0;

struct operands {
  std::vector<double> x, y;
  explicit operands(int64_t size) : x(size, 1), y(size) {}
};

// Appends lb * lb values for each stored entry, in the order of the column indices. With lb = 2
// and j = 3 they are 1/4, 1/4, 1/5, 1/5; the remainder by 7 keeps them between 1/7 and 1.
std::vector<double> blocks_of(const sparse& points, int32_t lb) {
  std::vector<double> blocks;
  for (const int32_t j : points.column)
    for (int32_t i = 0; i < lb * lb; ++i) blocks.push_back(1.0 / (1 + (j + i / lb) % 7));
  return blocks;
}

void one_vector() {
  constexpr int32_t lb = 4;
  const sparse points = laplacian(50, 7), a = points.blown_up(lb);
  const std::vector<double> blocks = blocks_of(points, lb);
  operands o(a.rows);
  const double gigabytes = 8e-9 * blocks.size();
  for (const char* matdescra : {"GLNF", "SUNF"})
    for (const char* transa : {"N", "T"}) {
      const std::string name = std::string("blocks : rows, ") + matdescra + " " + transa;
      report(name.c_str(), gigabytes, "GB/s",
             compare(
                 [&] {
                   // Sizes count blocks here and single rows in the call below. A row ends where
                   // the next one starts, so the array of ends is that of the starts, shifted by
                   // one.
                   orvo_spblas_lp64_orvo_dbsrmv(transa, &points.rows, &points.rows, &lb, &one, matdescra, blocks.data(),
                                                points.column.data(), points.start.data(), points.start.data() + 1,
                                                o.x.data(), &zero, o.y.data());
                 },
                 [&] {
                   orvo_spblas_lp64_orvo_dcsrmv(transa, &a.rows, &a.rows, &one, matdescra, a.value.data(),
                                                a.column.data(), a.start.data(), a.start.data() + 1, o.x.data(), &zero,
                                                o.y.data());
                 }));
    }
}

/// With indices from 0 dense matrices lie by rows, with indices from 1 by columns.
void several_columns(int32_t lb, int32_t n, bool by_rows, const char* transa = "N", char type = 'G') {
  sparse points = laplacian(36, 7), a = points.blown_up(lb);
  const std::vector<double> blocks = blocks_of(points, lb);
  // Comes after blocks_of(), whose values depend on the column indices, so both layouts get the
  // same blocks.
  if (by_rows)
    for (std::vector<int32_t>* indices : {&points.start, &points.column, &a.start, &a.column})
      for (int32_t& i : *indices) --i;
  const char matdescra[] = {type, 'L', 'N', by_rows ? 'C' : 'F', 0};
  // By rows, neighbouring rows lie n values apart; by columns, neighbouring columns lie a.rows
  // apart.
  const int32_t ld = by_rows ? n : a.rows;
  operands o(int64_t{a.rows} * n);
  const std::string name = "blocks of " + std::to_string(lb) + " : rows, " + std::to_string(n) + " columns by " +
                           (by_rows ? "rows" : "columns") +
                           (type == 'S'      ? ", symmetric"
                            : *transa == 'T' ? ", transposed"
                                             : "");
  // A multiplication and an addition per stored value and column: a block of 3 by 3 with 16
  // columns counts 2 * 9 * 16 = 288.
  report(name.c_str(), 2e-9 * blocks.size() * n, "GF/s",
         compare(
             [&] {
               orvo_spblas_lp64_orvo_dbsrmm(transa, &points.rows, &n, &points.rows, &lb, &one, matdescra, blocks.data(),
                                            points.column.data(), points.start.data(), points.start.data() + 1,
                                            o.x.data(), &ld, &zero, o.y.data(), &ld);
             },
             [&] {
               orvo_spblas_lp64_orvo_dcsrmm(transa, &a.rows, &n, &a.rows, &one, matdescra, a.value.data(),
                                            a.column.data(), a.start.data(), a.start.data() + 1, o.x.data(), &ld, &zero,
                                            o.y.data(), &ld);
             },
             0.1));
}

int main() {
  one_vector();
  for (const int32_t lb : {2, 3, 5})
    for (const int32_t n : {4, 16, 64})
      for (const bool by_rows : {true, false}) several_columns(lb, n, by_rows);
  for (const bool by_rows : {true, false}) {
    several_columns(3, 16, by_rows, "T");
    several_columns(3, 16, by_rows, "N", 'S');
  }
}
