/*
 * Decides how many software cards there are, and the memory and share of each. A test seam with a
 * count of 0 or more wins and is looked at on each call; otherwise the environment's answers, made
 * once, are used. Text that doesn't parse leaves the defaults in place.
 */
#include "core/offload/settings.hpp"

#include <algorithm>
#include <charconv>
#include <optional>
#include <string_view>

#include "core/serv/made_once.hpp"
#include "core/serv/services.hpp"

orvo_offload_answers orvo_offload_seam;
orvo_offload_counts orvo_offload_counted;

namespace orvo::offload {
namespace {

constexpr int value_size = 1024;

/// Empty unless the whole text is one number from `least` to `most`
template <class Number>
std::optional<Number> parse(std::string_view text, Number least, Number most) {
  Number number;
  const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), number);
  if (error != std::errc{} || end != text.data() + text.size()) return {};
  // Written as a negation so that NaN, which from_chars accepts for a double, is refused too.
  if (!(number >= least && number <= most)) return {};
  return number;
}

std::optional<int64_t> read_count(const char* variable, int64_t least, int64_t most) {
  char value[value_size];
  orvo_serv_getenv(variable, value, value_size);
  return parse(value, least, most);
}

/// "0.25,0.25": one share for each card, at most 1 in all
void read_shares(orvo_offload_answers& found) {
  char value[value_size];
  if (orvo_serv_getenv("ORVO_CARD_SHARES", value, value_size) == 0) return;
  std::string_view text = value;
  if (std::count(text.begin(), text.end(), ',') != found.cards - 1) return;
  // Works on a copy, so one bad share or too large a total leaves all cards' shares as they were.
  auto cards = found.card;
  double total = 0;
  for (int card = 1; card <= found.cards; ++card) {
    const std::string_view word = text.substr(0, text.find(','));
    const std::optional<double> share = parse(word, 0.0, 1.0);
    if (!share) return;
    cards[card].share = *share;
    total += *share;
    // Drops the word and its comma, if there is one: "0.25,0.5" loses 5 characters, then the 3
    // that are left.
    text.remove_prefix(std::min(text.size(), word.size() + 1));
  }
  constexpr double rounding = 1e-12;
  if (total <= 1 + rounding) found.card = cards;
}

orvo_offload_answers read_environment() {
  orvo_offload_answers found;
  found.cards = static_cast<int>(read_count("ORVO_SOFT_CARDS", 0, orvo_most_cards).value_or(0));
  // The upper bound keeps the shift to bytes below from overflowing.
  if (const auto mib = read_count("ORVO_SOFT_CARD_MIB", 1, INT64_MAX >> 20))
    for (orvo_card_answers& card : found.card) card.memory = *mib << 20;
  read_shares(found);
  return found;
}

}  // namespace

card_settings settings() {
  if (orvo_offload_seam.cards >= 0) return {orvo_offload_seam.cards, orvo_offload_seam.card};
  const orvo_offload_answers environment = made_once<read_environment>();
  return {environment.cards, environment.card};
}

}  // namespace orvo::offload
