// LU, QR, Cholesky and the packed fronts on software cards.
#include "lapack/offload/hybrids.hpp"

#include <thread>

#include "blas/level3/level3.hpp"
#include "lapack/cholesky/cholesky.hpp"
#include "lapack/qr/q.hpp"
#include "orvo/lapack.h"
#include "orvo/offload.h"
#include "tests/support/cards.hpp"
#include "tests/support/lapack/symmetric.hpp"

using namespace orvo;
using namespace orvo::test;

// Chooses among the four exported names of one hybrid by the type T, so that a templated test
// calls the same symbols as a user would.
#define HYBRID(T, name)                                                                                     \
  of_precision<T>(orvo_lapack_ao_s##name##_hao, orvo_lapack_ao_d##name##_hao, orvo_lapack_ao_c##name##_hao, \
                  orvo_lapack_ao_z##name##_hao)

namespace {

/// The lead is so long that a card can take its first step before its first block is due, in either schedule.
constexpr hybrid_tuning small{
    .nb = 8, .grain = 2, .lead = 5, .tail = 2, .block_share = 80, .lookahead = 2, .memory_share = 100};

// Each problem runs on a fresh copy of its matrix: with fixed answers of the tuner, or else by the exported name.

template <class T>
struct lu_problem {
  using value = T;
  // The order of the members matters: f copies a, so a must come first. Run() refreshes f from a
  // each time, which lets one problem serve many runs.
  matrix<T> a, f = a;
  std::vector<int64_t> ipiv{};
  int64_t info = -7;

  // The result is the status of the hybrid, separate from info: a zero pivot may set info while
  // the status is 0. A null fixed selects the exported name.
  int64_t run(const hybrid_tuning* fixed) {
    f = a;
    ipiv.assign(std::min(a.rows, a.cols), 0);
    if (fixed) return orvo_lapack_ao_getrf_hao(f.rows, f.cols, f.ptr(), f.ld, ipiv.data(), info, fixed);
    return HYBRID(T, getrf)(&f.rows, &f.cols, f.ptr(), &f.ld, ipiv.data(), &info);
  }
  // The interchanges go into a copy of A in the order of the pivots, which count from 1; the
  // result is compared with L U. A zero pivot reported in info doesn't excuse the factors.
  void check(int64_t expected_info = 0) const {
    ASSERT_EQ(info, expected_info);
    const int64_t k = std::ssize(ipiv);
    matrix<T> permuted = a;
    for (int64_t j = 0; j < a.cols; ++j)
      for (int64_t i = 0; i < k; ++i) std::swap(permuted(i, j), permuted(ipiv[i] - 1, j));
    EXPECT_TRUE(small_residual(times(trapezoid('L', f, a.rows, k, true), trapezoid('U', f, k, a.cols)), permuted));
    EXPECT_TRUE(f.padding_intact());
  }
  // Exact comparison, for statuses that promise the input wasn't written to.
  bool untouched() const { return f.data == a.data; }
};

template <class T>
struct qr_problem {
  using value = T;
  matrix<T> a;
  // Work takes its size from lwork, so lwork is declared before it. The default of 0 gives the
  // hybrid no work space from the caller.
  int64_t lwork = 0;
  matrix<T> f = a, work{lwork, 1};
  std::vector<T> tau{};
  int64_t info = -7;

  int64_t run(const hybrid_tuning* fixed) {
    f = a;
    // A reflector whose tau was left unset would turn the product into NaN.
    tau.assign(std::min(a.rows, a.cols), nan_value<T>());
    if (fixed)
      return orvo_lapack_ao_geqrf_hao(f.rows, f.cols, f.ptr(), f.ld, tau.data(), work.ptr(), lwork, info, fixed);
    return HYBRID(T, geqrf)(&f.rows, &f.cols, f.ptr(), &f.ld, tau.data(), work.ptr(), &lwork, &info);
  }
  void check() {
    ASSERT_EQ(info, 0);
    // R is taken out of f and multiplied by Q from the left, with the host's routine applying the
    // reflectors that lie below R. The result must be A itself.
    matrix<T> qr = trapezoid('U', f, a.rows, a.cols);
    std::vector<T> scratch(64 * a.cols + 8192);
    orvo_lapack_xorm<T>(reflector_kind::qr, 'L', 'N', a.rows, a.cols, std::ssize(tau), f.ptr(), f.ld, tau.data(),
                        qr.ptr(), qr.ld, scratch.data(), std::ssize(scratch));
    EXPECT_TRUE(small_residual(qr, a));
    EXPECT_TRUE(f.padding_intact() && work.padding_intact());
  }
  bool untouched() const { return f.data == a.data; }
};

template <class T>
struct cholesky_problem {
  using value = T;
  char uplo;
  matrix<T> a, f = a;
  int64_t info = -7;

  int64_t run(const hybrid_tuning* fixed) {
    f = a;
    if (fixed) return orvo_lapack_ao_potrf_hao(uplo, f.rows, f.ptr(), f.ld, info, fixed);
    return HYBRID(T, potrf)(&uplo, &f.rows, f.ptr(), &f.ld, &info);
  }
  void check() const {
    ASSERT_EQ(info, 0);
    // Against the dominant diagonal a lost update would pass for rounding in single precision.
    EXPECT_TRUE(small_residual(cholesky_product(uplo, f), a, 10.0));
    // The opposite triangle belongs to the caller and must keep its input bit for bit.
    for (int64_t j = 0; j < a.cols; ++j)
      for (int64_t i = 0; i < a.rows; ++i) ASSERT_TRUE(in_triangle(uplo, i, j) || f(i, j) == a(i, j));
    EXPECT_TRUE(f.padding_intact());
  }
  bool untouched() const { return f.data == a.data; }
};

template <class T>
struct front_problem {
  using value = T;
  front_form form;
  int64_t ncolm;
  matrix<T> a;
  std::vector<T> ap{};

  // Packs the lower triangle anew for each run. The form decides which exported name is called;
  // neither has an info argument, so the status is the whole answer.
  int64_t run(const hybrid_tuning* fixed) {
    ap = packed('L', a);
    if (fixed) return orvo_lapack_ao_spffrt_hao(form, ap.data(), a.rows, ncolm, fixed);
    const auto routine = form == front_form::unit ? HYBRID(T, spffrtx) : HYBRID(T, spffrt2);
    return routine(ap.data(), &a.rows, &ncolm, nullptr, nullptr);
  }
  // The host eliminates the same front, and the two results are compared. With ncolm below the
  // order the trailing part is an updated front, so there is no complete factorization to multiply
  // out.
  void check() const {
    std::vector<T> expected = packed('L', a);
    orvo_lapack_xspffrt(form, expected.data(), a.rows, ncolm);
    EXPECT_TRUE(small_residual(unpacked('L', a.rows, ap), unpacked('L', a.rows, expected), 1.0));
  }
  bool untouched() const { return ap == packed('L', a); }
};

/// The answers under which card c has room for rooms[c - 1] panels of the problem. A hybrid that plans with a hundredth
/// of the memory doesn't notice its small areas; a front's large reserve is added.
template <class Problem>
hybrid_tuning with_room(const Problem& problem, const std::vector<int64_t>& rooms) {
  using T = typename Problem::value;
  constexpr bool is_front = std::is_same_v<Problem, front_problem<T>>;
  // Memory is set to 100 * rooms + 70 panels, of which the share of one percent leaves rooms +
  // 0.7. For 3 rooms that is 3.7 panels: three fit and a fourth doesn't. A front's panel is
  // reckoned with its order, the others with the leading dimension.
  const int64_t panel = small.nb * (is_front ? problem.a.rows : problem.a.ld);
  for (size_t c = 0; c < rooms.size(); ++c)
    orvo_offload_seam.card[c + 1].memory =
        ((100 * rooms[c] + 70) * panel + (is_front ? 16 * 256 * 256 : 0)) * sizeof(T);
  hybrid_tuning answers = small;
  answers.memory_share = 1;
  return answers;
}

/// Whether a card runs a kernel however the threads are timed. LU loads its cards inside the region: while one thread
/// does that, the others may work through the host's lead, and then the blocks rightly come back unused.
template <class Problem>
bool a_kernel_is_certain(const Problem&, int threads) {
  return threads == 1 || !std::is_same_v<Problem, lu_problem<typename Problem::value>>;
}

/// Interleaved and blockwise, on 1 to 3 cards
template <class Problem>
void check_on_cards(Problem problem, std::initializer_list<int> teams = {1, 3, 8}) {
  // Each list has one entry per card. 30 panels of 8 columns hold any matrix these tests bring,
  // since 170 columns make 22 panels. The last three lists have 3 to 9 panels in total, too few
  // for the smallest problem, which has 16.
  const std::vector<int64_t> regimes[] = {{30}, {30, 30, 30}, {3}, {2, 6}, {4, 2, 3}};
  for (const std::vector<int64_t>& rooms : regimes)
    for (const int threads : teams) {
      SCOPED_TRACE(testing::Message() << threads << " threads, room for " << testing::PrintToString(rooms));
      with_threads team(threads);
      with_cards cards(static_cast<int>(rooms.size()));
      const hybrid_tuning answers = with_room(problem, rooms);
      // Kernels are counted around the run, because a hybrid that quietly left the work to the
      // host would also pass the check of its factors.
      const int64_t kernels = kernels_run_by([&] { EXPECT_EQ(problem.run(&answers), 0); });
      EXPECT_TRUE(kernels > 0 || !a_kernel_is_certain(problem, threads));
      problem.check();
    }
}

/// Right, or a status; and the matrix untouched where the status says so
template <class Problem>
void check_failures(Problem problem, std::initializer_list<int64_t> lost) {
  with_threads team(3);
  with_cards cards(2);
  const hybrid_tuning answers = with_room(problem, {2, 3});
  int64_t status = 0;
  // Judge reads the status of the latest run by reference, so it must be called after each run and
  // before the next.
  const auto judge = [&] {
    if (status == 0) return problem.check();
    if (std::ranges::count(lost, status) > 0) return;
    EXPECT_TRUE(status == ORVO_AO_NO_MEMORY || status == ORVO_AO_NO_CARD_MEMORY ||
                status == ORVO_AO_MEMORY_QUERY_FAILED)
        << status;
    EXPECT_TRUE(problem.untouched());
  };
  with_failing_operations([&] {
    status = problem.run(&answers);
    // The operation numbered fail_number was reached if more than that many were counted. In that
    // case the run must report a failure, and otherwise it must not.
    const bool one_has_failed = orvo_offload_counted.operations > orvo_offload_seam.fail_number;
    EXPECT_EQ(status < 0, one_has_failed);
    judge();
  });
  // No failure is demanded here: a hybrid may manage without the memory it was refused, and judge
  // then checks its result as usual.
  with_failing_allocations([&] { status = problem.run(&answers); }, [&](int64_t) { judge(); });
}

template <class T>
matrix<T> general(int64_t m, int64_t n) {
  return matrix<T>::random(m, n, 3);
}

template <class T>
struct Hybrids : ::testing::Test {};
TYPED_TEST_SUITE(Hybrids, precisions);

}  // namespace

TYPED_TEST(Hybrids, LuAndQrTallAndWide) {
  using T = TypeParam;
  // 149 columns are 18 panels of 8 and 5 columns more, so the last panel is a narrow one. The wide
  // shapes leave columns to the right of the last pivot.
  check_on_cards(lu_problem<T>{general<T>(170, 149)});
  check_on_cards(lu_problem<T>{general<T>(141, 170)}, {1, 3});
  check_on_cards(qr_problem<T>{general<T>(170, 149)});
  check_on_cards(qr_problem<T>{general<T>(141, 170), 5000}, {3});
}

TYPED_TEST(Hybrids, CholeskyInBothTriangles) {
  check_on_cards(cholesky_problem<TypeParam>{'L', dominant<TypeParam>(149)});
  // The lower-case letter must be accepted too, and order 152 divides into 19 full panels where
  // 149 doesn't.
  check_on_cards(cholesky_problem<TypeParam>{'u', dominant<TypeParam>(152)}, {3});
}

TYPED_TEST(Hybrids, FrontsInBothForms) {
  using T = TypeParam;
  check_on_cards(front_problem<T>{front_form::scaled, 101, dominant<T>(149, false)}, {5});
  check_on_cards(front_problem<T>{front_form::unit, 149, dominant<T>(149, false)}, {8});
}

TEST(Hybrids, FrontsByColumnsToEliminate) {
  // The elimination ends after one panel, inside the second, halfway, inside the last panel (120
  // to 127) and at the very end.
  for (const int64_t ncolm : {8, 13, 64, 123, 128})
    check_on_cards(front_problem<double>{front_form::unit, ncolm, dominant<double>(128, false)}, {5});
}

TEST(Hybrids, WhichProtocolAFrontTakes) {
  constexpr int64_t ample = int64_t{1} << 30, scarce = 100000;
  const struct {
    int cards, threads;
    int64_t ncolm, memory;
    double limit;
    int64_t status;
    // For 100 columns and ample memory, one card takes protocol 2 up to 4 threads and protocol 1
    // from 5; two cards change over between 2 and 3. Five columns are less than one panel of 8:
    // with 5 threads the front is then finished without a kernel and still has status 0.
    int protocol;  // 0: no card works
  } cases[] = {
      {1, 4, 100, ample, 0, 0, 2},
      {1, 5, 100, ample, 0, 0, 1},
      {2, 2, 100, ample, 0, 0, 2},
      {2, 3, 100, ample, 0, 0, 1},
      {2, 8, 100, ample, 0.5, 0, 2},
      {1, 4, 5, ample, 0, 0, 2},
      {1, 5, 5, ample, 0, 0, 0},
      {1, 8, 100, scarce, 0.5, ORVO_AO_NO_MEMORY, 0},
      {1, 2, 100, scarce, 0, ORVO_AO_NO_MEMORY, 0},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(&c - cases);
    with_threads team(c.threads);
    with_cards cards(c.cards);
    orvo_offload_seam.card[1].memory = c.memory;
    orvo_offload_seam.resource_limit = c.limit;
    front_problem<double> front{front_form::scaled, c.ncolm, dominant<double>(149, false)};
    // Only the one kernel of protocol 2 stores flags, and each of these counts as an operation.
    cards->fail_kind = orvo_card_operation::kernel;
    // Operations are to be counted but none is to fail, and -1 is a number that no operation has.
    cards->fail_number = -1;
    orvo_offload_counted.operations = 0;
    const int64_t kernels = kernels_run_by([&] { EXPECT_EQ(front.run(&small), c.status); });
    EXPECT_EQ(kernels > 0, c.protocol != 0);
    EXPECT_EQ(orvo_offload_counted.operations > kernels, c.protocol == 2);
    if (c.status == 0)
      front.check();
    else
      EXPECT_TRUE(front.untouched());
  }
}

/// A card is chosen by the front's own rows, but holds them padded.
TEST(Hybrids, AFrontThatFitsOnlyWithoutPaddingIsRefusedUntouched) {
  const with_threads team(2);
  const with_cards cards(1);
  // Enough for a card to be chosen, unlike the 100000 bytes above, which end in ORVO_AO_NO_MEMORY.
  // The refusal comes later, with another status, and still before ap is changed.
  orvo_offload_seam.card[1].memory = 700000;
  front_problem<double> front{front_form::scaled, 100, dominant<double>(149, false)};
  EXPECT_EQ(front.run(&small), ORVO_AO_NO_CARD_MEMORY);
  EXPECT_TRUE(front.untouched());
}

/// A look-ahead beyond the lead makes the first block due at once. Its sums are unwritten memory, here NaN.
TEST(Hybrids, ABlockComesBackBeforeItsFirstStep) {
  with_threads team(5);
  with_cards cards(2);
  hybrid_tuning eager = small;
  // One more than the lead of 5.
  eager.lookahead = 6;
  cholesky_problem<double> cholesky{'L', dominant<double>(149)};
  EXPECT_EQ(cholesky.run(&eager), 0);
  cholesky.check();
}

TEST(Hybrids, BadPivots) {
  with_threads team(3);
  with_cards cards(2);
  for (const int64_t column : {3, 90}) {
    // A bad pivot in the first panel, columns 0 to 7, ends the hybrid with a status. At column 90
    // the status is 0 and info alone tells of it.
    const int64_t status = column < small.nb ? ORVO_AO_STOPPED : 0;
    lu_problem<double> lu{general<double>(149, 149)};
    // Column 120 is a second zero pivot, which must not replace the first in info: 4 or 91 is
    // expected.
    for (int64_t i = 0; i < lu.a.rows; ++i) lu.a(i, column) = lu.a(i, 120) = 0;
    EXPECT_EQ(lu.run(&small), status);
    EXPECT_EQ(lu.info, column + 1);
    if (status == 0) lu.check(column + 1);

    cholesky_problem<double> cholesky{'U', dominant<double>(149)};
    // Elimination can only subtract from a diagonal entry, so this one is still negative when its
    // turn comes. The columns before it don't depend on it.
    cholesky.a(column, column) = -1;
    EXPECT_EQ(cholesky.run(&small), status);
    EXPECT_EQ(cholesky.info, column + 1);
  }
}

TEST(Hybrids, AnyOperationOrAllocationMayFail) {
  constexpr int64_t n = 110;
  // The statuses listed are those that leave the matrix lost. After the others that judge accepts,
  // the input must be intact.
  check_failures(lu_problem<double>{general<double>(n, n)}, {ORVO_AO_WRITE_FAILED, ORVO_AO_STOPPED});
  check_failures(qr_problem<double>{general<double>(n, n), n}, {ORVO_AO_WRITE_FAILED, ORVO_AO_STOPPED});
  check_failures(cholesky_problem<double>{'U', dominant<double>(n)}, {ORVO_AO_WRITE_FAILED, ORVO_AO_STOPPED});
  check_failures(front_problem<double>{front_form::unit, 90, dominant<double>(n, false)},
                 {ORVO_AO_WRITE_FAILED, -1050, -1060, -1080, -1100});
}

/// Any lwork is legal, also when there is no memory to make up for it.
TEST(Hybrids, QrWithNeitherWorkNorMemory) {
  with_cards cards(1);
  with_reports reports;
  with_core core;
  // The count runs on from earlier work, so its present value selects the next allocation.
  core->fail_allocation = core->allocations.load();
  core->fail_count = 2;  // for the cards' panels, then for the host routine
  qr_problem<double> qr{general<double>(149, 149), 1};
  EXPECT_EQ(qr.run(&small), ORVO_AO_NO_MEMORY);
  EXPECT_TRUE(qr.untouched());
  EXPECT_EQ(reports.take(), "");
}

/// One panel stays on the host, card or not. More panels need a card, and too few of them go back to the host.
TYPED_TEST(Hybrids, ExportedNamesWithLittleToDo) {
  using T = TypeParam;
  // One_panel must succeed with no card at all. Two_panels is tried twice: without a card it is
  // refused untouched, and with one it must end in with_a_card without running a kernel.
  const auto check = [](auto one_panel, auto two_panels, int64_t with_a_card) {
    with_threads team(5);
    with_cards none(0);
    EXPECT_EQ(one_panel.run(nullptr), 0);
    one_panel.check();
    EXPECT_EQ(two_panels.run(nullptr), ORVO_AO_NO_CARD);
    EXPECT_TRUE(two_panels.untouched());
    with_cards one(1);
    EXPECT_EQ(kernels_run_by([&] { EXPECT_EQ(two_panels.run(nullptr), with_a_card); }), 0);
    if (with_a_card == 0) two_panels.check();
  };
  check(lu_problem<T>{general<T>(50, 40)}, lu_problem<T>{general<T>(130, 140)}, 0);
  check(qr_problem<T>{general<T>(50, 40)}, qr_problem<T>{general<T>(100, 70)}, 0);
  check(cholesky_problem<T>{'U', dominant<T>(50)}, cholesky_problem<T>{'L', dominant<T>(241)}, 0);
  // The fronts differ from the other problems: with a card present they are refused for lack of
  // memory, so no result is checked.
  for (const front_form form : {front_form::scaled, front_form::unit})
    check(front_problem<T>{form, 30, dominant<T>(120, false)}, front_problem<T>{form, 240, dominant<T>(241, false)},
          ORVO_AO_NO_MEMORY);
}

TEST(Hybrids, LuWithTheRealTuner) {
  with_cards cards(1);
  lu_problem<double> lu{general<double>(800, 800)};
  // A kernel is required in the round with one thread. With 8 the host may get through its lead
  // while the card is being loaded.
  for (const int threads : {1, 8}) {
    with_threads team(threads);
    const int64_t kernels = kernels_run_by([&] { EXPECT_EQ(lu.run(nullptr), 0); });
    EXPECT_TRUE(kernels > 0 || !a_kernel_is_certain(lu, threads));
    lu.check();
  }
}

TEST(Hybrids, QueriesAndIllegalArguments) {
  with_threads team(3);
  with_cards cards(1);
  with_reports reports;
  // The null matrices show that queries, empty problems and refusals don't touch the data. The
  // query returns -1 but sets info to 0, and the size it gives is 260 * 300 + 1 = 78001. A front
  // asked for 301 of 300 columns is left alone with status 0.
  const int64_t n = 300, short_ld = 299, query = -1, zero = 0, too_many = 301;
  int64_t info;
  double size, *const nothing = nullptr;
  EXPECT_EQ(orvo_lapack_ao_dgeqrf_hao(&n, &n, nothing, &n, nothing, &size, &query, &info), -1);
  EXPECT_EQ(info, 0);
  EXPECT_EQ(size, (64 * 4 + 4) * n + 1);
  EXPECT_EQ(orvo_lapack_ao_dgeqrf_hao(&zero, &n, nothing, &n, nothing, &size, &n, &info), 0);
  EXPECT_EQ(size, 1);
  EXPECT_EQ(orvo_lapack_ao_dgetrf_hao(&n, &zero, nothing, &n, nullptr, &info), 0);
  EXPECT_EQ(orvo_lapack_ao_dspffrt2_hao(nothing, &n, &too_many, nothing, nothing), 0);

  EXPECT_EQ(orvo_lapack_ao_dgetrf_hao(&n, &n, nothing, &short_ld, nullptr, &info), -4);
  EXPECT_EQ(orvo_lapack_ao_dgeqrf_hao(&n, &n, nothing, &short_ld, nothing, &size, &n, &info), -4);
  EXPECT_EQ(orvo_lapack_ao_dpotrf_hao("X", &n, nothing, &n, &info), -1);
  // Just the three illegal calls may appear, in their order; the query and the empty calls before
  // them must have reported nothing.
  EXPECT_EQ(reports.take(), "DGETRF 4;DGEQRF 4;DPOTRF 1;");
}

TEST(Hybrids, InsideARegionOfTheCaller) {
  with_threads team(4);
  with_cards cards(2);
  inside_a_region([] {
    qr_problem<double> qr{general<double>(149, 170)};
    EXPECT_EQ(qr.run(&small), 0);
    qr.check();
  });
}

/// A hybrid waits for the cards; a BLAS call that finds them taken stays on the host.
TEST(Hybrids, SharingTheCardsWithALargeSolve) {
  constexpr int64_t order = 3072, columns = 528;
  with_threads team(3);
  with_cards cards(1);
  orvo_offload_seam.card[1].share = 0.3;
  matrix<float> a(order, order);
  a.fill(0);
  // A is twice the identity and the right side is scaled by 2, so the solution is b itself, and a
  // block lost or solved twice shows at once.
  for (int64_t i = 0; i < order; ++i) a(i, i) = 2;
  const matrix<float> b = matrix<float>::random(order, columns);
  const int64_t offers = orvo_offload_counted.offers;

  std::atomic<bool> solved{false};
  std::thread solver([&] {
    matrix<float> x = b;
    orvo_blas_trsm('L', 'L', 'N', 'N', order, columns, 2.0f, a.ptr(), a.ld, x.ptr(), x.ld);
    EXPECT_TRUE(near(x, b, 1));
    solved = true;
  });
  lu_problem<double> lu{general<double>(149, 149)};
  // LU runs at least once and then again until the solve has ended, so that the two keep meeting
  // at the card however long each takes.
  do {
    EXPECT_EQ(lu.run(&small), 0);
    lu.check();
  } while (!solved);
  // The thread must be joined before its object is destroyed, or the program ends. After that the
  // count of offers is final, and it must have grown since before the solve.
  solver.join();
  EXPECT_GT(orvo_offload_counted.offers, offers);
}
