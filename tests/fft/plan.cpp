// The rules that divide transforms, by their edge numbers.
#include "fft/plan.hpp"

#include <gtest/gtest.h>

#include <vector>

using namespace orvo;
using namespace orvo::fft;

namespace {

// Checks the rules that decide how transforms are divided, without running one. The tests fill
// descriptors by hand, starting from zeros and setting what the rule is to see, then compare its
// answer with a table or a fixed number. Many cases come in pairs on either side of an edge, such
// as 2047 and 2048 points, so moving a threshold means changing both. The tests share no state and
// may run in any order.
TEST(Plan, FourStepChoice) {
  // The edge follows more than the length. In place, with two threads and cpu_code 5, 8192 points
  // are chosen in double precision but not in single, where 16384 are: both are 128 KiB of complex
  // numbers.
  const struct {
    int64_t length;
    code precision, placement;
    int32_t threads, cpu_code;
    bool chosen;
  } cases[] = {
      {2048, single_precision, in_place, 4, 7, true},        {2047, single_precision, in_place, 4, 7, false},
      {2048, single_precision, in_place, 1, 7, false},       {4096, double_precision, in_place, 2, 5, false},
      {8192, double_precision, in_place, 2, 5, true},        {8192, single_precision, in_place, 2, 5, false},
      {16384, single_precision, in_place, 2, 5, true},       {1 << 20, double_precision, out_of_place, 4, 3, false},
      {1 << 20, double_precision, in_place, 4, 3, true},     {1 << 20, double_precision, out_of_place, 6, 3, true},
      {1 << 27, double_precision, out_of_place, 4, 3, true}, {1 << 20, single_precision, out_of_place, 4, 3, true},
      {3 << 11, double_precision, out_of_place, 2, 3, true}};
  for (const auto& c : cases) {
    orvo_dft_descriptor node{};
    node.transform_rank = 1;
    node.number_of_transforms = node.input_stride = node.output_stride = 1;
    node.storage_code_a = complex_storage;
    node.ordering = natural_order;
    node.length = c.length;
    // Rounds down: 2047 gives 10, 2048 gives 11, and 3 << 11, which is 6144, gives 12.
    node.length_log2 = std::bit_width(static_cast<uint64_t>(c.length)) - 1;
    node.not_power_of_two = !std::has_single_bit(static_cast<uint64_t>(c.length));
    node.precision = c.precision;
    node.placement = c.placement;
    node.thread_limit = c.threads;
    EXPECT_EQ(wants_four_step(node, c.cpu_code), c.chosen) << &c - cases;
    // The same node with gaps in its output must be refused, even where it was chosen just before.
    node.output_stride = 2;
    EXPECT_FALSE(wants_four_step(node, c.cpu_code));
  }
}

TEST(Plan, TeamsForTransformsThatGain) {
  // The number of points does not decide alone: 221 real transforms of 37 are 8177 points and
  // gain, while 744 complex ones of 11 are 8184 and do not.
  const struct {
    code domain, precision;
    std::vector<int64_t> lengths;
    int64_t count;
    bool gains;
  } cases[] = {
      {complex_domain, double_precision, {16'384}, 1, false},    {complex_domain, double_precision, {32'768}, 1, true},
      {complex_domain, single_precision, {24'576}, 1, false},    {complex_domain, single_precision, {65'536}, 1, true},
      {complex_domain, double_precision, {20'001}, 1, true},     {complex_domain, single_precision, {54'675}, 1, true},
      {complex_domain, single_precision, {7'007}, 1, false},     {complex_domain, double_precision, {64}, 128, false},
      {complex_domain, double_precision, {1'024}, 12, true},     {real_domain, double_precision, {37}, 221, true},
      {complex_domain, double_precision, {11}, 744, false},      {complex_domain, double_precision, {64, 64}, 1, false},
      {complex_domain, double_precision, {24, 24, 24}, 1, true}, {real_domain, double_precision, {128, 128}, 1, false}};
  for (const auto& c : cases) {
    orvo_dft_transform_counts counts{c.count, 0, 0};
    std::vector<orvo_dft_dimension> dimensions;
    for (const int64_t length : c.lengths) dimensions.push_back({length, 0, 0});
    orvo_dft_descriptor node{};
    node.domain = c.domain;
    node.precision = c.precision;
    node.rank = static_cast<int32_t>(dimensions.size());
    // The node only points to the dimensions and counts, so both must outlive the call, and the
    // address is taken once the vector has stopped growing.
    node.length_table = dimensions.data();
    node.transform_counts = &counts;
    EXPECT_EQ(pays_on_a_team(node), c.gains) << &c - cases;
  }
}

TEST(Plan, CacheFlag) {
  // Again the product is not enough: 70 by 64 exceeds the caches, though 96 by 64 has more points
  // and does not.
  const std::pair<std::vector<orvo_dft_dimension>, bool> cases[] = {{{{256, 0, 0}}, false},
                                                                    {{{257, 0, 0}}, true},
                                                                    {{{64, 0, 0}, {32, 0, 0}}, false},
                                                                    {{{13, 0, 0}, {256, 0, 0}}, true},
                                                                    {{{64, 0, 0}, {64, 0, 0}}, false},
                                                                    {{{70, 0, 0}, {64, 0, 0}}, true},
                                                                    {{{96, 0, 0}, {64, 0, 0}}, false},
                                                                    {{{128, 0, 0}, {64, 0, 0}}, true},
                                                                    {{{int64_t{1} << 40, 0, 0}}, true}};
  for (const auto& c : cases) EXPECT_EQ(exceeds_caches(c.first, 16, 0, 0), c.second) << &c - cases;
}

TEST(Plan, FewLargeTransformsAreDivided) {
  orvo_dft_descriptor first{}, second{};
  first.next = &second;
  second.parent = &first;
  first.transform_rank = 2;
  first.length = second.length = 1024;
  first.length_product = 1 << 20;
  first.precision = double_precision;
  first.placement = in_place;
  // Works on the one node by reference: a call replaces its count and limit and leaves the rest as
  // set above.
  const auto divides = [&](int64_t count, int32_t limit, int cores) {
    first.number_of_transforms = count;
    first.thread_limit = limit;
    return divides_each_transform(first, cores);
  };
  EXPECT_TRUE(divides(2, 16, 8));
  EXPECT_FALSE(divides(2, 3, 8));
  // On 8 cores 32 transforms are still divided and 33 are not, though the limit stays at twice the
  // count. With 9 refused on 2 cores, this agrees with an edge of four transforms to a core.
  EXPECT_TRUE(divides(32, 64, 8));
  EXPECT_FALSE(divides(33, 66, 8));
  EXPECT_FALSE(divides(9, 64, 2));
}

TEST(Plan, Shares) {
  EXPECT_EQ(complex_batch_in_team(12, 4, 8, true), 0);
  EXPECT_EQ(complex_batch_in_team(20, 4, 8, true), 20);
  EXPECT_EQ(complex_batch_in_team(3, 1, 8, false), 3);
  // 10 is two rounds of 4 with 2 over, and 8 come back; 11 has 3 over and comes back whole.
  EXPECT_EQ(real_batch_in_team(10, 4, true), 8);
  EXPECT_EQ(real_batch_in_team(11, 4, true), 11);
  EXPECT_EQ(real_batch_in_team(10, 4, false), 10);

  using sizes = std::vector<int64_t>;
  // Gathers the sizes of the four shares; where a share begins is not checked.
  const auto over_four = [](auto split) {
    sizes all;
    for (int64_t t = 0; t < 4; ++t) all.push_back(split(t).size());
    return all;
  };
  // The sizes add up to the first argument. 17 puts the odd one in the last share, 5 is dealt out
  // in twos until none is left, and 3, fewer than the shares, go to the last one together. The
  // parentheses around the list keep the macro from splitting it at its commas.
  EXPECT_EQ(over_four([](int64_t t) { return split_half_spectrum(17, 4, t); }), (sizes{4, 4, 4, 5}));
  EXPECT_EQ(over_four([](int64_t t) { return split_half_spectrum(5, 4, t); }), (sizes{2, 2, 1, 0}));
  EXPECT_EQ(over_four([](int64_t t) { return split_half_spectrum(3, 4, t); }), (sizes{0, 0, 0, 3}));
  // 10 over 4, rounded up, would be 3; with 4 as the last argument the shares are 4, 4 and 2, and
  // the last stays empty.
  EXPECT_EQ(over_four([](int64_t t) { return split_ceil(10, 4, t, 4); }), (sizes{4, 4, 2, 0}));
  // 10 over 4 is 2 with 2 left over, so the last two shares take one more each.
  EXPECT_EQ(over_four([](int64_t t) { return split_remainder_last(10, 4, t); }), (sizes{2, 2, 3, 3}));
}

}  // namespace
