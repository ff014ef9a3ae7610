// Protocol 2 of the packed fronts, as the entry of protocol 1 calls it.
#pragma once

#include "core/offload/resident_front.hpp"

namespace orvo {

/// How both protocols tell a failure in the course of the elimination from one in their set-up:   -106 -> -1060
constexpr int64_t failure_while_running(int64_t status) { return 10 * status; }

inline constexpr int64_t flag_bytes = sizeof(int64_t);

/// Where the areas of the card's buffer begin, in bytes. The panels come first.
struct card_areas {
  int64_t progress, arrival, work, size;
};

/// The buffer has padded_order() rows. With n it is what a card must have at least to be tried.
template <class T>
constexpr card_areas areas_of(const resident_front& front, int64_t rows) {
  constexpr int64_t element = sizeof(T), grain = 16;
  const int64_t nb = front.nb;
  const int64_t panels = element * round_up(front.offset(front.panels(), rows), grain);
  const int64_t flags = flag_bytes * round_up(front.panels(), grain);
  // What any kernel of this protocol may count on; ours takes two squares of order nb.
  const int64_t work_elements = round_up(nb + 1, grain) + 2 * nb * round_up(rows, nb) + 31 * nb * round_up(nb, 256);
  const int64_t work = flag_bytes * round_up(front.n, grain) + element * work_elements;
  return {panels, panels + flags, panels + 2 * flags, panels + 2 * flags + work};
}

}  // namespace orvo

/// Eliminates the first ncolm columns with the whole front on one card, in panels of nb columns; 0 < ncolm <= n and
/// 1 < nb < n. The caller holds the card_session. Returns a status of orvo/offload.h.
template <class T>
int64_t orvo_lapack_ao_spffrt_v2(orvo::front_form form, int card, T* ap, int64_t n, int64_t ncolm, int64_t nb);
