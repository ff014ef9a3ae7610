/*
 * Runs the exported loop, section and ordered-block functions with callbacks that write down who
 * did what, and compares the notes with fixed tables. Loops and sections report to a record passed
 * as their context, which keeps the thread of each item and the number of calls. Ordered blocks
 * append to one global list without a lock, so its contents are right only if the blocks really
 * run one after another.
 */
#include <gtest/gtest.h>

#include <array>
#include <atomic>
#include <thread>
#include <vector>

#include "orvo/threaders.h"
#include "services/team.hpp"
#include "tests/support/process.hpp"
#include "tests/support/settings.hpp"

using orvo::test::copy_gets_through;
using orvo::test::with_threads;

namespace {

struct record {
  std::array<std::atomic<int>, 10> thread;  // that ran each item
  std::atomic<int> calls{0};
  std::atomic<int64_t> threads{0};
  record() {
    // Items that no call reaches keep -1, which tells them from items run by thread 0.
    for (auto& t : thread) t = -1;
  }
  std::vector<int> blocks() const { return {thread.begin(), thread.end()}; }
};

void note(int64_t item, int64_t thread, int64_t threads, void* context) {
  auto& r = *static_cast<record*>(context);
  r.thread[item] = static_cast<int>(thread);
  r.threads = threads;
  ++r.calls;
}

std::vector<int64_t> order;
// The item's number travels as a pointer value. It is added only if the last argument arrives
// unchanged, so a mix-up of arguments leaves the list short.
void append(void* item, void*, void*, void* last) {
  if (last == &order) order.push_back(reinterpret_cast<intptr_t>(item));
}
// The function under test is a template argument because the loop's callback has a fixed
// signature.
template <auto Ordered>
void note_in_order(int64_t item, int64_t, int64_t, void*) {
  Ordered(reinterpret_cast<void*>(item), nullptr, nullptr, &order, append);
}

}  // namespace

TEST(loop_threaders, every_item_once_in_blocks) {
  const with_threads budget(4);
  // Ten items over 4 threads split as 3, 3, 2, 2, and a limit of 9 changes nothing. A limit of 2
  // gives 5 and 5. Three items occupy three threads, and zero items lead to no call.
  const std::tuple<int64_t, int64_t, std::vector<int>> rows[] = {
      {10, 0, {0, 0, 0, 1, 1, 1, 2, 2, 3, 3}},          {10, 9, {0, 0, 0, 1, 1, 1, 2, 2, 3, 3}},
      {10, 2, {0, 0, 0, 0, 0, 1, 1, 1, 1, 1}},          {3, -1, {0, 1, 2, -1, -1, -1, -1, -1, -1, -1}},
      {0, 0, {-1, -1, -1, -1, -1, -1, -1, -1, -1, -1}},
  };
  for (const auto loop : {orvo_vsl_serv_threader_for, orvo_df_serv_threader_for, orvo_vsl_serv_threader_for_ordered})
    for (const auto& [n, max_threads, blocks] : rows) {
      record r;
      loop(n, max_threads, &r, note);
      EXPECT_EQ(r.blocks(), blocks);
      EXPECT_EQ(r.calls, n);
    }
  EXPECT_EQ(orvo_vsl_serv_threader_get_num_threads_limit(), 4);
  EXPECT_EQ(orvo_df_serv_threader_get_num_threads_limit(), 4);
}

TEST(loop_threaders, sections_call_once_a_thread) {
  const with_threads budget(8);
  // A limit of 3 is taken as it is, while 0 and -1 stand for the budget of 8.
  for (const auto sections : {orvo_vsl_serv_threader_sections, orvo_df_serv_threader_sections})
    for (const auto& [max_threads, threads] : {std::pair{3, 3}, {0, 8}, {-1, 8}}) {
      record r;
      sections(max_threads, &r, note);
      EXPECT_EQ(r.calls, threads);
      EXPECT_EQ(r.threads, threads);
      for (int t = 0; t < threads; ++t) EXPECT_EQ(r.thread[t], t);
    }
}

TEST(loop_threaders, ordered_blocks_run_in_the_order_of_the_items) {
  std::vector<int64_t> expected(100);
  for (int i = 0; i < 100; ++i) expected[i] = i;
  const auto run = [&] {
    order.clear();
    orvo_vsl_serv_threader_for_ordered(100, 0, nullptr, note_in_order<orvo_vsl_serv_threader_ordered>);
    EXPECT_EQ(order, expected);
    order.clear();
    orvo_df_serv_threader_for_ordered(100, 0, nullptr, note_in_order<orvo_df_serv_threader_ordered>);
    EXPECT_EQ(order, expected);
  };
  for (const int threads : {1, 4}) {
    const with_threads budget(threads);
    run();
  }
  // one thread of a caller's region: its ordered blocks have nothing to do with that region
  const with_threads budget(1);
  orvo::open_region(2, [&](int64_t thread, int64_t) {
    // One thread alone may run this, since both would clear and fill the same list.
    if (thread == 1) run();
  });
}

TEST(loop_threaders, in_a_copy_of_the_process_each_thread_of_a_region_does_all_items) {
#ifdef ORVO_THREAD_SANITIZER
  GTEST_SKIP() << "it allows no new threads in a copy";
#endif
  std::atomic<int> complete{0};
  const auto region = [&] {
#pragma omp parallel num_threads(3)
    {
      record r;
      orvo_df_serv_threader_for_ordered(10, 0, &r, note);
      complete += r.calls == 10;
    }
  };
  const with_threads budget(3);
  // Starts the runtime's threads before the process is copied.
  region();
  // A thread that the copy starts has an OpenMP team of its own.
  EXPECT_TRUE(copy_gets_through([&] {
    // The copy inherits the count from the region above, which would spoil the comparison with 3.
    complete = 0;
    std::thread(region).join();
    _exit(complete == 3 ? 0 : 1);
  }));
}
