/*
 * Checks how ranges are divided among threads. A helper walks through the shares, requires each to
 * start where the one before ended and the last to end at n, and returns their sizes. The tests
 * compare these with fixed lists or, in the sweeps, rely on the helper's checks alone.
 */
#include "services/split.hpp"

#include <gtest/gtest.h>

#include <vector>

using orvo::range;

template <class Split>
static std::vector<int64_t> sizes(int64_t n, int64_t p, Split&& split) {
  std::vector<int64_t> result;
  int64_t next = 0;
  for (int64_t t = 0; t < p; ++t) {
    const range r = split(t);
    EXPECT_EQ(r.first, next) << n << " over " << p;
    result.push_back(r.size());
    next = r.last;
  }
  EXPECT_EQ(next, n) << n << " over " << p;
  return result;
}

TEST(split, shares_of_a_range) {
  using shares = std::vector<int64_t>;
  EXPECT_EQ(sizes(10, 4, [](int64_t t) { return orvo::split_remainder_first(10, 4, t); }), (shares{3, 3, 2, 2}));
  EXPECT_EQ(sizes(10, 4, [](int64_t t) { return orvo::split_tail(10, 4, t); }), (shares{2, 2, 2, 4}));
  // A quarter is 25, cut down to 24 as a multiple of 8; the last share takes the remaining 28.
  EXPECT_EQ(sizes(100, 4, [](int64_t t) { return orvo::split_tail(100, 4, t, 8); }), (shares{24, 24, 24, 28}));
  EXPECT_EQ(sizes(10, 4, [](int64_t t) { return orvo::split_even(10, 4, t); }), (shares{2, 3, 2, 3}));
  // Granules of 4 divide 10 into 4, 4 and 2, and the first member gets two of them.
  EXPECT_EQ(sizes(10, 2, [](int64_t t) { return orvo::split_granules(10, 4, 2, t); }), (shares{8, 2}));
  EXPECT_EQ(sizes(100, 4, [](int64_t t) { return orvo::split_shrinking(100, t, 8); }), (shares{56, 24, 8, 12}));
  EXPECT_EQ(sizes(7, 4, [](int64_t t) { return orvo::split_shrinking(7, t, 8); }), (shares{0, 0, 0, 7}));
}

TEST(split, columns_of_a_triangle_hold_equal_areas) {
  using shares = std::vector<int64_t>;
  const auto split = [](bool upper, int64_t n, int64_t p) {
    return sizes(n, p, [=](int64_t t) { return orvo::split_triangle(upper, n, p, t); });
  };
  // The first 49 columns hold 49 * 50 / 2 = 1225 elements, close to a quarter of the 5050.
  EXPECT_EQ(split(true, 100, 4), (shares{49, 21, 16, 14}));
  EXPECT_EQ(split(false, 100, 4), (shares{14, 16, 21, 49}));
  EXPECT_EQ(split(true, 10, 4), (shares{4, 2, 2, 2}));
  EXPECT_EQ(split(false, 1, 8), (shares{1, 0, 0, 0, 0, 0, 0, 0}));  // more members than columns
  for (int64_t n = 1; n < 60; ++n)
    for (int64_t p = 1; p < 20; ++p) split(false, n, p);

  // some rows of a triangle: columns 0 to 100 reach them, the first 50 as a whole
  EXPECT_EQ(sizes(100, 4,
                  [](int64_t t) {
                    return orvo::split_triangle(false, 100, {50, 100}, 4, t);
                  }),
            (shares{18, 19, 21, 42}));
  for (int64_t n = 1; n < 40; ++n)
    for (int64_t first = 0; first < n; ++first)
      for (int64_t p = 1; p < 10; ++p)
        sizes(n, p, [=](int64_t t) { return orvo::split_triangle(false, n + 3, {first, n}, p, t); });
}
