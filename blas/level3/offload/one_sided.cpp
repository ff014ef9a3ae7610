// The region of an offloaded symm, trmm or trsm
#include "blas/level3/offload/one_sided.hpp"

#include "blas/level3/offload/bands.hpp"
#include "core/offload/runtime.hpp"

namespace orvo::offload {

/// Whether each card has room for A and its band, or one tile, of the other operands
template <class T>
static bool fit_cards(const orvo_blas_ao_problem<T>& problem, const bands& all, transfer_mode mode, int64_t tile) {
  // As a double, the order keeps the byte count below from overflowing. For trmm in double
  // precision, order 4096 and a band of 1024 need 8 * 4096 * (4096 + 1024) bytes, which is 160
  // MiB.
  const double order = problem.order();
  const int divided_operands = problem.op == blas_op::symm ? 2 : 1;
  for (int t = 0; t < all.cards; ++t) {
    int64_t free_bytes;
    if (orvo_ueaa_get_device_mem(all.card[t], &free_bytes) != 0) return false;
    const int64_t held = mode == transfer_mode::tiles ? tile : all.band[t].size();
    if (sizeof(T) * order * (order + divided_operands * held) > free_bytes) return false;
  }
  return true;
}

template <class T>
bool share_one_sided(const orvo_blas_ao_problem<T>& problem, const orvo_blas_ao_plan& plan) {
  // Shared by reference with on_card, so it must still hold the attempt whose bands were returned
  // when the card threads start.
  transfer_mode mode = transfer_mode::whole;
  const auto divide = [&](int64_t team) -> std::optional<bands> {
    // Whole bands are tried first. Tiles get their turn when the bands don't suit the team or a
    // card lacks room, and the shares are computed anew because the transfer time depends on the
    // mode.
    for (const transfer_mode attempt : {transfer_mode::whole, transfer_mode::tiles}) {
      mode = attempt;
      const orvo_unit_values shares = orvo_blas_ao_workdiv(problem, plan, mode, team);
      const bands all = bands::cut(shares, problem.right_hand_sides(), plan.tile);
      if (!all.fit(team)) continue;
      if (mode == transfer_mode::whole) orvo_aa_fw_commit_workdivision(shares);
      if (fit_cards(problem, all, mode, plan.tile)) return all;
    }
    // Neither mode works out, so there are no bands to run.
    return {};
  };
  const auto on_card = [&](int card, range band) { orvo_blas_ao_card_worker(card, problem, band, mode, plan.tile); };
  const auto on_host = [&](const bands& all, int64_t team, int64_t t) {
    compute_on_host(problem, all.host_piece(all.host, team, t));
  };
  return run_bands(divide, on_card, on_host);
}

}  // namespace orvo::offload

template <class T>
bool offer_to_cards(const orvo_blas_ao_problem<T>& problem) {
  using namespace orvo::offload;
  // The plan depends on the operation and the order of A alone, not on the number of right-hand
  // sides.
  return with_cards([&] { return share_one_sided(problem, plan_one_sided<T>(problem.op, problem.order())); });
}

#define INSTANTIATE(p, T)                                                                                 \
  template bool orvo::offload::share_one_sided(const orvo_blas_ao_problem<T>&, const orvo_blas_ao_plan&); \
  template bool offer_to_cards(const orvo_blas_ao_problem<T>&);
ORVO_FOR_EACH_PRECISION(INSTANTIATE)
