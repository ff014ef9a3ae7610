// Products of large matrices in compressed rows with a vector, beside a plain threaded read of the same arrays; with
// half the matrix, beside the product with all of it; with 16 vectors at once, beside 16 products with one. Solves
// beside one thread.
#include <immintrin.h>

#include <span>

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

/// Calls run(first, last) on pieces of an array, which threads take as they get free: divided in advance, the slowest
/// core would set the pace, and a product would beat what is meant to be its limit.
template <class Run>
static void in_pieces(int64_t n, Run&& run) {
  constexpr int64_t piece = 1 << 16;
#pragma omp for schedule(dynamic) nowait
  for (int64_t first = 0; first < n; first += piece) run(first, std::min(first + piece, n));
}

/// The same as fast as the machine can: in shared pieces, asked for ahead
static uint32_t best_read(const sparse& a, const std::vector<double>& x, const std::vector<double>& y) {
  const auto bytes = [](const auto& array, size_t n) { return std::as_bytes(std::span(array.data(), n)); };
  const size_t entries = a.value.size();
  uint32_t total = 0;
#pragma omp parallel reduction(^ : total)
  for (const auto array :
       {bytes(a.value, entries), bytes(a.column, entries), bytes(a.start, a.rows), bytes(x, a.rows), bytes(y, a.rows)})
    in_pieces(array.size() / 64 * 8, [&](int64_t first, int64_t last) {
      typedef uint32_t words __attribute__((vector_size(32), aligned(4), may_alias));
      words sum{};
      for (const std::byte* line = &array[8 * first]; line < array.data() + 8 * last; line += 64) {
        __builtin_prefetch(line + 4096);
        sum ^= reinterpret_cast<const words*>(line)[0] ^ reinterpret_cast<const words*>(line)[1];
      }
      for (int k = 0; k < 8; ++k) total ^= sum[k];
    });
  return total;
}

/// Past the caches, so that y isn't read
static void copy(const std::vector<double>& x, std::vector<double>& y) {
#pragma omp parallel
  {
    in_pieces(x.size(), [&](int64_t first, int64_t last) {
      for (int64_t i = first; i < last; i += 2) _mm_stream_pd(&y[i], _mm_load_pd(&x[i]));
    });
    _mm_sfence();
  }
}

static void measure(const char* name, sparse a) {
  constexpr int32_t columns = 16;
  const int64_t n = a.rows;
  std::vector<double> x(columns * n, 1), y(columns * n);
  const double one = 1, zero = 0;
  const auto mv = [&](const sparse& m, const char* matdescra, const char* transa = "N", int64_t column = 0) {
    orvo_spblas_lp64_orvo_dcsrmv(transa, &m.rows, &m.rows, &one, matdescra, m.value.data(), m.column.data(),
                                 m.start.data(), m.start.data() + 1, &x[column * n], &zero, &y[column * n]);
  };
  const auto mm = [&](const char* matdescra, const int32_t* ld) {
    orvo_spblas_lp64_orvo_dcsrmm("N", &a.rows, &columns, &a.rows, &one, matdescra, a.value.data(), a.column.data(),
                                 a.start.data(), a.start.data() + 1, x.data(), ld, &zero, y.data(), ld);
  };
  const auto line = [&](const std::string& what, double gigabytes, const comparison& c) {
    report((name + what).c_str(), gigabytes, "GB/s", c);
  };
  const double size = a.gigabytes();
  volatile double total;  // so that the sums are formed
  const auto all = [&] { mv(a, "GLNF"); };
  line(", general : read", size, compare(all, [&] { total = read(a, x, y); }));
  line(", general : best read", size, compare(all, [&] { total = best_read(a, x, y); }));
  line(", transposed : general", size, compare([&] { mv(a, "GLNF", "T"); }, all));
  const sparse upper = a.upper();
  line(", symmetric : general", upper.gigabytes(), compare([&] { mv(upper, "SUNF"); }, all));
  line(", symmetric : best read", upper.gigabytes(),
       compare([&] { mv(upper, "SUNF"); }, [&] { total = best_read(upper, x, y); }));
  for (const bool by_rows : {false, true}) {
    if (by_rows) {
      for (int32_t& j : a.column) --j;
      for (int32_t& p : a.start) --p;
    }
    const char* matdescra = by_rows ? "GLNC" : "GLNF";
    const auto at_once = [&] { mm(matdescra, by_rows ? &columns : &a.rows); };
    const auto one_by_one = [&](int64_t step) {
      for (int32_t j = 0; j < columns; ++j) mv(a, matdescra, "N", j * step);
    };
    const std::string what = by_rows ? ", 16 by rows : " : ", 16 columns : ";
    line(what + "16 products", size, compare(at_once, [&] { one_by_one(1); }));
    // as an iteration calls them
    line(what + "the same, settled", size,
         compare(
             at_once, [&] { one_by_one(1); }, 1, 0.015));
    // less work: this vector and its result stay in the cache
    line(what + "one 16 times", size, compare(at_once, [&] { one_by_one(0); }));
    // the least that can be done: the matrix and 16 vectors are read, 16 are written
    line(what + "read and copy", size, compare(at_once, [&] { total = best_read(a, x, y), copy(x, y); }));
  }
}

/// A^T B for small matrices, which lie in the caches
static void measure_transposed(const char* name, sparse a, int32_t columns, bool by_rows) {
  std::vector<double> b(int64_t{columns} * a.rows, 1), c(b.size());
  if (by_rows) {
    for (int32_t& j : a.column) --j;
    for (int32_t& p : a.start) --p;
  }
  const double one = 1, zero = 0;
  const auto mm = [&](int threads) {
    const int32_t ld = by_rows ? columns : a.rows;
    orvo_serv_set_num_threads_local(threads);
    orvo_spblas_lp64_orvo_dcsrmm("T", &a.rows, &columns, &a.rows, &one, by_rows ? "GLNC" : "GLNF", a.value.data(),
                                 a.column.data(), a.start.data(), a.start.data() + 1, b.data(), &ld, &zero, c.data(),
                                 &ld);
    orvo_serv_set_num_threads_local(0);
  };
  const std::string what = std::string(name) + ", transposed, " + std::to_string(columns) +
                           (by_rows ? " by rows : one thread" : " columns : one thread");
  report(what.c_str(), 2e-9 * a.column.size() * columns, "GF/s", compare([&] { mm(0); }, [&] { mm(1); }));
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
  measure("cached", laplacian(32, 27));  // what is no faster here wasn't waiting for memory with 27 points
  for (const int32_t rows : {1'000, 10'000, 14'400})
    for (const bool by_rows : {true, false})
      measure_transposed(("band of " + std::to_string(rows)).c_str(), band(rows, 2), by_rows ? 16 : 32, by_rows);
  measure_solves("7 points", laplacian(16, 7));
}
