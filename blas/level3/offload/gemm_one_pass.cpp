// A band in one kernel. The card takes the sizes rounded down; the thread that drives it computes the fringes
// meanwhile.
//
//   C   | the card's block | fringe |      After the block has come back, the thread adds
//       | fringe                    |      the fringe of the depth to it.
#include "blas/level3/offload/gemm.hpp"

namespace orvo::offload {

template <class T>
void orvo_blas_gemm_ao_one_pass(int card, const gemm_call<T>& call) {
  constexpr int64_t row_granule = 64 / sizeof(T), granule = 16;
  const int64_t m = call.m / row_granule * row_granule;
  const int64_t n = call.n / granule * granule;
  const int64_t k = call.k / granule * granule;

  const card_matrix<T> a(card, m, k), b(card, k, n), c(card, m, n);
  const bool launched = a && b && c && a.write(call.transa, m, k, call.a, call.lda) &&
                        b.write(call.transb, k, n, call.b, call.ldb) &&
                        launch_gemm(card, 'N', m, n, k, call.alpha, a, 0, b, 0, c);
  call.multiply({0, m}, {n, call.n}, {0, call.k});
  call.multiply({m, call.m}, {0, call.n}, {0, call.k});

  const bool delivered = launched && orvo_ueaa_sync(card) == 0 && c.read(m, n, call.beta, call.c, call.ldc);
  if (!delivered) return call.multiply({0, m}, {0, n}, {0, call.k});
  gemm_call<T> rest = call;
  rest.beta = T(1);  // the read has brought it, also when the card had no depth at all
  if (k < call.k) rest.multiply({0, m}, {0, n}, {k, call.k});
}

#define INSTANTIATE(p, T) template void orvo_blas_gemm_ao_one_pass(int, const gemm_call<T>&);
ORVO_FOR_EACH_PRECISION(INSTANTIATE)

}  // namespace orvo::offload
