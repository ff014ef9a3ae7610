/*
 * Checks symm, trmm and trsm shared between host and cards against the sequential kernels. A
 * one_sided_case computes its expected result when it is built; check then runs any other way of
 * computing the call on a fresh copy, and check_shared uses it for share_one_sided with small
 * tiles. Memory and share of the cards are set before a run, and the number of kernels tells
 * whether whole bands, tiles or nothing went to them. The last two tests need no matrices.
 */
#include "blas/level3/offload/one_sided.hpp"

#include "blas/level3/level3.hpp"
#include "core/blas/level3.hpp"
#include "tests/support/cards.hpp"
#include "tests/support/matrix.hpp"

using namespace orvo::test;
using orvo::offload::orvo_blas_ao_plan;
using orvo::offload::transfer_mode;

namespace {

constexpr blas_op operations[] = {blas_op::symm, blas_op::trmm, blas_op::trsm};
constexpr int64_t tile = 16;

/// One call, and what the sequential kernel makes of it
template <class T>
class one_sided_case {
 public:
  /// `letters`: side, uplo, transa, diag
  one_sided_case(blas_op op, const char* letters, int64_t order, int64_t others, T beta = T(0.5))
      : m_(letters[0] == 'L' ? order : others),
        n_(letters[0] == 'L' ? others : order),
        a_(matrix<T>::random(order, order, 1, 1)),
        b_(matrix<T>::random(m_, n_, 2, 2)),
        before_(matrix<T>::random(m_, n_, 3, 3)),
        expected_(before_) {
    // A strong diagonal of 2 against entries divided by the order keeps A well conditioned, so
    // that trsm can be held to a tight tolerance.
    for (int64_t j = 0; j < order; ++j)
      for (int64_t i = 0; i < order; ++i) a_(i, j) = i == j ? T(2) : a_(i, j) / T(order);
    const bool symm = op == blas_op::symm;
    // Only symm has a result that beta 0 forbids to read. For trmm and trsm the same matrix is the
    // input, and NaN would spoil it.
    if (symm && beta == T(0)) before_.fill(nan_value<T>());
    // The result points at expected_ here, for the sequential kernel to fill. check later puts its
    // own matrix in that place.
    p_ = {op,
          letters[0],
          letters[1],
          letters[2],
          letters[3],
          m_,
          n_,
          T(2),
          a_.ptr(),
          a_.ld,
          symm ? b_.ptr() : nullptr,
          b_.ld,
          beta,
          expected_.ptr(),
          expected_.ld};
    if (symm)
      orvo_blas_xsymm(p_.side, p_.uplo, m_, n_, p_.alpha, p_.a, p_.lda, p_.b, p_.ldb, beta, p_.result, p_.ld_result);
    else
      (op == blas_op::trmm ? orvo_blas_xtrmm<T> : orvo_blas_xtrsm<T>)(p_.side, p_.uplo, p_.transa, p_.diag, m_, n_,
                                                                      p_.alpha, p_.a, p_.lda, p_.result, p_.ld_result);
  }

  template <class Compute>
  void check(Compute&& compute) const {
    // A fresh start for each run, so one case serves many. Without the new pointer below, the run
    // would overwrite expected_ and be compared with itself.
    matrix<T> result = before_;
    orvo_blas_ao_problem<T> p = p_;
    p.result = result.ptr();
    compute(p);
    EXPECT_TRUE(result.padding_intact());
    EXPECT_TRUE(near(result, expected_, 8.0 * p.order())) << int(p.op) << p.side << p.uplo << p.transa << p.diag;
  }
  /// With small tiles. A call that can't be divided goes to the host, as it does behind the entries.
  void check_shared(int64_t framework_order = 0) const {
    check([&](const orvo_blas_ao_problem<T>& p) {
      // The second value is the order from which the framework divides the work. 0 leaves the
      // division to it; 1000 is above the orders used here and brings in our own estimate.
      if (!orvo::offload::share_one_sided(p, {tile, framework_order, 0.9, 0.5, 0.01}))
        orvo::offload::compute_on_host(p, {0, p.right_hand_sides()});
    });
  }

 private:
  int64_t m_, n_;
  matrix<T> a_, b_, before_, expected_;
  // Points into the matrices above, so a copy of the case would still work on those of the
  // original.
  orvo_blas_ao_problem<T> p_;
};

/// Room for A of order 64 and two slots of tiles on either side, but not for hundreds of right-hand sides
template <class T>
constexpr int64_t room_for_tiles = (64 * 64 + 4 * 64 * 64) * sizeof(T);

}  // namespace

template <class T>
class one_sided_on_cards : public ::testing::Test {};
TYPED_TEST_SUITE(one_sided_on_cards, precisions);

TYPED_TEST(one_sided_on_cards, whole_bands_and_tiles) {
  using T = TypeParam;
  with_cards cards(2);
  cards->card[1].share = 0.45;
  cards->card[2].share = 0.55;
  const with_threads budget(3);
  for (const blas_op op : operations)
    for (const char* letters : {"LUNN", "LLCU", "RUTN", "RLNU"}) {
      const one_sided_case<T> p(op, letters, 64, 1001, letters[1] == 'U' ? T(0) : T(0.5));
      // Set again in each round, as the round before ended with a card of 1000.
      cards->card[1].memory = cards->card[2].memory = 1 << 30;
      EXPECT_EQ(kernels_run_by([&] { p.check_shared(); }), 2);
      EXPECT_EQ(kernels_run_by([&] { p.check_shared(1000); }), 2);  // by our own estimate
      cards->card[2].memory = room_for_tiles<T>;
      // 1001 / 16 is 62, and the 9 right-hand sides left over fall to the host. Only card 2 has
      // shrunk, yet the count is that of tiles for both: the smaller card decides how the work is
      // sent.
      EXPECT_EQ(kernels_run_by([&] { p.check_shared(); }), 1001 / tile);
      cards->card[2].memory = 1000;
      // A alone has 64 x 64 elements and doesn't fit on card 2. Then card 1 gets nothing either,
      // although it has room.
      EXPECT_EQ(kernels_run_by([&] { p.check_shared(); }), 0);
    }
}

TEST(one_sided_on_cards, the_host_finishes_after_any_failure) {
  with_cards cards(1);
  cards->card[1].share = 0.9;
  const with_threads budget(3);
  // The large memory takes whole bands, the small one forces tiles, so failures hit both ways of
  // sending the work.
  for (const int64_t memory : {int64_t{1} << 30, room_for_tiles<double>})
    for (const blas_op op : operations) {
      cards->card[1].memory = memory;
      const one_sided_case<double> p(op, op == blas_op::trmm ? "RUTN" : "LLNN", 64, 330);
      with_failing_operations([&] { p.check_shared(); });
      // Nothing is left to judge afterwards: check_shared compares the result itself.
      with_failing_allocations([&] { p.check_shared(); }, [](int64_t) {});
    }
}

TEST(one_sided_on_cards, more_cards_than_threads) {
  with_cards cards(3);
  for (const int card : {1, 2, 3}) cards->card[card].share = 0.25;
  const with_threads budget(2);
  const one_sided_case<double> p(blas_op::trsm, "LLNN", 40, 200);
  EXPECT_EQ(kernels_run_by([&] { p.check_shared(1000); }), 0);
  EXPECT_EQ(kernels_run_by([&] { p.check_shared(); }), 1);  // the framework leaves a thread to the host
}

TEST(one_sided_on_cards, the_entries_offer_large_calls) {
  using problem = orvo_blas_ao_problem<float>;
  with_cards cards(1);
  cards->card[1].share = 0.3;
  const with_threads budget(4);
  const one_sided_case<float> symm(blas_op::symm, "RLNN", 512, 600), trsm(blas_op::trsm, "LUTN", 513, 600);
  EXPECT_EQ(kernels_run_by([&] {
              symm.check([](const problem& p) {
                orvo_blas_symm(p.side, p.uplo, p.m, p.n, p.alpha, p.a, p.lda, p.b, p.ldb, p.beta, p.result,
                               p.ld_result);
              });
              trsm.check([](const problem& p) {
                orvo_blas_trsm(p.side, p.uplo, p.transa, p.diag, p.m, p.n, p.alpha, p.a, p.lda, p.result, p.ld_result);
              });
            }),
            2);
}

TEST(one_sided_without_a_card, the_offer_allocates_nothing) {
  const with_threads budget(4);
  const with_cards none(0);
  for (const blas_op op : operations) {
    // Without matrices: nothing may look at them either.
    const orvo_blas_ao_problem<double> p{op,      'L',  'L',     'N',  'N', 8000,    8000, 1,
                                         nullptr, 8000, nullptr, 8000, 0,   nullptr, 8000};
    EXPECT_EQ(allocations_by([&] { EXPECT_FALSE(offer_to_cards(p)); }), 0);
  }
}

TEST(one_sided_card_plan, automatic_shares) {
  with_cards cards(1);
  // Returns the part that goes to card 1. Dividing the work needs only the operation, the side and
  // the sizes, so the rest of the problem stays at its defaults.
  const auto card_share = [](int64_t order, int64_t team) {
    orvo_blas_ao_problem<double> p{};
    p.op = blas_op::symm;
    p.side = 'L';
    p.m = order;
    p.n = 20000;
    return orvo_blas_ao_workdiv(p, orvo::offload::plan_one_sided<double>(p.op, order), transfer_mode::whole, team)[1];
  };
  // Our own estimate gives a card nothing unless it would take a quarter; the framework has no such rule.
  EXPECT_EQ(card_share(2047, 8), 0);
  EXPECT_NEAR(card_share(2048, 8), 0.075, 0.005);
  EXPECT_GT(card_share(2047, 16), 0);
  EXPECT_NEAR(card_share(2047, 2), 0.485, 0.005);
  EXPECT_EQ(card_share(2047, 1), 1);  // no thread is left to the host
  // A share of 0 that is set holds for both ways of dividing, where the card got a part before.
  cards->card[1].share = 0;
  EXPECT_EQ(card_share(2048, 8), 0);
  EXPECT_EQ(card_share(2047, 2), 0);
}
