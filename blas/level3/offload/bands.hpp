// What the offloaded operations share: the bands of the cards, the region that computes them, and the taking of the
// cards for one call.
#pragma once

#include <optional>

#include "core/offload/framework.hpp"
#include "core/range.hpp"
#include "orvo/serv.h"
#include "services/split.hpp"
#include "services/team.hpp"

namespace orvo::offload {

/// The rows or columns of a result, divided between cards and host. Thread t < cards drives card[t].
struct bands {
  int cards = 0;
  std::array<int, orvo_most_cards> card{};
  std::array<range, orvo_most_cards> band{};
  range host{0, 0};

  /// Each card with a share gets whole granules, as long as there are any:
  ///   1000 by 256, one card with 0.3 -> card 0-512, host 512-1000
  static constexpr bands cut(const orvo_unit_values& shares, int64_t extent, int64_t granule) {
    bands all;
    int64_t first = 0;
    for (int card = 1; card <= orvo_most_cards; ++card) {
      if (shares[card] == 0) continue;
      const int64_t last = std::min(extent, first + round_up(static_cast<int64_t>(shares[card] * extent), granule));
      all.card[all.cards] = card;
      all.band[all.cards] = {first, last};
      ++all.cards;
      first = last;
    }
    all.host = {first, extent};
    return all;
  }

  /// Whether every card and whatever they leave have a thread
  constexpr bool fit(int64_t team) const { return cards < team || (cards == team && host.empty()); }

  /// What thread t >= cards takes of `some`, in fours:   512-1000, threads 1 to 3 -> 164 164 160
  constexpr range host_piece(range some, int64_t team, int64_t t) const {
    const range piece = split_ceil(some.size(), team - cards, t - cards, 4);
    return piece.moved_by(some.first);
  }
};

/// One region on the BLAS budget. Thread 0 calls divide(team), which may decline; then each thread calls
/// on_card(card, band) or on_host(all, team, t). Returns whether the work was done.
template <class Divide, class OnCard, class OnHost>
bool run_bands(Divide&& divide, OnCard&& on_card, OnHost&& on_host) {
  std::optional<bands> all;
  run_team(thread_budget(ORVO_DOMAIN_BLAS), [&](int64_t t, int64_t team) {
    if (t == 0) all = divide(team);
    team_barrier(team);
    if (!all) return;
    if (t >= all->cards) return on_host(*all, team, t);
    if (!all->band[t].empty()) on_card(all->card[t], all->band[t]);
  });
  return all.has_value();
}

/// Calls share(), which tells whether it did the work, while this call has the cards. False when the host driver is
/// to compute instead.
template <class Share>
bool with_cards(Share&& share) {
  if (const card_session cards(card_session::decline); cards && share()) return true;
  return orvo_serv_zep_get_status() < 0;
}

}  // namespace orvo::offload
