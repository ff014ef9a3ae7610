// The solve driver: its plan, and solves in the caller's order and scale on made-up factors.
#include "direct_solver/solve/driver_plan.hpp"
#include "front/solver/solve_request.hpp"
#include "tests/support/settings.hpp"
#include "tests/support/solver/made_up_factor.hpp"

using namespace orvo;
using namespace orvo::test;
using pds::factor_shape;

namespace {

/// A made-up factor as that of a permuted, scaled and, if general, matched matrix
template <class T, class I>
struct callers_system {
  // The factor has its own order and no scaling. The arrays below describe how the caller's matrix
  // would differ from it.
  made_up_factor<T, I> f;
  orvo_pds_solver_struct record;
  int64_t iparm[pds::iparm_length] = {};
  // All count from 1. perm gives the caller's block row for each one of the factor, while
  // block_start follows the caller's order.
  std::vector<I> perm, perm_q, block_start = {1};
  std::vector<int64_t> callers_row;  // of each scalar row of the factor, from 0
  std::vector<real_of<T>> scale;

  explicit callers_system(const factor_recipe& recipe) : f(recipe), perm(f.n), perm_q(f.scalar_rows) {
    std::mt19937 dice(3);
    for (std::vector<I>* p : {&perm, &perm_q}) {
      std::iota(p->begin(), p->end(), 1);
      std::shuffle(p->begin(), p->end(), dice);
    }
    // The leading 1 stays in place, and the size of the caller's block b goes to index b. The
    // running sum then gives starts from 1: sizes 2 and 3 make {1, 2, 3} and then {1, 3, 6}.
    block_start.resize(f.n + 1);
    for (I i = 0; i < f.n; ++i) block_start[perm[i]] = f.scalar_start[i + 1] - f.scalar_start[i];
    std::partial_sum(block_start.begin(), block_start.end(), block_start.begin());
    // Follows the factor's order and lists the caller's rows. With starts {1, 3, 6} and perm {2,
    // 1} the result is 2, 3, 4, 0, 1.
    for (const I block : perm)
      for (I row = block_start[block - 1]; row < block_start[block]; ++row) callers_row.push_back(row - 1);
    // Powers of 2 scale without rounding. The second half of the array serves the matched side of
    // a general matrix, see callers().
    for (int64_t i = 0; i < 2 * f.scalar_rows; ++i) scale.push_back(dice() % 2 ? 2 : 0.5);

    const pds::factor_form form = recipe.form;
    // Follows the shape of the factor: with U it is general, without D positive definite, and the
    // rest are indefinite. Only the last kind has to tell Hermitian from symmetric.
    if (form.has_u())
      record.mtype = is_complex<T> ? 13 : 11;
    else if (!form.has_d())
      record.mtype = is_complex<T> ? 4 : 2;
    else if (is_complex<T>)
      record.mtype = form.hermitian ? -4 : 6;
    else
      record.mtype = -2;
    record.n = f.n;
    record.reals_per_value = is_complex<T> ? 2 : 1;
    record.work_len = f.tallest;
    record.nsuper = f.nsuper;
    // The schemes' own argument of this name counts the other way round, with 0 for Bunch-Kaufman.
    record.pivot_kind = form.shape == factor_shape::bunch_kaufman ? 1 : 0;
    record.dist_threads = recipe.leaves;
    record.scale_on = 1;
    record.bs = f.block_size;
    record.is_vbsr = f.variable() ? 1 : 0;
  }

  /// A right-hand side or a solution of the factor, as the caller has it
  std::vector<T> callers(const std::vector<T>& v, bool is_b) const {
    const int64_t n = f.scalar_rows;
    // Matching moves the rows of a general matrix only, so it touches one side of the system: b in
    // mode 0, but x in the transposed modes. The result therefore depends on the transpose_mode
    // set at the time of the call.
    const bool matched = record.scale_on && f.recipe.form.has_u() && is_b == (record.transpose_mode == 0);
    std::vector<T> result(v.size());
    for (size_t i = 0; i < v.size(); ++i) {
      // A matched row goes through both permutations: first to the caller's row, then through
      // perm_q, which counts from 1.
      const int64_t row = matched ? perm_q[callers_row[i % n]] - 1 : callers_row[i % n];
      const real_of<T> factor = record.scale_on ? scale[matched ? n + row : row] : 1;
      // i - i % n is the start of the column. This undoes what the driver will do to b, so b is
      // divided by the factor, while a solution is multiplied by it.
      result[i - i % n + row] = is_b ? v[i] / factor : v[i] * factor;
    }
    return result;
  }

  // Takes b by value, because the driver may use it as its output. x starts as NaN, so an entry
  // that is never written can't pass for a result.
  std::vector<T> solve(std::vector<T> b) {
    const I nrhs = b.size() / f.scalar_rows;
    std::vector<T> x(b.size(), nan_value<T>()), work(b.size());
    std::vector<I> marks(f.nsuper + 2);
    solver::solve_calls<T, I>::driver(
        &nrhs, x.data(), b.data(), perm.data(), nullptr, f.first_col.data(), f.mixed_start.data(), f.mixed_rows.data(),
        f.l_start.data(), f.l.data(), f.u_start.data(), f.u.data(), f.col_super.data(), f.pivots.data(),
        f.col_pivots.data(), &record, iparm, work.data(), perm_q.data(), scale.data(), f.tree.data(), marks.data(),
        f.value_start.data(), nullptr, f.scalar_start.data(), block_start.data());
    return record.result_in_b ? b : x;
  }

  // Each phase takes the result of the one before as its right-hand side. Phase 0 is put back at
  // the end, so that a later solve() does everything at once again.
  std::vector<T> solve_in_phases(std::vector<T> x) {
    for (record.solve_phase = 1; record.solve_phase <= 3; ++record.solve_phase) x = solve(x);
    record.solve_phase = 0;
    return x;
  }
};

template <class Types>
class Driver : public ::testing::Test {};
using one_of_each_copy = ::testing::Types<solver_types<float, int32_t>, solver_types<double, int64_t>,
                                          solver_types<orvo_complex8, int64_t>, solver_types<orvo_complex16, int32_t>>;
// Every value type appears once and each index width twice, which leaves out half of the
// combinations.
TYPED_TEST_SUITE(Driver, one_of_each_copy);

TYPED_TEST(Driver, SolvesAtOnceInPhasesAndAroundASchurComplement) {
  using T = typename TypeParam::value;
  for (const pds::factor_form form : all_factor_forms<T>())
    for (const storage kept : all_storages) {
      callers_system<T, typename TypeParam::index> s({.form = form, .kept = kept, .leaf_panels = 9});
      for (const int mode : {0, 1, 2}) {
        SCOPED_TRACE(s.f.recipe.text() + ", mode " + std::to_string(mode));
        // Has to be set before callers() is used below, which reads it to find the matched side.
        s.record.transpose_mode = mode;
        // Alternates with the mode and the storage, so that both places for the result are tried.
        s.record.result_in_b = (mode + int(kept)) % 2;
        const std::vector<T> columns = s.f.random_columns(mode == 1 ? 1 : 3);
        const std::vector<T> b = s.callers(s.f.times(mode, columns), true), x = s.callers(columns, false);
        // The system is reused for all modes, and the previous one left this at 1.
        s.record.trailing_mode = 0;
        EXPECT_TRUE(same_vector(s.solve(b), x));
        EXPECT_TRUE(same_vector(s.solve_in_phases(b), x));
        s.record.trailing_mode = 1;
        // Counts block rows from the first column of the seventh panel to the end, so the Schur
        // complement begins at a panel. With n = 20 and that column at 16 it is 5 rows.
        s.record.trailing_rows = s.f.n + 1 - s.f.first_col[6];
        EXPECT_TRUE(same_vector(s.solve_in_phases(b), x));
        EXPECT_EQ(s.record.solve_status, 0);
      }
    }
}

using real_system = callers_system<double, int32_t>;

TEST(Driver, PartialSolvesGiveTheWantedRows) {
  for (const pds::factor_form form : all_factor_forms<double>())
    for (const storage kept : all_storages)
      for (const int partial : {1, 2, 3})
        for (const int trailing : {0, 1}) {
          real_system s({.form = form, .kept = kept, .leaf_panels = 9});
          SCOPED_TRACE(s.f.recipe.text() + ", partial mode " + std::to_string(partial));
          // Without scaling there is no matching either, so callers_row alone tells where a row of
          // b or x lies. set_head depends on that.
          s.record.scale_on = form.has_u() ? 0 : 1;
          // Without a Schur block the last rows may begin inside a panel.
          const int64_t last_rows = s.f.n + trailing - s.f.first_col[6];
          // The number of scalar rows ahead of the last ones. scalar_start counts from 1, hence
          // the - 1.
          const int64_t from = s.f.scalar_start[s.f.n - last_rows] - 1;
          // Overwrites the rows ahead of the last ones, in every column and at the caller's
          // places, and returns a changed copy.
          const auto set_head = [&](std::vector<double> v, double value) {
            for (size_t at = 0; at < v.size(); at += s.f.scalar_rows)
              for (int64_t i = 0; i < from; ++i) v[at + s.callers_row[i]] = value;
            return v;
          };
          std::vector<double> b = s.f.random_columns(2);
          // The reference is a full solve, so it has to run before iparm asks for a partial one.
          // Modes 1 and 2 take the head of b as zero, while mode 3 uses all of b.
          std::vector<double> expected = s.solve(partial == 3 ? b : set_head(b, 0));
          // The head is now NaN instead of zero: if modes 1 or 2 read it at all, the result would
          // be spoiled.
          if (partial != 3) b = set_head(b, nan_value<double>());
          s.iparm[pds::iparm_partial_mode] = partial;
          s.iparm[pds::iparm_partial_rows] = last_rows;
          s.record.trailing_mode = trailing;
          s.record.trailing_rows = last_rows;
          // Mode 2 promises every row of x. The others promise only the last rows, so the head is
          // blanked on both sides before comparing.
          const auto wanted = [&](const std::vector<double>& x) { return partial == 2 ? x : set_head(x, 0); };
          expected = wanted(expected);
          if (!trailing) {
            EXPECT_TRUE(same_vector(wanted(s.solve(b)), expected));
          }
          EXPECT_TRUE(same_vector(wanted(s.solve_in_phases(b)), expected));
        }
}

TEST(Driver, ALargeFactorTakesThreads) {
  real_system s(
      {.form = {factor_shape::lu}, .leaves = 4, .leaf_panels = 900, .separator_panels = 30, .widths = {1, 2, 6}});
  s.record.solve_threads = 4;
  // Sits exactly at the limit from which a solve may take threads.
  s.record.solve_size = pds::threaded_solve_entries;
  const with_core core;
  for (const int nrhs : {1, 3}) {
    const std::vector<double> columns = s.f.random_columns(nrhs);
    // Counted afresh for each number of columns, since the count is what tells the two routes
    // apart.
    core->allocations = 0;
    EXPECT_TRUE(same_vector(s.solve(s.callers(s.f.times(0, columns), true)), s.callers(columns, false)));
    EXPECT_EQ(core->allocations > 4, nrhs == 1) << "one column, and no more, goes through the tree";
  }
}

TEST(Driver, ReportsWhatItCannotDo) {
  real_system s({.form = {factor_shape::single_pivots}, .kept = storage::blocks});
  const std::vector<double> b = s.f.random_columns(1);
  int failures = 0;
  // With the result in b, the returned vector is the caller's own buffer, so the test can see
  // whether a failed solve left it intact.
  s.record.result_in_b = 1;
  std::vector<double> x;
  with_failing_allocations([&] { x = s.solve(b); },
                           [&](int64_t) {
                             // The status is 1 for a failure and 0 otherwise, so the sum counts
                             // the failed solves.
                             failures += s.record.solve_status;
                             EXPECT_EQ(x == b, s.record.solve_status == 1);
                           });
  EXPECT_EQ(failures, 2);
  EXPECT_EQ(s.record.solve_status, 0);
  EXPECT_EQ(s.record.error, -1) << "a success leaves it alone";

  s.record.error = 0;
  s.record.mtype = 1;
  // A type the driver doesn't handle is turned down before b is touched.
  EXPECT_EQ(s.solve(b), b);
  EXPECT_EQ(s.record.solve_status, 1);
  EXPECT_EQ(s.record.error, -1);
}

TEST(Driver, Plan) {
  struct request {
    orvo_pds_solver_struct record;
    int64_t partial = 0, last_rows = 0, nrhs = 1;
    std::vector<int> tree = {1, 400, 401, 800};
  };
  // 1000 panels of 10 block rows of 2 rows
  std::vector<int> row_snode(10000);
  // Panels count from 1: rows 0 to 9 belong to panel 1, rows 9990 to 9999 to panel 1000.
  for (int row = 0; row < 10000; ++row) row_snode[row] = row / 10 + 1;
  // Starts each case from the same request and lets it change a few fields. Both n and solve_size
  // of that request lie exactly at their limits for threads.
  const auto plan = [&](void (*change)(request&)) {
    request r = {{.n = 10000,
                  .mtype = -2,
                  .solve_threads = 8,
                  .solve_size = 250000,
                  .nsuper = 1000,
                  .dist_threads = 8,
                  .scale_on = 1,
                  .bs = 2}};
    change(r);
    int64_t iparm[pds::iparm_length] = {};
    iparm[pds::iparm_partial_mode] = r.partial;
    iparm[pds::iparm_partial_rows] = r.last_rows;
    return pds::plan_solve(r.record, iparm, r.nrhs, row_snode.data(), r.tree.data(), nullptr);
  };

  // One less in n or solve_size, or a serial_flag of 1, brings the team down to one thread. The
  // other changes keep all 8 threads and only rule out the tree.
  const struct {
    void (*change)(request&);
    int threads;
    bool tree;
  } teams[] = {{[](request&) {}, 8, true},
               {[](request& r) { r.record.n = 9999; }, 1, false},
               {[](request& r) { r.record.solve_size = 249999; }, 1, false},
               {[](request& r) { r.record.serial_flag = 1; }, 1, false},
               {[](request& r) { r.record.serial_flag = r.nrhs = 2; }, 8, false},
               {[](request& r) { r.record.ctl_request = 1; }, 8, false},
               {[](request& r) { r.record.dist_threads = 16; }, 8, false},
               {[](request& r) { r.last_rows = 3; }, 8, false},
               {[](request& r) { r.record.trailing_mode = r.record.trailing_rows = 1; }, 8, false},
               {[](request& r) {
                  // Only the tree differs from the first case, so its own ranges are what make it
                  // unusable.
                  r.tree = {1, 999, 1000, 1000};
                },
                8, false}};
  for (const auto& c : teams) {
    EXPECT_EQ(plan(c.change)->threads, c.threads) << &c - teams;
    EXPECT_EQ(plan(c.change)->tree_usable, c.tree) << &c - teams;
  }

  // The last 15 of 10000 block rows begin at index 9985, which is in panel 9985 / 10 + 1 = 999 and
  // at scalar row 9985 * 2 + 1 = 19971. The end of the panels is exclusive.
  const struct {
    void (*change)(request&);
    range panels;
    pds::transfer_plan gather, scatter;
  } rows[] = {{[](request& r) {
                 r = {r.record, 1, 15};
               },
               {999, 1001},
               {19971, 1, 0},
               {19971, 1, 0}},
              {[](request& r) {
                 // The same panels as in mode 1, but the transfers cover the vector from row 1.
                 r = {r.record, 5, 15};
               },
               {999, 1001},
               {1, 1, 0},
               {1, 1, 0}},
              {[](request& r) { r.partial = 1; }, {1, 1001}, {1, 1, 0}, {1, 1, 0}},
              {[](request& r) { r.record.solve_phase = 1; }, {1, 1001}, {1, 1, 0}, {1, 1, 1}},
              {[](request& r) { r.record.solve_phase = 3; }, {1, 1001}, {1, 1, 1}, {1, 1, 0}},
              {[](request& r) { r.record.solve_phase = r.record.mtype = 2; }, {1, 1001}, {1, 0, 0}, {1, 0, 0}}};
  // The phases differ in the third number of a transfer: it is set for the scatter of phase 1 and
  // the gather of phase 3, where a vector passes between phases.
  for (const auto& c : rows) {
    const pds::driver_plan p = *plan(c.change);
    EXPECT_TRUE(p.panels == c.panels && p.gather == c.gather && p.scatter == c.scatter) << &c - rows;
  }

  // No plan is made for more last rows than the matrix has, for a trailing block whose rows
  // weren't given, or for complex values with a real matrix type.
  EXPECT_FALSE(plan([](request& r) { r = {r.record, 1, 10001}; }));
  EXPECT_FALSE(plan([](request& r) { r.record.trailing_mode = 1; }));
  EXPECT_FALSE(plan([](request& r) { r.record.reals_per_value = 2; }));
}

}  // namespace
