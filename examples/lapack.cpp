// Dense factorizations. Each is judged by the solution of A x = b that its factors give, where x is all ones.
// The tridiagonal form is judged by the sum of the squares of its elements, which is that of A.
#include "orvo/lapack.h"

#include <cmath>
#include <random>
#include <vector>

#include "orvo/blas.h"
#include "show.hpp"

// Builds one symmetric matrix and times LU, Cholesky, QR, the tridiagonal form and the eigenvalue
// step on it. The calls share `factors`, `x`, `work` and `info`: each timed call fills them and
// its check reads them at once. The first four restore `factors` from `a`, since the routines
// overwrite their input. The eigenvalue step must come right after the tridiagonal form, because
// it uses the reflectors that this leaves in `factors` and `tau`.
void show_lapack() {
  const int64_t n = 1500, one = 1, query = -1;
  const double unit = 1;
  int64_t info;

  // symmetric and positive definite
  std::minstd_rand engine;
  std::uniform_real_distribution<double> random(-1, 1);
  std::vector<double> a(n * n), b(n), factors, x;
  for (int64_t j = 0; j < n; ++j) {
    for (int64_t i = 0; i < j; ++i) a[i + j * n] = a[j + i * n] = random(engine);
    // The random part has eigenvalues up to about 2 * sqrt(n / 3), near 45 for n = 1500. A
    // diagonal of 2 * sqrt(n), near 77, moves them all above zero, as Cholesky needs.
    a[j + j * n] = 2 * std::sqrt(n);
  }
  // Each b[i] becomes the sum of row i, which makes the solution all ones.
  for (int64_t i = 0; i < n * n; ++i) b[i % n] += a[i];

  // Solves with one triangle of `factors` and overwrites x, so the calls of a check build on each
  // other.
  const auto solve = [&](const char* uplo, const char* trans, const char* diag) {
    orvo_blas_dtrsm("L", uplo, trans, diag, &n, &one, &unit, factors.data(), &n, x.data(), &n);
  };
  const auto error = [&] {
    // A factorization that reports failure starts from infinity instead of 0.
    double largest = info == 0 ? 0 : INFINITY;
    for (const double element : x)
      if (!(std::abs(element - 1) <= largest)) largest = std::abs(element - 1);
    return largest;
  };

  std::vector<int64_t> pivots(n);
  show(
      "LU factorization, double", "1500 x 1500",
      [&] {
        factors = a;
        orvo_lapack_dgetrf(&n, &n, factors.data(), &n, pivots.data(), &info);
      },
      [&] {
        x = b;
        // The factors are those of A with its rows exchanged, so x gets the same exchanges before
        // the solves with L and U.
        orvo_lapack_dlaswp(&one, x.data(), &n, &one, &n, pivots.data(), &one);
        solve("L", "N", "U");
        solve("U", "N", "N");
        return error();
      });

  show(
      "Cholesky factorization, double", "1500 x 1500",
      [&] {
        factors = a;
        orvo_lapack_dpotrf("L", &n, factors.data(), &n, &info);
      },
      [&] {
        x = b;
        solve("L", "N", "N");
        solve("L", "T", "N");
        return error();
      });

  double wanted;
  // A work size of -1 only asks for the best size, which comes back in `wanted`; the matrix isn't
  // read, so null will do.
  orvo_lapack_dgeqrf(&n, &n, nullptr, &n, nullptr, &wanted, &query, &info);
  const auto lwork = static_cast<int64_t>(wanted);
  std::vector<double> tau(n), work(lwork);
  show(
      "QR factorization, double", "1500 x 1500",
      [&] {
        factors = a;
        orvo_lapack_dgeqrf(&n, &n, factors.data(), &n, tau.data(), work.data(), &lwork, &info);
      },
      [&] {
        x = b;
        // With A = Q R, this puts Q^T b into x and leaves only the solve with R.
        orvo_lapack_dormqr("L", "T", &n, &one, &n, factors.data(), &n, tau.data(), x.data(), &n, work.data(), &lwork,
                           &info);
        solve("U", "N", "N");
        return error();
      });

  std::vector<double> d(n), e(n);
  const int64_t sytrd_lwork = 64 * n;
  work.resize(sytrd_lwork);
  show(
      "Tridiagonal form, double", "1500 x 1500",
      [&] {
        factors = a;
        orvo_lapack_dsytrd("L", &n, factors.data(), &n, d.data(), e.data(), tau.data(), work.data(), &sytrd_lwork,
                           &info);
      },
      [&] {
        long double of_a = 0, of_t = 0;
        for (const double element : a) of_a += element * element;
        // An element beside the diagonal occurs twice in the symmetric form, hence the 2. Only n -
        // 1 of them exist; e[n - 1] keeps its initial zero, so the loop may run to n.
        for (int64_t i = 0; i < n; ++i) of_t += d[i] * d[i] + 2 * e[i] * e[i];
        return static_cast<double>(std::abs(of_t / of_a - 1));
      });

  // From there to the eigenvalues and vectors; the error is the largest element of A Z - Z Lambda, with A scaled to a
  // norm near 1.
  const double norm = 3 * std::sqrt(n);
  for (int64_t i = 0; i < n; ++i) {
    d[i] /= norm;
    e[i] /= norm;
  }
  // The value 2 asks dlaed0 for the eigenvectors of the tridiagonal matrix itself. Those of A
  // follow by applying the reflectors.
  const int64_t of_tridiagonal = 2, reflectors = n - 1;
  std::vector<double> lambda, z(n * n);
  std::vector<int64_t> iwork(3 + 5 * n);
  // dlaed0 needs 4 n + n^2 numbers of workspace in this mode, and 3 + 5 n integers.
  work.resize(4 * n + n * n);
  show(
      "Eigenvalues and vectors, double", "order 1500",
      [&] {
        // dlaed0 overwrites both arrays, so each timed round works on copies of d and e.
        lambda = d;
        x = e;
        orvo_lapack_dlaed0(&of_tridiagonal, &n, &n, lambda.data(), x.data(), z.data(), &n, nullptr, &n, work.data(),
                           iwork.data(), &info);
        // In the lower form the n - 1 reflectors start below the diagonal and leave the first row
        // alone. So they are read from the second row of `factors` and applied from the second row
        // of z.
        orvo_lapack_dormqr("L", "N", &reflectors, &n, &reflectors, &factors[1], &n, tau.data(), &z[1], &n, work.data(),
                           &lwork, &info);
      },
      [&] {
        std::vector<double> residual(n * n);
        // Starts with Z Lambda, column k / n scaled by its eigenvalue; the product below subtracts
        // it from the scaled A Z.
        for (int64_t k = 0; k < n * n; ++k) residual[k] = z[k] * lambda[k / n];
        const double scale = 1 / norm, minus_one = -1;
        orvo_blas_dgemm("N", "N", &n, &n, &n, &scale, a.data(), &n, z.data(), &n, &minus_one, residual.data(), &n);
        double largest = info == 0 ? 0 : INFINITY;
        for (const double element : residual)
          if (!(std::abs(element) <= largest)) largest = std::abs(element);
        return largest;
      });
}
