// symm, trmm and trsm on host and cards. Every card gets all of A and a band of the right-hand sides.
#pragma once

#include "blas/level3/offload/offer.hpp"
#include "core/offload/framework.hpp"

namespace orvo::offload {

enum class transfer_mode {
  whole,  // a card's band goes there at once
  tiles   // it passes through two slots, because the card has no room for all of it
};

struct orvo_blas_ao_plan {
  int64_t tile;                       // right-hand sides: a card's band is whole tiles
  int64_t framework_order;            // from this order of A on, the framework divides the work
  double host_weight, device_weight;  // of the peak rates, for the framework
  double short_time;                  // seconds: our own estimate leaves the cards out when they can't save more
};

template <class T>
orvo_blas_ao_plan plan_one_sided(blas_op op, int64_t order);

/// The shares of the right-hand sides for host and cards, when the region has `team` threads
template <class T>
orvo_unit_values orvo_blas_ao_workdiv(const orvo_blas_ao_problem<T>& problem, const orvo_blas_ao_plan& plan,
                                      transfer_mode mode, int64_t team);

/// The whole operation, for a caller that has the cards. False, with nothing done, when it can't be divided.
template <class T>
bool share_one_sided(const orvo_blas_ao_problem<T>& problem, const orvo_blas_ao_plan& plan);

/// Some right-hand sides, by the sequential kernel
template <class T>
void compute_on_host(const orvo_blas_ao_problem<T>& problem, range some);

/// Sends a band through the card, at once or in tiles. The host computes a last tile that is not whole, and whatever
/// does not come back.
template <class T>
void orvo_blas_ao_card_worker(int card, const orvo_blas_ao_problem<T>& problem, range band, transfer_mode mode,
                              int64_t tile);

}  // namespace orvo::offload
