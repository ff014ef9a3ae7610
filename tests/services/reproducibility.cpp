// In a reproducibility mode equal calls give equal bits, whatever else the machine does.
#include "core/serv/reproducibility.hpp"

#include <gtest/gtest.h>

#include <functional>
#include <thread>

#include "orvo/blas.h"
#include "orvo/fft.h"
#include "orvo/lapack.h"
#include "orvo/spblas.h"
#include "tests/support/process.hpp"
#include "tests/support/solver/on_disk.hpp"

using namespace orvo;
using namespace orvo::test;

namespace {

/// Threads that work and sleep in turns, for uneven times, while this lives
class disturbance {
 public:
  // Each thread has its own seed, so they do not work in step. With next() between -1 and 1, a
  // span lasts from 0 to 1000 microseconds. The flag is initialized before the first thread starts
  // to read it.
  disturbance() {
    for (unsigned seed = 1; seed <= 4; ++seed)
      threads_.emplace_back([this, seed] {
        random_numbers<double> next(seed);
        const auto span = [&] { return std::chrono::microseconds(static_cast<int64_t>(500 * (1 + next()))); };
        while (!over_) {
          const auto end = std::chrono::steady_clock::now() + span();
          while (std::chrono::steady_clock::now() < end) continue;
          std::this_thread::sleep_for(span());
        }
      });
  }
  ~disturbance() {
    // Has to come before the joins, which would otherwise wait forever.
    over_ = true;
    for (std::thread& t : threads_) t.join();
  }

 private:
  std::atomic<bool> over_{false};
  std::vector<std::thread> threads_;
};

using numbers = std::vector<double>;

// Like the other calls below, this makes its input anew each time. Comparing results makes sense
// only because the random numbers are the same on every call.
numbers product(int64_t m, int64_t n, int64_t k) {
  const auto a = matrix<double>::random(m, k), b = matrix<double>::random(k, n, 0, 2);
  const double one = 1, zero = 0;
  numbers c(m * n);
  orvo_blas_dgemm("N", "N", &m, &n, &k, &one, a.ptr(), &m, b.ptr(), &k, &zero, c.data(), &m);
  return c;
}

numbers lu(int64_t m, int64_t n) {
  auto a = matrix<float>::random(m, n);
  std::vector<int64_t> pivots(std::min(m, n));
  int64_t info;
  orvo_lapack_sgetrf(&m, &n, a.ptr(), &m, pivots.data(), &info);
  // Widening float to double is exact, so equal bits stay equal and a difference in the last bit
  // stays visible.
  return {a.data.begin(), a.data.end()};
}

numbers qr(int64_t m, int64_t n) {
  auto a = matrix<double>::random(m, n);
  const int64_t lwork = 64 * n;
  numbers tau(n), work(lwork);
  int64_t info;
  orvo_lapack_dgeqrf(&m, &n, a.ptr(), &m, tau.data(), work.data(), &lwork, &info);
  // The factorization overwrites the matrix, so this holds both R and the reflectors below its
  // diagonal.
  return a.data;
}

// With "L" only the lower triangle is read, so the random matrix need not be symmetric. The
// diagonal d is what gets compared.
numbers tridiagonal_form(int64_t n) {
  auto a = matrix<double>::random(n, n);
  const int64_t lwork = 64 * n;
  numbers d(n), e(n), tau(n), work(lwork);
  int64_t info;
  orvo_lapack_dsytrd("L", &n, a.ptr(), &n, d.data(), e.data(), tau.data(), work.data(), &lwork, &info);
  return d;
}

/// A^T A as a dense matrix, for a sparse A that isn't square
numbers sparse_square() {
  const int64_t m = 3000, n = 300;
  std::vector<int64_t> start{1}, columns;
  for (int64_t i = 0; i < m; ++i) {
    // Indices count from 1. Row 0 has the columns 1, 8, ... 295, which are 43 entries, so the
    // second row starts at 44. The first column shifts by one from row to row and returns after
    // seven.
    for (int64_t j = i % 7 + 1; j <= n; j += 7) columns.push_back(j);
    start.push_back(std::ssize(columns) + 1);
  }
  const numbers values = random_values<double>(std::ssize(columns));
  numbers c(n * n);
  orvo_spblas_orvo_dcsrmultd("T", &m, &n, &n, values.data(), columns.data(), start.data(), values.data(),
                             columns.data(), start.data(), c.data(), &n);
  return c;
}

/// A^T x for coordinates in random order
numbers scattered_product() {
  const int64_t n = 20000, entries = 200000;
  random_numbers<double> next;
  // Maps -1 to 0 and 1 to n - 1 = 19999, counting from 0 as the "C" in the descriptor says. The
  // generator is held by reference, so the columns continue its sequence instead of repeating the
  // rows.
  const auto index = [&] { return static_cast<int64_t>((1 + next()) / 2 * (n - 1)); };
  std::vector<int64_t> rows(entries), columns(entries);
  std::ranges::generate(rows, index);
  std::ranges::generate(columns, index);
  const numbers values = random_values<double>(entries), x = random_values<double>(n);
  const double one = 1, zero = 0;
  numbers y(n);
  orvo_spblas_orvo_dcoomv("T", &n, &n, &one, "G--C", values.data(), rows.data(), columns.data(), &entries, x.data(),
                          &zero, y.data());
  return y;
}

numbers transform() {
  orvo_fft_problem problem = {};
  problem.rank = 1;
  problem.length[0] = 1 << 16;
  problem.count = 1;
  orvo_fft* fft;
  EXPECT_EQ(orvo_fft_prepare(&problem, &fft), ORVO_FFT_OK);
  // Two doubles for each of the 65536 points, 131072 in all.
  const numbers x = random_values<double>(2 << 16);
  numbers y(x.size());
  EXPECT_EQ(orvo_fft_run(fft, x.data(), y.data()), ORVO_FFT_OK);
  orvo_fft_free(fft);
  return y;
}

// The grid of 14 in three directions has 14 * 14 * 14 = 2744 unknowns. Either one call factors and
// solves, or the two steps run in turn, where the factors must exist before the solve.
numbers sparse_solution(orvo_solver_sweeps sweeps, const orvo_solver_options& options, bool at_once = false) {
  const caller_matrix<double> a(random_grid<double>(ORVO_SOLVER_SYMMETRIC, 14));
  const solver_handle solver(a.description(), options);
  const numbers b = random_values<double>(14 * 14 * 14);
  numbers x(b.size());
  orvo_solve_options how = unrefined();
  how.sweeps = sweeps;
  if (at_once) {
    EXPECT_EQ(orvo_solver_factor_and_solve(solver.get(), a.values.data(), b.data(), x.data(), &how), ORVO_SOLVER_OK);
  } else {
    EXPECT_EQ(solver.factor(a.values), ORVO_SOLVER_OK);
    EXPECT_EQ(solver.solve(b, x, 1, how), ORVO_SOLVER_OK);
  }
  return x;
}

}  // namespace

TEST(reproducibility, the_variable_names_the_mode) {
  const auto mode = [] { return orvo_serv_cbwr_get(1); };
  EXPECT_EQ(in_process({}, mode), reproduce_off);
  EXPECT_EQ(in_process({{"ORVO_REPRODUCIBILITY", "AUTO"}}, mode), reproduce_automatic);
  EXPECT_EQ(in_process({{"ORVO_REPRODUCIBILITY", "AVX2"}}, mode), reproduce_avx2);
  // An unknown value counts as if the variable were not set.
  EXPECT_EQ(in_process({{"ORVO_REPRODUCIBILITY", "yes"}}, mode), reproduce_off);
}

TEST(reproducibility, equal_calls_give_equal_bits) {
  const scratch_directory directory;
  const orvo_solver_options on_disk = directory.options(1 << 20, 8);
  orvo_solver_options in_memory = {};
  in_memory.threads = 8;
  const struct {
    const char* name;
    std::function<numbers()> call;
  } rows[] = {
      {"a deep product", [] { return product(60, 60, 60000); }},
      {"a square product", [] { return product(500, 500, 500); }},
      {"LU", [] { return lu(777, 1311); }},
      {"LU of a tall matrix", [] { return lu(3000, 500); }},
      {"QR", [] { return qr(800, 700); }},
      {"tridiagonal form", [] { return tridiagonal_form(400); }},
      {"a sparse matrix times itself", sparse_square},
      {"a sparse matrix times a vector", scattered_product},
      {"a transform", transform},
      {"a sparse solution by vector", [&] { return sparse_solution(ORVO_SOLVER_BY_VECTOR, in_memory); }},
      {"a sparse solution by block", [&] { return sparse_solution(ORVO_SOLVER_BY_BLOCK, in_memory); }},
      {"a sparse solution by level", [&] { return sparse_solution(ORVO_SOLVER_BY_LEVEL, in_memory); }},
      {"a sparse solution from disk", [&] { return sparse_solution(ORVO_SOLVER_FASTEST, on_disk); }},
      {"the same in one step", [&] { return sparse_solution(ORVO_SOLVER_FASTEST, on_disk, true); }},
  };
  with_core core;
  // The mode is set before the first call, since the reference result needs it as much as the
  // repeats do.
  core->cbwr = reproduce_automatic;
  const with_threads budget(8);
  // Declared last, so it is at work during all the calls and stops before the other settings are
  // undone.
  const disturbance others;
  for (const auto& [name, call] : rows) {
    const numbers first = call();
    for (int again = 0; again < 4; ++again) {
      const numbers next = call();
      // Compares bytes and not values, so even 0.0 and -0.0 would count as different.
      EXPECT_EQ(memcmp(first.data(), next.data(), first.size() * sizeof(double)), 0) << name;
    }
  }
}
