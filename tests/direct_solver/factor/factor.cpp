// The factor itself, multiplied out. Panels of at most 8 columns make every shape of update occur on a small grid.
#include <cstring>

#include "direct_solver/factor/schemes.hpp"
#include "front/solver/memory/memory_store.hpp"
#include "tests/support/settings.hpp"
#include "tests/support/solver/factor_product.hpp"
#include "tests/support/solver/sparse_system.hpp"

using namespace orvo;
using namespace orvo::test;
using pds::factor_shape;

namespace {

// A test system together with its analysis, which is done once, so that several factors of the
// same plan can be made and compared.
template <class T, class I>
struct factored_grid {
  // Must stay declared before problem, whose initializer reads it after the system has been moved
  // in.
  sparse_system<T> a;
  solver::problem<T, I> problem;

  factored_grid(sparse_system<T> system, row_format format, const orvo_solver_options& options, int64_t domains)
      : a(std::move(system)),
        problem{options, {caller_matrix<T, I>(a, format).description(), options.merge_percent}, {}, {}} {
    solver::analysis_parameters<I> parameters;
    parameters.domains = domains;
    parameters.panels.width = 8;
    parameters.panels.least_width = 1;
    problem.plan = solver::analyse(problem.matrix, parameters, problem.scales);
  }

  // Writes the scheme and thread count into the shared problem before a new store is made from it.
  // Stores returned earlier are separate objects, so a later call leaves them available for
  // comparison.
  std::unique_ptr<solver::memory_store<T, I>> factor(orvo_solver_scheme scheme, int threads) {
    const with_threads budget(threads);
    problem.options.scheme = scheme;
    problem.options.threads = threads;
    auto store = std::make_unique<solver::memory_store<T, I>>(problem);
    const solver::factor_outcome outcome = store->factor(0);
    EXPECT_EQ(outcome.status, 0);
    const bool has_inertia = problem.matrix.one_triangle() && problem.matrix.kind != ORVO_SOLVER_SYMMETRIC;
    // Pivot signs are counted where one triangle is stored, except for the complex symmetric kind.
    // There the positive and negative ones must add up to n, so that a zero pivot or a missed one
    // fails; for the other kinds both counts must stay zero.
    EXPECT_EQ(outcome.pivots.positive + outcome.pivots.negative, has_inertia ? a.n() : 0);
    return store;
  }

  ::testing::AssertionResult multiplies_out(const solver::memory_store<T, I>& store) const {
    // The factor belongs to the reordered and scaled matrix, so its product is compared with
    // entries of a taken through the plan and the scales, not with the caller's entries as they
    // stand.
    return test::multiplies_out(problem.form(), store.layout(), [&](int64_t i, int64_t j) {
      return permuted_and_scaled(a, problem.plan, problem.scales, i, j);
    });
  }

  // Compares bytes and allows no tolerance: even 0.0 and -0.0 differ. Both stores must come from
  // this problem, as its sizes are used for both, and whether there is an upper part is asked of
  // the first one only.
  bool same_bits(const solver::memory_store<T, I>& one, const solver::memory_store<T, I>& other) const {
    const auto x = one.layout().values;
    const auto y = other.layout().values;
    return std::memcmp(x.l_values, y.l_values, problem.plan.l_size * sizeof(T)) == 0 &&
           (!x.u_values || std::memcmp(x.u_values, y.u_values, problem.plan.u_size * sizeof(T)) == 0) &&
           std::equal(x.col_factor_data, x.col_factor_data + a.n(), y.col_factor_data);
  }
};

struct storage_case {
  const char* name;
  int64_t side;
  std::vector<int64_t> unknowns;
  row_format format;
  int merge_percent;
  int64_t domains;
};
// In the two block formats the first number equals the unknowns at a point, 3 and 2. Points with
// 2, 1, 3 and 3 unknowns have no common block size, so they come in the default format.
const storage_case storages[] = {{"scalars", 7, {1}, {}, 0, 8},
                                 {"blocks by columns", 4, {3}, {3, false, 1}, 0, 1},
                                 {"blocks by rows", 5, {2}, {2, true, 0}, 0, 4},
                                 {"variable blocks", 5, {2, 1, 3, 3}, {}, 100, 2}};

/// Calls check(grid) for every kind, pivot mode and storage.
template <class T, class I, class Check>
void for_each_grid(Check&& check) {
  for (const storage_case& storage : storages)
    for (const orvo_solver_kind kind : all_kinds)
      for (const int single_pivots : {0, 1}) {
        // Single pivots are tried for the Hermitian and symmetric kinds only, and the symmetric
        // kind is left out for real numbers. A real type therefore gets the second pivot mode with
        // the Hermitian kind alone.
        if (single_pivots && kind != ORVO_SOLVER_HERMITIAN && kind != ORVO_SOLVER_SYMMETRIC) continue;
        if (kind == ORVO_SOLVER_SYMMETRIC && !is_complex<T>) continue;
        SCOPED_TRACE(::testing::Message() << storage.name << ", kind " << kind << ", single pivots " << single_pivots);
        orvo_solver_options options = {};
        options.single_pivots = single_pivots;
        options.merge_percent = storage.merge_percent;
        factored_grid<T, I> grid(random_grid<T>(kind, storage.side, storage.unknowns), storage.format, options,
                                 storage.domains);
        check(grid);
      }
}

// Pair holds the type of the entries first and that of the indices second.
template <class Pair>
class Factor : public ::testing::Test {};
using copies =
    ::testing::Types<std::pair<float, int32_t>, std::pair<float, int64_t>, std::pair<double, int32_t>,
                     std::pair<double, int64_t>, std::pair<orvo_complex8, int32_t>, std::pair<orvo_complex8, int64_t>,
                     std::pair<orvo_complex16, int32_t>, std::pair<orvo_complex16, int64_t>>;
TYPED_TEST_SUITE(Factor, copies);

// The factor made by one thread is multiplied out once and then serves as the reference. Equal
// bits prove the others right without another product. The first round repeats the reference's own
// settings, which shows that a second run gives the same bits.
TYPED_TEST(Factor, IsThatOfTheMatrixAndTheSameForEveryTeam) {
  for_each_grid<typename TypeParam::first_type, typename TypeParam::second_type>([](auto& grid) {
    const auto alone = grid.factor(ORVO_SOLVER_QUEUE, 1);
    ASSERT_TRUE(grid.multiplies_out(*alone));
    for (const orvo_solver_scheme scheme : {ORVO_SOLVER_QUEUE, ORVO_SOLVER_TREE_LEVELS})
      for (const int threads : {1, 3, 8})
        ASSERT_TRUE(grid.same_bits(*alone, *grid.factor(scheme, threads))) << "scheme " << scheme << ", " << threads;
  });
}

// The first factorization only provides a store with a valid layout. Its panels are then
// overwritten with the entries of the matrix, and the queue is called directly to factor what it
// finds there.
TEST(Queue, WithoutEntriesItFactorsWhatIsThere) {
  factored_grid<double, int32_t> grid(random_grid<double>(ORVO_SOLVER_GENERAL, 5), {}, {}, 2);
  const solver::analysis<int32_t>& plan = grid.problem.plan;
  const auto store = grid.factor(ORVO_SOLVER_QUEUE, 1);
  const pds::panel_layout<double, int32_t> layout = store->layout();
  // Panels are numbered from 1 up to and including num_supernodes.
  for (int64_t s = 1; s <= plan.num_supernodes; ++s) {
    const auto panel = layout(s);
    for (int64_t j = 0; j < panel.width; ++j)
      for (int64_t i = 0; i < panel.height; ++i) {
        // A panel's rows aren't contiguous in the matrix, so its list gives the row for each
        // position i.
        const int64_t row = panel.list.first_scalar(i);
        panel.l[i + j * panel.ldl] =
            permuted_and_scaled(grid.a, grid.problem.plan, grid.problem.scales, row, panel.first_scalar + j);
        // l holds the full height, with the diagonal block in the first width rows. u holds only
        // what lies beyond that block, transposed, hence the swapped row and column: with a width
        // of 3, position i = 5 goes to index 2 of the column in u.
        if (i >= panel.width)
          panel.u[i - panel.width + j * panel.ldu] =
              permuted_and_scaled(grid.a, grid.problem.plan, grid.problem.scales, panel.first_scalar + j, row);
      }
  }

  const int64_t area = pds::work_area_size(plan.tallest_panel, plan.widest_panel);
  // Starts at 7, so that the final comparison with 1 shows that the call itself set the entry of
  // every panel.
  std::vector<int32_t> done(plan.num_supernodes, 7);
  std::vector<int64_t> row_map(plan.n), rel_rows(plan.n);
  std::vector<double> work(area);
  pds::factor_call<double, int32_t> call;
  call.job = {layout.structure, grid.problem.form(), 0, {}, done.data()};
  // These are the store's own values, so the call factors in place and the store can be multiplied
  // out afterwards.
  call.values = layout.values;
  call.work = {row_map.data(), rel_rows.data(), plan.n, work.data(), area};
  pds::queue_options<double, int32_t> options;
  options.threads = 0;  // as with one
  EXPECT_EQ(pds::factor_by_queue(call, options).status, 0);
  EXPECT_TRUE(grid.multiplies_out(*store));
  EXPECT_EQ(done, std::vector<int32_t>(plan.num_supernodes, 1));
}

// Goes to the store directly, because grid.factor() expects a status of 0. The system has 2
// unknowns at a point and is passed in blocks of 2.
TEST(Queue, RefusesDiagonalsOfBlocks) {
  orvo_solver_options options = {};
  options.threads = 1;
  options.keep_diagonals = 1;
  const factored_grid<double, int32_t> grid(dominant_grid<double>(ORVO_SOLVER_GENERAL, 2, {2}), {2}, options, 1);
  EXPECT_EQ(solver::memory_store(grid.problem).factor(0).status, -1);
}

TEST(TreeLevels, LanesShareAPanel) {
  int turn = 0;
  for_each_grid<orvo_complex16, int32_t>([&](auto& grid) {
    // So many threads are slow on few cores, and the other kinds share their kernels with these.
    if (grid.a.kind == ORVO_SOLVER_SYMMETRIC_PATTERN || grid.a.kind == ORVO_SOLVER_SYMMETRIC) return;
    // The counter moves only for grids that aren't skipped: the first two get 80 threads, the
    // third 160, and so on.
    const int threads = ++turn % 3 == 0 ? 160 : 80;
    EXPECT_TRUE(grid.multiplies_out(*grid.factor(ORVO_SOLVER_TREE_LEVELS, threads))) << threads;
  });
}

}  // namespace
