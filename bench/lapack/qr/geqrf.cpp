// The QR factorization beside the threaded OpenBLAS, and beside our own dgemm:
//   geqrf [PART OF A NAME]     geqrf "x 1000"
#include "bench/support/in_place.hpp"
#include "orvo/lapack.h"

using namespace orvo;
using namespace orvo::bench;

/// A call with as much work as either library would like
template <class T>
struct qr_call {
  int64_t m, n, lwork = 1024 * 1024 + 256 * n, info = 0;
  std::vector<T> tau = std::vector<T>(n), work = std::vector<T>(lwork);

  void operator()(auto* geqrf, T* a) { geqrf(&m, &n, a, &m, tau.data(), work.data(), &lwork, &info); }
};

template <class T, class Routine>
static void geqrf(const selection& chosen, Routine* ours, int64_t m, int64_t n) {
  const std::string name = scalar_traits<T>::letter + ("geqrf " + std::to_string(m) + " x " + std::to_string(n));
  if (chosen.holds(name))
    chosen.beside_rival(name, 2 * lu_flops<T>(m, n), random_array<T>(m * n), ours, qr_call<T>{m, n});
}

int main(int argc, char** argv) {
  const selection chosen(argc, argv);
  for (const int64_t n : {8, 16, 32, 64, 96, 200, 400, 1000, 4000}) geqrf<double>(chosen, orvo_lapack_dgeqrf, n, n);
  for (const auto& [m, n] : {std::pair{1000, 24}, {20000, 200}, {200, 20000}})
    geqrf<double>(chosen, orvo_lapack_dgeqrf, m, n);
  for (const int64_t n : {32, 2000}) {
    geqrf<float>(chosen, orvo_lapack_sgeqrf, n, n);
    geqrf<orvo_complex16>(chosen, orvo_lapack_zgeqrf, n, n);
  }

  qr_call<double> call = {4000, 4000};
  chosen.beside_dgemm("dgeqrf 4000, of dgemm", 2 * lu_flops<double>(call.m, call.n),
                      random_array<double>(call.m * call.n), [&](double* a) { call(orvo_lapack_dgeqrf, a); });
}
