// The plans of the matrix product where the core answers as another processor
#include "blas/level3/other_cores/gemm_partition.hpp"

#include <gtest/gtest.h>

#include <string>

using std::string;
using c32 = std::complex<float>;
using c64 = std::complex<double>;

/// "4x2" a grid of rows by columns, "1x2x4" one that also divides the depth, "rows", "columns"; then the compute mode
/// and the number of threads when they are not the usual ones
template <class T>
static string plan(int cpu_code, int threads, gemm_shape shape, const gemm_machine& machine = {}) {
  orvo_blas_thread_info info{};
  info.cpu_code = cpu_code;
  info.num_threads = threads;
  gemm_partition<T>(shape, machine, info);
  string text;
  switch (info.split_kind) {
    case split_rows: text = "rows"; break;
    case split_columns: text = "columns"; break;
    case split_grid_by_columns:
    case split_grid_by_rows: text = std::to_string(info.grid_rows) + "x" + std::to_string(info.grid_cols); break;
    case split_depth:
      text =
          std::to_string(info.grid_rows) + "x" + std::to_string(info.grid_cols) + "x" + std::to_string(info.grid_depth);
      EXPECT_EQ(info.grid_rows * info.grid_cols * info.grid_depth, info.num_threads);
      break;
  }
  switch (info.compute_mode) {
    case mode_shared_a: text += " shared a"; break;
    case mode_shared_ab: text += " shared"; break;
    case mode_lookahead: text += "look-ahead by " + std::to_string(info.copy_ways); break;
  }
  if (info.num_threads != threads) text += " on " + std::to_string(info.num_threads);
  return text;
}

TEST(gemm_partition, division_among_threads) {
  for (const int code : {5, 7}) {
    EXPECT_EQ(plan<double>(code, 8, {2000, 2000, 100}), "4x2");
    EXPECT_EQ(plan<double>(code, 7, {2000, 2000, 100}), "1x7");
    EXPECT_EQ(plan<double>(code, 4, {300, 300, 100}), "columns");
    EXPECT_EQ(plan<c32>(code, 4, {300, 300, 100}), code == 7 ? "columns" : "2x2");
    EXPECT_EQ(plan<double>(code, 4, {5000, 100, 500}), code == 7 ? "2x2" : "rows");
    EXPECT_EQ(plan<double>(code, 16, {2048, 2048, 20000}), "1x4x4");
    EXPECT_EQ(plan<float>(code, 8, {2000, 2000, 20000}), "1x2x4");
    EXPECT_EQ(plan<double>(code, 8, {100, 100, 4000}), "1x1x8");  // by the fitted model
    EXPECT_EQ(plan<c64>(code, 4, {30, 10, 5000}), "1x1x4");
    EXPECT_EQ(plan<c64>(code, 4, {10, 10, 5000}), "columns");
    EXPECT_EQ(plan<double>(code, 8, {1500, 5000, 200}), "columns shared a");
    EXPECT_EQ(plan<double>(code, 8, {1500, 5000, 0}), "columns");  // nothing to pack
  }
  EXPECT_EQ(plan<double>(7, 32, {100, 100, 4000, true}), "columns");
  EXPECT_EQ(plan<double>(4, 32, {100, 100, 4000, true}), "rows");
}

TEST(gemm_partition, division_on_processor_code_6) {
  const gemm_machine machine{~uint64_t{0}, 8, 2, 8, 4, 24};
  EXPECT_EQ(plan<double>(6, 8, {600, 10, 400}, machine), "rows");
  EXPECT_EQ(plan<double>(6, 8, {136, 96, 100}, machine), "4x2 shared");
  EXPECT_EQ(plan<double>(6, 8, {8, 96, 400}, machine), "columns shared a on 2");
  EXPECT_EQ(plan<double>(6, 8, {17, 17, 96}, machine), "8x1x1");
  EXPECT_EQ(plan<double>(6, 8, {1008, 700, 1008}, machine), "look-ahead by 2");
  gemm_machine slow = machine;
  slow.fast_memory = 0;
  EXPECT_EQ(plan<double>(6, 8, {1008, 500, 1008}, slow), "look-ahead by 4");
  EXPECT_EQ(plan<float>(6, 66, {4096, 100, 4096}, machine).substr(5), " on 64");
  // A team smaller than one look-ahead group works without look-ahead.
  EXPECT_EQ(plan<double>(6, 3, {6400, 6400, 100}, {~uint64_t{0}, 4, 1, 8, 4, 24}), "rows");
}
