// Copies of a process that are made while its other threads compute. A copy lacks these threads, and must not wait for
// what they held.
#include "tests/support/process.hpp"

#include <gtest/gtest.h>

#include <atomic>
#include <functional>
#include <thread>

#include "orvo/fft.h"
#include "orvo/offload.h"
#include "tests/support/cards.hpp"
#include "tests/support/solver/grid_matrix.hpp"
#include "tests/support/solver/on_disk.hpp"

using namespace orvo::test;

namespace {

using call = std::function<bool()>;  // returns whether it succeeds

const grid_matrix<double> tiny(ORVO_SOLVER_POSITIVE_DEFINITE, {1, 1}), small(ORVO_SOLVER_POSITIVE_DEFINITE, {20, 20});

/// Short calls, so that another thread probably holds a lock when the process is copied
call factorization_in_memory() {
  const auto solver = std::make_shared<solver_handle>(tiny.description());
  return [=] { return solver->factor(tiny.values) == ORVO_SOLVER_OK; };
}

call factorization_on_disk(const scratch_directory& directory) {
  const auto solver = std::make_shared<solver_handle>(small.description(), directory.options(400000, 1));
  return [=, b = small.right_hand_sides(1), x = small.right_hand_sides(1)]() mutable {
    return orvo_solver_factor_and_solve(solver->get(), small.values.data(), b.data(), x.data(), nullptr) ==
           ORVO_SOLVER_OK;
  };
}

/// Of a packed front; smaller ones stay on the host.
call hybrid_factorization() {
  static constexpr int64_t n = 241, columns = 2;
  return [front = std::vector<double>(n * n)]() mutable {
    front[0] = front[n] = 1;
    return orvo_lapack_ao_dspffrt2_hao(front.data(), &n, &columns, nullptr, nullptr) == 0;
  };
}

/// All threads run this one at once. It has four steps only if it may use several threads.
std::shared_ptr<orvo_fft> transform_in_four_steps(int64_t length) {
  const with_threads budget(2);
  orvo_fft_problem problem = {};
  problem.in_place = true;
  problem.rank = 1;
  problem.length[0] = length;
  problem.count = 1;
  orvo_fft* made;
  EXPECT_EQ(orvo_fft_prepare(&problem, &made), ORVO_FFT_OK);
  return {made, orvo_fft_free};
}

}  // namespace

TEST(process, its_copies_get_through_whatever_other_threads_compute) {
  if (under_sanitizer) GTEST_SKIP() << "its own allocator may be locked in a copy";
  constexpr int64_t length = 256;
  const auto transform = transform_in_four_steps(length);
  const solver_handle asked(tiny.description());
  const scratch_directory directory;
  const with_threads budget(1);
  const with_cards cards(1);
  const struct {
    const char* name;
    int copies;  // more where locks are held for a shorter part of the time
    std::function<call()> make;
  } families[] = {
      {"a factorization in memory", 30, factorization_in_memory},
      {"a factorization on disk", 30, [&] { return factorization_on_disk(directory); }},
      {"a solver's statistics", 10, [&] { return [&] { return asked.statistics().panels == 1; }; }},
      {"a hybrid factorization", 3, hybrid_factorization},
      {"a transform", 30,
       [&] {
         return [&, data = std::vector<double>(2 * length)]() mutable {
           return orvo_fft_run(transform.get(), data.data(), data.data()) == ORVO_FFT_OK;
         };
       }},
  };
  for (const auto& family : families) {
    std::atomic<int> at_work{0};
    std::atomic<bool> done{false};
    std::vector<std::jthread> others;
    for (int t = 0; t < 3; ++t)
      others.emplace_back([&] {
        const call own = family.make();
        for (own(), ++at_work; !done;) own();
      });
    const call own = family.make();
    while (at_work < 3) std::this_thread::yield();
    int copies = 0;
    while (copies < family.copies && copy_gets_through([&] { _exit(own() ? 0 : 1); })) ++copies;
    done = true;
    EXPECT_EQ(copies, family.copies) << family.name;
  }
}
