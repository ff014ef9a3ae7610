// Gathers and scatters, on worked numbers.
#include "front/solver/solve_request.hpp"
#include "tests/support/solver/made_up_factor.hpp"

using namespace orvo;
using namespace orvo::test;

namespace {

// The gathers and the scatters share this layout. The result lists the first column only, and
// columns_of stretches it to the other two.
struct transfer_case {
  int mtype, scale_on, divide, first_row, mode;
  std::vector<double> result;  // 0: not written
};

/// Three columns: v, 2 v and 4 v. Complex values get an imaginary part of their own.
template <class T>
std::vector<T> columns_of(const std::vector<double>& v) {
  std::vector<T> x;
  // Permuting and scaling are linear, so one expected column settles the others: a result of 30
  // also stands for 60 and 120 in the later columns.
  for (const int times : {1, 2, 4})
    for (const double value : v) {
      if constexpr (is_complex<T>)
        x.emplace_back(times * value, -2 * times * value);
      else
        x.push_back(times * value);
    }
  return x;
}

template <class Types>
class Transfer : public ::testing::Test {};
TYPED_TEST_SUITE(Transfer, all_solver_types);

TYPED_TEST(Transfer, WorkedNumbers) {
  using T = typename TypeParam::value;
  using I = typename TypeParam::index;
  using calls = solver::solve_calls<T, I>;
  const I n = 3, nrhs = 3, cap = 2, perm[] = {3, 1, 2}, perm_q[] = {3, 1, 2};
  // Two sets of factors in one array: a case takes either 2, 4, 5 or 0.5, 0.25, 0.125, picked by
  // the permuted row.
  const real_of<T> scale[] = {2, 4, 5, 0.5, 0.25, 0.125};
  const std::vector<double> source = {10, 20, 30};

  // Unscaled, row i takes source[perm[i]], so 10, 20, 30 becomes 30, 10, 20. The second case
  // multiplies: 30 * 5, 10 * 2, 20 * 4. The third divides by the same factors. The fifth goes
  // through perm[perm_q[i]] = 2, 3, 1 and uses the second set: 20 * 0.25, 30 * 0.125, 10 * 0.5.
  // Rows before first_row stay zero, and a first row of 4 leaves nothing to do.
  const transfer_case gathers[] = {{11, 0, 1, 1, 0, {30, 10, 20}}, {-2, 1, 0, 1, 0, {150, 20, 80}},
                                   {10, 1, 1, 1, 1, {6, 5, 5}},    {11, 1, 1, 1, 1, {150, 20, 80}},
                                   {11, 1, 1, 1, 0, {5, 3.75, 5}}, {11, 1, 0, 2, 0, {0, 3.75, 5}},
                                   {2, 1, 0, 4, 0, {0, 0, 0}}};
  for (const transfer_case& c : gathers)
    for (const auto gather : {calls::gather_columns, calls::gather_rows}) {
      const I threads = 2, mtype = c.mtype, on = c.scale_on, divide = c.divide, first = c.first_row, mode = c.mode;
      std::vector<T> x(n * nrhs);
      gather(&threads, &n, &mtype, &nrhs, x.data(), columns_of<T>(source).data(), perm, perm_q, scale, &on, &divide,
             &first, &mode);
      EXPECT_EQ(x, columns_of<T>(c.result)) << "gather " << &c - gathers;
    }

  // A scatter writes source[i] to row perm[i], so 10, 20, 30 lands as 20, 30, 10. A scale_on of -1
  // leaves it unscaled. Mode 2 sends row i to perm[perm_q[i]] with the second set of factors: 30 *
  // 0.5, 10 * 0.25, 20 * 0.125. In the case of type 13 row 1 is skipped, and the rest is divided:
  // 30 / 0.5 and 20 / 0.125.
  const transfer_case scatters[] = {{11, -1, 1, 1, 1, {20, 30, 10}},  {-2, 1, 0, 1, 1, {40, 120, 50}},
                                    {11, 1, 1, 1, 0, {10, 7.5, 2}},   {11, 1, 0, 1, -1, {40, 120, 50}},
                                    {11, 1, 0, 1, 2, {15, 2.5, 2.5}}, {13, 1, 1, 2, 1, {60, 0, 160}},
                                    {2, 0, 0, 3, 0, {0, 30, 0}},      {2, 1, 0, 4, 0, {0, 0, 0}}};
  for (const transfer_case& c : scatters)
    for (const auto scatter : {calls::scatter_columns, calls::scatter_rows})
      for (const I in_b : {0, 1, 2}) {
        const I mtype = c.mtype, on = c.scale_on, divide = c.divide, first = c.first_row, mode = c.mode;
        const bool by_columns = scatter == calls::scatter_columns;
        I threads = 4;
        // The scatter by columns gets work space for cap columns, the one by rows for a single
        // column.
        std::vector<T> x = columns_of<T>(source), b(n * nrhs), work(by_columns ? cap * n : n);
        scatter(&in_b, &threads, &n, &mtype, &nrhs, x.data(), b.data(), work.data(), perm, scale, perm_q, &cap, &on,
                &divide, &first, &mode);
        std::vector<double> in_place = source;
        // With in_b at 0 the result replaces x, but rows that aren't written keep their source
        // value. With 1 it goes to b, and with 2 both arrays must stay as they were.
        for (I i = 0; i < n; ++i)
          if (in_b == 0 && c.result[i] != 0) in_place[i] = c.result[i];
        EXPECT_EQ(x, columns_of<T>(in_place)) << "scatter " << &c - scatters;
        EXPECT_EQ(b, in_b == 1 ? columns_of<T>(c.result) : std::vector<T>(n * nrhs)) << "scatter " << &c - scatters;
        // The scatter by columns lowers the caller's thread count from 4 to cap, which is why
        // threads is set afresh for each call.
        EXPECT_EQ(threads, by_columns ? cap : 4);
      }
}

}  // namespace
