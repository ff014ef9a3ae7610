/*
 * Checks iterative refinement through its exported routines: sparse products, division by a
 * diagonal, the single steps of real CGS, and the whole complex CGS. Each test runs for four pairs
 * of real and index type, and copy_of turns such a pair into the routines that serve it. Expected
 * values come from test_matrix, which fills the sparse arrays and a dense copy together, so a
 * plain dense product can judge the results. The CGS tests multiply the solution back and compare
 * it with the right-hand side, then provoke each way of giving up and check its code.
 */
#include <gtest/gtest.h>

#include "core/direct_solver/records.hpp"
#include "orvo/pds_refine.h"
#include "tests/support/matrix.hpp"
#include "tests/support/solver/graphs.hpp"

namespace orvo::test {
namespace {

// Left without a definition, so a pair of types that has no specialization below fails to compile
// instead of picking a wrong routine.
template <class R, class I>
struct copy_of;
// Pastes the copy's prefix into each exported name, so one typed test can reach the routines of
// its own pair as static members.
#define COPY_OF(copy, R, C, I)                                                \
  template <>                                                                 \
  struct copy_of<R, I> {                                                      \
    using real = R;                                                           \
    using index = I;                                                          \
    static constexpr auto product = orvo_pds_##copy##amuxy_zovuvod;           \
    static constexpr auto complex_product = orvo_pds_##copy##c_amuxy_zovuvod; \
    static constexpr auto diagonal = orvo_pds_##copy##diag_zovuvod;           \
    static constexpr auto complex_diagonal = orvo_pds_##copy##c_diag_zovuvod; \
    static constexpr auto cgs_i = orvo_pds_##copy##cgs_i;                     \
    static constexpr auto cgs_a = orvo_pds_##copy##cgs_a;                     \
    static constexpr auto cgs_b = orvo_pds_##copy##cgs_b;                     \
    static constexpr auto complex_cgs = orvo_pds_##copy##c_pre_cgs_zovuvod;   \
  };
ORVO_PDS_FOR_EACH_COPY(COPY_OF)

template <class>
struct refinement : testing::Test {};
using copies = testing::Types<copy_of<double, int64_t>, copy_of<float, int64_t>, copy_of<double, int32_t>,
                              copy_of<float, int32_t>>;
TYPED_TEST_SUITE(refinement, copies);

/// A random matrix with a heavy diagonal, in the solver's storage and dense
template <class T, class I>
struct test_matrix {
  // Row starts and column indices count from 1, as the solver takes them, hence the - 1 wherever
  // they are used here.
  graph_lists<I> lists;
  // n counts block rows and order counts scalar rows, so 12 rows of blocks of 3 give order 36. The
  // declaration order matters: order is computed from n and size, and dense is sized from order.
  I n, size, order;
  std::vector<T> values, dense;

  // An even mtype lists the upper triangle only, and its other half is mirrored into dense. An odd
  // one lists both halves, and each entry is copied as it is.
  test_matrix(int mtype, int block_size = 1, bool by_rows = false)
      : lists(random_graph(12, 20), 1, mtype % 2 == 0 ? listed::upper_triangle : listed::with_diagonal),
        n(12),
        size(block_size),
        order(n * size),
        dense(order * order) {
    random_numbers<T> random;
    for (int b = 0; b < n; ++b) {
      for (int p = lists.start[b] - 1; p < lists.start[b + 1] - 1; ++p) {
        for (int k = 0; k < size * size; ++k) {
          // The position k within a block is read by rows or by columns. With size 3, k = 5 is row
          // 1, column 2 of the block by rows, but row 2, column 1 by columns.
          const int i = b * size + (by_rows ? k / size : k % size);
          const int j = (lists.index[p] - 1) * size + (by_rows ? k % size : k / size);
          // The 8 is also what the preconditioner further down divides by, so the two must change
          // together.
          values.push_back(i == j ? T(8) : random());
          // A diagonal block is stored whole, so its lower half gets random values too, but dense
          // never sees them. A product that read them instead of the mirrored upper entries would
          // miss the expected result.
          if (mtype % 2 == 0 && i > j) continue;
          dense[i * order + j] = values.back();
          // Types 4 and -4 mirror the conjugate, while the other even types mirror the plain
          // value.
          if (mtype % 2 == 0) dense[j * order + i] = std::abs(mtype) == 4 ? conjugate(values.back()) : values.back();
        }
      }
    }
  }

  /// Of a general matrix without blocks
  void uncouple(int i, int j) {
    // Clears both (i, j) and (j, i), given from 0, in the dense copy and in the stored values. The
    // entries stay listed as explicit zeros, so the pattern is unchanged.
    for (const auto& [row, column] : {std::pair(i, j), {j, i}}) {
      dense[row * order + column] = 0;
      for (int p = lists.start[row] - 1; p < lists.start[row + 1] - 1; ++p)
        if (lists.index[p] == column + 1) values[p] = 0;
    }
  }

  // Multiplies by the matrix for mode 0, by its transpose for mode 1 and by its conjugate
  // transpose for mode 2. x may hold several columns end to end.
  std::vector<T> times(const std::vector<T>& x, int mode = 0) const {
    std::vector<T> y(x.size());
    for (size_t k = 0; k < y.size(); ++k) {
      // i is the row within the column and k - i the column's start: with order 12, k = 14 is row
      // 2 of the column that starts at 12.
      const size_t i = k % order;
      for (int j = 0; j < order; ++j) {
        const T entry = mode == 0 ? dense[i * order + j] : dense[j * order + i];
        y[k] += (mode == 2 ? conjugate(entry) : entry) * x[k - i + j];
      }
    }
    return y;
  }
};

template <class T>
std::vector<T> random_vector(int length) {
  std::vector<T> x(length);
  // A new generator is started from 7 on each call.
  std::ranges::generate(x, random_numbers<T>(7));
  return x;
}

template <class T>
void expect_near(const std::vector<T>& x, const std::vector<T>& y, double tolerance) {
  // ASSERT_LT leaves only this function, so the caller goes on after a mismatch. A NaN fails as
  // well, since no comparison with it is true.
  for (size_t i = 0; i < x.size(); ++i) ASSERT_LT(std::abs(x[i] - y[i]), tolerance) << i;
}

template <class T, class I, class Product>
void check_products(Product product, I mtype) {
  // For blocks of size 1 both layouts are the same, so one of them is enough.
  for (const auto& [size, by_rows] : {std::pair<I, I>{1, 1}, {3, 0}, {3, 1}}) {
    test_matrix<T, I> a(mtype, size, by_rows);
    // Kept to show after all the calls that the products left the index lists as they were.
    const graph_lists<I> before = a.lists;
    for (const I mode : {0, 1, 2}) {
      for (const auto& [nrhs, as_several] : {std::pair<I, I>{1, 0}, {1, 1}, {3, 0}}) {
        SCOPED_TRACE(testing::Message() << "type " << mtype << " blocks " << size << " mode " << mode);
        const std::vector<T> x = random_vector<T>(a.order * nrhs);
        // Starting from NaN exposes a row that the product skips, or adds to instead of setting.
        std::vector<T> y(x.size(), nan_value<T>());
        // A single column is tried with both 0 and 1 in the third place, and the result must be
        // the same.
        const I threads[] = {1, 100, as_several};
        product(&mode, &a.n, &nrhs, &mtype, &by_rows, threads, a.lists.start.data(), a.lists.index.data(),
                a.values.data(), x.data(), y.data(), nullptr, &size);
        expect_near(y, a.times(x, mode), 200 * epsilon<T>);
      }
    }
    EXPECT_TRUE(a.lists.start == before.start && a.lists.index == before.index);
  }
}

TYPED_TEST(refinement, products_of_every_type_and_storage) {
  using R = typename TypeParam::real;
  using I = typename TypeParam::index;
  for (const int mtype : {-2, 11}) check_products<R, I>(TypeParam::product, mtype);
  for (const int mtype : {4, -4, 6, 13}) check_products<std::complex<R>, I>(TypeParam::complex_product, mtype);
}

TYPED_TEST(refinement, real_diagonal_stops_at_a_zero_and_counts_signs) {
  using R = typename TypeParam::real;
  using I = typename TypeParam::index;
  // The third entry is a negative zero, which has to count as a zero and not as a negative number.
  const R d[] = {2, -1, -0.0, 5};
  const I nrhs = 2, on = 1, threads = 3;
  std::vector<R> x(8, 1), y(8, 9);
  I n = 4, error, positive, negative;
  // Reads n by reference, so the second call below sees the shorter diagonal.
  const auto call = [&] {
    TypeParam::diagonal(&n, &nrhs, nullptr, nullptr, d, x.data(), y.data(), &error, &on, &on, &threads, &positive,
                        &negative);
    return std::tuple(error, positive, negative);
  };
  // The zero is reported as its position from 1, negated: -3. The counts cover the 2 and the -1
  // before it, but not the 5 after it.
  EXPECT_EQ(call(), std::tuple(-3, 1, 1));
  EXPECT_EQ(y, std::vector<R>(8, 9));
  n = 2;
  EXPECT_EQ(call(), std::tuple(0, 1, 1));
  // With n = 2 the two columns lie at x[0] and x[2], and each becomes 1 / 2 and 1 / -1. These
  // values also show that the failed call had left x at 1.
  EXPECT_EQ(x, (std::vector<R>{0.5, -1, 0.5, -1, 1, 1, 1, 1}));
}

TYPED_TEST(refinement, complex_diagonal_divides_by_tiny_entries_and_their_conjugates) {
  using R = typename TypeParam::real;
  using I = typename TypeParam::index;
  using complex = std::complex<R>;
  // The square of this number underflows to zero, so a division through the squared modulus of d
  // would break down. The exact quotient is harmless: 2t / (t + ti) = 1 - i, or 1 + i with d
  // conjugated.
  const R tiny = 4 * std::numeric_limits<R>::min();
  const complex d{tiny, tiny};
  const I one = 1, off = 0;
  for (const I conjugated : {0, 1}) {
    complex x = 2 * tiny, y;
    I error = 9;
    TypeParam::complex_diagonal(&one, &one, nullptr, nullptr, &d, &x, &y, &error, &off, &one, &one, &conjugated);
    EXPECT_EQ(error, 0);
    // With the flag off the quotient goes to y and x must survive. The real test has it on and
    // finds the result in x.
    EXPECT_EQ(x, 2 * tiny);
    EXPECT_LT(std::abs(y - complex(1, conjugated ? 1 : -1)), epsilon<R>);
  }
}

TYPED_TEST(refinement, real_steps_solve_a_system_and_report_breakdowns) {
  using R = typename TypeParam::real;
  using I = typename TypeParam::index;
  const test_matrix<R, I> a(11);
  const I nrhs = 2, n = a.order, threads = 3;
  const std::vector<R> b = random_vector<R>(n * nrhs);
  // x starts at zero, so the first residual r is b itself. Each column has 7 numbers in records,
  // which carry the state from one step to the next.
  std::vector<R> r = b, x(b.size()), q = b, p = b, v = b, records(7 * nrhs);
  I status, iterations;
  const auto step = [&](auto routine) {
    routine(&nrhs, &n, r.data(), x.data(), q.data(), p.data(), v.data(), b.data(), &status, &iterations, records.data(),
            nullptr, nullptr, nullptr, &threads);
    return status;
  };
  // Has to come first: it gives iterations its first value, which the loop reads, and prepares
  // records.
  TypeParam::cgs_i(&nrhs, &n, r.data(), x.data(), q.data(), p.data(), v.data(), b.data(), &status, &iterations,
                   records.data());
  // The products with the matrix are the caller's part: cgs_a leaves a direction in p, cgs_b needs
  // A p in v, and then leaves in v the vector whose product is taken off r.
  while (iterations < 6) {
    ASSERT_EQ(step(TypeParam::cgs_a), 0);
    v = a.times(p);
    ASSERT_EQ(step(TypeParam::cgs_b), 0);
    std::ranges::transform(r, a.times(v), r.begin(), std::minus{});
  }
  // The fixed 1e-7 decides for double, and the multiple of epsilon, about 1.2e-5, for float.
  expect_near(a.times(x), b, 1e-7 + 100 * epsilon<R>);

  // From here each breakdown is forced by spoiling one input: the second number of records for
  // cgs_a, and v for cgs_b. Every cause has its own status, 1 to 4.
  r = b;
  records[1] = 0;
  EXPECT_EQ(step(TypeParam::cgs_a), 1);
  records[1] = std::numeric_limits<R>::infinity();
  EXPECT_EQ(step(TypeParam::cgs_a), 2);
  std::ranges::fill(v, 0);
  EXPECT_EQ(step(TypeParam::cgs_b), 3);
  std::ranges::transform(b, v.begin(), [](R entry) { return R(1e11) * entry; });
  EXPECT_EQ(step(TypeParam::cgs_b), 4);
}

/// Complex CGS, preconditioned by the diagonal
template <class Copy>
struct iteration {
  using R = typename Copy::real;
  using I = typename Copy::index;
  using complex = std::complex<R>;
  static constexpr double tolerance = 1000 * epsilon<R>;
  static constexpr I nrhs = 2, threads = 2;
  test_matrix<complex, I> a{13};
  // Sized from a.order, so a has to be declared before it.
  std::vector<complex> b = random_vector<complex>(a.order * nrhs), x, shadow;
  // Transpose mode 2 solves with the conjugate transpose, which is why the tests check the
  // solution with times(x, 2).
  orvo_pds_solver_struct solver{.reals_per_value = 2,
                                .mtype = 13,
                                .solve_threads = threads,
                                .cgs_max_iterations = 50,
                                .cgs_stagnation_from = 25,
                                .transpose_mode = 2};
  // How many preconditioner calls succeed before they start to fail. The default is far more than
  // 50 iterations use up.
  int solves_left = 1000;
  I iterations = 0;

  /// status, the record's error, and its flag of failure
  std::tuple<int, int, int> run(int extra_work = 0) {
    // The callback is a plain function pointer and can't capture, so it finds this object through
    // the context.
    solver.context = this;
    solver.precondition = [](void* context, int64_t columns, void* out, const void* in) -> int64_t {
      auto& self = *static_cast<iteration*>(context);
      for (int i = 0; i < columns * self.a.order; ++i)
        static_cast<complex*>(out)[i] = static_cast<const complex*>(in)[i] / R(8);
      // The count is tested before it is lowered: with 1 left the first call succeeds and the
      // second returns -1.
      return self.solves_left-- > 0 ? 0 : -1;
    };
    x = b;
    for (complex& entry : x) entry /= 8;
    shadow = x;
    // The exact length, counted in reals: 2 * (10 * 12 + 18 + 4 * 2) = 292. Even one more is
    // refused, which the test of failures uses.
    const I lwork = nrhs * (10 * a.n + 18 + 4 * threads) + extra_work, copy = 1;
    std::vector<R> work(lwork);
    const std::vector<double> parameters(13, tolerance);
    I status;
    const void* no = nullptr;
    Copy::complex_cgs(&a.n, &nrhs, a.values.data(), a.lists.start.data(), a.lists.index.data(), shadow.data(), x.data(),
                      no, no, no, no, no, no, no, no, no, no, no, no, &status, &solver, parameters.data(), no,
                      work.data(), &lwork, &iterations, &copy, no, no, no, no, no, no, no);
    return {status, solver.solve_status, solver.refinement_failed};
  }
};

TYPED_TEST(refinement, complex_cgs_converges) {
  iteration<TypeParam> cgs;
  EXPECT_EQ(cgs.run(), std::tuple(0, 0, 0));
  expect_near(cgs.a.times(cgs.x, 2), cgs.b, 10 * cgs.tolerance);
  // The solution must end up in both vectors.
  EXPECT_EQ(cgs.shadow, cgs.x);
}

TYPED_TEST(refinement, complex_cgs_leaves_out_solved_columns) {
  // Column 1 is zero, or solved by the first step: its unknown isn't coupled, and its size is a power of 2.
  for (const int entry : {0, 4}) {
    iteration<TypeParam> cgs;
    const int n = cgs.a.order;
    // Row and column 0 keep only their diagonal 8, so 4 / 8 = 0.5 solves the column without
    // rounding and its residual is exactly zero. Column 2 still has to iterate.
    for (int i = 1; i < n; ++i) cgs.a.uncouple(0, i);
    std::fill_n(cgs.b.begin(), n, 0);
    cgs.b[0] = entry;
    EXPECT_EQ(cgs.run(), std::tuple(0, 0, 0)) << entry;
    expect_near(cgs.a.times(cgs.x, 2), cgs.b, 10 * cgs.tolerance);
  }
}

TYPED_TEST(refinement, complex_cgs_tells_why_it_gave_up) {
  // Makes a new object for each case, since a run leaves its marks in the solver record and in
  // solves_left.
  const auto outcome = [](auto&& change) {
    iteration<TypeParam> cgs;
    change(cgs);
    return cgs.run();
  };
  EXPECT_EQ(iteration<TypeParam>().run(1), std::tuple(-4, -2, 1));
  EXPECT_EQ(outcome([](auto& c) { c.solver.cgs_max_iterations = 0; }), std::tuple(-3, 0, 1));
  EXPECT_EQ(outcome([](auto& c) { c.solver.cgs_stagnation_from = 1; }), std::tuple(-2, 0, 1));
  EXPECT_EQ(outcome([](auto& c) { c.solver.cgs_divergence = 0; }), std::tuple(-1, 0, 1));
  EXPECT_EQ(outcome([](auto& c) { c.b[0] = NAN; }), std::tuple(-1, 0, 1));
  // A failing preconditioner leaves status at 0 and shows only in the record, so a caller must
  // look there too. The first call fails here, the second in the next case.
  EXPECT_EQ(outcome([](auto& c) { c.solves_left = 0; }), std::tuple(0, -3, 1));
  EXPECT_EQ(outcome([](auto& c) { c.solves_left = 1; }), std::tuple(0, -3, 1));
}

}  // namespace
}  // namespace orvo::test
