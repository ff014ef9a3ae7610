// The messages, whole and in chunks
#include <numeric>
#include <vector>

#include "tests/support/ranks.hpp"

namespace orvo::cluster {
namespace {

/// Rank `from` has this many values for rank `to`; some have none.
int64_t length(int from, int to) { return (5 * from + 3 * to + 9) % 12; }
// Sender, receiver and index stay readable in the digits: item 7 from rank 2 to rank 1 is 2107.
// With at most 11 items and 4 ranks no two values coincide.
double value(int from, int to, int64_t i) { return 1000 * from + 100 * to + i; }

// Sends the same data by three routes and compares each with what the senders must have produced.
// Parts lie in the order of the other rank, without gaps; length(0, 1) is 0, so empty parts occur
// too.
void exchange_everything(const communicator& comm) {
  const int me = comm.rank(), ranks = comm.size();
  std::vector<int64_t> out_counts, out_starts, in_counts, in_starts;
  std::vector<double> sent, expected;
  for (int r = 0; r < ranks; ++r) {
    out_counts.push_back(length(me, r));
    out_starts.push_back(sent.size());
    in_counts.push_back(length(r, me));
    in_starts.push_back(expected.size());
    for (int64_t i = 0; i < length(me, r); ++i) sent.push_back(value(me, r, i));
    for (int64_t i = 0; i < length(r, me); ++i) expected.push_back(value(r, me, i));
  }
  const parts out{out_counts.data(), out_starts.data()}, in{in_counts.data(), in_starts.data()};

  std::vector<double> at_once(expected.size()), gathered(at_once), scattered(at_once);
  comm.alltoallv(sent.data(), out, at_once.data(), in);
  // Every rank is the root once. A rank's gathered array is filled in its own turn as root, while
  // scattered grows by one part in each turn.
  for (int root = 0; root < ranks; ++root) {
    comm.gatherv(sent.data() + out_starts[root], out_counts[root], gathered.data(), in, root);
    comm.scatterv(sent.data(), out, scattered.data() + in_starts[root], in_counts[root], root);
  }
  EXPECT_EQ(at_once, expected);
  EXPECT_EQ(gathered, expected);
  EXPECT_EQ(scattered, expected);

  constexpr int64_t many = 300;  // MPICH has another way for more than 2 KB
  std::vector<std::complex<float>> sum(many, {1, 2});
  // The sum is made in place, and the last rank alone holds it until the broadcast. 300 values of
  // 8 bytes are 2400 bytes, above the limit named before.
  comm.reduce(sum.data(), sum.data(), many, ranks - 1);
  comm.bcast(sum.data(), many, ranks - 1);
  EXPECT_EQ(sum, std::vector(many, std::complex<float>(ranks, 2 * ranks)));
  // The flag holds on even ranks, so 3 ranks count 2, ranks 0 and 2.
  EXPECT_EQ(comm.agree(me % 2 == 0), (ranks + 1) / 2);
  EXPECT_EQ(comm.first_failed(me > 0), 1);
}

TEST(communicator, moves_every_value_to_its_place) {
  test::on_ranks({-1, 1, 4}, exchange_everything);
  // Stays in force to the end of the test, so the same exchange runs first with ordinary messages
  // and then with awkward ones.
  test::with_awkward_messages awkward;
  test::on_ranks({-1, 1, 4}, exchange_everything);
}

TEST(communicator, splits_by_the_levels_of_a_tree) {
  test::on_ranks({3}, [](const communicator& comm) {
    // Pairs of first and last rank, both included, from the root down: ranks 0 to 2 at the root,
    // then 2 alone beside 0 to 1, then the four leaves. The handles come in the opposite order,
    // the leaves first.
    const int32_t tree_ranks[] = {0, 2, 2, 2, 0, 1, 2, 2, 2, 2, 1, 1, 0, 0};
    const int64_t before = orvo_cluster_seam.live_communicators;
    int64_t handles[3];
    split_levels(comm, tree_ranks, 4, handles);
    EXPECT_EQ(communicator(handles[0]).size(), 1);
    EXPECT_EQ(communicator(handles[1]).size(), comm.rank() == 2 ? 1 : 2);
    EXPECT_EQ(communicator(handles[2]).rank(), comm.rank());
    free_levels(handles, 3);
    // The counter must return to its start, so a communicator that free_levels forgets is noticed.
    EXPECT_EQ(orvo_cluster_seam.live_communicators, before);
  });
}

}  // namespace
}  // namespace orvo::cluster
