// The panel factorizations. QL and LQ are judged as the QR factorizations that they mirror.
#include "lapack/qr/panel_plan.hpp"
#include "orvo/lapack.h"
#include "tests/support/lapack/reflectors.hpp"

using namespace orvo;
using namespace orvo::test;

namespace {

template <class T>
matrix<T> adjoint(const matrix<T>& a) {
  matrix<T> b(a.cols, a.rows, 1);
  for (int64_t j = 0; j < a.cols; ++j)
    for (int64_t i = 0; i < a.rows; ++i) b(j, i) = conjugate(a(i, j));
  return b;
}

/// Last row and column first
template <class T>
matrix<T> reversed(const matrix<T>& a) {
  // Reversal turns QL into QR: if A = Q L, the reversed L is upper triangular. Applying it twice
  // gives A back.
  matrix<T> b(a.rows, a.cols, 1);
  for (int64_t j = 0; j < a.cols; ++j)
    for (int64_t i = 0; i < a.rows; ++i) b(i, j) = a(a.rows - 1 - i, a.cols - 1 - j);
  return b;
}

/// The outputs of a panel routine, with guards
template <class T>
struct panel {
  matrix<T> a, tau, t, work;
  int64_t info = 77;

  // The member tau has to come before t, because its row count, min(m, n), sizes t. NaN in t and
  // work would spread into the results if either were read before it is written.
  panel(const matrix<T>& input, int64_t lwork)
      : a(input), tau(std::min(a.rows, a.cols), 1), t(tau.rows, tau.rows, 2), work(lwork, 1) {
    t.fill(nan_value<T>());
    work.fill(nan_value<T>());
  }
  bool is_sound() const {
    return info == 0 && a.padding_intact() && tau.padding_intact() && t.padding_intact() && work.padding_intact();
  }
};

/// Also whether I - V T V^H is the product of the reflectors
template <class T>
void check_qr_with_triangle(const matrix<T>& a, const matrix<T>& factors, const matrix<T>& tau, const matrix<T>& t) {
  EXPECT_TRUE(is_qr_of(a, factors, tau.ptr()));
  const int64_t k = t.rows;
  const matrix<T> v = trapezoid('L', factors, a.rows, k, true), c = matrix<T>::random(a.rows, 3);
  // Applies I - V T V^H to three random columns, to be compared with the reflectors applied
  // directly. Only the upper triangle of t is taken, so NaN left below the diagonal does no harm.
  matrix<T> blocked = times(v, times(trapezoid('U', t, k, k), times('C', v, 'N', c)));
  for (int64_t j = 0; j < c.cols; ++j)
    for (int64_t i = 0; i < c.rows; ++i) blocked(i, j) = c(i, j) - blocked(i, j);
  EXPECT_TRUE(small_residual(blocked, reflected(v, tau.ptr(), c)));
}

/// All routines on A or its mirror images
template <class T>
void check_panels(const matrix<T>& a, int64_t threads) {
  // QL runs on the reversed matrix and LQ on the adjoint, with m and n swapped in the call. Their
  // results are mapped back, so that each one is judged against the same A.
  const int64_t m = a.rows, n = a.cols;
  SCOPED_TRACE(::testing::Message() << m << " x " << n << " on " << threads);

  // No argument tells geqrf_pf the size of its work array, so the guards show whether it stays
  // within (threads - 1) * n elements, which is none for one thread.
  panel<T> qr(a, (threads - 1) * n);
  const real_of<T> tol = 1e-30f;
  ORVO_LAPACK_OF(T, geqrf_pf)
  (&m, &n, qr.a.ptr(), &qr.a.ld, qr.tau.ptr(), qr.t.ptr(), &qr.t.ld, qr.work.ptr(), &tol, &qr.info);
  EXPECT_TRUE(qr.is_sound());
  check_qr_with_triangle(a, qr.a, qr.tau, qr.t);

  panel<T> plain(a, threads * n);
  // The call below takes no info argument, and is_sound() would fail on the initial 77.
  plain.info = 0;
  ORVO_LAPACK_OF(T, geqrf_pfnr)
  (&m, &n, plain.a.ptr(), &plain.a.ld, plain.tau.ptr(), plain.work.ptr(), &plain.work.rows);
  EXPECT_TRUE(plain.is_sound());
  EXPECT_TRUE(is_qr_of(a, plain.a, plain.tau.ptr()));

  panel<T> ql(reversed(a), threads * n);
  ORVO_LAPACK_OF(T, geqlf_pf)
  (&m, &n, ql.a.ptr(), &ql.a.ld, ql.tau.ptr(), ql.t.ptr(), &ql.t.ld, ql.work.ptr(), &ql.work.rows, &ql.info);
  EXPECT_TRUE(ql.is_sound());
  check_qr_with_triangle(a, reversed(ql.a), reversed(ql.tau), reversed(ql.t));

  panel<T> lq(adjoint(a), threads * n + m), whole = lq;
  ORVO_LAPACK_OF(T, gelqf_pf)
  (&n, &m, lq.a.ptr(), &lq.a.ld, lq.tau.ptr(), lq.t.ptr(), &lq.t.ld, lq.work.ptr(), &lq.work.rows, &lq.info);
  EXPECT_TRUE(lq.is_sound());
  check_qr_with_triangle(a, adjoint(lq.a), lq.tau, lq.t);
  // The part of T below its diagonal must stay unwritten. With a single row, t(1, 0) would lie
  // outside t.
  if (lq.t.rows > 1) {
    EXPECT_TRUE(std::isnan(std::real(lq.t(1, 0))));
  }

  ORVO_LAPACK_OF(T, gelqf)
  (&n, &m, whole.a.ptr(), &whole.a.ld, whole.tau.ptr(), whole.work.ptr(), &whole.work.rows, &whole.info);
  EXPECT_TRUE(whole.is_sound());
  EXPECT_TRUE(is_qr_of(a, adjoint(whole.a), whole.tau.ptr()));
}

}  // namespace

template <class T>
struct panels : ::testing::Test {};
TYPED_TEST_SUITE(panels, precisions);

TYPED_TEST(panels, every_team_and_shape) {
  using T = TypeParam;
  for (const int threads : {1, 3, 8}) {
    with_threads budget(threads);
    for (const auto& [m, n] : {std::pair{1, 1}, {17, 1}, {12, 12}, {11, 19}, {200, 21}})
      check_panels(matrix<T>::random(m, n, 1), threads);
    check_panels(with_hard_columns(matrix<T>::random(150, 12, 1)), threads);
  }
  with_threads budget(8);
  inside_a_region([] { check_panels(matrix<T>::random(200, 9, 1), 8); });
  with_threads lowered(8, true);
  check_panels(matrix<T>::random(41, 20, 1), 8);
}

TYPED_TEST(panels, queries_and_illegal_arguments) {
  using T = TypeParam;
  with_threads budget(3);
  with_reports reports;
  T size;
  int64_t info;
  const auto query = [&](auto* routine, int64_t m, int64_t n, int64_t lda) {
    routine(&m, &n, nullptr, &lda, nullptr, nullptr, &lda, &size, &work_query, &info);
    return info;
  };
  for (auto* routine : {ORVO_LAPACK_OF(T, gelqf_pf), ORVO_LAPACK_OF(T, geqlf_pf)}) {
    EXPECT_EQ(query(routine, -1, -1, 0), -1);
    EXPECT_EQ(query(routine, 1, -1, 0), -2);
    EXPECT_EQ(query(routine, 5, 5, 4), -4);
  }
  // The refused panel calls only set info and file no report.
  EXPECT_EQ(reports.take(), "");
  // On 3 threads both routines ask for 3 * 5 = 15 elements. The complex LQ adds one for each of
  // the 100 columns, 115 in all.
  EXPECT_EQ(query(ORVO_LAPACK_OF(T, gelqf_pf), 5, 100, 5), 0);
  EXPECT_EQ(size, T(is_complex<T> ? 115 : 15));
  EXPECT_EQ(query(ORVO_LAPACK_OF(T, geqlf_pf), 100, 5, 100), 0);
  EXPECT_EQ(size, T(15));
}

static_assert(geqrf_pf_threads(1000, 10, {8, false}) == 8 && geqrf_pf_threads(10, 3, {3, true}) == 1);
static_assert(geqrf_pf_threads(25, 10, {8, true}) == 2 && geqrf_pf_threads(25, 10, {8, false}) == 1);
// Eight threads need 8 * 10 = 80 elements of work, and with 79 the answer falls straight to 1. So
// it does with 80 rows, though 88 are enough.
static_assert(geqrf_pfnr_threads(88, 10, 80, 8) == 8 && geqrf_pfnr_threads(88, 10, 79, 8) == 1 &&
              geqrf_pfnr_threads(80, 10, 80, 8) == 1);
// Here short work shrinks the team instead of ending it: 29 elements still carry 3 threads.
static_assert(geqlf_pf_threads(80, 10, 80, {8, false}) == 8 && geqlf_pf_threads(80, 10, 29, {8, false}) == 3);
static_assert(gelqf_pf_threads<double>(8, 40, 999, {8, true}) == 1 &&
              gelqf_pf_threads<double>(20, 200, 999, {16, true}) == 9);
// The same 8 x 40 shape gets one thread in double precision but 40 / 8 = 5 here.
static_assert(gelqf_pf_threads<orvo_complex8>(8, 40, 999, {8, true}) == 5);
