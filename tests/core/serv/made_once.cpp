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

TEST(made_once, first_callers_do_not_wait_for_each_other_and_agree) {
  const int* first = nullptr;
  std::thread other([&] { first = &orvo::made_once<make>(); });
  const int* const second = &orvo::made_once<make>();
  other.join();
  EXPECT_EQ(first, second);
  EXPECT_EQ(second, &orvo::made_once<make>());
  EXPECT_EQ(makers, 2);
}
