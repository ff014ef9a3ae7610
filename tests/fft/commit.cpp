// Descriptors and nodes: the choice of schemes, and what the front doesn't offer.
#include "core/fft/node.hpp"
#include "front/fft/descriptor.hpp"
#include "orvo/fft_drivers.h"
#include "tests/fft/reference.hpp"
#include "tests/support/settings.hpp"

using namespace orvo::test;
using namespace orvo::fft;

namespace {

template <class R>
void check_four_step(int64_t n, bool same_array, int32_t mode, int team) {
  const with_threads threads(team);
  const with_answers answers(seam);
  // The mode is set before the commit, because the plan records its choice there.
  answers->four_step_mode = mode;
  for (const bool is_backward : {false, true}) {
    orvo_fft_problem p = problem_of(ORVO_FFT_COMPLEX, {n});
    p.single = std::is_same_v<R, float>;
    p.backward = is_backward;
    p.in_place = same_array;
    p.scale = is_backward ? 0.25 : 0;
    descriptor committed;
    ASSERT_EQ(committed.commit(p), ORVO_FFT_OK);
    const orvo_dft_outer_descriptor* record = committed.record();
    const orvo_dft_four_step_plan* plan = record->inner->four_step_plan;
    // Without factors there is nothing to split into steps, yet the transform must still be right.
    ASSERT_EQ(plan != nullptr, n != 2053);  // a prime
    if (plan) {
      // In place, only 4096 = 64 * 64 keeps the requested mode. The other lengths tried aren't
      // squares and fall back to mode 0.
      EXPECT_EQ(plan->mode, same_array && n != 4096 ? 0 : mode);
    }
    fft_case<R> c(p, team == 3 ? 1 : 0);
    const auto compute = is_backward ? record->compute_backward : record->compute_forward;
    ASSERT_EQ(c.apply([&](R* in, R* out) { return compute(record, in, out); }), success);
    EXPECT_TRUE(c.is_right()) << "mode " << mode;
    // A commit through the front prepares one direction only. The other must refuse before it
    // touches the null arrays.
    const auto unplanned = is_backward ? record->compute_forward : record->compute_backward;
    EXPECT_EQ(unplanned(record, nullptr, nullptr), not_committed);
  }
}

TEST(FourStep, EveryModeAgreesWithThePlainSum) {
  for (const int64_t n : {2048, 4096, 47 * 53, 16 * 131, 2053}) {
    for (const bool same_array : {false, true}) {
      for (const int32_t mode : {0, 1, -1}) {
        // The team sizes swap between the precisions, so both meet 3 and 8 threads.
        check_four_step<float>(n, same_array, mode, same_array ? 3 : 8);
        check_four_step<double>(n, same_array, mode, same_array ? 8 : 3);
      }
    }
  }
}

/// A dense complex descriptor in double precision, out of place
struct Records : testing::Test {
  // One record per dimension. The settings of the whole transform sit in the first, to which
  // record points.
  orvo_dft_outer_descriptor records[8] = {};
  orvo_dft_outer_descriptor* record = records;
  with_threads threads{4};

  // Strides grow with the lengths before them: a shape of 1, 12, 7 gets 1, 1, 12. Scales, offsets
  // and the inner node are left alone, so a test sets these itself.
  void configure(const lengths& shape) {
    record->rank = std::ssize(shape);
    record->precision = double_precision;
    record->number_of_transforms = 1;
    record->storage_code_a = record->storage_code_b = complex_storage;
    record->placement = out_of_place;
    record->ordering = natural_order;
    int64_t stride = 1;
    for (size_t k = 0; k < shape.size(); ++k) {
      records[k].length = shape[k];
      records[k].input_stride = records[k].output_stride = stride;
      stride *= shape[k];
    }
  }
  int32_t commit() { return orvo_dft_commit_descriptor_d_c2c_md_omp(&record); }
  ~Records() override {
    // A test that releases the inner node itself must also clear the pointer, or it would be
    // released twice.
    if (record->inner) record->inner->release(record->inner);
  }
};

TEST_F(Records, OffsetsCountAndOnlyTheFirstScale) {
  configure({1, 12, 7});
  record->input_offset = 3;
  record->output_offset = 3;
  // The scale 0.25 of the third dimension must have no effect: the result carries 0.5, not 0.125.
  // The first dimension has length 1, and its scale of 0 doesn't count either.
  records[1].forward_scale = 0.5;
  records[2].forward_scale = 0.25;
  ASSERT_EQ(commit(), success);
  EXPECT_EQ(node_of(*record->inner, 2).forward_scale, 0.5);

  orvo_fft_problem p = problem_of(ORVO_FFT_COMPLEX, {1, 12, 7});
  p.scale = 0.5;
  fft_case<double> c(p, 6);
  // Offsets count complex values, so 3 of them are 6 reals. Starting that much earlier makes the
  // record land on the real data.
  ASSERT_EQ(c.apply([&](double* in, double* out) { return record->compute_forward(record, in - 6, out - 6); }),
            success);
  EXPECT_TRUE(c.is_right());

  // A driver called directly finds scratch of its own.
  orvo_dft_descriptor* const* handle = &record->inner;
  // The driver gets the unshifted arrays, as the offsets belong to the outer record.
  ASSERT_EQ(
      c.apply([&](double* in, double* out) { return orvo_dft_compute_forward_z_out_par(handle, in, out, nullptr); }),
      success);
  EXPECT_TRUE(c.is_right());
  // The array has no values because the calls must refuse the null pointer before reading
  // anything.
  double x[2];
  EXPECT_EQ(orvo_dft_compute_forward_z_out_par(handle, x, nullptr, nullptr), bad_pointer);
  EXPECT_EQ(orvo_dft_compute_backward_zd_par(handle, nullptr, x, nullptr), bad_pointer);
  EXPECT_EQ(orvo_dft_compute_forward_d_par(handle, nullptr, nullptr), bad_pointer);
}

TEST_F(Records, ANodeComputesOneLine) {
  configure({12});
  ASSERT_EQ(commit(), success);
  fft_case<double> complex(problem_of(ORVO_FFT_COMPLEX, {12}));
  // The node's own function is called directly, without a driver or a scratch array.
  complex.apply(
      [&](double* in, double* out) { record->inner->compute_1d_forward_double(in, out, record->inner, nullptr); });
  EXPECT_TRUE(complex.is_right());

  // The same record is committed again as a real transform, with the complex node still attached
  // to it.
  ASSERT_EQ(orvo_dft_commit_descriptor_d_r2c_1d_omp(&record), success);
  orvo_fft_problem p = problem_of(ORVO_FFT_REAL, {12});
  p.backward = true;
  fft_case<double> real(p);
  real.apply(
      [&](double* in, double* out) { record->inner->compute_real_backward_double(in, out, record->inner, nullptr); });
  EXPECT_TRUE(real.is_right());
}

TEST_F(Records, CallersWithThreadsOfTheirOwnGetNoTeam) {
  configure({4096});
  ASSERT_EQ(commit(), success);
  // The limit comes from the four threads set by the fixture.
  EXPECT_EQ(record->inner->thread_limit, 4);
  EXPECT_EQ(record->inner->four_step_forward_double, orvo_dft_z1d_via_2d_f);

  // Such a node has no plan for its whole length, so a driver that is called directly takes the four steps too.
  fft_case<double> c(problem_of(ORVO_FFT_COMPLEX, {4096}));
  c.apply([&](double* in, double* out) { orvo_dft_compute_forward_z_out_par(&record->inner, in, out, nullptr); });
  EXPECT_TRUE(c.is_right());

  // A line may be committed again, and gives up its plan.
  record->inner->user_threads = 2;
  // Recommitting works here because the node is a single line. With two user threads it must limit
  // itself to one thread and drop the four-step plan.
  ASSERT_EQ(record->inner->methods->commit(record->inner), success);
  EXPECT_EQ(record->inner->thread_limit, 1);
  EXPECT_EQ(record->inner->four_step_plan, nullptr);
  // The outer record still has the function from its first commit, which must cope with the plan
  // being gone.
  c.apply([&](double* in, double* out) { record->compute_forward(record, in, out); });
  EXPECT_TRUE(c.is_right());
}

TEST_F(Records, FailedCommitsLeaveNothingToCompute) {
  configure({4, 4});
  ASSERT_EQ(commit(), success);
  // A node that already leads a chain, here for the second dimension of 4 by 4, refuses another
  // commit.
  EXPECT_EQ(record->inner->methods->commit(record->inner), chain_exists);

  double in[32] = {}, out[32];
  int32_t status;
  // The runs below each start from a record without a node, so the first one goes here.
  record->inner->release(record->inner);
  record->inner = nullptr;
  with_failing_allocations(
      [&] {
        status = commit();
        // After a failed commit the record must still have a function to call, one that reports
        // the missing commit instead of computing.
        EXPECT_EQ(record->compute_forward(record, in, out), status == success ? success : not_committed);
        // Exchanging the pointer for null prevents a second release by the next run or by the
        // fixture's destructor.
        if (orvo_dft_descriptor* node = std::exchange(record->inner, nullptr)) node->release(node);
      },
      [&](int64_t) { EXPECT_TRUE(status == success || status == no_memory); });

  // The rank alone is refused, even though each length is 1 and the eight records suffice.
  configure({1, 1, 1, 1, 1, 1, 1, 1});
  EXPECT_EQ(commit(), rank_too_high);
}

TEST(Blessing, FillsATableOnlyOnce) {
  orvo_dft_thread_callbacks table{};
  orvo_dft_descriptor node{};
  node.thread_callbacks = &table;
  // A value set beforehand shows whether filling the table leaves this field alone.
  table.reserved = &node;
  orvo_dft_bless_node_omp(&node);
  // The team size is set after the table is filled, so the callback must ask for the current
  // setting rather than return a stored one.
  const with_threads threads(5);
  EXPECT_EQ(table.get_max_threads(), 5);
  table.set_dynamic(1);
  EXPECT_EQ(table.get_dynamic(), 1);
  EXPECT_EQ(table.get_ncpus(), orvo_serv_get_ncpus());
  EXPECT_EQ(table.get_ncorespercpu(), orvo_serv_get_ncorespercpu());
  EXPECT_EQ(table.get_thread_layer(), 0);
  EXPECT_EQ(table.reserved, &node);
  // With one entry cleared by hand, the second call would restore it if it filled the table again.
  table.barrier = nullptr;
  orvo_dft_bless_node_omp(&node);
  EXPECT_EQ(table.barrier, nullptr);
}

}  // namespace
