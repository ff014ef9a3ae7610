// The tuner's tables for the dense factorizations. The first row that fits a call answers.
#pragma once

#include <cstdint>
#include <limits>
#include <string_view>

#include "core/range.hpp"

namespace orvo::tuner {

/// {{0, 64}, {13000, 128}} answers 64 for sizes below 13000 and 128 from there on.
struct ladder_step {
  // `from` is the smallest size that gets the answer, and the step holds until the next one
  // starts. Steps must be written in ascending order, because `climb` keeps the last that fits:
  // {{0, 8}, {10001, 4}, {14000, 10}} answers 4 from 10001 to 13999.
  int64_t from, answer;  // an answer of 0 ends the ladder
};
using ladder = ladder_step[14];

// The first four values index the name stems in `kind_of`, so a new kind needs a stem at the same
// position. Neither `front` nor `other` has rows in these tables: fronts are worked out in
// `front_answer`, and `other` gets a fixed list in `hybrid_answer`.
enum routine_kind { potrf, front, getrf, geqrf, other };
// The conditions overlap, and a table must use them so that no count is left out: `any_cards`
// alone, `one_card` with `not_one_card`, or `below_two_cards` with `several_cards`. A count of 0
// or `cards_not_counted` meets `not_one_card` and `below_two_cards`, but neither `one_card` nor
// `several_cards`. Rows for just those last two would leave such a call without an answer.
enum card_condition { any_cards, one_card, not_one_card, below_two_cards, several_cards };

// Its negative is a valid int64_t too, one above the smallest, so it can stand for no bound on
// either side.
inline constexpr int64_t unlimited = std::numeric_limits<int64_t>::max();
// The teams share their bounds, so a change to 8 or 12 must be made in each range that uses it, or
// some thread counts would fit no row. With the end left out, as in the loops over a range in
// schedule.cpp, 7 threads are a small team, 8 to 11 a medium one and 12 a large one.
inline constexpr range any_team{-unlimited, unlimited}, small_team{-unlimited, 8}, medium_team{8, 12};
// `not_large_team` joins the small and the medium team, for a table that answers both alike: in
// `host_leads` one GETRF row serves them, while `grains` has a row for each.
inline constexpr range large_team{12, unlimited}, not_large_team{-unlimited, 12};

// A row answers when its kind, precision, cards and threads all fit; only then is the size looked
// up. DGEQRF with n = 40000 on one card passes over the "DC" row of `panel_widths`, which wants
// another count, and gets 128 from the "D" row below it. With `cards_not_counted` the "DC" row
// fits, and the width is 64.
struct tuner_row {
  routine_kind kind;
  // A set of letters, in which the call's one letter is searched. They must be capitals, since
  // `precision_of` yields only S, D, C or Z. Each kind with rows in a table needs all four letters
  // there, spread over its rows as suits.
  std::string_view precisions;
  card_condition cards;
  // Splits only GETRF rows, in the tables for grain, lead, tail and lookahead. The other rows take
  // `any_team`, so there the number of threads changes nothing.
  range threads;
  // The size is n, except that GEQRF goes by the shorter side for lead, tail and block share. The
  // first step must have an answer other than 0, because `climb` starts from it. A ladder has room
  // for 14 steps, and the first GEQRF row of `host_tails` fills them all; one more would not
  // compile.
  ladder by_size;
};

// clang-format off
inline constexpr tuner_row panel_widths[] = {
    {potrf, "SDCZ", any_cards, any_team, {{0, 240}}},
    {getrf, "S", any_cards, any_team, {{0, 64}, {13000, 128}}},
    {getrf, "D", any_cards, any_team, {{0, 64}, {9000, 128}}},
    {getrf, "C", not_one_card, any_team, {{0, 128}}},
    {getrf, "C", one_card, any_team, {{0, 64}, {21000, 128}}},
    {getrf, "Z", below_two_cards, any_team, {{0, 64}, {13000, 128}, {31000, 64}}},
    {getrf, "Z", several_cards, any_team, {{0, 128}}},
    {geqrf, "S", below_two_cards, any_team, {{0, 64}, {25001, 128}}},
    {geqrf, "S", several_cards, any_team, {{0, 64}, {31000, 128}}},
    {geqrf, "DC", not_one_card, any_team, {{0, 64}}},
    {geqrf, "D", one_card, any_team, {{0, 64}, {39001, 128}}},
    {geqrf, "C", one_card, any_team, {{0, 64}, {21001, 128}}},
    {geqrf, "Z", any_cards, any_team, {{0, 64}}},
};

// Counted in panels, so the columns in a grain depend on the panel width too. DGETRF with n =
// 12000, 16 threads and two cards gets 2 panels, which at a width of 128 makes 256 columns. With
// 10 threads the medium team's row answers 3 at every size. A step may serve a single size: SGEQRF
// on several cards gets 4 at 14336 and 8 on both sides of it.
inline constexpr tuner_row grains[] = {
    {potrf, "S", not_one_card, any_team, {{0, 2}, {9501, 6}, {10001, 3}, {17000, 2}}},
    {potrf, "SDCZ", one_card, any_team, {{0, 2}, {12000, 4}, {16000, 6}}},
    {potrf, "DCZ", not_one_card, any_team, {{0, 2}, {9501, 6}, {10500, 2}}},
    {getrf, "SDCZ", any_cards, small_team, {{0, 2}}},
    {getrf, "SDCZ", any_cards, medium_team, {{0, 3}}},
    {getrf, "S", below_two_cards, large_team, {{0, 4}}},
    {getrf, "S", several_cards, large_team, {{0, 8}, {12000, 4}, {15000, 2}, {17000, 4}, {25000, 8}}},
    {getrf, "D", below_two_cards, large_team, {{0, 6}, {15001, 8}, {19001, 4}, {23001, 6}, {25001, 4}, {27001, 6},
        {29001, 4}}},
    {getrf, "D", several_cards, large_team, {{0, 8}, {9001, 6}, {11001, 2}, {13001, 8}, {16001, 4}, {62001, 8},
        {92001, 4}, {102001, 8}, {122001, 4}}},
    {getrf, "C", below_two_cards, large_team, {{0, 4}, {9001, 12}, {11000, 8}, {13000, 16}, {17000, 8}}},
    {getrf, "CZ", several_cards, large_team, {{0, 8}}},
    {getrf, "Z", below_two_cards, large_team, {{0, 8}, {13001, 4}, {19000, 8}}},
    {geqrf, "S", below_two_cards, any_team, {{0, 4}, {9001, 12}, {13001, 16}, {15001, 12}, {17001, 8}, {19001, 24},
        {21001, 8}, {23001, 24}, {25001, 16}, {29001, 8}}},
    {geqrf, "S", several_cards, any_team, {{0, 8}, {14336, 4}, {14337, 8}}},
    {geqrf, "D", below_two_cards, any_team, {{0, 8}, {9001, 12}, {17001, 8}, {23001, 16}, {25001, 12}, {27001, 8}}},
    {geqrf, "D", several_cards, any_team, {{0, 12}, {11001, 4}, {13001, 16}, {15001, 4}, {17001, 16}, {19001, 8},
        {23001, 4}, {25001, 8}}},
    {geqrf, "C", below_two_cards, any_team, {{0, 8}, {9000, 12}, {17000, 8}, {19000, 12}, {21000, 8}, {29000, 12}}},
    {geqrf, "C", several_cards, any_team, {{0, 8}}},
    {geqrf, "Z", any_cards, any_team, {{0, 8}}},
};

// GEQRF climbs by the shorter side here: DGEQRF of 10000 by 30000 on one card gets 50, where n
// alone would give 20. The answers are not cut to the matrix. DGEQRF of order 1000 on two cards
// gets a lead of 50, though at a width of 64 it has only 16 panels.
inline constexpr tuner_row host_leads[] = {
    {potrf, "S", not_one_card, any_team, {{0, 8}, {10001, 4}, {14000, 10}, {15000, 8}, {20000, 10}, {22000, 6},
        {24000, 14}, {39000, 15}}},
    {potrf, "SDCZ", one_card, any_team, {{0, 8}, {6000, 10}, {12000, 12}, {14000, 14}, {22000, 16}, {26000, 24},
        {31000, 16}, {33000, 20}}},
    {potrf, "DCZ", not_one_card, any_team, {{0, 8}, {14000, 4}, {16000, 8}, {20000, 10}, {22000, 6}, {24000, 14},
        {39000, 15}}},
    {getrf, "SDCZ", any_cards, not_large_team, {{0, 5}}},
    {getrf, "S", below_two_cards, large_team, {{0, 40}, {9000, 30}, {15000, 40}, {17000, 20}, {21000, 50}, {23000, 30},
        {25000, 40}, {29000, 10}, {35000, 30}, {62000, 20}}},
    {getrf, "S", several_cards, large_team, {{0, 20}, {9000, 30}, {11000, 10}, {13000, 30}, {15000, 20}, {23000, 30},
        {25000, 60}, {27000, 50}, {31000, 15}, {46000, 30}, {62000, 20}}},
    {getrf, "D", below_two_cards, large_team, {{0, 30}, {9001, 10}, {13001, 40}, {15001, 30}, {17001, 40}, {19001, 50},
        {21001, 30}, {23001, 40}, {25001, 60}, {27001, 50}, {31001, 40}, {33001, 20}}},
    {getrf, "D", several_cards, large_team, {{0, 15}, {9001, 20}, {13000, 30}, {19000, 40}, {35000, 50}, {46000, 30},
        {62000, 20}}},
    {getrf, "C", below_two_cards, large_team, {{0, 20}, {9001, 25}, {11000, 50}, {13000, 30}, {15000, 40}, {17000, 30},
        {21000, 50}, {23000, 60}, {25000, 70}, {29000, 80}}},
    {getrf, "C", several_cards, large_team, {{0, 10}}},
    {getrf, "Z", below_two_cards, large_team, {{0, 30}, {9001, 50}, {13000, 40}, {17000, 50}, {19000, 20}, {21000, 60},
        {23000, 70}, {25000, 40}, {27000, 50}, {29000, 20}}},
    {getrf, "Z", several_cards, large_team, {{0, 15}}},
    {geqrf, "S", below_two_cards, any_team, {{0, 50}, {17000, 70}, {19000, 80}, {21000, 60}, {25000, 20}, {27000, 40},
        {29000, 30}, {31000, 20}, {37000, 40}}},
    {geqrf, "S", several_cards, any_team, {{0, 10}, {10241, 20}, {15000, 40}, {27000, 30}, {29000, 20}, {31000, 30}}},
    {geqrf, "D", below_two_cards, any_team, {{0, 15}, {9000, 50}, {13000, 40}, {17000, 80}, {23000, 90}, {25000, 100},
        {27000, 60}, {29000, 20}, {35000, 40}, {37000, 60}}},
    {geqrf, "D", several_cards, any_team, {{0, 50}, {9001, 40}, {15001, 60}, {17001, 40}, {19001, 30}, {29001, 40},
        {31001, 70}, {33001, 90}, {35001, 70}, {37001, 100}, {39001, 130}}},
    {geqrf, "C", below_two_cards, any_team, {{0, 30}, {9000, 35}, {11000, 50}, {15000, 60}, {21000, 80}, {23000, 70},
        {25000, 50}, {27000, 60}, {29000, 20}}},
    {geqrf, "CZ", several_cards, any_team, {{0, 10}, {10241, 20}, {20481, 30}}},
    {geqrf, "Z", below_two_cards, any_team, {{0, 40}, {9000, 55}, {11000, 60}, {15000, 50}, {17000, 60}, {19000, 80},
        {21000, 50}, {23000, 60}, {25000, 30}, {29000, 40}}},
};

// The steps are independent of those in `host_leads`, even where they nearly meet. ZGEQRF on one
// card has a lead of 55 from 9000 on, but its tail falls from 30 to 10 only at 9001. Moving a
// bound in one table therefore doesn't call for a move in the other.
inline constexpr tuner_row host_tails[] = {
    {potrf, "S", not_one_card, any_team, {{0, 6}, {10000, 10}, {10001, 9}, {12000, 10}, {14000, 12}, {15000, 10},
        {18000, 14}, {24000, 16}, {39000, 15}}},
    {potrf, "SDCZ", one_card, any_team, {{0, 2}, {6000, 10}, {14001, 6}, {15000, 10}, {31000, 8}, {33000, 12},
        {35000, 10}}},
    {potrf, "DCZ", not_one_card, any_team, {{0, 6}, {10000, 10}, {12000, 12}, {14000, 10}, {18000, 14}, {24000, 16},
        {39000, 15}}},
    {getrf, "SDCZ", any_cards, small_team, {{0, 1}}},
    {getrf, "SDCZ", any_cards, medium_team, {{0, 5}}},
    {getrf, "S", below_two_cards, large_team, {{0, 20}, {9000, 40}, {13000, 20}, {21000, 10}, {23000, 20},
        {31000, 10}}},
    {getrf, "S", several_cards, large_team, {{0, 5}, {11000, 30}, {13000, 20}, {25000, 10}}},
    {getrf, "D", below_two_cards, large_team, {{0, 10}, {21000, 20}, {23000, 10}, {29000, 20}, {41000, 10}}},
    {getrf, "D", several_cards, large_team, {{0, 10}, {11000, 20}, {13001, 10}, {102001, 20}}},
    {getrf, "C", below_two_cards, large_team, {{0, 20}, {9000, 15}, {11001, 10}, {13001, 20}, {15001, 10}, {17001, 20},
        {21001, 10}}},
    {getrf, "CZ", several_cards, large_team, {{0, 10}}},
    {getrf, "Z", below_two_cards, large_team, {{0, 20}, {9000, 10}, {19001, 20}, {21001, 10}}},
    {geqrf, "S", below_two_cards, any_team, {{0, 20}, {9000, 30}, {11000, 40}, {13000, 30}, {15000, 40}, {19000, 20},
        {21000, 60}, {23000, 30}, {25000, 10}, {27000, 20}, {29000, 10}, {33000, 20}, {35000, 10}, {37000, 30}}},
    {geqrf, "S", several_cards, any_team, {{0, 10}, {11000, 20}, {13000, 30}, {15000, 20}, {17000, 40}, {19000, 30},
        {31000, 60}}},
    {geqrf, "D", below_two_cards, any_team, {{0, 10}, {9000, 20}, {11000, 25}, {13000, 35}, {15000, 40}, {17000, 30},
        {29000, 20}, {33000, 10}, {35000, 20}, {39000, 30}}},
    {geqrf, "D", several_cards, any_team, {{0, 20}, {9001, 25}, {11001, 30}, {19001, 10}, {35001, 30}}},
    {geqrf, "C", below_two_cards, any_team, {{0, 30}, {17000, 20}, {19000, 40}, {21000, 20}, {23000, 10}, {25000, 30},
        {29000, 10}}},
    {geqrf, "CZ", several_cards, any_team, {{0, 10}, {10241, 20}, {20481, 50}, {30721, 60}}},
    {geqrf, "Z", below_two_cards, any_team, {{0, 30}, {9001, 10}, {13001, 30}, {15001, 10}, {23001, 20}, {25001, 30},
        {27001, 20}, {29001, 10}}},
};

// In percent, so no answer may exceed 100. POTRF on one card gets 60 up to 14000, 100 from 14001
// and 60 again from 25000. No two rows here fit the same call, so their order is free; a row added
// for a special case must stand above the general one that it overlaps.
inline constexpr tuner_row block_shares[] = {
    {potrf, "SDCZ", not_one_card, any_team, {{0, 50}, {39000, 30}}},
    {potrf, "SDCZ", one_card, any_team, {{0, 60}, {14001, 100}, {25000, 60}, {30000, 40}, {32000, 30}, {34000, 40},
        {36000, 30}, {38000, 40}}},
    {getrf, "S", below_two_cards, any_team, {{0, 80}}},
    {getrf, "S", several_cards, any_team, {{0, 80}, {31000, 40}}},
    {getrf, "D", below_two_cards, any_team, {{0, 80}, {27001, 60}, {29001, 40}, {31001, 60}, {33001, 80}}},
    {getrf, "DZ", several_cards, any_team, {{0, 80}}},
    {getrf, "C", any_cards, any_team, {{0, 80}}},
    {getrf, "Z", below_two_cards, any_team, {{0, 80}, {19000, 40}, {21000, 80}}},
    {geqrf, "S", any_cards, any_team, {{0, 80}, {33000, 30}, {35001, 40}, {37001, 30}}},
    {geqrf, "D", below_two_cards, any_team, {{0, 80}, {29000, 40}, {31001, 50}, {33001, 60}, {35001, 50}, {39001, 80}}},
    {geqrf, "D", several_cards, any_team, {{0, 80}, {39000, 70}}},
    {geqrf, "C", any_cards, any_team, {{0, 80}}},
    {geqrf, "Z", below_two_cards, any_team, {{0, 80}, {21000, 40}, {23000, 50}, {25000, 60}, {27000, 70}, {29000, 80}}},
    {geqrf, "Z", several_cards, any_team, {{0, 80}}},
};

// In panels, and looked up by n even for GEQRF: DGEQRF of 5000 by 40000 on one card gets 8, where
// the shorter side would give 4. CGETRF with a large team on one card gets 4 at exactly 14336 and
// 8 elsewhere. This is the last table that a mode can index, so a table for a further mode would
// also have to be added to the list in `dense_answer`.
inline constexpr tuner_row lookaheads[] = {
    {potrf, "SDCZ", not_one_card, any_team, {{0, 2}}},
    {potrf, "SDCZ", one_card, any_team, {{0, 4}, {5000, 2}}},
    {getrf, "SDCZ", any_cards, small_team, {{0, 2}}},
    {getrf, "SDCZ", any_cards, medium_team, {{0, 3}}},
    {getrf, "S", below_two_cards, large_team, {{0, 8}, {11000, 4}, {13001, 2}, {17001, 4}, {21001, 6}, {23001, 8},
        {25001, 4}, {29001, 8}, {31001, 12}, {39001, 16}}},
    {getrf, "S", several_cards, large_team, {{0, 8}, {11000, 2}, {15001, 4}, {25001, 8}}},
    {getrf, "D", below_two_cards, large_team, {{0, 6}, {9000, 4}, {23000, 6}, {29000, 4}, {39000, 2}}},
    {getrf, "D", several_cards, large_team, {{0, 8}, {9000, 6}, {11000, 4}, {13000, 8}, {25000, 4}, {35000, 8},
        {45000, 4}, {70000, 8}, {92000, 4}, {102000, 6}}},
    {getrf, "C", not_one_card, large_team, {{0, 8}}},
    {getrf, "C", one_card, large_team, {{0, 8}, {14336, 4}, {14337, 8}}},
    {getrf, "Z", below_two_cards, large_team, {{0, 4}, {9000, 8}, {13000, 4}, {19000, 6}, {21001, 8}}},
    {getrf, "Z", several_cards, large_team, {{0, 4}, {9000, 8}}},
    {geqrf, "S", below_two_cards, any_team, {{0, 8}, {9000, 4}, {25001, 8}, {29001, 16}}},
    {geqrf, "S", several_cards, any_team, {{0, 2}, {13000, 8}, {17000, 4}, {19000, 8}, {31000, 2}}},
    {geqrf, "D", below_two_cards, any_team, {{0, 4}, {9000, 6}, {17001, 8}, {27001, 12}, {31001, 16}, {33001, 12},
        {35001, 8}}},
    {geqrf, "D", several_cards, any_team, {{0, 2}, {9000, 6}, {13001, 4}, {15001, 8}, {19001, 12}, {23001, 8},
        {27001, 12}}},
    {geqrf, "C", below_two_cards, any_team, {{0, 4}, {11000, 2}, {13001, 4}, {17001, 8}, {19001, 4}, {21001, 8}}},
    {geqrf, "C", several_cards, any_team, {{0, 4}}},
    {geqrf, "Z", below_two_cards, any_team, {{0, 8}}},
    {geqrf, "Z", several_cards, any_team, {{0, 2}}},
};
// clang-format on

}  // namespace orvo::tuner
