// The schemes by columns, by levels and with look-ahead, on made-up factors.
#include "direct_solver/solve/schemes.hpp"

#include "direct_solver/solve/panel_queue.hpp"
#include "front/solver/solve_request.hpp"
#include "tests/support/settings.hpp"
#include "tests/support/solver/made_up_factor.hpp"

using namespace orvo;
using namespace orvo::test;
using pds::factor_shape;

namespace {

enum class scheme { by_columns, by_levels, look_ahead };

/// One call of a scheme, through its exported name if it has one
template <class T, class I>
struct call {
  // Held by reference, so the factor must outlive the call object.
  const made_up_factor<T, I>& f;
  scheme road = scheme::by_columns;
  // Only the scheme by columns is handed threads. The other two get their team from the leaves of
  // the factor.
  I mode = 0, threads = 1, phase = 0;
  // Panels count from 1 and last is included. The range and with_diagonal reach the scheme by
  // columns only, and the others run over the whole factor.
  I first = 1, last = f.nsuper, partial = 0, with_diagonal = 0, first_mark = 0;
  I kind = f.recipe.form.shape == factor_shape::cholesky ? 0 : 2;

  /// Returns the status.
  I operator()(std::vector<T>& x) const {
    using calls = solver::solve_calls<T, I>;
    const pds::factor_form form = f.recipe.form;
    // Bunch-Kaufman is 0 here, the reverse of pivot_kind in the solver record.
    const I pivot_kind = form.shape == factor_shape::bunch_kaufman ? 0 : 1, unsym = form.has_u() ? 1 : 0;
    const I sign = form.hermitian ? -1 : 1;
    const I nrhs = x.size() / f.scalar_rows, leaves = f.recipe.leaves;
    // The 5s stand for leftovers of earlier use: a scheme has to set the marks it needs. Only the
    // first two carry a request.
    std::vector<I> marks(f.nsuper + 2, 5), tree = f.tree;
    marks[0] = first_mark;
    marks[1] = partial;
    const I* map = f.tree.data() + pds::panel_bounds_offset;
    // With a first mark of 777 the panel bounds are passed as a separate array. Cutting the tree
    // here and growing it again replaces its own bounds with zeros, so a scheme that still read
    // them there would fail.
    if (first_mark == 777) tree.resize(pds::panel_bounds_offset);
    tree.resize(f.tree.size());
    // Neither success nor failure, so a routine that forgets to set the status is noticed.
    I status = -1;
    // The trailing pack is empty for blocks of one size and holds three more arrays for variable
    // ones, so one lambda serves both exported signatures.
    const auto by_columns = [&](auto routine, auto... blocks) {
      routine(&f.block_size, &f.n, &threads, &nrhs, &f.tallest, &f.nsuper, &first, &last, f.first_col.data(),
              f.rows_start.data(), f.rows.data(), f.l_start.data(), f.l.data(), f.u_start.data(), f.u.data(),
              f.pivots.data(), f.col_pivots.data(), x.data(), &pivot_kind, marks.data(), &kind, &unsym, &sign, &phase,
              &mode, &with_diagonal, &status, blocks...);
    };
    const auto by_levels = [&](auto routine, auto... blocks) {
      routine(&f.block_size, &f.n, nullptr, first_mark == 777 ? map : nullptr, &f.tallest, &f.nsuper,
              f.first_col.data(), f.rows_start.data(), f.rows.data(), f.l_start.data(), f.l.data(), f.u_start.data(),
              f.u.data(), f.pivots.data(), f.col_pivots.data(), x.data(), &pivot_kind, &leaves, tree.data(),
              marks.data(), &kind, &unsym, &sign, &phase, &mode, &status, blocks...);
    };
    // Chooses the routine by the factor's storage and adds the arrays that only variable blocks
    // need.
    const auto in_storage = [&](auto run, auto fixed, auto variable) {
      if (!f.variable()) return run(fixed);
      run(variable, f.value_start.data(), f.row_offset.data(), f.scalar_start.data());
    };
    if (road == scheme::by_columns) in_storage(by_columns, calls::by_columns, calls::by_columns_vbsr);
    if (road == scheme::by_levels) in_storage(by_levels, calls::by_levels, calls::by_levels_vbsr);
    // Look-ahead is run for real values only and has no exported name here. Its bool becomes the
    // same status as that of the others, 0 or 2, and it returns before the checks of the marks.
    if constexpr (!is_complex<T>) {
      if (road == scheme::look_ahead)
        return pds::solve_with_look_ahead(f.for_solve(mode), phase, {leaves, tree.data(), map}, marks.data(), x.data())
                   ? 0
                   : 2;
    }
    // After a failure for lack of memory the caller may try again with the same arrays, so the
    // request in the marks must still be there.
    if (status == 2) {
      EXPECT_EQ(marks[0], first_mark) << "the call can't be repeated";
      EXPECT_TRUE(road != scheme::by_columns || marks[1] == partial);
    }
    return status;
  }
};

struct road {
  scheme taken;
  int nrhs;
};

// Several columns go only through the scheme by columns. The other schemes are tried with one.
template <class T>
std::vector<road> all_roads() {
  std::vector<road> roads = {{scheme::by_columns, 1}, {scheme::by_columns, 5}, {scheme::by_levels, 1}};
  if (!is_complex<T>) roads.push_back({scheme::look_ahead, 1});
  return roads;
}

template <class Types>
class Schemes : public ::testing::Test {};
TYPED_TEST_SUITE(Schemes, all_solver_types);

TYPED_TEST(Schemes, EveryRoadGivesXAtOnceAndPhaseByPhase) {
  using T = typename TypeParam::value;
  using I = typename TypeParam::index;
  const with_threads budget(8);
  // The threads go to the scheme by columns, while the leaves shape the tree of the factor.
  constexpr struct { I threads, leaves; } teams[] = {{1, 1}, {3, 2}, {8, 8}};
  // The teams take turns, differently for the two widths.
  unsigned turn = sizeof(I);
  for (const pds::factor_form form : all_factor_forms<T>()) {
    // With three storages the turn would come back to the same team for each form, so this extra
    // step shifts which team meets which storage.
    ++turn;
    for (const storage kept : all_storages) {
      const auto [threads, leaves] = teams[++turn % 3];
      // More leaves get fewer panels each, which keeps the factors small: 1, 2 and 8 leaves have
      // 9, 5 and 2 panels. The turn as seed makes the factors differ.
      const made_up_factor<T, I> f(
          {.form = form, .kept = kept, .leaves = leaves, .leaf_panels = 8 / leaves + 1, .seed = turn});
      for (const I mode : {0, 1, 2})
        for (const auto [taken, nrhs] : all_roads<T>()) {
          SCOPED_TRACE(f.recipe.text() + ", mode " + std::to_string(mode) + ", scheme " + std::to_string(int(taken)) +
                       ", columns " + std::to_string(nrhs));
          // The solution is chosen first and b is made from it, so no other solver is needed to
          // know the answer.
          const std::vector<T> expected = f.random_columns(nrhs), b = f.times(mode, expected);
          call<T, I> solve = {f, taken, mode, threads};
          std::vector<T> x = b;
          ASSERT_EQ(solve(x), 0);
          ASSERT_TRUE(same_vector(x, expected));
          // Going phase by phase is tested for one mode per factor, and the turn decides which.
          if (mode != I(turn % 3)) continue;
          x = b;
          // The phases work on x in place and in this order. The vector after phase 1 is checked
          // by itself, as errors there and in a later phase could otherwise hide each other.
          for (solve.phase = 1; solve.phase <= 3; ++solve.phase) {
            ASSERT_EQ(solve(x), 0);
            if (solve.phase == 1) {
              ASSERT_TRUE(same_vector(x, f.forward_result(mode, expected)));
            }
          }
          ASSERT_TRUE(same_vector(x, expected));
        }
    }
  }
}

using real_factor = made_up_factor<double, int32_t>;
using real_call = call<double, int32_t>;
constexpr pds::factor_form indefinite = {factor_shape::bunch_kaufman};

TEST(Schemes, RangesOfPanelsStopAtASchurComplement) {
  for (const pds::factor_form form : all_factor_forms<double>())
    for (const storage kept : all_storages)
      for (const int nrhs : {1, 2}) {
        const real_factor f({.form = form, .kept = kept, .leaves = 2});
        SCOPED_TRACE(f.recipe.text());
        // The last three panels play the Schur complement: with 10 panels these are 8, 9 and 10.
        const int first_last = f.nsuper - 2;
        const int64_t from = f.first_row(first_last);
        const std::vector<double> expected = f.random_columns(nrhs);
        std::vector<double> x = f.times(0, expected);
        // The forward step over the leading panels also applies their diagonal. Phase 3 alone can
        // then finish them below, without a phase 2.
        ASSERT_EQ((real_call{.f = f, .threads = 3, .phase = 1, .last = first_last - 1, .with_diagonal = 1})(x), 0);
        // b2 - A21 A11^-1 b1 is the complement times x2.
        std::vector<double> reduced = x;
        // Blanks the leading rows in each column, since only the trailing ones can be compared
        // with the product of the trailing part.
        for (int j = 0; j < nrhs; ++j) std::fill_n(reduced.begin() + j * f.scalar_rows, from, 0.0);
        EXPECT_TRUE(same_vector(reduced, f.times(0, expected, from)));
        // Phase 0 solves the complement completely. This has to happen before the backward step,
        // which needs the final x2 to correct the leading rows.
        ASSERT_EQ((real_call{.f = f, .threads = 3, .first = first_last})(x), 0);
        ASSERT_EQ((real_call{.f = f, .threads = 3, .phase = 3, .last = first_last - 1})(x), 0);
        EXPECT_TRUE(same_vector(x, expected));

        // Each phase in two ranges
        x = f.times(0, expected);
        // Phases 1 and 2 take the leading panels first, but phase 3 starts with the trailing ones,
        // because going back needs the later unknowns.
        for (const int phase : {1, 2, 3})
          for (const bool lower : {phase == 3, phase != 3}) {
            // Both ends are included here, unlike the half-open range of panels that the test of
            // shares passes.
            const range part = lower ? range{first_last, f.nsuper} : range{1, first_last - 1};
            real_call{.f = f, .threads = 3, .phase = phase, .first = int(part.first), .last = int(part.last)}(x);
          }
        EXPECT_TRUE(same_vector(x, expected));
      }
}

TEST(Schemes, OtherKindsOfCholeskyGoBackWithAUnitDiagonal) {
  const real_factor f({.form = {factor_shape::cholesky}});
  // A copy with ones on the diagonal of L gives the reference for kind 1, without a second way to
  // compute it.
  real_factor with_ones = f;
  for (int s = 1; s <= f.nsuper; ++s)
    for (int c = f.first_col[s - 1]; c < f.first_col[s]; ++c)
      with_ones.l[f.l_start[c - 1] - 1 + c - f.first_col[s - 1]] = 1;
  for (const scheme taken : {scheme::by_columns, scheme::by_levels})
    for (const int mode : {0, 1})
      for (const int phase : {1, 3}) {
        std::vector<double> x = f.random_columns(1), expected = x;
        real_call{.f = f, .road = taken, .mode = mode, .phase = phase, .kind = 1}(x);
        // Only the backward step of mode 0 ignores the stored diagonal. The forward step and the
        // transposed mode must agree with the plain factor and the default kind.
        real_call{.f = mode == 0 && phase == 3 ? with_ones : f, .mode = mode, .phase = phase}(expected);
        EXPECT_TRUE(same_vector(x, expected)) << "mode " << mode << ", phase " << phase;
      }
}

TEST(Schemes, AShareOfTheFactorIsFoundByItsOrigins) {
  for (const storage kept : all_storages) {
    const real_factor f({.form = {factor_shape::lu}, .kept = kept});
    pds::solve_factor<double, int32_t> share = f.for_solve(0);
    // Half-open: from panel 3 to the last one.
    const range panels = {3, f.nsuper + 1};
    // The positions in the full arrays have to be taken before the layout is changed below.
    const auto first = share.layout(panels.first);
    // The array pointers are moved to the start of panel 3, and origins records how far. The
    // layout has to take these offsets off again, or every panel would be looked up too far on.
    share.layout.origins = {first.l - f.l.data(), first.u - f.u.data(), first.list.rows - f.mixed_rows.data()};
    share.layout.values.l_values = first.l;
    share.layout.values.u_values = first.u;
    share.layout.structure.super_rows = first.list.rows;

    std::vector<double> expected = f.random_columns(1);
    // The rows ahead of the share are zero in both vectors, and the solve must leave them so.
    std::fill_n(expected.begin(), f.first_row(panels.first), 0.0);
    std::vector<double> x = f.times(0, expected, f.first_row(panels.first));
    std::vector<int32_t> marks(f.nsuper);
    const pds::solve_steps steps = pds::solve_steps_of(pds::whole_solve, panels);
    ASSERT_TRUE(pds::solve_by_columns(share, steps, 3, marks.data(), {x.data(), f.scalar_rows, 1}));
    EXPECT_TRUE(same_vector(x, expected)) << f.recipe.text();
  }
}

// Makes b from a known solution in the mode of the call, so the caller has only to describe the
// solve. Its vectors are its own, which lets several threads use it at once on one factor.
void expect_solved(const real_call& solve, int nrhs = 1) {
  const std::vector<double> expected = solve.f.random_columns(nrhs);
  std::vector<double> x = solve.f.times(solve.mode, expected);
  EXPECT_EQ(solve(x), 0);
  EXPECT_TRUE(same_vector(x, expected)) << solve.f.recipe.text() << ", scheme " << int(solve.road);
}

TEST(Schemes, LargeBudgetsAndTheFirstMark) {
  for (const int leaves : {1, 2}) {
    const real_factor f({.form = indefinite, .leaves = leaves});
    for (const int threads : {1, 64, 128}) {
      const with_threads budget(threads);
      expect_solved({.f = f, .road = scheme::by_levels});
      // The same solve with the panel bounds in the separate array.
      expect_solved({.f = f, .road = scheme::by_levels, .first_mark = 777});
    }
  }
  // Asked for one thread, a single column takes no private vectors.
  const real_factor f({.form = indefinite});
  const with_core core;
  // Counting starts after the factor is built. A single allocation is then the limit for this
  // solve, although 8 threads are offered.
  core->allocations = 0;
  expect_solved({.f = f, .threads = 8, .first_mark = 1});
  EXPECT_EQ(core->allocations, 1);
}

TEST(Schemes, TeamsAndWindows) {
  // A second worker per leaf appears from a budget of 64, but only if there are two threads for
  // each leaf: 64 leaves need 128. Two threads per worker come with 128 threads on 2 leaves, while
  // 63 and 127 check the values just below the limits.
  const struct {
    int leaves, budget, workers_per_leaf, threads_per_worker;
  } cases[] = {{2, 63, 1, 1},  {2, 64, 2, 1},   {2, 127, 2, 1},   {2, 128, 2, 2},
               {64, 64, 1, 1}, {64, 128, 2, 1}, {128, 128, 1, 1}, {8, 1, 1, 1}};
  for (const auto& c : cases) {
    const pds::levels_team team = pds::plan_levels(c.leaves, c.budget);
    EXPECT_EQ(team.workers_per_leaf, c.workers_per_leaf) << c.leaves << " " << c.budget;
    EXPECT_EQ(team.threads_per_worker, c.threads_per_worker) << c.leaves << " " << c.budget;
  }
  EXPECT_EQ(pds::plan_leaves_per_worker(8, 8), 1);
  // Rounded up, so that no leaf is left over: 8 leaves for 6 workers make 2 each.
  EXPECT_EQ(pds::plan_leaves_per_worker(8, 6), 2);
  EXPECT_EQ(pds::plan_leaves_per_worker(8, 1), 8);
  EXPECT_EQ(pds::columns_team(8, 2), 2);
  // A mark of 1 doesn't shrink the team, while a mark of 2 does.
  EXPECT_EQ(pds::columns_team(8, 1), 8);
  // A request of 0 gives one more than the first number. Otherwise the smaller of the two counts.
  EXPECT_EQ(pds::queue_window(8, 0), 9);
  EXPECT_EQ(pds::queue_window(8, 3), 3);
  EXPECT_EQ(pds::queue_window(2, 3), 2);
}

TEST(Schemes, WithoutMemoryXStaysAsItWas) {
  const real_factor f({.form = indefinite, .leaves = 4});
  for (const road way : all_roads<double>()) {
    const std::vector<double> expected = f.random_columns(way.nrhs), b = f.times(0, expected);
    std::vector<double> x;
    int status = 0, failures = 0;
    with_failing_allocations(
        [&] {
          // x is filled from b again for every attempt, so one failure can't affect the next.
          status = real_call{f, way.taken, 0, 3}(x = b);
        },
        [&](int64_t) {
          // A failed allocation need not stop the solve. If it reports success, though, the result
          // must be right.
          if (status == 0) {
            EXPECT_TRUE(same_vector(x, expected));
          } else {
            ++failures;
            EXPECT_EQ(status, 2);
            // This is what makes a retry possible: x still holds the complete right-hand side.
            EXPECT_EQ(x, b);
          }
        });
    // Guards against a run in which hardly any allocation was made to fail, which would prove
    // nothing.
    EXPECT_GE(failures, 3);
  }
}

TEST(Schemes, AShortTeamSolvesAll) {
  const real_factor f({.form = indefinite, .leaves = 4});
  // Both members of the region run all schemes, each asking for 4 threads on a factor with 4
  // leaves. The result must not depend on how many threads the inner call really gets.
  open_region(2, [&](int64_t, int64_t) {
    for (const auto [taken, nrhs] : all_roads<double>()) expect_solved({f, taken, 0, 4}, nrhs);
  });
}

TEST(Schemes, TreesWithEmptyRangesAndMoreOrFewerThreadsThanLeaves) {
  for (unsigned seed = 1; seed <= 80; ++seed) {
    // Odd seeds have 16 threads for 8 leaves, and even ones only 2 to 6: seed 18 gives 2 + 9 % 5 =
    // 6. Seeds divisible by 10 combine 16 leaves with just 2 threads.
    const with_threads budget(seed % 2 ? 16 : 2 + seed / 2 % 5);
    // The seed also varies shape, storage and separator size, so a failing case can be rebuilt
    // from its seed alone. The 40 percent of empty ranges make some leaves have nothing to do.
    const real_factor f({.form = {seed % 2 ? factor_shape::lu : factor_shape::single_pivots},
                         .kept = all_storages[seed % 3],
                         .leaves = seed % 10 == 0 ? 16 : 8,
                         .leaf_panels = 2,
                         .separator_panels = seed % 4 == 0 ? 20 : 2,
                         .widths = {1, 2, 5},
                         .empty_percent = 40,
                         .seed = seed});
    expect_solved({f, scheme::by_levels});
    expect_solved({f, scheme::look_ahead});
  }
}

}  // namespace
