// LU and QR beside the threaded OpenBLAS, and as a share of our own matrix product:
//   lu_qr [part of a case's name, as "dgetrf" or "x 1000"]...
// The times are the best of several, without the copy that restores the matrix.
#include <random>
#include <string>

#include "bench/support/ratio.hpp"
#include "bench/support/rival.hpp"
#include "core/types.hpp"
#include "orvo/blas.h"
#include "orvo/lapack.h"

using namespace orvo::bench;

namespace {

// Times LU, QR, band LU and LU without pivoting, and prints each as a rate, as a share of dgemm's
// rate and, where OpenBLAS has the routine, as a ratio to it. main fills the filters and measures
// dgemm first, since measure reads both for every case. dense, band and without_pivoting only set
// up sizes, workspace and a lambda for the call; measure makes the input, takes the times and
// prints the line.
std::vector<std::string> filters;
double gemm_rate;  // of dgemm, GF/s

template <class T>
std::vector<T> random_numbers(int64_t count) {
  std::minstd_rand engine;
  std::uniform_real_distribution<orvo::real_of<T>> next(-1, 1);
  std::vector<T> x(count);
  // A complex number is laid out as two reals, so an array of them is filled as twice as many
  // reals.
  std::generate_n(reinterpret_cast<orvo::real_of<T>*>(x.data()), count * (orvo::is_complex<T> ? 2 : 1),
                  [&] { return next(engine); });
  return x;
}

/// run(routine, a) works on a fresh copy of `count` random numbers, which prepare(a) may change first. Without a name
/// in OpenBLAS there is no ratio.
template <class T, class Routine, class Run>
void measure(const char* routine, Routine* ours, const std::string& size, double flops, int64_t count, Run&& run,
             void (*prepare)(std::vector<T>&) = nullptr) {
  // The space at the end lets an argument match a whole number: "x 200 " finds 200 x 200 and 20000
  // x 200 but not 200 x 20000.
  const std::string symbol = orvo::scalar_traits<T>::letter + std::string(routine), name = symbol + " " + size + " ";
  if (!filters.empty() &&
      std::ranges::none_of(filters, [&](const std::string& part) { return name.find(part) != name.npos; }))
    return;
  Routine* const theirs = rival<Routine>((symbol + "_").c_str());
  std::vector<T> input = random_numbers<T>(count), a;
  if (prepare) prepare(input);

  double best[2] = {1e300, 1e300};
  // The two libraries take turns, two each, so that a drift in the machine's speed meets both. A
  // missing rival is null and its turns end at once.
  for (int turn = 0; turn < 4; ++turn) {
    Routine* const candidate = turn % 2 == 0 ? ours : theirs;
    // The budget counts the copy too, while best holds the call alone. Each turn makes at least
    // one run, even if that takes longer than the budget.
    for (double spent = 0; candidate && spent < (turn % 2 == 0 ? 0.15 : 0.1);)
      spent += seconds([&] {
        a = input;
        best[turn % 2] = std::min(best[turn % 2], seconds([&] { run(candidate, a.data()); }));
      });
  }
  // Complex arithmetic counts as four times the real flops. The share is of dgemm in double
  // precision for every type, so a float routine can come out above 1.
  const double rate = (orvo::is_complex<T> ? 4e-9 : 1e-9) * flops / best[0];
  printf("%-32s %8.1f GF/s   %5.2f of dgemm", name.c_str(), rate, rate / gemm_rate);
  if (theirs) printf("   ratio %5.2f", best[1] / best[0]);
  printf("\n");
  fflush(stdout);
}

std::string size_of(int64_t m, int64_t n) { return std::to_string(m) + " x " + std::to_string(n); }
// 2/3 n^3 for a square matrix; 4000 x 96 gives 36,864,000 - 294,912 = 36,569,088. Taking doubles
// keeps the division by 3 from being cut to an integer.
double lu_flops(double m, double n) { return m * n * std::min(m, n) - std::pow(std::min(m, n), 3) / 3; }

template <class T>
void dense(auto* getrf, auto* geqrf, int64_t m, int64_t n) {
  int64_t info;
  std::vector<int64_t> ipiv(n);
  measure<T>("getrf", getrf, size_of(m, n), lu_flops(m, n), m * n,
             [&](auto* routine, T* a) { routine(&m, &n, a, &m, ipiv.data(), &info); });

  // With lwork = -1 geqrf only writes the size it would like to its work argument, here wanted, so
  // the matrix and tau can be null.
  const int64_t query = -1;
  T wanted;
  geqrf(&m, &n, nullptr, &m, nullptr, &wanted, &query, &info);
  // The answer is for our geqrf alone. The floor of 128n leaves the rival, which gets the same
  // work, room for blocks of 128 columns.
  const int64_t lwork = std::max(static_cast<int64_t>(std::real(wanted)), 128 * n);
  std::vector<T> tau(n), work(lwork);
  measure<T>("geqrf", geqrf, size_of(m, n), 2 * lu_flops(m, n), m * n,
             [&](auto* routine, T* a) { routine(&m, &n, a, &m, tau.data(), work.data(), &lwork, &info); });
}

void band(int64_t n, int64_t k) {
  const int64_t ldab = 3 * k + 1;
  int64_t info;
  std::vector<int64_t> ipiv(n);
  measure<double>("gbtrf", orvo_lapack_dgbtrf, std::to_string(n) + ", kl = ku = " + std::to_string(k), 4.0 * n * k * k,
                  ldab * n, [&](auto* routine, double* ab) { routine(&n, &n, &k, &k, ab, &ldab, ipiv.data(), &info); });
}

void without_pivoting(int64_t n) {
  int64_t info;
  // prepare is a plain function pointer, so this lambda can't capture n and takes it from the size
  // of the square matrix. Entries lie between -1 and 1, so each diagonal entry becomes at least
  // 3999, as much as the other 3999 of its row can add up to.
  const auto make_dominant = [](std::vector<double>& a) {
    const auto order = static_cast<size_t>(std::sqrt(a.size()));
    for (size_t i = 0; i < a.size(); i += order + 1) a[i] += order;
  };
  measure<double>(
      "getrfnpi", orvo_lapack_dgetrfnpi, size_of(n, n), lu_flops(n, n), n * n,
      [&](auto* routine, double* a) { routine(&n, &n, &n, a, &n, &info); }, make_dominant);
}

double measure_gemm() {
  const int64_t n = 3000;
  const double one = 1;
  const std::vector<double> a = random_numbers<double>(n * n);
  std::vector<double> c(n * n);
  double best = 1e300;
  // c gathers the products of all three turns; its values don't matter, only the best time for
  // 2n^3 = 54 Gflop.
  for (int turn = 0; turn < 3; ++turn)
    best = std::min(best, seconds([&] {
                      orvo_blas_dgemm("N", "N", &n, &n, &n, &one, a.data(), &n, a.data(), &n, &one, c.data(), &n);
                    }));
  return 2e-9 * n * n * n / best;
}

}  // namespace

int main(int argc, char** argv) {
  filters.assign(argv + 1, argv + argc);
  gemm_rate = measure_gemm();
  printf("dgemm: %.1f GF/s\n", gemm_rate);
  for (const int64_t n : {8, 16, 32, 64, 96, 150, 200, 400, 1000, 4000})
    dense<double>(orvo_lapack_dgetrf, orvo_lapack_dgeqrf, n, n);
  for (const auto& [m, n] : {std::pair{1000, 24}, {4000, 96}, {20000, 200}, {200, 20000}})
    dense<double>(orvo_lapack_dgetrf, orvo_lapack_dgeqrf, m, n);
  for (const int64_t n : {32, 2000}) {
    dense<float>(orvo_lapack_sgetrf, orvo_lapack_sgeqrf, n, n);
    dense<orvo_complex16>(orvo_lapack_zgetrf, orvo_lapack_zgeqrf, n, n);
  }
  for (const int64_t k : {20, 100, 300}) band(20000, k);
  without_pivoting(4000);
}
