// The offload framework: which cards there are, how fast, who has them now, and how a call's work is divided. Unit 0 is
// the host; the cards count from 1. core/offload/runtime.hpp is how work gets to a card.
#pragma once

#include <array>
#include <cstdint>

#include "core/types.hpp"

inline constexpr int orvo_most_cards = 31;
inline constexpr int orvo_host_unit = 0;
inline constexpr double orvo_share_automatic = -1;

/// One number for each unit: a rate, or a share of the work
using orvo_unit_values = std::array<double, orvo_most_cards + 1>;

// --- the cards

ORVO_CORE_API int orvo_aa_fw_get_device_count();
ORVO_CORE_API int orvo_aa_fw_get_device_num_threads(int card);
/// Operations a second on `threads` threads; -1 asks a card for all of its own. 0: the unit can't compute.
ORVO_CORE_API double orvo_aa_fw_get_device_peak_flops(int unit, bool single_precision, int64_t threads);
/// Seconds to move so many bytes to a card or back
ORVO_CORE_API double orvo_aa_fw_get_device_trans_time(double bytes);

// --- one call has the cards at a time: else one caller's wait would answer for another's kernel

/// Offers a call to the cards. 0: it has them until orvo_aa_fw_leave. Declines when there are none or they are taken.
ORVO_CORE_API int orvo_aa_fw_enter();
/// The same, but waits for cards that are taken.
ORVO_CORE_API int orvo_aa_fw_enter_waiting();
ORVO_CORE_API void orvo_aa_fw_leave();
/// Asked after a call was declined or could not be divided: below 0 the host must not compute it either.
ORVO_CORE_API int orvo_serv_zep_get_status();
/// Above 0 when a limit is set on what a call may use of a card
ORVO_CORE_API void orvo_serv_zep_get_resource_limit(double* limit);

// --- dividing the work

/// The share that the user fixed for a unit, or orvo_share_automatic
ORVO_CORE_API double orvo_aa_fw_get_workdivision(int unit);
/// Shares of `work` operations for the host and at most units - 1 cards with a rate above 0. Fixed shares come first;
/// the rest is divided so that all end together, when each card begins `transfer_time` later than the host.
ORVO_CORE_API orvo_unit_values orvo_aa_fw_calc_workdivision(int units, double work, double transfer_time,
                                                            const orvo_unit_values& rates);
/// Keeps the shares of a call for the verbose line.
ORVO_CORE_API void orvo_aa_fw_commit_workdivision(const orvo_unit_values& shares);
/// A unit's share of the last call that was divided; until then the host's is 1.
ORVO_CORE_API double orvo_serv_zep_get_workdivision(int unit);

namespace orvo {

/// The cards for the span of one scope, or false when the call doesn't get them
class card_session {
 public:
  enum when_taken { decline, wait };
  explicit card_session(when_taken choice)
      : entered_((choice == wait ? orvo_aa_fw_enter_waiting() : orvo_aa_fw_enter()) == 0) {}
  ~card_session() {
    if (entered_) orvo_aa_fw_leave();
  }
  card_session(const card_session&) = delete;
  explicit operator bool() const { return entered_; }

 private:
  bool entered_;
};

}  // namespace orvo
