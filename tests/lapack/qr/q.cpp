// Forming and applying Q, against the routines that take one reflector after the other
#include "core/lapack/qr/q.hpp"

#include "orvo/lapack.h"
#include "tests/support/lapack/symmetric.hpp"

using namespace orvo;
using namespace orvo::test;
using enum reflector_kind;

// Checks the routines that build Q from its reflectors, or multiply by it, against
// orvo_lapack_org2 and orvo_lapack_orm2 on the same random data. The macro gives every element
// type its own generate and multiply, which pass scalars by address; the kind indexes their
// tables, so the table order must stay qr, lq, ql, rq. Each check runs the reference on a copy and
// sends the call under test through with_work, which asks for the workspace size before the
// working call. The tests vary shapes, blocks, teams and workspace around these checks.
#define OVERLOADS(p, T)                                                                                          \
  static int64_t generate(reflector_kind kind, int64_t m, int64_t n, int64_t k, T* a, int64_t lda, const T* tau, \
                          T* work, int64_t lwork) {                                                              \
    constexpr std::array routines{orvo_lapack_##p##gqr, orvo_lapack_##p##glq, orvo_lapack_##p##gql,              \
                                  orvo_lapack_##p##grq};                                                         \
    int64_t info = 99;                                                                                           \
    routines[static_cast<size_t>(kind)](&m, &n, &k, a, &lda, tau, work, &lwork, &info);                          \
    return info;                                                                                                 \
  }                                                                                                              \
  static int64_t multiply(reflector_kind kind, char side, char trans, int64_t m, int64_t n, int64_t k, T* a,     \
                          int64_t lda, const T* tau, T* c, int64_t ldc, T* work, int64_t lwork) {                \
    constexpr std::array routines{orvo_lapack_##p##mqr, orvo_lapack_##p##mlq, orvo_lapack_##p##mql,              \
                                  orvo_lapack_##p##mrq};                                                         \
    int64_t info = 99;                                                                                           \
    routines[static_cast<size_t>(kind)](&side, &trans, &m, &n, &k, a, &lda, tau, c, &ldc, work, &lwork, &info);  \
    return info;                                                                                                 \
  }
OVERLOADS(sor, float)
OVERLOADS(dor, double)
OVERLOADS(cun, orvo_complex8)
OVERLOADS(zun, orvo_complex16)

constexpr reflector_kind kinds[] = {qr, lq, ql, rq};
constexpr int64_t queried = -1;  // in place of an lwork: what the routine asks for

// These kinds keep a reflector in a row, so their array is vectors by length instead of length by
// vectors.
static bool by_rows(reflector_kind kind) { return kind == lq || kind == rq; }

static with_tuning blocks_of(int64_t nb, int64_t crossover = 0) {
  std::vector<forced_answer> answers;
  for (const char* routine : {"ORGQR", "ORGLQ", "ORGQL", "ORGRQ", "ORMQR", "ORMLQ", "ORMQL", "ORMRQ"}) {
    answers.push_back({routine, ispec::block_size, nb});
    answers.push_back({routine, ispec::crossover, crossover});
  }
  return with_tuning(answers);
}

/// Reflectors that are not quite unitary serve as well. One of them is the identity.
template <class T>
struct some_reflectors {
  matrix<T> a, tau;
  some_reflectors(reflector_kind kind, int64_t length, int64_t vectors)
      : a(matrix<T>::random(by_rows(kind) ? vectors : length, by_rows(kind) ? length : vectors, 3)),
        tau(matrix<T>::random(vectors, 1, 0, 2)) {
    // The squared norm of a vector grows with its length, so tau shrinks in step and tau v v^H
    // stays moderate. For length 60 the divisor is 1 + 60 / 3 = 21.
    for (T& factor : tau.data) factor = (T(1) + factor / T(4)) / T(1 + length / real_of<T>(3));
    // A zero tau turns I - tau v v^H into the identity. With fewer than three vectors there is no
    // element 2 to clear.
    if (vectors > 2) tau(2, 0) = 0;
  }
};

/// Runs routine(work, lwork). Where the routine got what it asked for, it must not allocate.
template <class T, class Routine>
void with_work(int64_t lwork, Routine&& routine) {
  const bool ask = lwork == queried;
  T size = 0;
  // The query passes length -1 and one element that receives the size. A failed ASSERT leaves only
  // this function, so the caller still goes on to its comparison.
  ASSERT_EQ(routine(&size, -1), 0);
  ASSERT_GE(std::real(size), 1);
  matrix<T> work(ask ? static_cast<int64_t>(std::real(size)) : std::max<int64_t>(lwork, 1), 1);
  // Read after the query, so that the comparison below covers the working call alone.
  const int64_t allocations = orvo_core_seam.allocations;
  ASSERT_EQ(routine(work.ptr(), work.rows), 0);
  EXPECT_TRUE(work.padding_intact());
  EXPECT_GE(std::real(work(0, 0)), 1);
  EXPECT_TRUE(!ask || orvo_core_seam.allocations == allocations);
}

// Needs length >= vectors >= k. The array is overwritten by Q, so the reference needs its own
// copy, while both read the same tau.
template <class T>
void check_generation(reflector_kind kind, int64_t length, int64_t vectors, int64_t k, int64_t lwork) {
  some_reflectors<T> q(kind, length, vectors);
  matrix<T>& a = q.a;
  matrix<T> expected = a;
  // The extra element keeps the workspace from being empty when vectors is 0.
  orvo_lapack_org2(kind, a.rows, a.cols, k, expected.ptr(), a.ld, q.tau.ptr(), std::vector<T>(vectors + 1).data());
  with_work<T>(lwork, [&](T* work, int64_t size) {
    return generate(kind, a.rows, a.cols, k, a.ptr(), a.ld, q.tau.ptr(), work, size);
  });
  EXPECT_TRUE(small_residual(a, expected)) << "kind " << static_cast<int>(kind) << ", k " << k << ", lwork " << lwork;
  EXPECT_TRUE(a.padding_intact());
}

// Q has the given order, and vectors is the other dimension of C: for 70 and 45, C is 70 by 45
// from the left and 45 by 70 from the right. k may reach the order but not exceed it.
template <class T>
void check_application(reflector_kind kind, int64_t order, int64_t vectors, int64_t k, int64_t lwork) {
  some_reflectors<T> q(kind, order, k);
  const matrix<T> before = q.a;
  for (const char side : {'l', 'R'})
    for (const char trans : {'n', is_complex<T> ? 'C' : 'T'}) {
      auto c = matrix<T>::random(side == 'l' ? order : vectors, side == 'l' ? vectors : order, 1, 3);
      matrix<T> expected = c;
      orvo_lapack_orm2(kind, side, trans, c.rows, c.cols, k, q.a.ptr(), q.a.ld, q.tau.ptr(), expected.ptr(), c.ld,
                       std::vector<T>(vectors + 1).data());
      with_work<T>(lwork, [&](T* work, int64_t size) {
        return multiply(kind, side, trans, c.rows, c.cols, k, q.a.ptr(), q.a.ld, q.tau.ptr(), c.ptr(), c.ld, work,
                        size);
      });
      EXPECT_TRUE(small_residual(c, expected)) << "kind " << static_cast<int>(kind) << side << trans << ", k " << k;
      EXPECT_TRUE(c.padding_intact());
    }
  // The reflectors are input only, so after all four calls they must be bit for bit what they
  // were.
  EXPECT_EQ(q.a.data, before.data);
}

template <class T>
struct Q : ::testing::Test {};
TYPED_TEST_SUITE(Q, precisions);

TYPED_TEST(Q, Generation) {
  using T = TypeParam;
  const int64_t shapes[][3] = {{0, 0, 0},    {7, 7, 7},    {50, 50, 10}, {60, 20, 0},
                               {60, 60, 60}, {83, 61, 37}, {90, 17, 17}};
  for (const int threads : {1, 3, 8})
    for (const reflector_kind kind : kinds) {
      with_threads team(threads);
      for (const auto& [length, vectors, k] : shapes) check_generation<T>(kind, length, vectors, k, queried);
      for (const int64_t crossover : {0, 20}) {
        // Blocks of 8 leave one reflector over, since 57 = 7 * 8 + 1 and 33 = 4 * 8 + 1. A
        // crossover of 20 lies below both counts.
        const with_tuning small = blocks_of(8, crossover);
        check_generation<T>(kind, 57, 57, 57, queried);
        // An lwork of 45 equals vectors, the smallest length that is accepted.
        check_generation<T>(kind, 70, 45, 33, 45);
      }
    }
}

TYPED_TEST(Q, Application) {
  using T = TypeParam;
  const int64_t shapes[][3] = {{0, 3, 0}, {5, 0, 5}, {9, 9, 0}, {9, 9, 9}, {70, 45, 1}, {33, 200, 2}, {70, 45, 70}};
  for (const int threads : {1, 3, 8})
    for (const reflector_kind kind : kinds) {
      with_threads team(threads);
      for (const auto& [order, vectors, k] : shapes) check_application<T>(kind, order, vectors, k, queried);
      const with_tuning small = blocks_of(4);
      // Ten reflectors in blocks of 4 leave two over, and lwork 3 equals vectors, the minimum from
      // either side.
      check_application<T>(kind, 23, 3, 10, 3);
      if (threads == 3) check_application<T>(kind, 12, 800, 9, queried);  // two pieces a thread
    }
}

TEST(Q, WithoutMemory) {
  with_threads team(3);
  // This is length + vectors + k = 148 elements. The lengths tried below run from the minimum of
  // 45 to 3 * 148 = 444, one such column for each thread.
  const int64_t one_column = 70 + 45 + 33;
  for (const reflector_kind kind : kinds)
    for (const int64_t nb : {8, 40}) {
      const with_tuning small = blocks_of(nb);
      for (const int64_t lwork : {int64_t{45}, one_column, 3 * one_column})
        with_failing_allocations([&] { check_generation<double>(kind, 70, 45, 33, lwork); }, [](int64_t) {});
      // with_work expects info 0 here too, so want of memory may change neither the result nor the
      // return value.
      with_failing_allocations([&] { check_application<double>(kind, 40, 20, 33, 20); }, [](int64_t) {});
    }
}

TEST(Q, ATeamSmallerThanTheBudget) {
  with_threads team(4);
  const with_tuning small = blocks_of(8);
  inside_a_region([] {
    // Both checks query first, so with_work also demands that neither call allocates in this
    // setting.
    check_generation<double>(ql, 70, 45, 33, queried);
    check_application<double>(rq, 40, 20, 33, queried);
  });
}

TEST(Q, Refusals) {
  with_reports reports;
  // The typed null pointers select the overload, which a bare nullptr could not do.
  double* const none = nullptr;
  orvo_complex8* const no_complex = nullptr;
  const char* const endings[] = {"QR", "LQ", "QL", "RQ"};
  for (const int threads : {1, 8})
    for (const reflector_kind kind : kinds) {
      with_threads team(threads);
      // The return value is the negated position, and the report names the routine with the same
      // position, as in "DORGQR 1;".
      const auto refused = [&](int64_t info, const std::string& start, int64_t position) {
        EXPECT_EQ(info, -position);
        EXPECT_EQ(reports.take(), start + endings[static_cast<int>(kind)] + " " + std::to_string(position) + ";");
      };
      // The array is 80 by 100 for kinds by rows and 100 by 80 otherwise, so the smaller dimension
      // is 80 both times.
      const int64_t m = by_rows(kind) ? 80 : 100;
      const int64_t n = 180 - m;
      // m, n, k, lda, lwork; the position
      const int64_t generations[][6] = {{-1, n, 60, m, 80, 1}, {n, m, 60, n, 100, 2}, {m, -1, 60, m, 80, 2},
                                        {m, n, 81, m, 80, 3},  {m, n, -1, m, 80, 3},  {m, n, 60, m - 1, -1, 5},
                                        {m, n, 60, m, 79, 8}};
      // Swapping m and n breaks the rule on shape, and k = 81 is one too many. The row with lwork
      // -1 shows that a query has its arguments checked as well.
      for (const auto& c : generations)
        refused(generate(kind, c[0], c[1], c[2], none, c[3], none, none, c[4]), "DORG", c[5]);

      // lda must cover the rows that hold reflectors: k = 60 by rows, the order 100 by columns.
      // Where k is 101, lda rises to 101 so that only k breaks a rule.
      const int64_t lda = by_rows(kind) ? 60 : 100;
      // m, n, k, lda, ldc, lwork; the position
      const int64_t applications[][7] = {{-1, 80, 60, lda, 100, 80, 3},   {100, -1, 60, lda, 100, 80, 4},
                                         {100, 80, 101, 101, 100, 80, 5}, {100, 80, 60, lda - 1, 100, 80, 7},
                                         {100, 80, 60, lda, 99, 80, 10},  {100, 80, 60, lda, 100, 79, 12}};
      for (const auto& c : applications)
        refused(multiply(kind, 'L', 'N', c[0], c[1], c[2], none, c[3], none, none, c[4], none, c[5]), "DORM", c[6]);
      // From the right, Q has order n = 80 and the workspace must hold m = 100, so k = 81 here and
      // lwork = 99 below are each off by one.
      refused(multiply(kind, 'R', 'N', 100, 80, 81, none, 100, none, none, 100, none, 100), "DORM", 5);
      refused(multiply(kind, 'R', 'N', 100, 80, 60, none, 100, none, none, 100, none, 99), "DORM", 12);
      refused(multiply(kind, 'X', 'N', 100, 80, 60, none, 100, none, none, 100, none, 100), "DORM", 1);
      refused(multiply(kind, 'L', 'C', 100, 80, 60, none, 100, none, none, 100, none, 100), "DORM", 2);
      refused(multiply(kind, 'L', 'T', 100, 80, 60, no_complex, 100, no_complex, no_complex, 100, no_complex, 100),
              "CUNM", 2);
    }
}
