// One line over several processes, which threads play, with an exchange in memory.
#include <omp.h>

#include <barrier>
#include <cstring>
#include <thread>

#include "core/fft/spread.hpp"
#include "front/fft/descriptor.hpp"
#include "orvo/fft_drivers.h"
#include "tests/fft/reference.hpp"
#include "tests/support/settings.hpp"

using namespace orvo::test;
using namespace orvo::fft;

namespace {

// What the processes share: a meeting point for all of them, and the address each one is sending
// from.
struct world {
  explicit world(int size) : meeting(size), sent(size) {}
  std::barrier<> meeting;
  std::vector<const char*> sent;
};

struct process {
  world* all;
  int rank;
  // Exchanges count from 0, and -1 matches none of them.
  int failing_exchange = -1, exchanges = 0;

  // Every process sends a block of the given bytes to each other one and to itself. Block number
  // rank of sender s arrives at place s. All processes must make the same number of calls, or the
  // barrier keeps the rest waiting.
  static int exchange(const void* send, void* receive, int64_t bytes, void* context) {
    process& self = *static_cast<process*>(context);
    self.all->sent[self.rank] = static_cast<const char*>(send);
    // Nobody may read the addresses before all are posted.
    self.all->meeting.arrive_and_wait();
    for (size_t s = 0; s < self.all->sent.size(); ++s)
      memcpy(static_cast<char*>(receive) + s * bytes, self.all->sent[s] + self.rank * bytes, bytes);
    // The second meeting keeps a sender from reusing its array while others still copy from it.
    self.all->meeting.arrive_and_wait();
    // The data has moved even when a failure is reported, and only this process sees the failure.
    // The others get 0, so they learn of it only if the transform tells them.
    return self.exchanges++ == self.failing_exchange;
  }
};

template <class Body>
void on_each_process(int processes, Body&& body) {
  // The threads join when this vector goes out of scope, so the function returns after every body
  // has finished, and capturing the body by reference is sound.
  std::vector<std::jthread> threads;
  for (int rank = 0; rank < processes; ++rank) {
    threads.emplace_back([&, rank] {
      // The setting belongs to the calling thread, so the processes differ: ranks 0, 1 and 2 get
      // teams of 3, 1 and 2.
      omp_set_num_threads(1 + (rank + 2) % 3);
      body(rank);
    });
  }
}

/// A prepared transform on every process
template <class R>
struct spread_line {
  orvo_fft_problem whole;
  world all;
  // The transforms keep pointers to these elements, so the vector gets its full size at once and
  // must not grow later.
  std::vector<process> members;
  std::vector<prepared_fft> transforms;
  std::vector<orvo_fft_status> statuses;

  spread_line(const lengths& factors, int processes, bool backward, bool in_place)
      : whole(problem_of(ORVO_FFT_COMPLEX, {product(factors)})),
        all(processes),
        members(processes),
        statuses(processes) {
    whole.backward = backward;
    // Only the arrays of the test case depend on this. Preparing isn't told, so the same transform
    // has to cope with both.
    whole.in_place = in_place;
    for (int rank = 0; rank < processes; ++rank) {
      members[rank] = {&all, rank};
      orvo_fft* fft;
      EXPECT_EQ(orvo_fft_prepare_spread(std::is_same_v<R, float>, backward, factors.data(), rank, processes,
                                        process::exchange, &members[rank], &fft),
                ORVO_FFT_OK);
      transforms.emplace_back(fft, orvo_fft_free);
    }
  }

  testing::AssertionResult run() {
    // The share of one process in reals, two per complex value: a length of 360 on 3 processes
    // gives 240.
    const int64_t part = 2 * whole.length[0] / std::ssize(members);
    fft_case<R> c(whole);
    c.apply([&](R* in, R* out) {
      on_each_process(static_cast<int>(members.size()), [&](int rank) {
        // Each process writes its own status, so no lock is needed.
        statuses[rank] = orvo_fft_run(transforms[rank].get(), in + rank * part, out + rank * part);
      });
    });
    return c.is_right();
  }
  bool all_return(orvo_fft_status status) const { return std::ranges::count(statuses, status) == std::ssize(statuses); }
};

template <class R>
void check_sizes() {
  for (const int processes : {1, 2, 3}) {
    // The first and last factors divide evenly by 1, 2 and 3 processes, or equal their number; the
    // middle one needn't.
    for (const lengths& factors : {lengths{6, 5, 12}, lengths{18, 1, 6}, lengths{processes, 7, processes}}) {
      for (const bool backward : {false, true}) {
        // Backward runs are in place with one or three processes and out of place with two;
        // forward runs are the reverse. Both directions thus meet both placements.
        spread_line<R> line(factors, processes, backward, backward == (processes == 2));
        EXPECT_TRUE(line.run()) << processes << " processes";
        EXPECT_TRUE(line.all_return(ORVO_FFT_OK));
      }
    }
  }
}

TEST(NineStep, AgreesWithThePlainSum) {
  check_sizes<float>();
  check_sizes<double>();
}

TEST(NineStep, AllLearnOfOneFailure) {
  for (const int exchange : {0, 1}) {
    // A new line for each failure, because the processes keep counting their exchanges.
    spread_line<double> line({6, 5, 12}, 3, false, false);
    line.members[1].failing_exchange = exchange;
    (void)line.run();
    // Process 1 alone sees the failure, yet the others must return it too, since a later exchange
    // still carries the news.
    EXPECT_TRUE(line.all_return(ORVO_FFT_EXCHANGE_FAILED));
  }
  // No exchange tells the others of a failure in the last two, but nobody is left waiting.
  for (const int exchange : {2, 3}) {
    spread_line<double> line({6, 5, 12}, 3, false, false);
    line.members[1].failing_exchange = exchange;
    (void)line.run();
    EXPECT_EQ(line.statuses, (std::vector{ORVO_FFT_OK, ORVO_FFT_EXCHANGE_FAILED, ORVO_FFT_OK}));
  }
  spread_line<double> line({6, 5, 132}, 3, false, false);
  bool right;
  // One line serves the runs, so the transforms must survive a failed one. Whoever lacks memory,
  // the processes have to agree on the outcome.
  with_failing_allocations(
      [&] { right = line.run(); },
      [&](int64_t n) { EXPECT_TRUE(line.all_return(right ? ORVO_FFT_OK : ORVO_FFT_NO_MEMORY)) << n; });
}

TEST(NineStep, PreparingRefusesAndReleases) {
  const auto prepare = [](const lengths& factors, int rank, int processes) {
    orvo_fft* fft;
    const orvo_fft_status status =
        orvo_fft_prepare_spread(false, false, factors.data(), rank, processes, process::exchange, nullptr, &fft);
    // The pointer has no value of its own, so freeing it after a refusal counts on prepare having
    // set it.
    orvo_fft_free(fft);
    return status;
  };
  orvo_fft* none;
  const orvo_fft_problem without_rank{};
  EXPECT_EQ(orvo_fft_prepare(&without_rank, &none), ORVO_FFT_BAD_ARGUMENT);
  // Here the first factor doesn't divide by two processes, and further down the last one doesn't.
  EXPECT_EQ(prepare({5, 2, 4}, 0, 2), ORVO_FFT_BAD_ARGUMENT);
  EXPECT_STREQ(orvo_fft_status_text(ORVO_FFT_BAD_ARGUMENT), "an argument is missing or out of range");
  EXPECT_EQ(prepare({4, 2, 5}, 0, 2), ORVO_FFT_BAD_ARGUMENT);
  // Ranks count from 0, so 2 is out of range for two processes.
  EXPECT_EQ(prepare({4, 2, 4}, 2, 2), ORVO_FFT_BAD_ARGUMENT);
  // Both outer factors divide evenly, but the product is 2^32, which is too long.
  EXPECT_EQ(prepare({2048, 1024, 2048}, 0, 2), ORVO_FFT_BAD_ARGUMENT);
  orvo_fft_status status;
  with_failing_allocations(
      [&] {
        status = prepare({4, 2, 4}, 0, 2);
      },
      [&](int64_t) { EXPECT_TRUE(status == ORVO_FFT_OK || status == ORVO_FFT_NO_MEMORY); });
}

// The front has no pad, and never leads to the general path.
TEST(NineStep, RecordsWithAPad) {
  using T = std::complex<double>;
  // Each process holds 2 of the 4 places along a, times 3 along b: 6 columns plus 3 of padding
  // make a pitch of 9. Its part is 72 / 2 = 36 values, while the arrays take 6 * 9 = 54.
  constexpr int64_t a = 4, b = 3, c = 6, processes = 2, pad = 3, pitch = a / processes * b + pad,
                    part = a * b * c / processes;
  const auto commit = [](descriptor& lines, int64_t length, int64_t count, int64_t stride) {
    orvo_fft_problem p = problem_of(ORVO_FFT_COMPLEX, {length}, count);
    p.in_place = true;
    p.in = p.out = {{stride}, 1};
    ASSERT_EQ(lines.commit(p, true), ORVO_FFT_OK);
  };
  descriptor along_a, along_b, along_c;
  commit(along_a, a, 1, 1);
  commit(along_b, b, 1, 1);
  // Neighbours along c lie one pitch apart, and the six transforms start next to each other, so
  // the padding is left out.
  commit(along_c, c, pitch - pad, pitch);
  const auto roots = spread_roots(a * b * c);
  const orvo_cfft_local local_a{along_a.record()}, local_b{along_b.record(), roots.data(), a},
      local_c{along_c.record()};
  orvo_cfft_ops ops = spread_steps<double>();
  ops.exchange = [](const void* send, int32_t reals, int32_t, void* receive, int32_t, int32_t, void* comm) {
    // The count arrives in reals, while the exchange in memory wants bytes.
    return process::exchange(send, receive, reals * sizeof(double), comm);
  };

  world all(processes);
  fft_case<double> line(problem_of(ORVO_FFT_COMPLEX, {a * b * c}));
  line.apply([&](double* in, double* out) {
    on_each_process(processes, [&](int rank) {
      process self{&all, rank};
      std::vector<T> buffer(c * pitch), result(c * pitch);
      const orvo_cfft_params params{processes, &self, double_precision, buffer.data(), &local_a, &local_b, c * pitch};
      // The pad is given in bytes, 3 * 16 = 48. The next value is the first place along a that
      // this process holds: 0 or 2.
      orvo_cfft_descriptor record{
          &local_c, pad * sizeof(T), static_cast<uint64_t>(rank * a / processes), a * b * c, a, b, c, &ops, &params};
      EXPECT_EQ(orvo_cfft_compute_1d_c2c_9step_double(&record, in + 2 * rank * part, result.data(), 1), success);
      // The finished values lie at the front without gaps, so only 36 of the 54 are copied.
      memcpy(out + 2 * rank * part, result.data(), part * sizeof(T));
      // With c at 7 the three lengths no longer multiply to the total of 72, and the call must
      // turn the record down.
      record.len_c = c + 1;
      EXPECT_EQ(orvo_cfft_compute_1d_c2c_9step_double(&record, in, result.data(), 1), not_supported);
    });
  });
  EXPECT_TRUE(line.is_right());
}

TEST(NineStep, RunnerAndMissingScheme) {
  std::atomic<int> seen{0};
  on_each_process(1, [&](int) {  // with a default team of three
    orvo_cfft_do_parallel(
        [](int32_t thread, int32_t threads, void* context) {
          // Each thread adds the team size in a hexadecimal digit of its own: 0x3 + 0x30 + 0x300 =
          // 0x333. A thread that was missing, ran twice or saw another team size would change the
          // sum.
          return *static_cast<std::atomic<int>*>(context) += threads << (4 * thread);
        },
        &seen);
  });
  EXPECT_EQ(seen, 0x333);
  EXPECT_EQ(orvo_cfft_dsoi_create_par(), 1001);
  EXPECT_EQ(orvo_cfft_dsoi_compute_par(), 1001);
  orvo_cfft_dsoi_free_par();
}

}  // namespace
