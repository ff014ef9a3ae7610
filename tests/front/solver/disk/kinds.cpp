// Every kind of factor on disk against its residual, under every schedule.
#include "core/direct_solver/panel_map.hpp"
#include "front/solver/disk/disk_factor.hpp"
#include "tests/support/solver/grid_matrix.hpp"
#include "tests/support/solver/made_up_factor.hpp"
#include "tests/support/solver/on_disk.hpp"

using namespace orvo;
using namespace orvo::test;

namespace {

// EveryKindSolves uses one index for this array and for its systems, so both must keep the same
// order.
constexpr orvo_solver_operation operations[] = {ORVO_SOLVER_PLAIN, ORVO_SOLVER_TRANSPOSED,
                                                ORVO_SOLVER_CONJUGATE_TRANSPOSED};

/// What the solver makes of a matrix for a store on disk, but with a tree table of `domains` leaves
template <class T, class I>
solver::problem<T, I> analysed(const caller_matrix<T, I>& a, const orvo_solver_options& options, int64_t domains = 1) {
  solver::problem<T, I> problem{options, solver::checked_matrix<T, I>(a.description(), 0), {}, {}};
  solver::analysis_parameters<I> parameters;
  // Comes before the two assignments below, so that the caller's matching and number of domains
  // are what the analysis sees.
  solver::prepare_for_disk<T>(options, parameters);
  parameters.matching = !options.no_matching;
  parameters.domains = domains;
  problem.plan = solver::analyse(problem.matrix, parameters, problem.scales);
  return problem;
}

/// The budget must give the whole team several branches, and one of them several windows.
template <class T, class I>
void expect_branches_and_windows(const caller_matrix<T, I>& a, const orvo_solver_options& options) {
  const solver::problem<T, I> problem = analysed(a, options);
  // Repeats the solver's planning by hand, from the analysis to the schedule, to prove that a
  // budget is neither too roomy nor too tight. A failed ASSERT leaves only this function, and the
  // calling test goes on.
  const auto memory = pds::plan_memory(solver::disk_factor(problem).sizes(), options.memory_bytes, options.threads);
  ASSERT_TRUE(memory);
  ASSERT_EQ(memory->scheme, pds::whole_team_scheme);
  ASSERT_EQ(memory->threads, options.threads);
  const solver::disk_schedule<I> schedule = solver::schedule_branches(problem.plan, *memory);
  // Three levels mean four positions at the bottom of the tree, as 1 << (3 - 1) = 4.
  EXPECT_GE(schedule.tree_levels, 3);
  // Panels and columns are numbered from one in the plan, hence the two subtractions. The result
  // is where the values of panel s begin.
  const auto l_start = [&](int64_t s) { return problem.plan.l_col_start[problem.plan.super_first_col[s - 1] - 1]; };
  // Parts are numbered from one too, and each has its first and last panel side by side in
  // part_panels. Part 3 has them at 4 and 5; its size is the start of the panel after the last
  // less the start of the first.
  const auto values_in = [&](int64_t part) {
    return l_start(schedule.part_panels[2 * part - 1] + 1) - l_start(schedule.part_panels[2 * part - 2]);
  };
  int64_t most = 0;
  for (int64_t position = 0; position < int64_t{1} << (schedule.tree_levels - 1); ++position) {
    // Part numbers start at one, so 0 marks a position without a source part.
    if (schedule.src_first_part[position] == 0) continue;
    int64_t values = values_in(schedule.src_first_part[position]);
    // Adds the parts that this position meets in the levels of the first stage. With
    // stage_level[1] = 4 these are the entries 0, 1 and 2 of its row in level_part.
    for (int64_t level = 0; level < schedule.stage_level[1] - 1; ++level)
      values += values_in(schedule.level_part[position * schedule.tree_levels + level]);
    most = std::max(most, values);
  }
  // The largest branch must exceed what fits in memory at once; otherwise no test would move from
  // one window to the next.
  EXPECT_GT(most, memory->value_capacity);
}

template <class Types>
class OnDisk : public ::testing::Test {};
TYPED_TEST_SUITE(OnDisk, all_solver_types);

TYPED_TEST(OnDisk, EveryKindSolves) {
  using T = typename TypeParam::value;
  using I = typename TypeParam::index;
  const struct {
    orvo_solver_kind kind;
    bool single_pivots, no_matching;
  } variants[] = {{ORVO_SOLVER_POSITIVE_DEFINITE, false, false}, {ORVO_SOLVER_HERMITIAN, false, false},
                  {ORVO_SOLVER_HERMITIAN, true, true},           {ORVO_SOLVER_SYMMETRIC, false, true},
                  {ORVO_SOLVER_SYMMETRIC, true, false},          {ORVO_SOLVER_SYMMETRIC_PATTERN, false, false},
                  {ORVO_SOLVER_GENERAL, false, false},           {ORVO_SOLVER_GENERAL, false, true}};
  const scratch_directory directory;
  with_answers seam(orvo_pds_ooc_seam);
  for (const auto& variant : variants) {
    const sparse_system<T> a = pivoting_grid<T>(variant.kind, 10);
    const sparse_system<T> systems[] = {a, a.with_operation(operations[1]), a.with_operation(operations[2])};
    const caller_matrix<T, I> given(a);
    // Shifts the operations between thread counts. The fused, whole and stepwise solves take three
    // successive operations: at turn 2 they are conjugate transposed, plain and transposed.
    int turn = 0;
    for (const int threads : {1, 3, 8, 2}) {
      SCOPED_TRACE(::testing::Message() << "variant " << &variant - variants << ", threads " << threads);
      seam->scheme = threads == 2 ? pds::one_thread_scheme : pds::whole_team_scheme;
      // The budget is counted in values and then turned into bytes, so that all value types get a
      // similar schedule. One triangle on 8 threads gets 48000 + 32000 = 80000 values; with 4-byte
      // indices the lists and threads add (40 + 20 + 200) * 1000 bytes.
      const int64_t values = (a.one_triangle() ? 48000 : 88000) + 4000 * threads;
      orvo_solver_options options =
          directory.options(values * sizeof(T) + (40 + 5 * sizeof(I) + 25 * threads) * 1000, threads);
      options.single_pivots = variant.single_pivots;
      options.no_matching = variant.no_matching;
      // Two threads are forced into the one-thread loop, which would fail the check for a whole
      // team.
      if (threads != 2) expect_branches_and_windows(given, options);
      const solver_handle solver(given.description(), options);

      const std::vector<T> b = random_values<T>(a.n());
      std::vector<T> x(a.n());
      const orvo_solve_options fused = unrefined(operations[turn % 3]);
      ASSERT_EQ(orvo_solver_factor_and_solve(solver.get(), given.values.data(), b.data(), x.data(), &fused),
                ORVO_SOLVER_OK);
      EXPECT_LT(systems[turn % 3].backward_error(b, x), 100) << "fused";
      const orvo_solver_statistics figures = solver.statistics();
      // The solves here are not refined, so a raised pivot would spoil the residuals.
      EXPECT_EQ(figures.perturbed_pivots, 0);
      // More bytes than the values alone take up: the whole factor has gone to disk, and its lists
      // with it.
      EXPECT_GT(figures.bytes_written, figures.factor_entries * int64_t{sizeof(T)});
      if (variant.kind == ORVO_SOLVER_HERMITIAN) {
        // The number of negative pivots of a Hermitian matrix does not depend on the pivot order,
        // so it must be the same for all schedules.
        EXPECT_EQ(figures.negative_pivots, a.n() / 2);
      }

      ++turn;
      const int64_t nrhs = threads == 1 ? 1 : 5;
      const std::vector<T> several = random_values<T>(nrhs * a.n());
      ASSERT_EQ(solver.solve(several, x, nrhs, unrefined(operations[turn % 3])), ORVO_SOLVER_OK);
      EXPECT_LT(systems[turn % 3].backward_error(several, x), 100) << "whole";

      // The three steps run in place, each on the result of the one before, so x has to start as
      // the right-hand side and their order matters.
      x = b;
      for (const orvo_solver_step step : {ORVO_SOLVER_FORWARD, ORVO_SOLVER_MIDDLE, ORVO_SOLVER_BACKWARD})
        ASSERT_EQ(solver.solve(x, x, 1, unrefined(operations[(turn + 1) % 3], step)), ORVO_SOLVER_OK);
      EXPECT_LT(systems[(turn + 1) % 3].backward_error(b, x), 100) << "in steps";
    }
  }
}

TEST(OnDisk, AFusedSolveReadsLessAndIsRefinedAndNewValuesAreFactored) {
  const scratch_directory directory;
  sparse_system<double> a = pivoting_grid<double>(ORVO_SOLVER_SYMMETRIC, 8);
  const caller_matrix<double> given(a);
  orvo_solver_options options = directory.options(400000, 1);
  const solver_handle solver(given.description(), options);
  const std::vector<double> b = random_values<double>(a.n());
  std::vector<double> x(a.n());
  ASSERT_EQ(solver.factor(given.values), ORVO_SOLVER_OK);
  ASSERT_EQ(solver.solve(b, x, 1, unrefined()), ORVO_SOLVER_OK);
  // Kept as the cost of factoring and solving in two calls, to compare with the fused call below.
  const orvo_solver_statistics apart = solver.statistics();

  // Rows 0, 4, 8 and so on get a negative diagonal, large enough to decide the signs of the
  // pivots. For n = 512 that makes 128 negative and 384 positive ones, which shows that the new
  // values were used and not the old factor.
  for (int64_t i = 0; i < a.n(); ++i) a.set(i, i, i % 4 == 0 ? -2000 : 2000);
  const orvo_solve_options once = unrefined();
  const caller_matrix<double> changed(a);
  ASSERT_EQ(orvo_solver_factor_and_solve(solver.get(), changed.values.data(), b.data(), x.data(), &once),
            ORVO_SOLVER_OK);
  EXPECT_LT(a.backward_error(b, x), 100);
  EXPECT_EQ(solver.statistics().negative_pivots, a.n() / 4);
  EXPECT_EQ(solver.statistics().positive_pivots, a.n() - a.n() / 4);
  // The fused call does its forward step while the panels are still in memory and saves reading
  // them back. An entry takes 8 bytes, so 4 per entry asks for a saving of at least half a pass
  // over the factor.
  EXPECT_LT(solver.statistics().bytes_read, apart.bytes_read - 4 * apart.factor_entries);

  // Only a solve that begins with the forward step can be fused.
  const orvo_solve_options backward = unrefined(ORVO_SOLVER_PLAIN, ORVO_SOLVER_BACKWARD);
  std::vector<double> expected;
  ASSERT_EQ(solver.solve(b, expected, 1, backward), ORVO_SOLVER_OK);
  ASSERT_EQ(orvo_solver_factor_and_solve(solver.get(), changed.values.data(), b.data(), x.data(), &backward),
            ORVO_SOLVER_OK);
  // Both ways end in the same backward step on the same factor, so the results are compared
  // exactly.
  EXPECT_EQ(x, expected);

  // One raised pivot makes refinement necessary.
  a.set(0, 0, 1590);
  // 0.8 times the 2000 on the rest of the diagonal is 1600, and 1590 lies just below it. Without
  // this coupling, less of the row can alter that pivot.
  a.set(0, 1, 0);
  options.no_matching = true;
  options.small_pivot = 0.8;
  const caller_matrix<double> perturbed(a);
  const solver_handle refining(perturbed.description(), options);
  // Passing no solve options leaves refinement on, unlike the calls with unrefined() above.
  ASSERT_EQ(orvo_solver_factor_and_solve(refining.get(), perturbed.values.data(), b.data(), x.data(), nullptr),
            ORVO_SOLVER_OK);
  EXPECT_GT(refining.statistics().perturbed_pivots, 0);
  EXPECT_GT(refining.statistics().iterations, 1);
  EXPECT_LT(a.backward_error(b, x), 100);
}

/// All separators above a piece of a flat grid fit beside it, so nothing but the lists is read.
TEST(OnDisk, AFlatGridIsNotReadAgain) {
  const scratch_directory directory;
  const grid_matrix<double> a(ORVO_SOLVER_POSITIVE_DEFINITE, {200, 200});
  const solver_handle solver(a.description(), directory.options(5'000'000, 1));
  ASSERT_EQ(orvo_solver_factor(solver.get(), a.values.data()), ORVO_SOLVER_OK);
  const orvo_solver_statistics figures = solver.statistics();
  // The factor takes more than twice the budget, so it cannot have stayed in memory, and the small
  // number of bytes read means something.
  EXPECT_GT(figures.factor_entries * sizeof(double), 10'000'000);
  EXPECT_LT(figures.bytes_read, 5'000'000);
}

TEST(OnDisk, Shapes) {
  const scratch_directory directory;
  // An empty matrix, a single entry, a plain diagonal, a full matrix (a band of 199 reaches all of
  // 200 columns) and a long narrow band of up to 11 entries in a row.
  const struct { int64_t n, band; } shapes[] = {{0, 0}, {1, 0}, {500, 0}, {200, 199}, {3000, 5}};
  for (const auto& [n, band] : shapes)
    for (const orvo_solver_kind kind : all_kinds) {
      SCOPED_TRACE(::testing::Message() << "n " << n << ", kind " << kind);
      sparse_system<double> a(kind, n);
      random_numbers<double> next;
      for (int64_t i = 0; i < n; ++i)
        for (int64_t j = std::max<int64_t>(0, i - band); j <= std::min(n - 1, i + band); ++j) a.set(i, j, next());
      // Needs the complete rows, so it follows the loops. Dominance keeps the random values
      // factorable for all kinds without refinement.
      a.make_dominant();
      const caller_matrix<double> given(a);
      for (const int64_t budget : {0, 400000}) {
        const solver_handle solver(given.description(), directory.options(budget, 3));
        const std::vector<double> b = random_values<double>(2 * n);
        std::vector<double> x;
        ASSERT_EQ(solver.factor(given.values), ORVO_SOLVER_OK);
        ASSERT_EQ(solver.solve(b, x, 2, unrefined()), ORVO_SOLVER_OK);
        EXPECT_LT(a.backward_error(b, x), 100);
      }
    }
}

// On one thread, and with room for the widest panels, both stores have the same order and the same panels.
TEST(OnDisk, DiagonalsAreThoseOfTheFactorInMemory) {
  using T = std::complex<double>;
  const scratch_directory directory;
  for (const orvo_solver_kind kind : all_kinds) {
    const caller_matrix<T> given(pivoting_grid<T>(kind, 4));
    const int64_t n = given.description().n;
    std::vector<T> of_matrix[2], pivots[2];
    for (const int on_disk : {0, 1}) {
      orvo_solver_options options = directory.options(0, 1);
      // Without a directory the factor stays in memory, so index 0 holds the results from memory
      // and index 1 those from disk.
      options.directory = on_disk ? options.directory : nullptr;
      options.keep_diagonals = true;
      const solver_handle solver(given.description(), options);
      ASSERT_EQ(solver.factor(given.values), ORVO_SOLVER_OK);
      of_matrix[on_disk].resize(n);
      pivots[on_disk].resize(n);
      ASSERT_EQ(orvo_solver_get_diagonals(solver.get(), of_matrix[on_disk].data(), pivots[on_disk].data()),
                ORVO_SOLVER_OK);
    }
    EXPECT_EQ(of_matrix[0], of_matrix[1]) << kind;
    // A symmetric pattern pivots otherwise on disk; the determinant is the same.
    double log_ratio = 0;
    for (int64_t i = 0; i < n; ++i) {
      // The sum is the logarithm of the ratio of the two determinants in magnitude. Single pivots
      // may differ, say by 2 and by 0.5, and still add up to 0.
      log_ratio += std::log(std::abs(pivots[1][i] / pivots[0][i]));
      if (kind != ORVO_SOLVER_SYMMETRIC_PATTERN) {
        ASSERT_LT(std::abs(pivots[1][i] / pivots[0][i] - 1.0), 1e-10) << kind;
      }
    }
    EXPECT_NEAR(log_ratio, 0, 1e-9) << kind;
  }
}

/// The domains of a tree table as parts: the leaves first, then the separators in postorder
class tree_schedule : public solver::disk_schedule<int32_t> {
 public:
  // With 8 leaves there are bit_width(8) = 4 levels, 15 parts and 4 * 8 = 32 entries in the tables
  // by level. The arrays must have their sizes before add fills them.
  tree_schedule(const solver::analysis<int32_t>& plan, const std::vector<int32_t>& stages)
      : table_(plan.snode_range.data()), leaves_(plan.dist_threads), next_pair_(leaves_ + 1), next_part_(leaves_ + 1) {
    tree_levels = std::bit_width(static_cast<uint64_t>(leaves_));
    stage_level.assign(stages.begin(), stages.end());
    level_part.resize(tree_levels * leaves_);
    level_owner.resize(tree_levels * leaves_);
    part_panels.resize(2 * (2 * leaves_ - 1));
    src_first_part.resize(2 * leaves_ - 1);
    src_depth.resize(2 * leaves_ - 1);
    add(tree_levels, 0);
  }

 private:
  // Separators take their pair of the table on the way down but their part number on the way up.
  // With 4 leaves the root reads pair 5 and becomes part 7, while its left child reads pair 6 and
  // becomes part 5.
  void add(int64_t level, int64_t first_leaf) {
    const int64_t span = int64_t{1} << (level - 1), pair = level == 1 ? first_leaf : next_pair_++;
    if (level > 1) {
      add(level - 1, first_leaf);
      add(level - 1, first_leaf + span / 2);
    }
    const int64_t part = level == 1 ? first_leaf + 1 : next_part_++;
    EXPECT_LE(table_[2 * pair], table_[2 * pair + 1]) << "an empty domain";
    std::copy_n(table_ + 2 * pair, 2, &part_panels[2 * part - 2]);
    // The sources of a separator begin with the leftmost leaf below it: one over the leaves 4 and
    // 5, counted from zero, gets part 5. A leaf has no sources and gets 0.
    src_first_part[part - 1] = level == 1 ? 0 : first_leaf + 1;
    src_depth[part - 1] = level;
    for (int64_t leaf = first_leaf; leaf < first_leaf + span; ++leaf) {
      level_part[leaf * tree_levels + level - 1] = part;
      // All leaves below a part list it at its level, but only the last of them owns it. For a
      // separator over the leaves 2 and 3, leaf 2 gets 0 and leaf 3 gets 1.
      level_owner[leaf * tree_levels + level - 1] = leaf == first_leaf + span - 1 ? 1 : 0;
    }
  }

  const int32_t* table_;
  // The order matters: both counters are initialised from leaves_, which must therefore be
  // declared before them.
  int64_t leaves_, next_pair_, next_part_;
};

// The solver's own schedule has one stage, and reaches no second block of sources.
TEST(OnDisk, ATeamFollowsATreeOfSeparators) {
  const scratch_directory directory;
  for (const orvo_solver_kind kind : {ORVO_SOLVER_SYMMETRIC, ORVO_SOLVER_GENERAL}) {
    const sparse_system<double> a = pivoting_grid<double>(kind, 12);
    const solver::problem<double, int32_t> problem = analysed(caller_matrix<double>(a), directory.options(0, 3), 8);
    const std::vector<double> b = random_values<double>(a.n());
    // Stages are given by their first levels, closed by 5, one past the 4 levels of 8 leaves. The
    // lists make stages of one level, of two, and an empty stage followed by one of all four.
    for (const std::vector<int32_t>& stages : {std::vector{1, 2, 3, 4, 5}, {1, 3, 5}, {1, 1, 5}}) {
      solver::disk_factor<double, int32_t> store(problem, tree_schedule(problem.plan, stages));
      std::vector<double> x(a.n());
      ASSERT_EQ(store.factor_and_solve(0, b.data(), x.data(), unrefined()).status, 0);
      EXPECT_LT(a.backward_error(b, x), 100) << kind << ", stages of " << stages[2] - stages[1];
    }
  }
}

TEST(OnDisk, ABranchThatDoesNotFitEndsTheTeam) {
  const scratch_directory directory;
  const caller_matrix<double> given(pivoting_grid<double>(ORVO_SOLVER_SYMMETRIC, 9));
  const solver::problem<double, int32_t> problem = analysed(given, directory.options(600000, 3));
  // The schedule is made as if memory had no limit, while the store keeps its budget of 600000
  // bytes. The branch is thus found too large only when the team is at work.
  const pds::memory_plan boundless = {.row_capacity = INT64_MAX, .value_capacity = INT64_MAX};
  solver::disk_factor<double, int32_t> store(problem, solver::schedule_branches(problem.plan, boundless));
  EXPECT_THROW(store.factor(0), solver::failure);
  orvo_solver_statistics figures = {};
  store.describe(figures);
  // A budget refused beforehand would also throw, but nothing would have been written by then.
  EXPECT_GT(figures.bytes_written, 0) << "the budget itself was refused";
  // The store still exists here, so the files were closed by the failure and not by its
  // destructor.
  EXPECT_TRUE(directory.open_files().empty());
}

}  // namespace
