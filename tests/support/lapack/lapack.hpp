// For the tests of LAPACK: tuning answers for the span of one scope, and residuals as LAPACK measures them.
#pragma once

#include <mutex>
#include <string>

#include "core/blas/level3.hpp"
#include "core/lapack/test_seam.h"
#include "tests/support/matrix.hpp"
#include "tests/support/settings.hpp"

namespace orvo::test {

struct forced_answer {
  std::string routine;  // as in tuning_query: "GETRF", "ORMQR", "CPU"
  int64_t ispec, value;
};

/// with_tuning small({{"GETRF", ispec::crossover, 0}, {"GETRF", ispec::block_size, 4}});
/// Scopes nest, the inner answers first. small->member changes any other answer of the seam.
class with_tuning {
 public:
  explicit with_tuning(std::vector<forced_answer> answers = {}) {
    orvo_lapack_seam.tuning = [answers, outer = before_.tuning](const tuning_query& query) -> tuning_answer {
      for (const forced_answer& answer : answers)
        if (answer.routine == query.routine && answer.ispec == query.ispec) return answer.value;
      return outer ? outer(query) : std::nullopt;
    };
  }
  ~with_tuning() { orvo_lapack_seam = before_; }
  with_tuning(const with_tuning&) = delete;
  orvo_lapack_answers* operator->() const { return &orvo_lapack_seam; }

 private:
  orvo_lapack_answers before_ = orvo_lapack_seam;
};

/// Collects the reports of illegal arguments:   with_reports reports; ...; EXPECT_EQ(reports.take(), "DGETRF 4;");
class with_reports {
 public:
  with_reports() {
    take();
    core_->xerbla = [](std::string_view routine, int64_t position) {
      const std::lock_guard guard(mutex_);
      text_ += std::string(routine) + " " + std::to_string(position) + ";";
    };
  }
  /// Those since the last call
  std::string take() { return std::exchange(text_, {}); }

 private:
  with_core core_;
  static inline std::mutex mutex_;
  static inline std::string text_;
};

/// What with_reports holds after one report from a routine, named without its precision letter
template <class T>
std::string report_of(std::string_view stem, int64_t position) {
  return std::string(routine_name<T>(stem)).append(" ").append(std::to_string(position)).append(";");
}

/// Asks to stop at every report of progress from `step` on.
class with_stop_at {
 public:
  explicit with_stop_at(int step) {
    step_ = step;
    core_->progress = [](int, int reached, std::string_view) { return reached >= step_ ? 1 : 0; };
  }

 private:
  with_core core_;
  static inline int step_;
};

/// Runs call() on two threads of a region at once. The budget holds, but every region inside has a team of one.
template <class Call>
void inside_a_region(Call&& call) {
#pragma omp parallel num_threads(2)
  call();
}

/// Of four things, that of T's precision:   of_precision<T>(orvo_lapack_sgetrf, orvo_lapack_dgetrf, ...)
template <class T, class... Things>
auto of_precision(Things... things) {
  return std::get<(is_complex<T> ? 2 : 0) + (std::is_same_v<real_of<T>, double> ? 1 : 0)>(std::tuple{things...});
}
#define ORVO_LAPACK_OF(T, name) \
  ::orvo::test::of_precision<T>(orvo_lapack_s##name, orvo_lapack_d##name, orvo_lapack_c##name, orvo_lapack_z##name)

template <class T>
matrix<T> identity(int64_t rows, int64_t cols) {
  matrix<T> a(rows, cols);
  a.fill(T(0));
  for (int64_t i = 0; i < std::min(rows, cols); ++i) a(i, i) = T(1);
  return a;
}

/// The upper ('U') or lower ('L') trapezoid of the leading rows x cols block, with zeros beside it
template <class T>
matrix<T> trapezoid(char uplo, const matrix<T>& a, int64_t rows, int64_t cols, bool unit_diagonal = false) {
  matrix<T> part = identity<T>(rows, cols);
  for (int64_t j = 0; j < cols; ++j)
    for (int64_t i = 0; i < rows; ++i)
      if (i == j ? !unit_diagonal : (i < j) == (uplo == 'U')) part(i, j) = a(i, j);
  return part;
}

/// op(A) op(B)
template <class T>
matrix<T> times(char transa, const matrix<T>& a, char transb, const matrix<T>& b) {
  matrix<T> c(transa == 'N' ? a.rows : a.cols, transb == 'N' ? b.cols : b.rows);
  const int64_t depth = transa == 'N' ? a.cols : a.rows;
  orvo_blas_xgemm(transa, transb, c.rows, c.cols, depth, T(1), a.ptr(), a.ld, b.ptr(), b.ld, T(0), c.ptr(), c.ld);
  return c;
}
template <class T>
matrix<T> times(const matrix<T>& a, const matrix<T>& b) {
  return times('N', a, 'N', b);
}

/// The largest column sum of moduli; NaN if there is one
template <class T>
double one_norm(const matrix<T>& a) {
  double norm = 0;
  for (int64_t j = 0; j < a.cols; ++j) {
    double sum = 0;
    for (int64_t i = 0; i < a.rows; ++i) sum += std::abs(a(i, j));
    if (sum > norm || std::isnan(sum)) norm = sum;
  }
  return norm;
}

/// Whether |X - Y| / (n norm eps) stays below 30, n being the larger size of X. Without a norm, that of Y counts.
template <class T>
::testing::AssertionResult small_residual(matrix<T> x, const matrix<T>& y, std::optional<double> norm = {}) {
  constexpr double threshold = 30;
  for (int64_t j = 0; j < x.cols; ++j)
    for (int64_t i = 0; i < x.rows; ++i) x(i, j) -= y(i, j);
  const double residual = one_norm(x);
  const double ratio =
      residual / (norm ? *norm : one_norm(y)) / (static_cast<double>(std::max(x.rows, x.cols)) * epsilon<T>);
  if (residual == 0 || ratio < threshold) return ::testing::AssertionSuccess();
  return ::testing::AssertionFailure() << "the residual of " << x.rows << " x " << x.cols << " has the ratio " << ratio;
}

/// Whether Q^H Q = I
template <class T>
::testing::AssertionResult orthonormal_columns(const matrix<T>& q) {
  return small_residual(times('C', q, 'N', q), identity<T>(q.cols, q.cols),
                        static_cast<double>(q.rows) / std::max<int64_t>(q.cols, 1));
}

}  // namespace orvo::test
