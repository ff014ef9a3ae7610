/*
 * Two threads race to make one value, and a later call must return what one of them made.
 */
#include "core/serv/made_once.hpp"

#include <gtest/gtest.h>

#include <thread>

static std::atomic<int> makers{0};

/// Comes back when two threads are in it.
static int make() {
  const int number = ++makers;
  while (makers < 2) std::this_thread::yield();
  return number;
}

// If one caller had to wait for the other, make() would spin forever with makers at 1.
TEST(made_once, first_callers_do_not_wait_for_each_other) {
  int first = 0;
  std::thread other([&] { first = orvo::made_once<make>(); });
  const int second = orvo::made_once<make>();
  other.join();
  const int kept = orvo::made_once<make>();
  EXPECT_TRUE(kept == first || kept == second);
  EXPECT_EQ(makers, 2);
}
