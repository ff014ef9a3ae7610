// How many threads sparse products get and how rows are divided
#include "sparse_blas/team.hpp"

#include <gtest/gtest.h>

#include <random>

#include "sparse_blas/csr/csr_row_local.hpp"
#include "sparse_blas/descriptor.hpp"
#include "tests/support/settings.hpp"

using namespace orvo::spblas;

// Pins down how a team size follows from a thread budget, the work and the number of rows, where
// the parts of divided rows begin, and how the letters of a call become one code. The tests call
// the inner functions directly with made-up sizes, and no product is run. Several expectations sit
// right at a threshold, so a change of the cost constants has to be carried over here.
TEST(sparse_team, follows_the_work_when_the_budget_is_dynamic) {
  EXPECT_EQ(private_output_team({1, true}, 100000, csr_private_outputs), 1);
  EXPECT_EQ(private_output_team({16, true}, 199, csr_private_outputs), 1);
  EXPECT_EQ(private_output_team({16, true}, 200, csr_private_outputs), 2);
  EXPECT_EQ(private_output_team({16, true}, 100000, csr_private_outputs), 8);
  // The work is 100 * 2^32. At 100 per thread, which fits the 199 and 200 above, the quotient is
  // 2^32, whose low 32 bits are zero; it must be limited before it is narrowed.
  EXPECT_EQ(private_output_team({16, true}, int64_t{100} << 32, csr_private_outputs), 8);
  EXPECT_EQ(private_output_team({16, false}, 1000, csr_private_outputs), 16);
  // A fixed budget ignores how little there is to do, but the team never exceeds the second
  // argument nor falls below 1, even if that is negative.
  EXPECT_EQ(private_output_team({16, false}, 5, csr_private_outputs), 5);
  EXPECT_EQ(private_output_team({16, false}, -5, csr_private_outputs), 1);
  EXPECT_EQ(product_team({32, true, 8}, 799, 50), 1);
  // The team grows by one for each 400 of work, rounded down: 3199 gives 7. It stops at 8, the
  // third number of the budget, until the work is far larger.
  EXPECT_EQ(product_team({32, true, 8}, 3199, 50), 7);
  EXPECT_EQ(product_team({32, true, 8}, 79999, 50), 8);
  EXPECT_EQ(product_team({32, true, 8}, 1e12, 50), 32);
  EXPECT_EQ(product_team({8, false}, 10, 5), 5);
  EXPECT_EQ(product_team({8, false}, 10, -5), 1);
  // Solves go from one thread to the whole budget in one step.
  EXPECT_EQ(solve_team({8, false}, 4000), 1);
  EXPECT_EQ(solve_team({8, false}, 4001), 8);
}

// The coupling of two models has entries in few of its rows.
TEST(sparse_team, empty_rows_are_work_too) {
  const orvo::test::with_core core;
  // Otherwise the outcome would not depend on the estimated time, which is what is tested.
  core->teams_for_any_work = false;
  std::vector<int32_t> start(300'001);
  // The other pointers stay zero, so 299999 rows are empty and the last holds all 900 entries.
  start.back() = 900;
  const orvo_spblas_csr_arrays<double, int32_t> a{300'000, 300'000, 0, nullptr, nullptr, &start[0], &start[1]};
  const row_local_product<double, int32_t> product{{operation::n, matrix_type::g}, a, 1, {}, 0, {}, 1};
  EXPECT_TRUE(orvo::worth_a_team(product.microseconds()));
  EXPECT_EQ(product_team({8, true, 8}, product.work(), a.rows), 8);
  EXPECT_TRUE(orvo::worth_a_team(bsr_product_time<double, int32_t>(product.code, {a, 3, true}, 1)));
}

// work(i) is the sum over the first i rows, each counted as its entries plus one. The total is
// 11000, so the first boundary aims at 2750: work(565) is 2735 and work(566) is 2754, and the
// nearer one wins.
TEST(sparse_team, rows_are_divided_by_work) {
  // 500 rows of 2 entries, 500 of 18
  const auto work = [](int64_t i) { return i <= 500 ? 3 * i : 1500 + 19 * (i - 500); };
  EXPECT_EQ(boundary(1, 4, 1000, work), 566);
  EXPECT_EQ(boundary(2, 4, 1000, work), 711);
  EXPECT_EQ(boundary(3, 4, 1000, work), 855);

  // whatever the rows hold, the parts cover them in order; a row that outweighs a part gets one to itself
  std::mt19937 random(1);
  for (int round = 0; round < 2000; ++round) {
    const int64_t rows = random() % 50, parts = 1 + random() % 12;
    // The sums may start above zero, as they would for rows in the middle of a matrix.
    std::vector<int64_t> before(1, random() % 9);
    for (int64_t i = 0; i < rows; ++i) before.push_back(before.back() + random() % 5 * (random() % 7 == 0 ? 100 : 1));
    int64_t last = 0;
    // Both ends are included. Boundaries that never step back and finish at rows leave no row out
    // and give none away twice, even with more parts than rows.
    for (int64_t t = 0; t <= parts; ++t) {
      const int64_t next = boundary(t, parts, rows, [&](int64_t i) { return before[i]; });
      ASSERT_LE(last, next);
      last = next;
    }
    ASSERT_EQ(last, rows);
  }
}

// The same product said in several ways is one code: what threads and kernels see is told by four letters.
TEST(sparse_team, letters_become_one_code) {
  using complex = std::complex<double>;
  const auto code = [](char transa, const char* matdescra, bool by_columns, auto type) {
    // type is passed for its type alone; its value is not used.
    const decoded d = decode<decltype(type)>(read_transa(transa), *read_matdescra(matdescra, csr_products), by_columns);
    std::string text(d.negate, '-');
    return text += letters(d.code).data();
  };
  EXPECT_EQ(code('N', "GLNF", false, complex()), "ng__");
  EXPECT_EQ(code('C', "GLNF", true, complex()), "sg__");
  EXPECT_EQ(code('X', "GLNF", false, 1.0), "tg__");
  // Storage by columns and the T cancel out, which leaves n, but the stored triangle changes sides
  // from L to u.
  EXPECT_EQ(code('T', "HLNF", true, complex()), "nhun");
  // Without imaginary parts Hermitian is the same as symmetric, so real types get an s.
  EXPECT_EQ(code('T', "HLNF", true, 1.0), "nsun");
  EXPECT_EQ(code('C', "A*NF", false, complex()), "-cau_");
  // Read by columns the matrix is transposed; for an antisymmetric one that is a change of sign,
  // kept outside the four letters.
  EXPECT_EQ(code('N', "ALNF", true, 1.0f), "-nau_");
  // The identity is its own conjugate transpose, so the C disappears.
  EXPECT_EQ(code('C', "DLUF", false, complex()), "nd_u");
  EXPECT_FALSE(read_matdescra("XLNF", csr_products));
}
