/*
 * Hands the cards to one call at a time and works out how that call's operations are split between
 * host and cards. Entering sets one shared flag; leaving clears it and wakes the waiters, so each
 * successful enter needs one leave. The split rests on the caller's figures and the user's
 * settings and changes no state. Committing it is a separate step, after which the shares can be
 * read back.
 */
#include "core/offload/framework.hpp"

#include <algorithm>
#include <atomic>

#include "core/offload/settings.hpp"

using orvo::offload::settings;

namespace {

constexpr double double_rate = 49.6e9;  // operations a second on one thread
constexpr double transfer_rate = 5e9;   // bytes a second

std::atomic<bool> taken{false};
std::atomic<double> committed[orvo_most_cards + 1] = {1};

}  // namespace

int orvo_aa_fw_get_device_count() { return settings().count; }

int orvo_aa_fw_get_device_num_threads(int) { return 1; }

double orvo_aa_fw_get_device_peak_flops(int unit, bool single_precision, int64_t threads) {
  const double thread_rate = single_precision ? 2 * double_rate : double_rate;
  if (unit == orvo_host_unit) return thread_rate * std::max<int64_t>(threads, 0);
  if (threads < 0) threads = orvo_aa_fw_get_device_num_threads(unit);
  return thread_rate * threads;
}

double orvo_aa_fw_get_device_trans_time(double bytes) { return bytes / transfer_rate; }

int orvo_aa_fw_enter() {
  orvo_offload_counted.offers.fetch_add(1, std::memory_order_relaxed);
  if (settings().count == 0) return -1;
  // exchange returns the old value, so just the caller that turned false into true gets 0. Acquire
  // pairs with the release in orvo_aa_fw_leave.
  return taken.exchange(true, std::memory_order_acquire) ? -1 : 0;
}

int orvo_aa_fw_enter_waiting() {
  if (settings().count == 0) return -1;
  while (taken.exchange(true, std::memory_order_acquire)) taken.wait(true, std::memory_order_relaxed);
  return 0;
}

void orvo_aa_fw_leave() {
  taken.store(false, std::memory_order_release);
  taken.notify_all();
}

int orvo_serv_zep_get_status() { return orvo_offload_seam.status; }

void orvo_serv_zep_get_resource_limit(double* limit) { *limit = orvo_offload_seam.resource_limit; }

double orvo_aa_fw_get_workdivision(int unit) {
  return unit == orvo_host_unit ? orvo_share_automatic : settings().card[unit].share;
}

orvo_unit_values orvo_aa_fw_calc_workdivision(int units, double work, double transfer_time,
                                              const orvo_unit_values& rates) {
  const int cards = settings().count;
  orvo_unit_values shares{}, automatic_rates{};
  double rest = 1, card_rate = 0;
  for (int card = 1, used = 0; card <= cards && used < units - 1; ++card) {
    const double fixed = orvo_aa_fw_get_workdivision(card);
    // A card skipped here doesn't use up one of the units - 1 places. The negated test also skips
    // a rate that is NaN.
    if (!(rates[card] > 0) || fixed == 0) continue;
    ++used;
    if (fixed == orvo_share_automatic) {
      automatic_rates[card] = rates[card];
      card_rate += rates[card];
    } else {
      shares[card] = fixed;
      rest -= fixed;
    }
  }
  if (card_rate > 0 && rest > 0) {
    // All end at the time t with   r_host t + sum of r_card (t - transfer_time) = the work that is left.
    const double end = (rest * work + transfer_time * card_rate) / (rates[orvo_host_unit] + card_rate);
    // With work 100, both rates 10 and a transfer time of 2, end is (100 + 20) / 20 = 6: the card
    // computes for 4 and gets 0.4, the host keeps 0.6. If the transfer outlasts end, the cards get
    // nothing of the rest.
    const double computing = std::max(0.0, end - transfer_time);
    for (int card = 1; card <= cards; ++card) shares[card] += computing * automatic_rates[card] / work;
    rest -= computing * card_rate / work;
  }
  // Where fixed shares add up to more than 1, the host's stops at 0.
  shares[orvo_host_unit] = std::max(rest, 0.0);
  return shares;
}

void orvo_aa_fw_commit_workdivision(const orvo_unit_values& shares) {
  for (size_t unit = 0; unit < shares.size(); ++unit) committed[unit].store(shares[unit], std::memory_order_relaxed);
}

double orvo_serv_zep_get_workdivision(int unit) { return committed[unit].load(std::memory_order_relaxed); }
