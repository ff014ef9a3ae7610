/*
 * Shares general products between the host and a chosen number of cards and compares the results
 * with the expected ones. `shared` hands share_gemm a fixed plan with small tiles, so the
 * strategies are reached at small sizes; other tests go through the entry orvo_blas_gemm. A right
 * result can't tell who computed it, so the tests count the kernels run as well. The last test
 * checks the numbers of the plans without computing a product.
 */
#include "blas/level3/offload/gemm.hpp"

#include "blas/level3/offload/bands.hpp"
#include "tests/support/cards.hpp"
#include "tests/support/products.hpp"

using namespace orvo::test;
using orvo::range;
using orvo::offload::gemm_strategy;
using orvo::offload::orvo_blas_ao_gemm_plan;

namespace {

constexpr gemm_strategy strategies[] = {gemm_strategy::one_pass, gemm_strategy::column_chunks,
                                        gemm_strategy::column_panels, gemm_strategy::row_panels};

/// The product on host and cards, with small tiles
template <class T>
matrix<T> shared(const product_case<T>& p, gemm_strategy strategy) {
  // share_gemm has to take the call. It answers true even where the host ends up doing all the
  // work, as for a card with too little memory.
  return p.result([&](auto... arguments) {
    EXPECT_TRUE(orvo::offload::share_gemm(gemm_call<T>{arguments...}, {strategy, 16, 64, 48, 128, 0.5}));
  });
}

}  // namespace

template <class T>
class gemm_on_cards : public ::testing::Test {};
TYPED_TEST_SUITE(gemm_on_cards, precisions);

TYPED_TEST(gemm_on_cards, every_strategy_gives_the_product) {
  using T = TypeParam;
  // Driving a card takes a thread, so the pairs have more threads than cards and leave some to the
  // host.
  for (const auto& [count, threads] : {std::pair{1, 2}, {2, 3}, {3, 8}}) {
    with_cards cards(count);
    for (int card = 1; card <= count; ++card) cards->card[card].share = 0.8 / count;
    const with_threads budget(threads);
    for (const product_size& size : {product_size{150, 211, 270}, {5, 130, 10}})
      for_product_cases<T>(size, [&](const product_case<T>& p) {
        for (const gemm_strategy strategy : strategies)
          EXPECT_GT(kernels_run_by([&] { EXPECT_TRUE(p.correct(shared(p, strategy))) << int(strategy); }), 0);
      });
  }
}

TYPED_TEST(gemm_on_cards, a_small_card_takes_sub_bands) {
  using T = TypeParam;
  with_cards cards(1);
  cards->card[1] = {.memory = 64000 * sizeof(T), .share = 1};
  const with_threads budget(2);
  const product_case<T> p('C', 'N', {600, 560, 128}, T(2), T(0.5));
  // C has 336000 elements and the card room for 64000, so it goes over in pieces. The count stays
  // one kernel per tile: 600 rows in tiles of 64 make 10, 560 columns in tiles of 48 make 12.
  for (const gemm_strategy strategy : {gemm_strategy::column_panels, gemm_strategy::row_panels})
    EXPECT_EQ(kernels_run_by([&] { EXPECT_TRUE(p.correct(shared(p, strategy))); }), 10 * 12);
  cards->card[1].memory /= 4;
  EXPECT_EQ(kernels_run_by([&] { EXPECT_TRUE(p.correct(shared(p, gemm_strategy::row_panels))); }), 0);
}

// beta shows a tile that is added twice, or not at all.
TEST(gemm_on_cards, the_host_finishes_after_any_failure) {
  using T = std::complex<double>;
  with_cards cards(1);
  cards->card[1].share = 0.8;
  const with_threads budget(2);
  const product_case<T> p('T', 'N', {100, 130, 270}, T(2, 1), T(0.5, -1));
  for (const gemm_strategy strategy : strategies) {
    with_failing_operations([&] { ASSERT_TRUE(p.correct(shared(p, strategy))) << int(strategy); });
    matrix<T> c = p.c;
    with_failing_allocations([&] { c = shared(p, strategy); }, [&](int64_t n) { EXPECT_TRUE(p.correct(c)) << n; });
  }
}

TEST(gemm_on_cards, the_entry_offers_large_products) {
  const product_case<double> p('N', 'N', {1300, 1290, 260}, 2, 0.5);
  const auto run = [&] { EXPECT_TRUE(p.correct(p.result(orvo_blas_gemm<double>))); };
  const with_threads budget(3);
  with_cards cards(1);
  EXPECT_EQ(kernels_run_by(run), 1);
  EXPECT_GT(orvo_serv_zep_get_workdivision(1), 0);
  {
    // Holds the cards as a call in progress would, so the entry has to stay on the host until the
    // end of this block.
    const orvo::card_session another_call(orvo::card_session::decline);
    EXPECT_EQ(kernels_run_by(run), 0);
  }
  const with_threads alone(1);  // no thread is free to drive a card
  EXPECT_EQ(kernels_run_by(run), 0);
}

TEST(gemm_without_a_card, allocates_no_more_than_its_host_driver) {
  const product_case<double> p('N', 'N', {1300, 1290, 260}, 2, 0.5);
  const with_threads budget(3);
  const with_cards none(0);
  // p.result allocates a matrix of its own, so the baseline goes through it too and that part
  // cancels out.
  const int64_t of_host_driver = allocations_by([&] { p.result(orvo_blas_gemm_host<double>); });
  // Shows below that the call did pass through the offer, and just once; without it the comparison
  // of allocations would prove little.
  const int64_t offers = orvo_offload_counted.offers;
  EXPECT_LE(allocations_by([&] { EXPECT_TRUE(p.correct(p.result(orvo_blas_gemm<double>))); }), of_host_driver);
  EXPECT_EQ(orvo_offload_counted.offers, offers + 1);
}

TEST(gemm_card_plan, worked_numbers) {
  using namespace orvo::offload;
  const auto plan = [](char transb, int64_t m, int64_t n) {
    const orvo_blas_ao_gemm_plan p = plan_gemm<double>('N', transb, m, n);
    return std::tuple{p.strategy, p.nb, p.card_efficiency};
  };
  EXPECT_EQ(plan('N', 5000, 3000), std::tuple(gemm_strategy::column_panels, 360, 0.56));
  EXPECT_EQ(plan('N', 12000, 3000), std::tuple(gemm_strategy::column_panels, 360, 0.7));
  EXPECT_EQ(plan('N', 3000, 3000), std::tuple(gemm_strategy::column_chunks, 360, 0.455));
  EXPECT_EQ(plan('T', 3000, 3000), std::tuple(gemm_strategy::one_pass, 360, 0.455));
  EXPECT_EQ(plan('N', 1500, 1500), std::tuple(gemm_strategy::one_pass, 128, 0.42));

  {
    const orvo::test::with_cards cards(1);  // one thread drives it, the other computes
    const orvo_unit_values shares = divide_gemm<double>(plan_gemm<double>('N', 'T', 1500, 1500), 1500, 1500, 1500, 2);
    EXPECT_GT(shares[orvo_host_unit], 0.5);
  }

  // The card with share 0 drops out, so the only band belongs to card 2. 0.7 of 10000 is 7000,
  // which becomes 20 whole tiles of 360, or 7200.
  const bands all = bands::cut({0.3, 0, 0.7}, 10000, 360);
  EXPECT_EQ(all.cards, 1);
  EXPECT_EQ(all.card[0], 2);
  EXPECT_EQ(all.band[0], (range{0, 7200}));
  EXPECT_EQ(all.host_piece({0, 5000}, 8, 7), (range{4296, 5000}));

  // 5380 is 2 x 2640 and 100 over. So short a tail gets no block of its own: the last 2740 are
  // split into 1408 and 1332 instead. A tail of 300 stays a block.
  EXPECT_EQ(depth_block<double>(5380, 2640, 1), (range{2640, 4048}));
  EXPECT_EQ(depth_block<double>(5580, 2640, 2), (range{5280, 5580}));
  EXPECT_EQ(depth_block<float>(5520, 5120, 1), (range{2816, 5520}));

  const orvo_blas_ao_gemm_plan large = plan_gemm<double>('T', 'N', 20000, 20000);
  // The formula of sub_band_size turned round: memory is chosen so that 0.85 of it holds the
  // buffers and `room` lines of 2640 doubles. 5000 and 9000 come down to one and two times 3840,
  // 25000 is capped at the 20000 there are, and 63.9 is too little for a band.
  for (const auto& [room, size] : {std::pair{63.9, 0}, {3000.5, 3000}, {5000, 3840}, {9000, 7680}, {25000, 20000}}) {
    const double elements = room * 2640 + 2.0 * 3600 * (2640 + 3840);
    EXPECT_EQ(sub_band_size<double>(large, 20000, static_cast<int64_t>(elements * 8 / 0.85)), size);
  }
}
