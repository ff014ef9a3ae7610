// Forming and applying Q beside the threaded OpenBLAS:   q [PART OF A NAME]
#include "bench/support/in_place.hpp"
#include "orvo/lapack.h"

using namespace orvo::bench;

/// Reflectors of about unit length, which are close to orthogonal with tau = 1
static std::vector<double> reflectors(int64_t m, int64_t n) {
  // Entries spread evenly within plus or minus b have mean square b * b / 3, here 1 / max(m, n),
  // so the stored part of a long reflector has a squared length of about 1. The implied leading 1
  // brings v'v to about 2, and H = I - tau v v' is orthogonal for tau = 2 / v'v = 1.
  return random_array<double>(m * n, std::sqrt(3.0 / std::max(m, n)));
}

/// Enough for the best block size of either
static int64_t ample_work(int64_t m, int64_t n) { return 128 * (2 * (m + n) + 64 * 256); }

template <class Routine>
static void generation(const selection& chosen, const char* routine_name, Routine* ours, int64_t m, int64_t n) {
  const std::string name = routine_name + std::to_string(m) + " x " + std::to_string(n);
  // Leaves before tau and the large workspace are allocated.
  if (!chosen.holds(name)) return;
  const int64_t k = std::min(m, n);
  const int64_t lwork = ample_work(m, n);
  const std::vector<double> tau(k, 1);
  std::vector<double> work(lwork);
  int64_t info;
  // With m = n the count becomes 4 n^3 / 3, the same that share_of_dgemm uses. The leading
  // dimension is m for both dorgqr and dorglq.
  chosen.beside_rival(
      name, 2.0 * k * k * (std::max(m, n) - k / 3.0), reflectors(m, n), ours,
      [&](Routine* routine, double* a) { routine(&m, &n, &k, a, &m, tau.data(), work.data(), &lwork, &info); });
}

static void application(const selection& chosen, char side, int64_t order, int64_t vectors) {
  // Q is square of size `order` and must match the side of C it meets: the rows for 'L', the
  // columns for 'R'. So 'L', 2000, 16 gives a C of 2000 x 16.
  const int64_t m = side == 'L' ? order : vectors;
  const int64_t n = side == 'L' ? vectors : order;
  const int64_t lwork = ample_work(m, n);
  std::vector<double> a = reflectors(order, order);
  const std::vector<double> tau(order, 1);
  std::vector<double> work(lwork);
  int64_t info;
  const std::string name = std::string("dormqr ") + side + " " + std::to_string(m) + " x " + std::to_string(n);
  // C is the array handed over for measuring, while the reflectors and tau are shared by both
  // routines.
  chosen.beside_rival(name, 2.0 * order * order * vectors, random_array<double>(m * n), orvo_lapack_dormqr,
                      [&](auto* routine, double* c) {
                        routine(&side, "T", &m, &n, &order, a.data(), &order, tau.data(), c, &m, work.data(), &lwork,
                                &info);
                      });
}

static void share_of_dgemm(const selection& chosen, int64_t n) {
  const int64_t lwork = ample_work(n, n);
  const std::vector<double> tau(n, 1);
  std::vector<double> work(lwork);
  int64_t info;
  chosen.beside_dgemm(
      ("dorgqr " + std::to_string(n) + ", of dgemm").c_str(), 4.0 * n * n * n / 3, reflectors(n, n),
      [&](double* a) { orvo_lapack_dorgqr(&n, &n, &n, a, &n, tau.data(), work.data(), &lwork, &info); });
}

int main(int argc, char** argv) {
  const selection chosen(argc, argv);
  for (const int64_t n : {20, 64, 100, 200, 1000, 4000}) generation(chosen, "dorgqr ", orvo_lapack_dorgqr, n, n);
  generation(chosen, "dorgqr ", orvo_lapack_dorgqr, 20000, 200);
  generation(chosen, "dorglq ", orvo_lapack_dorglq, 1000, 1000);
  for (const int64_t n : {20, 45, 64, 200, 2000}) application(chosen, 'L', n, n);
  application(chosen, 'R', 2000, 2000);
  application(chosen, 'L', 2000, 1);
  application(chosen, 'L', 2000, 16);
  share_of_dgemm(chosen, 4000);
}
