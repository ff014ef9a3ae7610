// Sequences of rotations against a plain loop
#include "orvo/lapack.h"
#include "tests/support/lapack/lapack.hpp"

using namespace orvo;
using namespace orvo::test;

namespace {

// Applies k sequences of plane rotations with slasr3 or dlasr3 and compares the matrix with a
// plain loop that takes one rotation after the other. Each sequence has a column of cosines and a
// column of sines in cs, with one row per rotation. The tests vary side, direction, pivot, team
// and the ratio of lines to k.
template <class T>
void check(char side, char pivot, char direct, int64_t lines, int64_t length, int64_t k) {
  SCOPED_TRACE(testing::Message() << side << pivot << direct << " " << lines << " lines, k = " << k);
  const bool of_rows = upper(side) == 'L';
  matrix<T> cs(lines - 1, 2 * k, 2);
  random_numbers<T> random;
  for (int64_t j = 0; j < k; ++j)
    for (int64_t i = 0; i < lines - 1; ++i) {
      // Some angles are zero, which mixes identity rotations into every longer sequence: for j = 0
      // they are at i = 3, 10, 17.
      const T angle = (i + j) % 7 == 3 ? 0 : 3 * random();
      cs(i, 2 * j) = std::cos(angle);
      cs(i, 2 * j + 1) = std::sin(angle);
    }

  matrix<T> a = of_rows ? matrix<T>::random(lines, length, 1) : matrix<T>::random(length, lines, 1), expected = a;
  const auto at = [&](int64_t line, int64_t l) -> T& { return of_rows ? expected(line, l) : expected(l, line); };
  for (int64_t j = 0; j < k; ++j)
    for (int64_t step = 0; step < lines - 1; ++step) {
      // For 9 lines i runs from 0 to 7 forward and from 7 to 0 backward. Rotations that share a
      // line do not commute, so the order matters.
      const int64_t i = upper(direct) == 'F' ? step : lines - 2 - step;
      const T c = cs(i, 2 * j), s = cs(i, 2 * j + 1);
      for (int64_t l = 0; l < length; ++l) {
        T &x = at(pivot == 'T' ? 0 : i, l), &y = at(i + 1, l);
        // The pair is complete before x and y are assigned, so both formulas see the old values.
        std::tie(x, y) = std::pair(c * x + s * y, c * y - s * x);
      }
    }

  matrix<T> work(4 * k * k + k * length, 1);
  // Workspace that is read before it is written would carry NaN into the result.
  work.fill(nan_value<T>());
  of_precision<T>(orvo_lapack_slasr3, orvo_lapack_dlasr3)(&side, &pivot, &direct, &a.rows, &a.cols, &k, cs.ptr(),
                                                          &cs.ld, a.ptr(), &a.ld, work.ptr(), nullptr, nullptr);
  EXPECT_TRUE(near(a, expected, k + lines));
  EXPECT_TRUE(a.padding_intact() && work.padding_intact());
}

template <class T>
class Lasr3 : public ::testing::Test {};
TYPED_TEST_SUITE(Lasr3, real_precisions);

TYPED_TEST(Lasr3, EveryRoadAndEveryCutOfTheGrid) {
  const with_tuning always({{"STEQR", ispec::crossover, 0}, {"BDSQR", ispec::crossover, 0}});
  // On a team few sequences rotate slabs directly, and many go by blocks.
  for (const auto& [threads, length] : {std::pair{1, 5}, {3, 70}}) {
    const with_threads team(threads);
    for (const char side : {'l', 'R'})
      for (const char direct : {'F', 'b'}) {
        // These counts lie at and just past multiples of k: for k = 8 they are 8, 9, 16, 17, 24,
        // 25 and 42. With k = 1 the first is a single line, which has no rotations.
        for (const int64_t k : {1, 8, 32})
          for (const int64_t lines : {k, k + 1, 2 * k, 2 * k + 1, 3 * k, 3 * k + 1, 5 * k + 2})
            check<TypeParam>(side, 'v', direct, lines, length, k);
        // Here there are more sequences than lines, and in the next call none at all, which must
        // leave the matrix as it was.
        check<TypeParam>(side, 'V', direct, 3, length, 5);
        check<TypeParam>(side, 'V', direct, 9, length, 0);
        check<TypeParam>(side, 'T', direct, 9, length, 2);
      }
  }
}

TYPED_TEST(Lasr3, MoreThreadsThanLines) {
  const with_threads team(8);
  const with_tuning always({{"STEQR", ispec::crossover, 0}, {"BDSQR", ispec::crossover, 0}});
  // The rotated lines are only 3 elements long, too few for 8 threads to have one each.
  for (const char side : {'L', 'R'}) check<TypeParam>(side, 'V', 'F', 24, 3, 8);
}

}  // namespace
