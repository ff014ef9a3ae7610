// What the optimize steps build, how hints share it, and what the front keeps of it.
#include "sparse_handle/product/partition.hpp"
#include "sparse_handle/solve/shared_levels.hpp"
#include "tests/sparse_handle/support.hpp"

namespace orvo::test {
namespace {

using T = orvo_complex16;
using I = int32_t;
using matrix_of = sparse_matrix<T>;

// Up to 16 threads each get a part; 40 threads are held to 16 unless the work is large.
static_assert(symmetric_part_count(8, 1000, 5000) == 8 && symmetric_part_count(40, 0, 0) == 16);
// More than 16 parts take over 900000 in the second argument and at least 21 times as much in the
// third: 900001 with 18900021 gives all 40. One less in the third, or exactly 900000 in the
// second, leaves 16, even with 90000000 in the third.
static_assert(symmetric_part_count(40, 900001, 21 * 900001) == 40);
static_assert(symmetric_part_count(40, 900001, 21 * 900001 - 1) == 16 &&
              symmetric_part_count(40, 900000, 90000000) == 16);

TEST(Prepare, ManyHintsShareAHandleInEitherOrder) {
  const with_team team(3);
  std::vector<orvo_sparse_use> uses;
  for (const uint32_t op : operations)
    for (uint32_t type = ORVO_SPARSE_GENERAL; type <= ORVO_SPARSE_BLOCK_DIAGONAL; ++type)
      for (const uint32_t fill : {ORVO_SPARSE_LOWER, ORVO_SPARSE_UPPER})
        uses.push_back(on_vector({type, fill, ORVO_SPARSE_NON_UNIT}, op));
  // The uses include the Hermitian type, which calls for a real diagonal.
  auto m = solvable<T>(30);
  m.make_diagonal_real();
  // The list is reversed after each of the two rounds, so it is back in its first order when the
  // next storage begins.
  for (const storage s : {storage{ORVO_SPARSE_CSR, 1}, {ORVO_SPARSE_BSR, 0, 2, false}})
    for (int order = 0; order < 2; ++order, std::reverse(uses.begin(), uses.end())) {
      wrapped<T, I> a(m, s);
      for (const orvo_sparse_use use : uses) ASSERT_EQ(orvo_sparse_expect_product(a, use), ORVO_SPARSE_OK);
      ASSERT_EQ(orvo_sparse_prepare(a), ORVO_SPARSE_OK);
      // The solve hints join a handle that is already prepared for products, so these steps must
      // leave what the products use intact.
      for (const orvo_sparse_use use : uses) ASSERT_EQ(a.analyse(use), ORVO_SPARSE_OK);
      // Some hints serve calls with the other diagonal too.
      for (orvo_sparse_use use : uses)
        for (const uint32_t diag : {ORVO_SPARSE_NON_UNIT, ORVO_SPARSE_UNIT}) {
          use.part.diag = diag;
          for (const bool solve : {false, true})
            ASSERT_TRUE(computes(a, use, solve)) << use.op << " " << use.part.type << " " << use.part.fill;
        }
    }
}

TEST(Prepare, ConjugateProductOfAHandleWithATransposedCopy) {
  const wrapped<T, I> a(matrix_of::random(20, 30));
  for (const uint32_t op : operations) orvo_sparse_expect_product(a, on_vector(general, op));
  ASSERT_EQ(orvo_sparse_prepare(a), ORVO_SPARSE_OK);
  EXPECT_TRUE(a.last_hint(mv_hints).kernel);
  // The values are complex, so a kernel of the transposed copy used without conjugating would give
  // a wrong result.
  EXPECT_TRUE(computes(a, on_vector(general, ORVO_SPARSE_CONJUGATE_TRANSPOSED), false));
}

TEST(Prepare, RowsThatShareEntriesAreNotSorted) {
  const with_team team(3);
  wrapped<T, I> a(solvable<T>(30), {.ends = row_ends::separate});
  // Sorting row 1 would move entries that row 0 owns as well. The step has to notice the overlap
  // and refuse.
  a.rows.pntrb[1] = a.rows.pntrb[0] + 1;  // row 1 is row 0 without its first entry
  a.rows.ends[1] = a.rows.ends[0];
  const std::vector<I> before = a.rows.indx;
  const orvo_sparse_descr diagonal{ORVO_SPARSE_DIAGONAL, ORVO_SPARSE_LOWER, ORVO_SPARSE_NON_UNIT};
  EXPECT_EQ(a.analyse(on_vector(diagonal)), ORVO_SPARSE_NOT_SUPPORTED);
  // The refusal alone isn't enough: the caller's indices must not have been moved before it.
  EXPECT_EQ(a.rows.indx, before);
}

TEST(Prepare, PartsHoldEqualWork) {
  matrix_of m{100, 100, {}};  // row i holds i entries
  // Row i needs i entries to its left, so the rows before row b hold b(b - 1)/2 together and all
  // 100 hold 4950.
  for (int64_t i = 0; i < 100; ++i)
    for (int64_t j = 0; j < i; ++j) m.entries.push_back({i, j, T(1)});
  for (const int threads : {4, 300}) {
    const wrapped<T, I> a(m);
    orvo_sparse_expect_product(a, on_vector(general));
    {
      // The team only lasts for the preparation, so the product further down meets a table made
      // for another number of threads.
      const with_team team(threads);
      orvo_sparse_prepare(a);
    }
    const partition_table<I>& table = *a.record().prepared_n->general_parts;
    // A table has 248 parts at most, so 300 threads get 248. With 100 rows many of these are
    // empty, and the product must cope with that.
    EXPECT_EQ(table.parts, std::min(threads, 248));
    if (threads == 4) {
      // A quarter of the work is 1237.5 entries. The rows before 50, 71 and 87 hold 1225, 2485 and
      // 3741, the sums nearest to one, two and three quarters. The parts get 1225, 1260, 1256 and
      // 1209 entries.
      EXPECT_EQ(std::vector<I>(table.border, table.border + 5), (std::vector<I>{0, 50, 71, 87, 100}));
    }
    EXPECT_TRUE(computes(a, on_vector(general), false));
  }
}

TEST(Prepare, TablesOfTooManyPartsAreRefused) {
  const with_team team(2);
  const orvo_sparse_use vector = on_vector(general), block{ORVO_SPARSE_PLAIN, general, ORVO_SPARSE_BY_ROWS};
  for (const storage s : {storage{}, {ORVO_SPARSE_BSR, 0, 2}}) {
    const wrapped<T, I> a(matrix_of::random(10, 10), s);
    orvo_sparse_expect_product(a, vector);
    orvo_sparse_expect_product(a, block);
    orvo_sparse_prepare(a);
    partition_table<I>& table = *a.record().prepared_n->general_parts;
    // Two threads made two parts, whose borders 0 to 2 stay. All later borders are set to the end,
    // so the parts added by hand are empty and can't change a result.
    std::fill(table.border + 2, table.border + 299, a.record().rows);
    // One more than the 248 a step makes. The vector product and the CSR product with a dense
    // matrix still take it, while BSR with a dense matrix refuses.
    table.parts = 249;
    EXPECT_TRUE(computes(a, vector, false));
    EXPECT_TRUE(computes(a, block, false, false, s.block == 1 ? ORVO_SPARSE_OK : ORVO_SPARSE_EXECUTION_FAILED));
    // Too many for the vector product as well, in both formats.
    table.parts = 297;
    EXPECT_TRUE(computes(a, vector, false, false, ORVO_SPARSE_EXECUTION_FAILED));
  }
}

TEST(Prepare, BlocksWithoutATableTakeAnyBudget) {
  // No hint is given, so nothing but the executor itself fits the 300 threads to the 5 block rows.
  const with_team team(300);
  const wrapped<T, I> a(matrix_of::random(10, 10), {ORVO_SPARSE_BSR, 0, 2});
  for (const uint32_t type : {ORVO_SPARSE_SYMMETRIC, ORVO_SPARSE_BLOCK_TRIANGULAR})
    EXPECT_TRUE(computes(a, on_vector({type, ORVO_SPARSE_LOWER, ORVO_SPARSE_NON_UNIT}), false));
}

TEST(Prepare, LargeProductsAreSharedInPieces) {
  const with_team team(3);
  // The outer bands let rows far apart write to the same places in the symmetric product, so parts
  // that run at once touch each other's results.
  const auto m = matrix_of::banded(48000, {-700, -1, 0, 1, 700});
  for (const storage s : {storage{}, {ORVO_SPARSE_BSR, 1, 2}}) {
    const wrapped<T, I> a(m, s);
    const orvo_sparse_use uses[] = {on_vector(general),
                                    on_vector({ORVO_SPARSE_SYMMETRIC, ORVO_SPARSE_UPPER, ORVO_SPARSE_NON_UNIT})};
    for (const orvo_sparse_use use : uses) orvo_sparse_expect_product(a, use);
    orvo_sparse_prepare(a);
    for (const orvo_sparse_use use : uses) EXPECT_TRUE(computes(a, use, false));
  }
}

TEST(Levels, FollowTheLongestChainOfEachRow) {
  const with_team team(3);
  // Sparse enough that many rows need no other and the levels hold several rows each.
  const auto m = solvable<T>(200, 0.02);
  for (const uint32_t op : {ORVO_SPARSE_PLAIN, ORVO_SPARSE_TRANSPOSED})
    for (const orvo_sparse_descr part : {lower_triangle, upper_triangle}) {
      wrapped<T, I> a(m, {.base = 1});
      ASSERT_EQ(a.analyse(on_vector(part, op)), ORVO_SPARSE_OK);
      // The elements of the triangle as the definition gives it, op applied. The expected levels
      // thus owe nothing to the code under test.
      const auto needs = elements(m, meaning(m, {}, on_vector(part, op), true).second);
      std::vector<I> level(200), rows(200);
      // Raises a row above all rows it needs until a whole pass changes nothing. If row 4 needs
      // row 2, and row 5 needs both, they end at levels 0, 1 and 2. A triangle has no cycles, so
      // this ends.
      for (bool changed = true; std::exchange(changed, false);)
        for (const element& e : needs)
          if (e.row != e.col && level[e.row] <= level[e.col]) {
            level[e.row] = level[e.col] + 1;
            changed = true;
          }
      std::iota(rows.begin(), rows.end(), 0);
      // The order is compared element by element below, so the order within a level counts too.
      sort_by(rows, [&](I i) { return level[i]; });

      // The plain and the transposed matrix have separate results, and each of them has levels for
      // either triangle. Rows in them count from 0, though the matrix is in base 1.
      const auto& found = *(op == ORVO_SPARSE_PLAIN ? a.record().prepared_n : a.record().prepared_t)->levels(part.fill);
      // The last row in sorted order has the highest level, and levels count from 0.
      ASSERT_EQ(found.levels, level[rows.back()] + 1);
      EXPECT_TRUE(std::equal(rows.begin(), rows.end(), found.level_rows));
      for (I l = 0; l < found.levels; ++l)
        EXPECT_EQ(found.level_start[l + 1] - found.level_start[l], std::count(level.begin(), level.end(), l));
    }
}

TEST(Levels, WideOnesHaveMoreThanAThirtiethOfTheAverage) {
  const with_team team(2);
  for (const auto& [n, wide_end] : {std::pair{89, 3}, {90, 1}}) {  // levels of n - 2, 1 and 1 rows
    auto m = matrix_of::banded(n, {0});
    m.entries.insert(m.entries.end(), {{1, 0, T(1)}, {2, 1, T(1)}});
    wrapped<T, I> a(m);
    ASSERT_EQ(a.analyse(on_vector(lower_triangle)), ORVO_SPARSE_OK);
    // The average is n/3, and a thirtieth of it n/90. With 89 rows that is just under 1, so the
    // levels of one row are wide too and the range ends at 3. With 90 it is exactly 1, which isn't
    // exceeded, and only level 0 is wide.
    EXPECT_EQ(a.record().prepared_n->lower_levels->first_wide_level, 0);
    EXPECT_EQ(a.record().prepared_n->lower_levels->wide_level_end, wide_end);
  }
}

/// Rows that need the neighbours of a grid point above it and on its left, and some rows with one need more
matrix_of grid_triangles(int64_t width, int64_t height) {
  matrix_of m = matrix_of::banded(width * height, {-width, -1, 0, 1, width});
  // The neighbours k and k + 1 are cut apart where k ends a line of the grid: with a width of 40,
  // rows 39 and 40 don't need each other. The diagonal and the bands at the distance of a width
  // stay.
  std::erase_if(m.entries, [&](const auto& e) {
    return std::min(e.row, e.col) % width == width - 1 && e.row != e.col && std::abs(e.row - e.col) == 1;
  });
  // With a width of 40, rows 280, 483 and 686 also need rows 0, 203 and 406. These needs reach
  // back over seven lines, so a plan that looks only at the line above would break them.
  for (int64_t i = 7 * width; i < m.rows; i += 5 * width + 3) m.entries.push_back({i, i - 7 * width, T(1)});
  return m;
}

TEST(SolveSteps, RunsNeedOnlyEarlierStepsAndThemselves) {
  // A grid of many short lines, one of few long lines, and a single chain in which each row needs
  // the one before.
  const matrix_of matrices[] = {grid_triangles(40, 50), grid_triangles(200, 9), matrix_of::banded(300, {-1, 0, 1})};
  for (const matrix_of& m : matrices)
    for (const int threads : {2, 5})
      for (const uint32_t op : {ORVO_SPARSE_PLAIN, ORVO_SPARSE_TRANSPOSED})
        for (const orvo_sparse_descr part : {lower_triangle, upper_triangle}) {
          const with_team team(threads);
          wrapped<T, I> a(m, {.base = 1});
          ASSERT_EQ(a.analyse(on_vector(part, op)), ORVO_SPARSE_OK);
          const auto& prepared = *(op == ORVO_SPARSE_PLAIN ? a.record().prepared_n : a.record().prepared_t);
          const step_plan<I>* plan = part.fill == ORVO_SPARSE_LOWER ? prepared.lower_steps : prepared.upper_steps;
          ASSERT_TRUE(plan);
          ASSERT_EQ(plan->runs, threads);
          // A plain upper triangle is solved from the last row to the first, and so is a
          // transposed lower one.
          const bool backwards = (part.fill == ORVO_SPARSE_UPPER) == (op == ORVO_SPARSE_PLAIN);

          // A step of -1 marks a row the plan hasn't reached yet.
          std::vector<I> step(m.rows, -1), run(m.rows), turn(m.rows);
          I turns = 0;
          // Replays the plan as the solve would. The runs of a step lie next to each other, so
          // with 2 runs r = 5 is the second run of step 2. A run owns the pieces from start[r] to
          // start[r + 1], and a piece is a first row and an end that isn't part of it.
          for (I r = 0; r < plan->steps * plan->runs; ++r)
            for (I p = plan->start[r]; p < plan->start[r + 1]; ++p)
              for (I k = plan->pieces[2 * p]; k < plan->pieces[2 * p + 1]; ++k) {
                // Mirrors k within its piece: in the piece from 10 to 13, k = 10 gives row 12 and
                // k = 12 gives row 10.
                const I i = backwards ? plan->pieces[2 * p] + plan->pieces[2 * p + 1] - 1 - k : k;
                ASSERT_EQ(step[i], -1);
                step[i] = r / plan->runs;
                run[i] = r;
                turn[i] = turns++;
              }
          // No row came twice, as checked above, so the full count means that none is missing.
          ASSERT_EQ(turns, m.rows);
          for (const element& e : elements(m, meaning(m, {}, on_vector(part, op), true).second))
            if (e.row != e.col) {
              // Runs of one step work at the same time, so a needed row must be done in an earlier
              // step or earlier in the same run.
              ASSERT_TRUE(step[e.col] < step[e.row] || (run[e.col] == run[e.row] && turn[e.col] < turn[e.row]));
            }
        }
}

TEST(SolveSteps, AreFewOnAGrid) {
  const with_team team(4);
  wrapped<T, I> a(grid_triangles(300, 300));
  ASSERT_EQ(a.analyse(on_vector(lower_triangle)), ORVO_SPARSE_OK);
  // The longest chain goes from corner to corner through 299 + 299 + 1 = 599 rows. The needs over
  // seven lines are shortcuts of such chains and add no level. So fewer than 149 steps are
  // allowed.
  EXPECT_LT(a.record().prepared_n->lower_steps->steps, a.record().prepared_n->lower_levels->levels / 4);
}

TEST(SolveSteps, EveryTeamGivesTheSameBitsWhateverThePlan) {
  const orvo_sparse_use use = on_vector(lower_triangle, ORVO_SPARSE_TRANSPOSED);
  // Rows that need the one before come in steps, wide levels stay levels, and narrow ones are left to one thread.
  with_core core;
  for (const int64_t reach : {1, 2, 5000}) {
    // Set for the chain of single rows only, where the plan must then have two runs.
    core->teams_for_any_work = reach == 1;
    auto m = matrix_of::banded(100000, {-reach, 0});
    m.dominate_diagonal();
    const wrapped<T, I> a(m);
    const with_team analysts(2);
    orvo_sparse_expect_solve(a, use);
    ASSERT_EQ(orvo_sparse_prepare(a), ORVO_SPARSE_OK);
    // A row needs the one at distance reach, so each level holds reach rows: 20 levels of 5000
    // rows in the last case.
    EXPECT_EQ(a.record().prepared_t->lower_levels->levels, 100000 / reach);
    const step_plan<I>* plan = a.record().prepared_t->lower_steps;
    // Two runs for the chain, one run for pairs of rows, and no plan where the levels are wide.
    EXPECT_EQ(plan ? plan->runs : 0, reach == 1 ? 2 : reach == 2 ? 1 : 0);
    EXPECT_TRUE(a.last_hint(trsv_hints).kernel);
    EXPECT_TRUE(computes(a, use, true));

    std::vector<T> first;
    for (const int threads : {1, 2, 3, 8}) {
      const with_team team(threads);
      std::vector<T> y(m.rows, T(1, 2));
      const T one = 1;
      // Solves in place, x and y being the same vector. The plan stays that of two threads while
      // one to eight work on it.
      orvo_sparse_solve(a, use, &one, {y.data(), 1, 0}, {y.data(), 1, 0});
      if (first.empty()) first = y;
      // Equality without a tolerance: the order in which a row's terms are added may not depend on
      // the team.
      EXPECT_TRUE(y == first);
    }
  }
}

TEST(SolveSteps, SolveBothTrianglesAndBlocks) {
  auto m = grid_triangles(60, 40);
  m.dominate_diagonal();
  const with_team team(3);
  for (const storage s : {storage{ORVO_SPARSE_CSR, 1}, {ORVO_SPARSE_BSR, 0, 2}})
    for (const uint32_t op : {ORVO_SPARSE_PLAIN, ORVO_SPARSE_TRANSPOSED})
      for (orvo_sparse_descr part : {lower_triangle, upper_triangle})
        for (const uint32_t diag : {ORVO_SPARSE_NON_UNIT, ORVO_SPARSE_UNIT}) {
          part.diag = diag;
          // A new handle for every use, so the plan found below can only come from this one hint.
          const wrapped<T, I> a(m, s);
          orvo_sparse_expect_solve(a, on_vector(part, op));
          ASSERT_EQ(orvo_sparse_prepare(a), ORVO_SPARSE_OK);
          const auto& prepared = *(op == ORVO_SPARSE_PLAIN ? a.record().prepared_n : a.record().prepared_t);
          ASSERT_TRUE(part.fill == ORVO_SPARSE_LOWER ? prepared.lower_steps : prepared.upper_steps);
          EXPECT_TRUE(computes(a, on_vector(part, op), true));
        }
}

TEST(Levels, DontWaitForThreadsThatAreAway) {
  // Each level is cut into 5 runs, though only 1, 3 or 5 threads may turn up at first.
  constexpr int64_t levels = 200, team = 5;
  for (const int64_t present : {1, 3, 5}) {
    shared_levels shared;
    std::vector<int64_t> depth(levels * team);  // of each run: 1 + the least of the level before
    // A run takes the least depth of the level before, so if any run there were unfinished it
    // would read 0 and end too low. Adding instead of assigning shows a run that was done twice.
    const auto work = [&](int64_t level, int64_t run) {
      const auto own = depth.begin() + level * team;
      own[run] += 1 + (level == 0 ? 0 : *std::min_element(own - team, own));
    };
    // The threads that are present must finish all 5 runs of every level, those of the absent ones
    // included.
    run_team(present, [&](int64_t t, int64_t) { shared.work_off(levels, t, team, work); });
    // Those who come late must find no work left; a run done again would raise its depth.
    for (int64_t late = present; late < team; ++late) shared.work_off(levels, late, team, work);
    // Five elements make a level, so k / team is the level: the runs of level 3 must hold 4.
    for (int64_t k = 0; k < levels * team; ++k) ASSERT_EQ(depth[k], k / team + 1) << present;
  }
}

TEST(Steps, RefuseWithoutStoringAKernel) {
  const auto square = solvable<T>(12);
  auto holed = square;
  // Empties the last 2 by 2 diagonal block, which then can't be inverted.
  std::erase_if(holed.entries, [](const auto& e) { return e.row >= 10 && e.col >= 10; });
  const orvo_sparse_descr block_triangle{ORVO_SPARSE_BLOCK_TRIANGULAR, ORVO_SPARSE_LOWER, ORVO_SPARSE_NON_UNIT};
  const struct {
    matrix_of m;
    storage s;
    orvo_sparse_descr part;
    int threads, status;
  } cases[] = {
      {square, {}, lower_triangle, 1, ORVO_SPARSE_NOT_SUPPORTED},
      {square, {.ends = row_ends::separate}, lower_triangle, 2, ORVO_SPARSE_NOT_SUPPORTED},
      {square, {}, {ORVO_SPARSE_GENERAL, ORVO_SPARSE_FULL, ORVO_SPARSE_UNIT}, 2, ORVO_SPARSE_ALLOCATION_FAILED},
      {matrix_of::random(4, 9), {}, lower_triangle, 2, ORVO_SPARSE_INVALID_VALUE},
      {{0, 0, {}}, {}, lower_triangle, 2, ORVO_SPARSE_INVALID_VALUE},
      {holed, {ORVO_SPARSE_BSR, 0, 2}, block_triangle, 2, ORVO_SPARSE_ALLOCATION_FAILED},
  };
  for (const auto& c : cases) {
    const with_team team(c.threads);
    wrapped<T, I> a(c.m, c.s);
    // The second attempt must end like the first, so a refusal may leave nothing behind that a
    // later call takes for a result.
    for (int attempt = 0; attempt < 2; ++attempt) {
      EXPECT_EQ(a.analyse(on_vector(c.part)), c.status) << &c - cases;
      EXPECT_FALSE(a.last_hint(trsv_hints).kernel);
    }
  }

  wrapped<T, I> a(holed, {ORVO_SPARSE_BSR, 1, 2});
  // Without a kernel the solve meets the singular block itself and reports it with another status
  // than the analysis.
  EXPECT_TRUE(computes(a, on_vector(block_triangle), true, false, ORVO_SPARSE_INTERNAL_ERROR));
  orvo_sparse_expect_solve(
      a, {ORVO_SPARSE_PLAIN, {ORVO_SPARSE_BLOCK_DIAGONAL, 0, ORVO_SPARSE_NON_UNIT}, ORVO_SPARSE_BY_COLUMNS});
  EXPECT_EQ(orvo_sparse_prepare(a), ORVO_SPARSE_OK);
  // Prepare returned OK although the kernel could not be built. Only the step, called directly on
  // the same hint, tells of the singular block.
  EXPECT_EQ(orvo_sparse_optimize_bsr_trsm_i4(a, opaque(&a.last_hint(trsm_hints))), ORVO_SPARSE_INTERNAL_ERROR);
}

}  // namespace
}  // namespace orvo::test
