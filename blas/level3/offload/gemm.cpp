// The region of an offloaded general product, and the thread that drives a card in it
#include "blas/level3/offload/gemm.hpp"

#include "blas/level3/gemm/gemm.hpp"
#include "blas/level3/offload/bands.hpp"
#include "blas/level3/offload/offer.hpp"

namespace orvo::offload {

// The fallback of the strategies: a block that a card can't take or finish goes to the host entry
// with its own beta.
template <class T>
void multiply_on_host(const gemm_call<T>& p) {
  orvo_blas_gemm_host(p.transa, p.transb, p.m, p.n, p.k, p.alpha, p.a, p.lda, p.b, p.ldb, p.beta, p.c, p.ldc);
}

/// A card's band, by the strategy of the plan. Each sub-band tries the card afresh.
template <class T>
static void orvo_blas_gemm_ao_card_worker(int card, const orvo_blas_ao_gemm_plan& plan, const gemm_call<T>& band) {
  const range rows{0, band.m}, columns{0, band.n}, depth{0, band.k};
  // Bands are cut in whole blocks of nb, so only one clipped at the last column can be narrower.
  // Its thread computes it without the card.
  if (band.n < plan.nb) return band.multiply(rows, columns, depth);
  int64_t free_bytes;
  if (orvo_ueaa_get_device_mem(card, &free_bytes) != 0) return multiply_on_host(band);

  const bool by_rows = plan.strategy == gemm_strategy::row_panels;
  if (by_rows || plan.strategy == gemm_strategy::column_panels) {
    const range all = by_rows ? rows : columns;
    const int64_t size = sub_band_size<T>(plan, all.size(), free_bytes);
    // The free memory can't hold two slots each for C and the passing operand plus a panel worth
    // sending.
    if (size == 0) return multiply_on_host(band);
    in_blocks(all, size, [&](range some) {
      orvo_blas_gemm_ao_panels(card, plan, by_rows ? band.block(some, columns, depth) : band.block(rows, some, depth));
    });
  } else if (plan.strategy == gemm_strategy::column_chunks && band.n >= 2 * plan.nb && upper(band.transb) == 'N') {
    // The chunks send B as it is stored, hence transb N. With nb 360, a band of 720 columns comes
    // here and one of 719 goes in one pass.
    orvo_blas_gemm_ao_col_chunks(card, plan.nb, band);
  } else {
    orvo_blas_gemm_ao_one_pass(card, band);
  }
}

// The bands are disjoint columns of C, so each is a product of its own that applies beta once, and
// the threads need no lock.
template <class T>
bool share_gemm(const gemm_call<T>& call, const orvo_blas_ao_gemm_plan& plan) {
  const range rows{0, call.m}, depth{0, call.k};
  const auto divide = [&](int64_t team) -> std::optional<bands> {
    const orvo_unit_values shares = divide_gemm<T>(plan, call.m, call.n, call.k, team);
    // The framework hears of the shares even when the region then declines.
    orvo_aa_fw_commit_workdivision(shares);
    // Written as a negation so that a share that is not a number declines too. C is still
    // untouched at this point.
    if (!(shares[orvo_host_unit] < 1)) return {};
    // 10000 columns by 360, one card with 0.6: 6000 rounds up to 6120, and the host keeps
    // 6120-10000.
    return bands::cut(shares, call.n, plan.nb);
  };
  const auto on_card = [&](int card, range band) {
    orvo_blas_gemm_ao_card_worker(card, plan, call.block(rows, band, depth));
  };
  // The host's threads divide the longer side of what the cards leave.
  const auto on_host = [&](const bands& all, int64_t team, int64_t t) {
    if (call.m >= all.host.size())
      call.multiply(all.host_piece(rows, team, t), all.host, depth);
    else
      call.multiply(rows, all.host_piece(all.host, team, t), depth);
  };
  return run_bands(divide, on_card, on_host);
}

}  // namespace orvo::offload

// On false the caller must compute the whole product, as no band has been started.
template <class T>
bool offer_to_cards(const gemm_call<T>& call) {
  using namespace orvo::offload;
  // The plan is made inside the lambda, so only once this call has the cards.
  return with_cards([&] { return share_gemm(call, plan_gemm<T>(call.transa, call.transb, call.m, call.n)); });
}

// The bodies are in this file, so the strategies in the other files link against these instances.
#define INSTANTIATE(p, T)                                                                      \
  template void orvo::offload::multiply_on_host(const gemm_call<T>&);                          \
  template bool orvo::offload::share_gemm(const gemm_call<T>&, const orvo_blas_ao_gemm_plan&); \
  template bool offer_to_cards(const gemm_call<T>&);
ORVO_FOR_EACH_PRECISION(INSTANTIATE)
