// The plans of the general matrix product, as tables of sizes and what becomes of them
#include "blas/level3/gemm/gemm_plan.hpp"

#include <gtest/gtest.h>

#include <string>

#include "blas/level3/offload/gemm_rule.hpp"
#include "blas/level3/split.hpp"

using std::string;
using c32 = std::complex<float>;
using c64 = std::complex<double>;

// A row puts one processor code, budget and shape to four precisions. A 0 leaves that precision
// unjudged.
TEST(gemm_plan, number_of_threads) {
  struct row {
    int cpu_code;
    int64_t budget;
    gemm_shape shape;
    int64_t s, d, c, z;  // expected, 0: not looked at
  };
  // A larger budget doesn't promise more threads: for double on code 5, 40 x 40 x 40 takes 4
  // threads of 4 but only 1 of 16, and 60 x 60 x 60 stops at 40 of 64.
  for (const row& r : {row{5, 4, {100, 100, 0}, 1, 1, 1, 1},
                       {5, 4, {20, 20, 20}, 0, 1, 0, 0},
                       {4, 2, {20, 20, 20}, 1, 0, 0, 0},
                       {5, 4, {30, 30, 30}, 0, 1, 4, 0},  // no team between 1 and 4 pays
                       {5, 4, {40, 40, 40}, 0, 4, 0, 0},
                       {7, 4, {40, 40, 40}, 0, 1, 0, 0},
                       {5, 8, {40, 40, 40}, 1, 0, 0, 0},
                       {5, 16, {40, 40, 40}, 0, 1, 0, 0},  // the last step only just fails
                       {5, 16, {43, 43, 43}, 0, 8, 0, 0},
                       {5, 16, {50, 50, 50}, 0, 16, 0, 0},
                       {5, 64, {60, 60, 60}, 0, 40, 0, 0},
                       {5, 8, {100, 5, 1000}, 4, 8, 8, 8},  // long and thin
                       {6, 8, {32, 32, 32}, 1, 1, 1, 1},
                       {6, 8, {32, 60, 33}, 1, 1, 1, 8},
                       {6, 8, {64, 64, 64}, 1, 8, 8, 8},
                       {6, 8, {100, 100, 16}, 1, 1, 1, 8}}) {
    const auto check = [&](int64_t expected, int64_t threads) {
      EXPECT_TRUE(expected == 0 || threads == expected)
          << threads << ", not " << expected << ": code " << r.cpu_code << ", " << r.shape.m << " x " << r.shape.n
          << " x " << r.shape.k << " on " << r.budget;
    };
    check(r.s, gemm_num_threads<float>(r.cpu_code, r.budget, r.shape));
    check(r.d, gemm_num_threads<double>(r.cpu_code, r.budget, r.shape));
    check(r.c, gemm_num_threads<c32>(r.cpu_code, r.budget, r.shape));
    check(r.z, gemm_num_threads<c64>(r.cpu_code, r.budget, r.shape));
  }
}

TEST(gemm_plan, blocks_of_a_grid) {
  // Walks the blocks in order and returns their sizes as text. On the way it checks that a block
  // starts where the one before it ended, that the last ends at `total` and that largest() is the
  // true maximum.
  const auto cut = [](int64_t total, int64_t parts, int32_t rule, int64_t granule, bool dynamic, bool rows = true) {
    const gemm_grid_line line = gemm_cut_grid_line(total, parts, rule, granule, dynamic, rows);
    string text;
    int64_t next = 0, largest = 0;
    for (int64_t i = 0; i < line.parts; ++i) {
      const orvo::range block = line.block(i);
      EXPECT_EQ(block.first, next);
      next = block.last;
      largest = std::max(largest, block.size());
      text += i ? " " : "";
      text += std::to_string(block.size());
    }
    EXPECT_EQ(next, total);
    EXPECT_EQ(line.largest(), largest);
    return text;
  };
  EXPECT_EQ(cut(10, 3, divide_even, 1, false), "3 3 4");
  EXPECT_EQ(cut(11, 3, divide_even, 1, false), "4 4 3");
  EXPECT_EQ(cut(11, 3, divide_even, 1, true), "5 5 1");
  // Dynamic blocks are equal up to the last: 3 x 252 = 756 leaves 246 of 1002 rows. As columns the
  // same cut takes 251 and leaves 249.
  EXPECT_EQ(cut(1002, 4, divide_even, 1, true), "252 252 252 246");
  EXPECT_EQ(cut(1002, 4, divide_even, 1, true, false), "251 251 251 249");
  EXPECT_EQ(cut(1002, 4, divide_even, 1, false), "251 251 250 250");
  // 100 is 12 granules of 8 and a part of 4. These 13 pieces go out as 4 3 3 3, and the short one
  // at the end makes the last block 20 instead of 24.
  EXPECT_EQ(cut(100, 4, divide_granules, 8, true), "32 24 24 20");
  // Three granules can't fill four blocks, so `line.parts` drops to 3. Without `dynamic` the
  // granule gives way and four nearly even blocks remain.
  EXPECT_EQ(cut(17, 4, divide_granules, 8, true), "8 8 1");
  EXPECT_EQ(cut(17, 4, divide_granules, 8, false), "5 4 4 4");
}

TEST(gemm_plan, shares_of_one_dimension) {
  const auto shares = [](int64_t total, int64_t team, int32_t rule, int64_t granule) {
    string text;
    int64_t covered = 0;
    for (int64_t t = 0; t < team; ++t) {
      const orvo::range r = gemm_partition_1d(total, team, t, rule, granule);
      // An empty share may start anywhere; the others must follow on without a gap.
      EXPECT_TRUE(r.empty() || r.first == covered);
      covered += r.size();
      text += t ? " " : "";
      text += std::to_string(r.size());
    }
    EXPECT_EQ(covered, total);
    return text;
  };
  // The share is rounded up, 10 / 4 to 3, and the last threads get what is left, if anything: 10 /
  // 6 gives 2, which is used up after five threads.
  EXPECT_EQ(shares(10, 4, divide_even, 1), "3 3 3 1");
  EXPECT_EQ(shares(10, 6, divide_even, 1), "2 2 2 2 2 0");
  EXPECT_EQ(shares(3, 4, divide_even, 1), "1 1 1 0");
  EXPECT_EQ(shares(10, 4, divide_remainder_first, 1), "3 3 2 2");
  EXPECT_EQ(shares(100, 4, divide_granules, 8), "28 24 24 24");
  // 1000 is 166 granules of 6 and 4 over. 42 42 41 41 granules are 252 252 246 246, and the 4 join
  // the second share. A total of 5 has no whole granule of 8 and goes to the first thread.
  EXPECT_EQ(shares(1000, 4, divide_granules, 6), "252 256 246 246");
  EXPECT_EQ(shares(5, 4, divide_granules, 8), "5 0 0 0");
}

TEST(gemm_plan, request_for_cards) {
  const auto wants = [](const char* setting, char transa, int64_t m, int64_t n, int64_t k) {
    return gemm_offload_rule::parse(setting).wants_cards<double>(transa, m, n, k);
  };
  EXPECT_TRUE(wants("", 'n', 2000, 2000, 300));
  EXPECT_FALSE(wants("", 'T', 2000, 2000, 300));
  EXPECT_TRUE(wants("", 'T', 2049, 2049, 257));
  EXPECT_FALSE(wants("", 'T', 2049, 2049, 256));
  EXPECT_FALSE(gemm_offload_rule{}.wants_cards<float>('N', 2000, 2000, 300));
  EXPECT_FALSE(wants("NEVER", 'N', 5000, 5000, 5000));
  EXPECT_TRUE(wants("Always", 'N', 1, 1, 1));
  // The three numbers are limits for m, n and k that have to be exceeded: m = 1000 isn't enough,
  // though n and k are far above theirs.
  EXPECT_TRUE(wants("1000,1000,100", 'N', 1001, 1001, 101));
  EXPECT_FALSE(wants("1000,1000,100", 'N', 1000, 5000, 5000));
  // The leading blank keeps " off" from switching the cards off: like the other two it leaves this
  // product wanted.
  for (const char* no_setting : {"1000,1000", " off", "some"}) EXPECT_TRUE(wants(no_setting, 'N', 2000, 2000, 300));
}
