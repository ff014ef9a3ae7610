// Products of large matrices in compressed rows with a vector, beside a plain threaded read of the same arrays; with
// half the matrix, beside the product with all of it; with 16 vectors at once, beside 16 products with one. Solves
// beside one thread.
#include <omp.h>

#include "bench/support/ratio.hpp"
#include "bench/support/sparse.hpp"
#include "orvo/serv.h"
#include "orvo/spblas.h"

using namespace orvo::bench;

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

static void copy(const std::vector<double>& x, std::vector<double>& y) {
#pragma omp parallel for simd schedule(static)
  for (size_t i = 0; i < x.size(); ++i) y[i] = x[i];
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
  // the least that can be done: the matrix and 16 vectors are read, 16 are written
  line(", 16 columns, by rows : read and copy", size,
       compare([&] { mm("GLNC", &columns); }, [&] { total = read(a, x, y), copy(x, y); }));
}

/// Lower triangles with so many right-hand sides that a team divides them
static void measure_solves(const char* name, sparse a) {
  const int32_t n = 501 * orvo_serv_get_max_threads();
  std::vector<double> b(int64_t{n} * a.rows, 1), c(b.size());
  const double one = 1;
  const auto sm = [&](const char* matdescra, const int32_t* ld, int threads) {
    orvo_serv_set_num_threads_local(threads);
    orvo_spblas_lp64_orvo_dcsrsm("N", &a.rows, &n, &one, matdescra, a.value.data(), a.column.data(), a.start.data(),
                                 a.start.data() + 1, b.data(), ld, c.data(), ld);
    orvo_serv_set_num_threads_local(0);
  };
  const auto line = [&](const char* what, const char* matdescra, const int32_t* ld) {
    report((std::string(name) + what).c_str(), 2e-9 * a.column.size() * n, "GF/s",
           compare([&] { sm(matdescra, ld, 0); }, [&] { sm(matdescra, ld, 1); }));
  };
  line(", solves : one thread", "TLNF", &a.rows);
  for (int32_t& j : a.column) --j;
  for (int32_t& p : a.start) --p;
  line(", solves by rows : one thread", "TLNC", &n);
}

int main() {
  measure("7 points", laplacian(100, 7));
  measure("27 points", laplacian(100, 27));
  measure("uneven", network(1000000, 2e7, true));
  measure("scattered", network(1000000, 2e7, false));
  measure_solves("7 points", laplacian(16, 7));
}
