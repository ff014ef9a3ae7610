// Every kind of transform through the front.
#include <thread>

#include "core/fft/node.hpp"
#include "tests/fft/reference.hpp"
#include "tests/support/settings.hpp"

using namespace orvo::test;

namespace {

// Runs transforms over many combinations of kind, direction, placement, memory arrangement and
// team size, and compares them with the plain DFT. for_each_variant builds the problems for a
// shape, with layout_of supplying the strides of both sides, and check_variants prepares, runs and
// checks each as an fft_case. The shapes are picked to reach different ways through the library.
// Further tests cover failing allocations, several callers on one plan, and arguments that must be
// refused.
constexpr orvo_fft_kind kinds[] = {ORVO_FFT_COMPLEX, ORVO_FFT_REAL, ORVO_FFT_PACKED_PADDED, ORVO_FFT_PACKED_IN_ORDER,
                                   ORVO_FFT_PACKED_ENDS_FIRST};

// AgreeWithThePlainSum counts through these by number up to reversed, so a new one belongs before
// it.
enum class arrangement { dense, misaligned, with_gaps, spaced, interleaved, reversed };

/// In place, with gaps, the rows of a real transform stay on their spectra; the later arrangements part them.
orvo_fft_layout layout_of(const orvo_fft_problem& p, arrangement how, bool spectrum) {
  // Zero strides ask for the dense layout; misaligned differs in the shift of the arrays and in
  // the scale.
  orvo_fft_layout layout{};
  if (how == arrangement::dense || how == arrangement::misaligned) return layout;
  // Such a signal is laid out in reals over a spectrum in complex numbers, so its gaps must be
  // twice as wide. For n = 8 a row is 10 + 6 = 16 reals over 5 + 3 = 8 complex numbers.
  const bool wide_rows = p.kind == ORVO_FFT_REAL && p.in_place && !spectrum;
  // Interleaved, element j of transform t lies at j * count + t in one dimension, hence the
  // distance of 1 below.
  int64_t span = how == arrangement::interleaved ? p.count : how == arrangement::spaced ? 2 : 1;
  for (int i = 0; i < p.rank; ++i) {
    // Reversed gives the last dimension the smallest stride.
    const int d = how == arrangement::reversed ? p.rank - 1 - i : i;
    layout.stride[d] = span;
    span *= room(p, spectrum, d);
    if (how == arrangement::with_gaps) span += wide_rows ? 6 : 3;
  }
  if (how == arrangement::spaced && p.kind == ORVO_FFT_REAL && p.in_place) {  // each transform keeps to its own room
    // Both sides must step by the same memory: for n = 8 the spectrum moves on by 2 * 5 = 10
    // complex numbers and the signal by 20 reals.
    span = 2;
    for (int d = 0; d < p.rank; ++d) span *= room(p, true, d);
    if (wide_rows) span *= 2;
  }
  layout.distance = how == arrangement::interleaved ? 1 : span;
  return layout;
}

/// Calls visit(problem) for all kinds, both directions and both placements.
template <class R, class Visit>
void for_each_variant(const lengths& shape, int64_t count, arrangement how, Visit&& visit) {
  // Five kinds, two directions and two placements make 20 problems.
  for (const orvo_fft_kind kind : kinds) {
    for (const bool backward : {false, true}) {
      for (const bool in_place : {false, true}) {
        orvo_fft_problem p = problem_of(kind, shape, count);
        p.single = std::is_same_v<R, float>;
        p.backward = backward;
        p.in_place = in_place;
        // Zero leaves the scale at its default of one; 0.375 is exact in binary, so it adds no
        // rounding of its own.
        p.scale = how == arrangement::misaligned ? 0 : 0.375;
        // The layouts depend on kind, count and placement, so these are set first. Backward, the
        // input is the spectrum.
        p.in = layout_of(p, how, backward);
        p.out = layout_of(p, how, !backward);
        visit(p);
      }
    }
  }
}

template <class R>
void check_variants(const lengths& shape, int64_t count, arrangement how, int team) {
  const with_threads threads(team);
  for_each_variant<R>(shape, count, how, [&](const orvo_fft_problem& p) {
    // The shift is one real, which puts a complex number off by half its size.
    fft_case<R> c(p, how == arrangement::misaligned ? 1 : 0);
    // A failed assertion leaves only this lambda; the remaining variants still run.
    ASSERT_EQ(c.prepare_and_run(), ORVO_FFT_OK);
    ASSERT_TRUE(c.is_right()) << "arrangement " << static_cast<int>(how) << ", team " << team;
  });
}

template <class R>
struct Transforms : testing::Test {};
using reals = testing::Types<float, double>;
TYPED_TEST_SUITE(Transforms, reals);

TYPED_TEST(Transforms, AgreeWithThePlainSum) {
  const lengths shapes[] = {{1},       {2},        {7},          {12},         {1, 1},          {1, 8},
                            {8, 1},    {2, 7},     {17, 12},     {12, 17},     {8, 2, 7},       {7, 12, 2},
                            {1, 7, 1}, {12, 8, 8}, {2, 7, 8, 2}, {7, 2, 1, 8}, {8, 2, 7, 2, 2}, {2, 2, 2, 2, 2, 1, 2}};
  constexpr int teams[] = {3, 8, 1};
  int turn = 0;
  for (const lengths& shape : shapes) {
    for (const int64_t count : {1, 3, 9}) {
      // Also skips the step of turn, which then moves by 2 for the shape, still no multiple of
      // three.
      if (shape.size() > 4 && count == 9) continue;
      for (int how = 0; how <= static_cast<int>(arrangement::reversed); ++how) {
        check_variants<TypeParam>(shape, count, static_cast<arrangement>(how), teams[(turn + how) % 3]);
        // Fatal failures in a helper do not end the test by themselves.
        if (this->HasFatalFailure()) return;
      }
      // The three counts move turn by 1 + 1 + 2 = 4, so the next shape meets its arrangements with
      // other teams. Steps of one would add up to 3 and pair them the same way each time.
      turn += count == 9 ? 2 : 1;
    }
  }
}

// Groups of short lines, panels of tiles with edges, long lines, scratch on the heap, slabs cut for the cache, and
// transforms so large that a batch leaves some to be divided.
TYPED_TEST(Transforms, FillGroupsAndPanels) {
  const std::pair<lengths, int64_t> cases[] = {{{16}, 150},    {{7}, 150},     {{130}, 75},     {{2048}, 2},
                                               {{150, 70}, 1}, {{64, 130}, 4}, {{40, 24, 9}, 1}};
  for (const auto& [shape, count] : cases)
    for (const arrangement how :
         {arrangement::dense, arrangement::misaligned, arrangement::with_gaps, arrangement::interleaved})
      check_variants<TypeParam>(shape, count, how, how == arrangement::with_gaps ? 8 : 3);
  // Once more with a single thread, which the loop above does not use.
  check_variants<TypeParam>({40, 24, 9}, 1, arrangement::dense, 1);
}

// Lengths with every radix, and columns that fill registers and some that don't
TYPED_TEST(Transforms, GoThroughEveryRadix) {
  // 2520 is 8 * 9 * 5 * 7, while 1536 is 512 * 3. The 29 interleaved columns leave a remainder for
  // registers of 2, 4 or 8 numbers.
  for (const int64_t n : {240, 300, 384, 576, 1536, 2520})
    for (const arrangement how : {arrangement::dense, arrangement::misaligned, arrangement::interleaved})
      check_variants<TypeParam>({n}, how == arrangement::interleaved ? 29 : 2, how, 1);
}

// A few long lines are each taken by the whole team.
TYPED_TEST(Transforms, ShareOutEachLongLine) {
  // 4982 is 2 * 47 * 53 and 2053 is prime, so these lengths do not split into small factors. Three
  // lines of 1024 meet a team of 8 and one of 3.
  const std::pair<lengths, int64_t> cases[] = {{{4096}, 1}, {{2 * 47 * 53}, 1}, {{2053}, 1}, {{1024}, 3}};
  for (const auto& [shape, count] : cases)
    for (const arrangement how : {arrangement::dense, arrangement::misaligned, arrangement::with_gaps})
      check_variants<TypeParam>(shape, count, how, how == arrangement::dense ? 8 : 3);
}

TYPED_TEST(Transforms, ReportEveryLackOfMemory) {
  const with_threads threads(3);
  const std::tuple<lengths, int64_t, arrangement> cases[] = {{{2048}, 1, arrangement::dense},
                                                             {{130}, 5, arrangement::interleaved},
                                                             {{130, 4}, 1, arrangement::dense},
                                                             {{4, 130, 3}, 1, arrangement::dense}};
  for (const auto& [shape, count, how] : cases) {
    for_each_variant<TypeParam>(shape, count, how, [](const orvo_fft_problem& p) {
      // Relies on the numbering of the kinds to pass over those after the padded one.
      if (p.kind > ORVO_FFT_PACKED_PADDED) return;
      fft_case<TypeParam> c(p);
      orvo_fft_status status;
      // A run may get by without the memory, but then its result must be right.
      with_failing_allocations([&] { status = c.prepare_and_run(); },
                               [&](int64_t n) { EXPECT_TRUE(status == ORVO_FFT_NO_MEMORY || c.is_right()) << n; });
      // The last call made must have gone through, so an earlier failure leaves nothing behind
      // that spoils later calls.
      EXPECT_EQ(status, ORVO_FFT_OK);
    });
  }
}

TYPED_TEST(Transforms, ServeSeveralCallersAtOnce) {
  const with_threads threads(2);
  for (const lengths& shape : {lengths{2048}, lengths{130, 12}}) {
    orvo_fft_problem p = problem_of(ORVO_FFT_COMPLEX, shape);
    p.single = std::is_same_v<TypeParam, float>;
    p.in_place = true;  // the line then has a work matrix, which only one caller gets
    orvo_fft* fft;
    ASSERT_EQ(orvo_fft_prepare(&p, &fft), ORVO_FFT_OK);
    const prepared_fft owner(fft, orvo_fft_free);
    // The copies have arrays of their own and share only the plan.
    std::vector<fft_case<TypeParam>> cases(3, fft_case<TypeParam>(p));
    // Declared after the plan's owner and the cases, so that the threads are joined before either
    // is destroyed.
    std::vector<std::jthread> callers;
    for (auto& c : cases) {
      callers.emplace_back([&] {
        // Repeated so that the callers have many chances to overlap.
        for (int round = 0; round < 20; ++round) {
          ASSERT_EQ(c.run(fft), ORVO_FFT_OK);
          ASSERT_TRUE(c.is_right());
        }
      });
    }
  }
}

TEST(Front, RefusesBadProblems) {
  using problem = orvo_fft_problem;
  // Each spoils one thing in a problem of two 4 by 4 transforms. Lambdas without captures turn
  // into plain function pointers.
  void (*const spoilers[])(problem&) = {[](problem& p) { p.rank = 0; },
                                        [](problem& p) { p.rank = 8; },
                                        [](problem& p) { p.count = 0; },
                                        [](problem& p) { p.length[1] = 0; },
                                        [](problem& p) { p.kind = static_cast<orvo_fft_kind>(5); },
                                        [](problem& p) { p.length[0] = p.length[1] = int64_t{1} << 32; },
                                        [](problem& p) {
                                          // The last row would start at 3 * 2^62, beyond a signed
                                          // 64-bit number.
                                          p.in = {{1, int64_t{1} << 62}, 1};
                                        },
                                        [](problem& p) {
                                          // With a stride of zero the rows of the output would
                                          // fall on one another.
                                          p.out = {{1, 0}, 16};
                                        },
                                        [](problem& p) {
                                          // Two transforms at distance zero would be written to
                                          // the same place.
                                          p.out = {{1, 4}, 0};
                                        },
                                        [](problem& p) {
                                          p.in_place = true;
                                          // The input is dense, with strides 1 and 4 and distance
                                          // 16, so in place the two sides do not match.
                                          p.out = {{1, 5}, 20};
                                        }};
  orvo_fft* fft;
  for (const auto& spoil : spoilers) {
    problem p = problem_of(ORVO_FFT_COMPLEX, {4, 4}, 2);
    spoil(p);
    EXPECT_EQ(orvo_fft_prepare(&p, &fft), ORVO_FFT_BAD_ARGUMENT) << &spoil - spoilers;
    // The message must be something other than this general sentence.
    EXPECT_STRNE(orvo_fft_status_text(ORVO_FFT_BAD_ARGUMENT), "an argument is missing or out of range");
    // The pointer starts out uninitialised, so the first pass shows that a refused call sets it to
    // null.
    EXPECT_EQ(fft, nullptr);
  }

  double x[8] = {}, y[8] = {};
  for (const bool in_place : {false, true}) {
    problem p = problem_of(ORVO_FFT_COMPLEX, {4});
    p.in_place = in_place;
    ASSERT_EQ(orvo_fft_prepare(&p, &fft), ORVO_FFT_OK);
    // Out of place the two arrays must differ, and in place they must be the same; each plan gets
    // the opposite.
    EXPECT_EQ(orvo_fft_run(fft, x, in_place ? y : x), ORVO_FFT_BAD_ARGUMENT);
    EXPECT_EQ(orvo_fft_run(fft, nullptr, y), ORVO_FFT_BAD_ARGUMENT);
    orvo_fft_free(fft);
  }
}

}  // namespace
