/*
 * Calls the team runners with callbacks that write what they see into a shared log_book, then
 * compares the log with the expected thread numbers, group shapes and sync blocks. Callbacks may
 * run on several threads at once, so they write under the book's mutex, while the tests read it
 * after the runner has returned. The logs of calls are multisets: the order of arrival doesn't
 * matter, but a call that is missing or made twice does. The size of a team depends on the budget,
 * so the tests set one before they call a runner.
 */
#include "services/team_runners.hpp"

#include <gtest/gtest.h>

#include <atomic>
#include <mutex>
#include <set>
#include <tuple>

#include "orvo/threaders.h"
#include "services/team.hpp"
#include "services/thread_settings.hpp"
#include "services/topology.hpp"
#include "tests/support/settings.hpp"

using namespace orvo::test;

namespace {

/// What the callbacks saw, whatever their order
struct log_book {
  std::mutex lock;
  std::multiset<std::tuple<int64_t, int64_t>> calls;  // thread, threads
  // Groups, size, group, member: not the order of the callback's parameters.
  std::multiset<std::tuple<int64_t, int64_t, int64_t, int64_t>> nested;
  // A set, so a block that a whole team shares counts once; a null block is an entry too.
  std::set<orvo_ttl_sync_block*> blocks;
  // For nested teams this is the number of a group, and -1 matches nobody.
  int64_t failing = -1;  // the thread that returns 7
};

// The caller must hold book.lock. Null is recorded before the return, because the tests count it.
void check_block(log_book& book, orvo_ttl_sync_block* sync) {
  book.blocks.insert(sync);
  if (!sync) return;
  EXPECT_EQ(reinterpret_cast<uintptr_t>(sync) % 64, 0u);
  for (const char byte : sync->bytes) EXPECT_EQ(byte, 0);
}

int64_t plain(int64_t thread, int64_t threads, void* context) {
  auto& book = *static_cast<log_book*>(context);
  // The barriers come before the lock: a thread that waited here with the mutex held would keep
  // the others from ever arriving.
  ttl_barrier(-1);
  ttl_barrier(0);
  const std::lock_guard guard(book.lock);
  book.calls.emplace(thread, threads);
  return thread == book.failing ? 7 : 0;
}

int64_t syncable(orvo_ttl_sync_block* sync, int64_t thread, int64_t threads, void* context) {
  {
    // This scope ends before plain is called, since plain takes the same mutex, which can't be
    // locked twice by one thread.
    auto& book = *static_cast<log_book*>(context);
    const std::lock_guard guard(book.lock);
    check_block(book, sync);
  }
  return plain(thread, threads, context);
}

// All members of the failing group return 7, not just one thread.
int64_t nested(orvo_ttl_sync_block* sync, int64_t groups, int64_t group, int64_t size, int64_t member, void* context) {
  auto& book = *static_cast<log_book*>(context);
  const std::lock_guard guard(book.lock);
  check_block(book, sync);
  book.nested.emplace(groups, size, group, member);
  return group == book.failing ? 7 : 0;
}

// The log that a full team must leave: team(2) is {(0, 2), (1, 2)}.
std::multiset<std::tuple<int64_t, int64_t>> team(int64_t threads) {
  std::multiset<std::tuple<int64_t, int64_t>> all;
  for (int64_t t = 0; t < threads; ++t) all.emplace(t, threads);
  return all;
}

}  // namespace

TEST(team_runners, size_follows_budget_request_and_dynamic_mode) {
  const with_threads budget(8);
  orvo_topology.cores = 8;
  const struct {
    int64_t request;
    int dynamic;
    // Without dynamic mode a request of 4 still gets the budget of 8 from the plain runners, but 4
    // from the dynamic ones; a request of 12 is cut to 8.
    int64_t preset, always_capped;
  } rows[] = {{1, 0, 1, 1}, {-3, 1, 1, 1}, {4, 0, 8, 4}, {4, 1, 4, 4}, {12, 1, 8, 8}};
  for (const auto& row : rows) {
    orvo_serv_set_dynamic(row.dynamic);
    for (const auto& [run, threads] :
         {std::pair{&ttl_parallel_team, row.preset}, {&ttl_parallel_dynamic_team, row.always_capped}}) {
      log_book book;
      EXPECT_EQ(run(row.request, plain, &book), 0);
      EXPECT_EQ(book.calls, team(threads));
    }
    for (const auto& [run, threads] : {std::pair{&ttl_parallel_syncable_team, row.preset},
                                       {&ttl_parallel_syncable_dynamic_team, row.always_capped}}) {
      log_book book;
      EXPECT_EQ(run(row.request, syncable, &book), 0);
      EXPECT_EQ(book.calls, team(threads));
      EXPECT_EQ(book.blocks.size(), 1u);
      // A team of one gets null instead of a block.
      EXPECT_EQ(book.blocks.count(nullptr), threads == 1);
    }
  }
}

TEST(team_runners, a_failing_call_shows_in_the_result) {
  const with_threads budget(4);
  log_book book;
  book.failing = 2;
  EXPECT_EQ(ttl_parallel_team(4, plain, &book), 7);
  EXPECT_EQ(ttl_parallel_syncable_nested_team(4, 4, nested, &book), 7);
  book.failing = 0;
  EXPECT_EQ(ttl_parallel_team(1, plain, &book), 7);
}

TEST(team_runners, groups_are_whole_and_have_a_block_each) {
  const with_threads budget(8);
  // 8 threads in 3 groups make groups of 2, so two threads stay out. Asking for 16 groups of 8
  // threads, or for none, gives one group without a block.
  const struct {
    int64_t request, asked, groups, size;
    bool synced;
  } rows[] = {{8, 2, 2, 4, true}, {8, 3, 3, 2, true},  {8, 16, 1, 8, false}, {8, 0, 1, 8, false},
              {6, 1, 1, 6, true}, {20, 8, 8, 1, true}, {1, 2, 1, 1, false}};
  with_core core;
  for (core->cpu_code = 6; core->cpu_code < 8; ++core->cpu_code)
    for (const auto& row : rows) {
      log_book book;
      EXPECT_EQ(ttl_parallel_syncable_nested_team(row.request, row.asked, nested, &book), 0);
      std::multiset<std::tuple<int64_t, int64_t, int64_t, int64_t>> expected;
      // With groups of 4, t = 5 is member 1 of group 1.
      for (int64_t t = 0; t < row.groups * row.size; ++t)
        expected.emplace(row.groups, row.size, t / row.size, t % row.size);
      EXPECT_EQ(book.nested, expected) << row.request << " threads, " << row.asked << " groups";
      EXPECT_EQ(book.blocks.size(), static_cast<size_t>(row.groups));
      EXPECT_EQ(book.blocks.count(nullptr), !row.synced);
    }
}

// A callback's barrier must not wait for the team of a caller, nor a group for threads that the runtime didn't grant.
TEST(team_runners, work_inside_a_callers_region) {
  const with_threads budget(4);
  log_book book;
  orvo::open_region(2, [&](int64_t thread, int64_t) {
    // Thread 0 calls no runner, so a barrier that counted the caller's team would wait for it in
    // vain.
    if (thread == 0) return;
    ttl_parallel_team(1, plain, &book);
    ttl_parallel_syncable_nested_team(4, 2, nested, &book);
  });
  EXPECT_EQ(book.calls, team(1));
  EXPECT_EQ(book.nested, (decltype(book.nested){{1, 1, 0, 0}}));
}

TEST(team_runners, networks_keep_the_budget_of_their_first_call) {
  std::atomic<int> calls{0}, threads{0};
  static std::atomic<int>* seen[] = {&calls, &threads};
  // It captures nothing, as it must convert to a function pointer, and so reaches the counters
  // through the static array.
  const auto count = [](int32_t, int32_t team, void* context) {
    static_cast<const orvo_dnn_ttl*>(context)->barrier();
    ++*seen[0];
    *seen[1] = team;
  };
  const auto run = [&](const orvo_dnn_ttl* ttl) {
    calls = 0;
    ttl->do_parallel(count, const_cast<orvo_dnn_ttl*>(ttl));
    return std::pair{calls.load(), threads.load()};
  };
  const with_threads budget(4);
  const orvo_dnn_ttl *single = orvo_dnn_getTtl_F32(), *twice = orvo_dnn_getTtl_F64();
  EXPECT_EQ(run(single), (std::pair{4, 4}));
  orvo_serv_set_num_threads(3);
  // The first run fixed a budget of 4 for this table. With 3 now set it reports 0 and runs on one
  // thread, while the other table, first run now, takes 3.
  EXPECT_EQ(single->get_num_threads(), 0);
  EXPECT_EQ(run(single), (std::pair{1, 1}));
  EXPECT_EQ(run(twice), (std::pair{3, 3}));
  orvo_serv_set_num_threads(4);
  EXPECT_EQ(single->get_num_threads(), 4);

  calls = 0;
  orvo_conv_do_parallel(count, const_cast<orvo_dnn_ttl*>(single));
  EXPECT_EQ(calls, 4);
}
