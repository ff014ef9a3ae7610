// Matrices made of blocks of 4 x 4, stored as blocks, beside the same matrix in compressed rows.
#include "bench/support/ratio.hpp"
#include "bench/support/sparse.hpp"
#include "orvo/spblas.h"

using namespace orvo::bench;

int main() {
  constexpr int32_t lb = 4;
  const double one = 1, zero = 0;
  const sparse points = laplacian(50, 7), a = points.blown_up(lb);
  std::vector<double> blocks;
  for (const int32_t j : points.column)
    for (int32_t i = 0; i < lb * lb; ++i) blocks.push_back(1.0 / (1 + (j + i / lb) % 7));
  std::vector<double> x(16 * int64_t{a.rows}, 1), y(x.size());

  const auto csr = [&](const char* transa, const char* matdescra) {
    orvo_spblas_lp64_orvo_dcsrmv(transa, &a.rows, &a.rows, &one, matdescra, a.value.data(), a.column.data(),
                                 a.start.data(), a.start.data() + 1, x.data(), &zero, y.data());
  };
  const auto bsr = [&](const char* transa, const char* matdescra) {
    orvo_spblas_lp64_orvo_dbsrmv(transa, &points.rows, &points.rows, &lb, &one, matdescra, blocks.data(),
                                 points.column.data(), points.start.data(), points.start.data() + 1, x.data(), &zero,
                                 y.data());
  };
  const double gigabytes = 8e-9 * blocks.size();
  for (const char* matdescra : {"GLNF", "SUNF"})
    for (const char* transa : {"N", "T"}) {
      const std::string name = std::string("blocks : rows, ") + matdescra + " " + transa;
      report(name.c_str(), gigabytes, "GB/s",
             compare([&] { bsr(transa, matdescra); }, [&] { csr(transa, matdescra); }));
    }
  for (const int32_t n : {4, 16})
    report(("blocks : rows, " + std::to_string(n) + " columns").c_str(), gigabytes, "GB/s",
           compare(
               [&] {
                 orvo_spblas_lp64_orvo_dbsrmm("N", &points.rows, &n, &points.rows, &lb, &one, "GLNF", blocks.data(),
                                              points.column.data(), points.start.data(), points.start.data() + 1,
                                              x.data(), &a.rows, &zero, y.data(), &a.rows);
               },
               [&] {
                 orvo_spblas_lp64_orvo_dcsrmm("N", &a.rows, &n, &a.rows, &one, "GLNF", a.value.data(), a.column.data(),
                                              a.start.data(), a.start.data() + 1, x.data(), &a.rows, &zero, y.data(),
                                              &a.rows);
               }));
}
