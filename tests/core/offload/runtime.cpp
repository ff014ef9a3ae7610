/*
 * Exercises the runtime for cards on simulated ones: settings from the environment, transfers to
 * and from buffers, queued kernels, the session that gives one call the cards, and the division of
 * work. Cards count from 1, and in lists of units the host comes first. A kernel that fails does
 * so after its launch, so the tests look for its error in a later sync.
 */
#include <thread>

#include "core/offload/card_buffer.hpp"
#include "core/offload/kernel_args.hpp"
#include "tests/support/cards.hpp"
#include "tests/support/process.hpp"

using namespace orvo;
using namespace orvo::test;

namespace {

/// Queues x[1] = x[0] x[0] in a buffer; with a larger `order` the kernel leaves it.
bool square(const card_buffer<double>& x, int64_t order = 1) {
  // A product of order 1 with factor 1 that ignores the old result. Order 2 would need four
  // numbers at each address, more than the two a caller's buffer has.
  const orvo_blas_ao_gemm_kernel_args<double> arguments{'N', 'N', order, order, order, 1, order, order, 0, order};
  return launch_kernel<double>(x.card(), "orvo_blas_", "gemm_ao_worker", arguments, {x.at(0), x.at(0), x.at(1)});
}

}  // namespace

// First: this process must not have read the variables.
TEST(card_settings, come_from_the_environment) {
  struct answer {
    int cards;
    int64_t mib;
    double share;
    bool operator==(const answer&) const = default;
  };
  const auto ask = [](const char* cards, const char* mib, const char* shares) {
    // Each question goes to a new process, so settings read for one answer cannot carry over to
    // the next.
    return *in_process({{"ORVO_SOFT_CARDS", cards}, {"ORVO_SOFT_CARD_MIB", mib}, {"ORVO_CARD_SHARES", shares}}, [] {
      int64_t bytes = 0;
      orvo_ueaa_get_device_mem(2, &bytes);
      return answer{orvo_aa_fw_get_device_count(), bytes >> 20, orvo_aa_fw_get_workdivision(2)};
    });
  };
  EXPECT_EQ(ask("2", "16", "0.25,0.5"), (answer{2, 16, 0.5}));
  // A list that adds up to more than 1, has the wrong length or holds anything but plain shares is
  // dropped as a whole, and -1 reports that no share is set. A size of 0 MiB gives the default of
  // 2048.
  for (const char* shares : {"0.6,0.6", "0.5", "0.1,0.1,0.1", "0.1,x", "0.1,-0.1", "0.1,nan", ""})
    EXPECT_EQ(ask("2", "0", shares), (answer{2, 2048, -1})) << shares;
  for (const char* cards : {"", "32", "-1", "2 "}) EXPECT_EQ(ask(cards, "16", "").cards, 0) << cards;
}

TEST(soft_card, reaches_only_its_own_live_buffers) {
  with_cards cards(2);
  cards->card[1].memory = 1000;
  const double six[] = {1, 2, 3, 4, 5, 6};
  double back[6] = {1, 1, 1, 1, 1, 1};
  card_address stale;
  {
    // Card 1 has 1000 bytes: x takes 48, and 960 more would make 1008. An empty buffer is valid
    // nonetheless.
    const card_buffer<double> x(1, 6), nothing(1, 0), too_much(1, 120), other(2, 6);
    ASSERT_TRUE(x && nothing && other);
    EXPECT_FALSE(too_much);
    // Transposed on the way, the card holds 1, 3, 5, 2, 4, 6. The read then adds 10 times what
    // `back` held, which was all ones.
    EXPECT_EQ(orvo_ueaa_write('T', 2, 3, six, 2, x.at(0), 3, 1), 0);
    EXPECT_EQ(orvo_ueaa_read(3, 2, x.at(0), 3, 10.0, back, 3, 1), 0);
    EXPECT_EQ(std::vector(back, back + 6), (std::vector<double>{11, 13, 15, 12, 14, 16}));
    // Refused in turn: a block that ends one element past the buffer, columns so far apart that
    // the last ends at 8 of 6, a buffer of another card, and a card that does not exist.
    EXPECT_NE(orvo_ueaa_write('N', 2, 3, six, 2, x.at(1), 2, 1), 0);
    EXPECT_NE(orvo_ueaa_write('N', 2, 3, six, 2, x.at(0), 3, 1), 0);
    EXPECT_NE(orvo_ueaa_write('N', 1, 1, six, 1, other.at(0), 1, 1), 0);
    EXPECT_NE(orvo_ueaa_write('N', 1, 1, six, 1, x.at(0), 1, 3), 0);
    stale = x.at(0);
  }
  // 125 numbers are exactly the 1000 bytes, so this succeeds only if x has given its memory back.
  // The old address must stay refused even though the memory is in use again.
  const card_buffer<double> fresh(1, 125);
  EXPECT_TRUE(fresh);
  EXPECT_NE(orvo_ueaa_read(1, 1, stale, 1, 0.0, back, 1, 1), 0);
}

TEST(soft_card, queues_kernels_and_hides_what_a_failed_one_leaves) {
  with_cards cards(1);
  const double three[] = {3, 0};
  double value = -1;
  for (int round = 0; round < 2; ++round) {  // the failure ends with the last buffer
    const card_buffer<double> x(1, 2);
    ASSERT_EQ(orvo_ueaa_write('N', 2, 1, three, 2, x.at(0), 2, 1), 0);
    // The delay keeps the kernel running long enough for try_sync to find the card busy.
    cards->kernel_delay = 200000;
    ASSERT_TRUE(square(x));
    EXPECT_EQ(orvo_ueaa_try_sync(1), orvo_card_busy);
    EXPECT_EQ(orvo_ueaa_sync(1), 0);
    EXPECT_EQ(orvo_ueaa_try_sync(1), orvo_card_idle);
    EXPECT_EQ(orvo_ueaa_read(1, 1, x.at(1), 1, 0.0, &value, 1, 1), 0);
    EXPECT_EQ(value, 9);

    cards->kernel_delay = 0;
    // Arguments of the wrong type are refused at the launch and leave the card usable; the next
    // launch is accepted and fails only when it runs.
    EXPECT_FALSE(launch_kernel<double>(1, "orvo_blas_", "gemm_ao_worker", value, {x.at(0), x.at(0), x.at(1)}));
    ASSERT_TRUE(square(x, 2));
    EXPECT_NE(orvo_ueaa_sync(1), 0);
    EXPECT_EQ(orvo_ueaa_try_sync(1), orvo_card_failed);
    EXPECT_FALSE(square(x));
    EXPECT_NE(orvo_ueaa_read(1, 1, x.at(0), 1, 0.0, &value, 1, 1), 0);
    // The refused read must not touch the caller's memory: 9 is still the value from before the
    // failure.
    EXPECT_EQ(value, 9);
  }
  cards->kernel_delay = 1000;
  const card_buffer<double> x(1, 2);
  for (int i = 0; i < 100; ++i) ASSERT_TRUE(square(x));  // and the buffer goes while they are queued
}

TEST(framework, one_call_has_the_cards) {
  EXPECT_FALSE(card_session(card_session::wait));  // there are none
  const with_cards cards(1);
  std::atomic<bool> first_has_left{false};
  std::thread second;
  {
    const card_session first(card_session::decline);
    ASSERT_TRUE(first);
    EXPECT_FALSE(card_session(card_session::decline));
    second = std::thread([&] {
      const card_session waiting(card_session::wait);
      EXPECT_TRUE(waiting && first_has_left);
    });
    std::this_thread::sleep_for(std::chrono::milliseconds(20));
    // Set while the first session still lives, so the second thread can see it only if it really
    // waited for the end of this block.
    first_has_left = true;
  }
  second.join();
}

TEST(framework, all_units_end_together) {
  with_cards cards(3);
  cards->card[1].share = 0;
  // the host 3 a second, a card 1 after a second of transfers: 100 take 25.25 seconds
  const orvo_unit_values rates{3, 1, 1, 1};
  // Card 1 is fixed at 0. Over t seconds the host does 3t and card 2 does t - 1, so 4t - 1 = 100
  // and t = 25.25: 75.75 for the host and 24.25 for the card.
  const orvo_unit_values one_card = orvo_aa_fw_calc_workdivision(2, 100, 1, rates);
  EXPECT_EQ(one_card[1], 0);
  EXPECT_DOUBLE_EQ(one_card[2], 0.2425);
  EXPECT_EQ(one_card[3], 0);
  EXPECT_DOUBLE_EQ(one_card[0], 0.7575);
  // The host alone needs 33.3 seconds, less than the 40 of transfers, so no card can help.
  EXPECT_EQ(orvo_aa_fw_calc_workdivision(4, 100, 40, rates)[0], 1);
  cards->card[3].share = 0.5;
  // Card 3 keeps its fixed half. Host and card 2 divide the rest 3 to 1.
  EXPECT_EQ(orvo_aa_fw_calc_workdivision(4, 100, 0, rates), (orvo_unit_values{0.375, 0, 0.125, 0.5}));
}
