/*
 * Answers sizing questions from a routine's name, the matrix size, the threads and the cards.
 * `hybrid_answer` settles the cases that need no table, turns the name into a kind and a
 * precision, and passes packed fronts to `front_answer` and the dense routines to `dense_answer`.
 * Both read sizes off ladders with `climb`, and fronts also scale the host's panels by its speed.
 * `tune_hybrid` gathers the answers for one call.
 */
#include "lapack/offload/services/tuner.hpp"

#include <span>

#include "core/offload/framework.hpp"
#include "lapack/offload/services/tuner_tables.hpp"

using namespace orvo;
using namespace orvo::tuner;

namespace {

struct question {
  routine_kind kind;
  char precision;
  int64_t m, n, threads, cards;
};

char precision_of(std::string_view name) {
  const char letter = name.empty() ? 'Z' : upper(name[0]);
  return letter == 'S' || letter == 'D' || letter == 'C' ? letter : 'Z';
}

// Skips the precision letter and compares the next five, so "ZSPFFRT2" is a front whatever follows
// the stem. `stems` is indexed by kind and must keep the order of `routine_kind`.
routine_kind kind_of(std::string_view name) {
  constexpr std::string_view stems[] = {"POTRF", "SPFFR", "GETRF", "GEQRF"};
  constexpr size_t length = 5;
  if (name.size() <= length) return other;
  for (const routine_kind kind : {potrf, front, getrf, geqrf})
    if (std::ranges::equal(name.substr(1, length), stems[kind], {}, upper)) return kind;
  return other;
}

// The last step that fits wins, so steps must ascend. Steps that a ladder leaves out are {0, 0}
// and fit every size from 0 up; without the test for 0 they would wipe out the answer.
int64_t climb(const ladder& steps, int64_t size) {
  int64_t answer = steps[0].answer;
  for (const ladder_step& step : steps)
    if (step.answer != 0 && size >= step.from) answer = step.answer;
  return answer;
}

bool holds(card_condition condition, int64_t cards) {
  switch (condition) {
    case one_card: return cards == 1;
    case not_one_card: return cards != 1;
    case below_two_cards: return cards < 2;
    case several_cards: return cards >= 2;
    default: return true;
  }
}

int64_t dense_answer(int64_t mode, const question& q) {
  // In the order of modes 1 to 6, because `mode - 1` is the index.
  constexpr std::span<const tuner_row> tables[] = {panel_widths, grains,       host_leads,
                                                   host_tails,   block_shares, lookaheads};
  // These three go by the shorter side for a QR: 5000 by 20000 climbs with 5000 here, but with
  // 20000 for width, grain and lookahead.
  const bool by_order = q.kind == geqrf && mode >= hybrid_mode::host_lead && mode <= hybrid_mode::block_share;
  const auto row = std::ranges::find_if(tables[mode - 1], [&](const tuner_row& r) {
    return r.kind == q.kind && r.precisions.find(q.precision) != r.precisions.npos && holds(r.cards, q.cards) &&
           r.threads.holds(q.threads);
  });
  return climb(row->by_size, by_order ? std::min(q.m, q.n) : q.n);  // the rows of a table cover every case
}

// --- packed fronts: m is the order, n the number of columns to eliminate

constexpr int64_t few_threads = 3;  // below this

// Few threads are settled first, but not for all: Z with two threads and order 20000 goes on to
// the ladders below.
int64_t front_lead(const question& q) {
  const bool z = q.precision == 'Z';
  if (q.threads < few_threads && (q.precision == 'D' || q.m < 19000)) return 4;
  if (q.cards != 1) return climb({{0, 8}, {20000, z || q.n >= 9126 ? 12 : 8}, {36000, q.n < 9216 ? 12 : 20}}, q.m);
  const bool narrow = q.n < 6144;
  if (q.m < 22000) return climb({{0, 8}, {7000, 12}, {18000, narrow ? 16 : 20}}, q.m);
  if (z) return climb({{0, 12}, {23000, 14}}, q.m);
  // Reached only from order 22000 up, so the first step serves 22000 to 29999.
  return climb({{0, narrow ? 20 : 24}, {30000, 28}, {32000, 16}, {34000, 24}, {36000, 12}, {38000, 16}}, q.m);
}

int64_t front_tail(const question& q) {
  if (q.threads < few_threads) return 1;
  if (q.cards != 1) return climb({{0, 4}, {36000, q.n < 9216 ? 16 : 8}}, q.m);
  const bool narrow = q.n < 6144;
  if (q.m < 22000) return climb({{0, 4}, {8000, narrow ? 8 : 2}}, q.m);
  if (q.precision == 'Z') return climb({{0, 4}, {23000, 3}, {29000, 2}}, q.m);
  return climb({{0, narrow ? 12 : 4}, {30000, 4}, {32000, 2}, {34000, 4}, {36000, 2}}, q.m);
}

int64_t front_block_share(const question& q) {
  const bool z = q.precision == 'Z';
  if (q.threads < few_threads && q.m < 23000) return 80;
  if (q.cards != 1) return climb({{0, z ? 25 : 50}, {39000, z ? 50 : 30}}, q.m);
  if (z) return climb({{0, 25}, {22000, 30}, {23000, 25}, {25000, 28}, {27000, 32}, {29000, 34}}, q.m);
  return climb({{0, 40}, {36000, 20}}, q.m);
}

int64_t front_answer(int64_t mode, const question& q) {
  // The host's panels are told for a host of this many operations a second; a faster one keeps more.
  constexpr double reference_rate = 3.968e11;
  const bool single = q.precision == 'S' || q.precision == 'C';
  const double rate = orvo_aa_fw_get_device_peak_flops(orvo_host_unit, single, q.threads) / reference_rate;
  // Truncates, then applies the floor: a lead of 12 becomes 6 at half the reference rate, and 4
  // rather than 3 at a quarter.
  const auto scaled = [&](int64_t panels, int64_t least) {
    return std::max(least, static_cast<int64_t>(panels * rate));
  };
  const int64_t one_or_two = q.threads < few_threads ? 1 : 2;
  switch (mode) {
    case hybrid_mode::panel_width: return 240;
    case hybrid_mode::grain: return one_or_two;
    case hybrid_mode::host_lead: return scaled(front_lead(q), 4);
    case hybrid_mode::host_tail: return scaled(front_tail(q), 1);
    case hybrid_mode::block_share: return front_block_share(q);
    default: return scaled(one_or_two, 1);
  }
}

}  // namespace

int64_t orvo::hybrid_answer(int64_t mode, std::string_view name, int64_t m, int64_t n, int64_t threads, int64_t cards) {
  constexpr int64_t for_any_other[] = {128, 8, 16, 10, 50, 2};
  if (mode < hybrid_mode::panel_width || mode > hybrid_mode::memory_share) return -1;
  // Answered before the lookups, which have entries for modes 1 to 6 only.
  if (mode == hybrid_mode::memory_share) return 100;
  const question q{kind_of(name), precision_of(name), m, n, threads, cards};
  if (q.kind == other) return for_any_other[mode - 1];
  return q.kind == front ? front_answer(mode, q) : dense_answer(mode, q);
}

hybrid_tuning orvo::tune_hybrid(std::string_view name, int64_t m, int64_t n, int64_t threads, int64_t cards) {
  const auto ask = [&](int64_t mode) { return hybrid_answer(mode, name, m, n, threads, cards); };
  // Leaves the count out, to agree with a width asked before the cards were counted. ZGETRF of
  // order 40000 on four cards gets 64 here, where a count of 4 would give 128.
  return {.nb = hybrid_answer(hybrid_mode::panel_width, name, m, n, threads, cards_not_counted),
          .grain = ask(hybrid_mode::grain),
          .lead = ask(hybrid_mode::host_lead),
          .tail = ask(hybrid_mode::host_tail),
          .block_share = ask(hybrid_mode::block_share),
          .lookahead = ask(hybrid_mode::lookahead),
          .memory_share = ask(hybrid_mode::memory_share)};
}
