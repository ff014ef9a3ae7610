/*
 * Runs the packed front elimination that a single kernel carries out together with the host, and
 * compares it with the sequential elimination of the same front. A front_case keeps its input in
 * before and works on ap, either with a chosen panel width while it holds a card session, or
 * through the exported names with the tuner's width. The last two tests go down to the flag words
 * by which host and kernel answer each other: neither side may wait forever for an answer that
 * can't come.
 */
#include "lapack/offload/packed_front/protocol2.hpp"

#include <set>

#include "core/offload/card_buffer.hpp"
#include "core/offload/resident_front.hpp"
#include "lapack/offload/services/flag_words.hpp"
#include "orvo/offload.h"
#include "tests/support/cards.hpp"
#include "tests/support/lapack/symmetric.hpp"

using namespace orvo;
using namespace orvo::test;

namespace {

constexpr front_form both_forms[] = {front_form::scaled, front_form::unit};

template <class T>
struct front_case {
  front_form form;
  int64_t n, ncolm;
  // Built from n unless the test supplies its own packed front as the fourth value. It must
  // precede ap, which copies it.
  std::vector<T> before = packed('L', dominant<T>(n, false));
  std::vector<T> ap = before;

  int64_t in_panels_of(int64_t nb, int card = 1) {
    // Starting from the input again lets the failure tests repeat the call on one object. By_name
    // doesn't do this and works on ap as it stands.
    ap = before;
    const card_session session(card_session::wait);
    return orvo_lapack_ao_spffrt_v2(form, card, ap.data(), n, ncolm, nb);
  }

  int64_t by_name(int64_t card) {
    const auto scaled = of_precision<T>(orvo_lapack_ao_sspffrt2_hao_v2, orvo_lapack_ao_dspffrt2_hao_v2,
                                        orvo_lapack_ao_cspffrt2_hao_v2, orvo_lapack_ao_zspffrt2_hao_v2);
    const auto unit = of_precision<T>(orvo_lapack_ao_sspffrtx_hao_v2, orvo_lapack_ao_dspffrtx_hao_v2,
                                      orvo_lapack_ao_cspffrtx_hao_v2, orvo_lapack_ao_zspffrtx_hao_v2);
    return (form == front_form::unit ? unit : scaled)(card, ap.data(), &n, &ncolm, nullptr, nullptr);
  }

  /// Against the sequential elimination, column by column: the columns of the factor differ in scale, and the dominant
  /// diagonal would hide a lost update.
  void check() const {
    std::vector<T> expected = before;
    orvo_lapack_xspffrt(form, expected.data(), n, ncolm);
    const matrix<T> x = unpacked('L', n, ap), y = unpacked('L', n, expected);
    for (int64_t j = 0; j < n; ++j) {
      // A diagonal entry is judged against its own size. In the unit form the eliminated columns
      // get a limit n times tighter than the rest: for n = 61 it is 100 epsilon / 61.
      const double below = form == front_form::unit && j < ncolm ? 1.0 / n : 1.0;
      for (int64_t i = j; i < n; ++i)
        ASSERT_LE(std::abs(x(i, j) - y(i, j)), 100 * epsilon<T> * (i == j ? std::abs(y(j, j)) : below))
            << "(" << i << ", " << j << ") of order " << n << " with " << ncolm << " pivots";
    }
  }
};

template <class T>
struct Protocol2 : ::testing::Test {};
TYPED_TEST_SUITE(Protocol2, precisions);

}  // namespace

TYPED_TEST(Protocol2, EveryPlaceOfTheLastPivot) {
  const with_cards cards(2);
  // With panels of 8 the last pivot falls on the first column of a panel, inside one, at the end
  // of the third (24), in the short last panel (58) and at the end of the front. Order 64 has no
  // short panel.
  const std::pair<int64_t, int64_t> shapes[] = {{9, 9},   {61, 1},  {61, 5},  {61, 24},
                                                {61, 29}, {61, 58}, {61, 61}, {64, 64}};
  for (const front_form form : both_forms)
    for (const auto& [n, ncolm] : shapes) {
      front_case<TypeParam> front{form, n, ncolm};
      EXPECT_EQ(kernels_run_by([&] { EXPECT_EQ(front.in_panels_of(8, 2), 0); }), 1);
      front.check();
    }
}

/// The tuner's panels have 240 columns.
TYPED_TEST(Protocol2, ExportedNames) {
  const with_cards cards(1);
  const with_threads team(3);
  for (const front_form form : both_forms)
    for (const auto& [n, ncolm] : {std::pair{240, 100}, {241, 241}, {500, 300}}) {
      front_case<TypeParam> front{form, n, ncolm};
      // A front of order 240 is a single panel and needs no kernel, but must be factored all the
      // same.
      EXPECT_EQ(kernels_run_by([&] { EXPECT_EQ(front.by_name(1), 0); }), n > 240 ? 1 : 0);
      front.check();
    }
}

TEST(Protocol2, CallsThatDoNothing) {
  struct call {
    int cards, card, ncolm, status;
  };
  // Card numbers begin at 1, so 0 is refused like a number beyond the last card. Eliminating no
  // columns, or more than the order of 250, is status 0 with the front unchanged.
  for (const call c : {call{0, 1, 10, ORVO_AO_NO_CARD_MEMORY},
                       {1, 2, 10, ORVO_AO_NO_CARD_MEMORY},
                       {1, 0, 10, ORVO_AO_NO_CARD_MEMORY},
                       {1, 1, 0, 0},
                       {1, 1, 251, 0}}) {
    const with_cards cards(c.cards);
    front_case<float> front{front_form::unit, 250, c.ncolm};
    EXPECT_EQ(front.by_name(c.card), c.status);
    EXPECT_EQ(front.ap, front.before);
  }
}

TEST(Protocol2, AZeroPivotEliminatesNothing) {
  const with_cards cards(1);
  matrix<double> a = dominant<double>(30);
  // With its row and column zero, pivot 10 is still zero when its turn comes, and dividing by it
  // would bring in NaN. Check() allows this diagonal entry no error, as its limit is 100 epsilon
  // times 0.
  for (int64_t i = 0; i < a.rows; ++i) a(i, 10) = a(10, i) = 0;
  for (const front_form form : both_forms) {
    front_case<double> front{form, 30, 20, packed('L', a)};
    EXPECT_EQ(front.in_panels_of(8), 0);
    front.check();
  }
}

TEST(Protocol2, EveryFailureIsReported) {
  const with_cards cards(1);
  front_case<double> front{front_form::scaled, 37, 20};
  std::set<int64_t> seen;
  int64_t status = 0;
  const auto judge = [&] {
    seen.insert(status);
    if (status == 0) return front.check();
    // After these two statuses the front may already be partly written back. Any other failure
    // must leave it as it was.
    if (status != 10 * ORVO_AO_WRITE_FAILED && status != 10 * ORVO_AO_READ_FAILED) {
      EXPECT_EQ(front.ap, front.before);
    }
  };
  with_failing_operations([&] {
    const int64_t failures = orvo_offload_counted.failures;
    status = front.in_panels_of(8);
    EXPECT_EQ(status == 0, orvo_offload_counted.failures == failures);
    judge();
  });
  with_failing_allocations([&] { status = front.in_panels_of(8); }, [&](int64_t) { judge(); });
  // Both loops together must meet exactly these statuses, so a failure that gets a new code, or
  // can no longer be provoked, shows up here.
  EXPECT_EQ(seen, (std::set<int64_t>{0, -101, -105, -107, -108, -1050, -1060}));
}

TEST(FlagWords, FreeEndsAKernelThatWaits) {
  const with_cards cards(1);
  const resident_front front{front_form::unit, 4, 4, 2};
  for (const bool has_begun : {false, true}) {  // the second round also shows that the card is sound again
    // Words 0 to 999 hold the zero matrix, and the four flags written below fill 1000 to 1003: two
    // from progress, two from arrival. The buffer is freed at the end of each round, while the
    // kernel still waits.
    const card_buffer<int64_t> buffer(1, 2000);
    const card_address progress = buffer.at(1000), arrival = buffer.at(1002);
    const int64_t all_loaded[] = {1, 0, 1, 1};
    const std::vector<double> zeros(1000);
    ASSERT_EQ(orvo_ueaa_write('N', 1000, 1, zeros.data(), 1000, buffer.at(0), 1000, 1), 0);
    ASSERT_TRUE(write_flags(1, progress, all_loaded));
    ASSERT_TRUE(launch_kernel<double>(1, "", resident_front_kernel<double>, front,
                                      {buffer.at(0), progress, arrival, buffer.at(1100)}));
    int64_t words[2];
    if (has_begun) {
      // The second round frees the buffer once the kernel has announced block 1; the first doesn't
      // wait to see whether it has begun.
      ASSERT_TRUE(wait_for_answer(1, progress, words, [&] { return words[1] == front.block_ready(1); }));
    }
    EXPECT_EQ(orvo_ueaa_try_sync(1), orvo_card_busy);  // nobody factors that block
  }
}

TEST(FlagWords, NoWaitOutlastsTheKernel) {
  const with_cards cards(1);
  const card_buffer<int64_t> buffer(1, 1);
  int64_t word = 0;
  ASSERT_TRUE(write_flag(1, buffer.at(0), 5));
  EXPECT_TRUE(wait_for_answer(1, buffer.at(0), {&word, 1}, [&] { return word == 5; }));
  // No kernel runs that could change the 5 to 6, so the wait must give up with false.
  EXPECT_FALSE(wait_for_answer(1, buffer.at(0), {&word, 1}, [&] { return word == 6; }));
}
