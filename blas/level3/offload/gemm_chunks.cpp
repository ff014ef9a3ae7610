// A band in chunks of columns: A stays on the card as it is stored, B and C pass through two slots each.
#include "blas/level3/offload/gemm.hpp"

namespace orvo::offload {

/// Returns how many columns of C are final.
template <class T>
static int64_t multiply_chunks(int card, int64_t width, const gemm_call<T>& call) {
  const bool plain = upper(call.transa) == 'N';
  const int64_t a_rows = plain ? call.m : call.k, a_cols = plain ? call.k : call.m;
  const pinned_operands pinned(card, call);
  const card_matrix<T> a(card, a_rows, a_cols);
  if (!a || !a.write('N', a_rows, a_cols, call.a, call.lda)) return 0;
  const two_slots<T> b(card, call.k, width), c(card, call.m, width);
  if (!b || !c) return 0;

  const auto send = [&](int64_t t) { return b[t].write('N', call.k, width, call.b_at(0, t * width), call.ldb); };
  const auto launch = [&](int64_t t) {
    return launch_gemm(card, call.transa, call.m, width, call.k, call.alpha, a, 0, b[t], 0, c[t]);
  };
  const auto fetch = [&](int64_t t) {
    return c[t].read(call.m, width, call.beta, call.c + t * width * call.ldc, call.ldc);
  };
  return width * run_pipeline(card, call.n / width, send, launch, fetch);
}

template <class T>
void orvo_blas_gemm_ao_col_chunks(int card, int64_t nb, const gemm_call<T>& call) {
  const int64_t done = multiply_chunks(card, chunk_width(call.n, nb), call);
  multiply_on_host(call.block({0, call.m}, {done, call.n}, {0, call.k}));
}

#define INSTANTIATE(p, T) template void orvo_blas_gemm_ao_col_chunks(int, int64_t, const gemm_call<T>&);
ORVO_FOR_EACH_PRECISION(INSTANTIATE)

}  // namespace orvo::offload
