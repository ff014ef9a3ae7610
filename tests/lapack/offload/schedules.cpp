// The tuner, the work division and the two schedules, without matrices.
#include <gtest/gtest.h>

#include <random>
#include <vector>

#include "lapack/offload/services/column_schedule.hpp"
#include "lapack/offload/services/tile_schedule.hpp"
#include "orvo/offload.h"
#include "tests/support/cards.hpp"

using namespace orvo;
using namespace orvo::test;
using card = hybrid_card;
using task = hybrid_task;

// Several rows sit in pairs on either side of a threshold: mode 1 for SGETRF gives 64 at n = 12999
// and 128 at 13000. Modes 0 and 8 lie outside the range and give -1, and names in lower case are
// accepted.
TEST(Tuner, WorkedNumbers) {
  const struct {
    int64_t mode;
    const char* name;
    int64_t m, n, threads, cards, answer;
  } cases[] = {
      {0, "DGETRF", 100, 100, 8, 1, -1},
      {8, "DGETRF", 100, 100, 8, 1, -1},
      {1, "SGETRF", 1, 12999, 8, -1, 64},
      {1, "sgetrf", 1, 13000, 8, -1, 128},
      {1, "ZGETRF", 1, 30999, 8, -1, 128},
      {1, "ZGETRF", 1, 31000, 8, -1, 64},
      {1, "CGETRF", 1, 100, 8, -1, 128},
      {1, "CGETRF", 1, 100, 8, 1, 64},
      {2, "SGEQRF", 1, 14335, 8, 2, 8},
      {2, "SGEQRF", 1, 14336, 8, 2, 4},
      {2, "SGEQRF", 1, 14337, 8, 2, 8},
      {3, "DGEQRF", 8999, 20000, 8, 1, 15},
      {4, "DGETRF", 1, 100, 7, 1, 1},
      {4, "DGETRF", 1, 100, 8, 1, 5},
      {4, "DGETRF", 1, 100, 12, 1, 10},
      {3, "DSYRDB", 1, 1, 1, 1, 16},
      {7, "", 1, 1, 1, 1, 100},
      {1, "ZSPFFRTX", 500, 100, 8, -1, 240},
      {3, "DSPFFRT2", 25000, 10000, 8, 2, 12},
      {3, "DSPFFRT2", 25000, 10000, 20, 2, 30},
      {3, "SSPFFRT2", 25000, 10000, 8, 2, 24},
      {3, "DSPFFRT2", 25000, 10000, 1, 2, 4},
      {5, "ZSPFFRT2", 25000, 100, 8, 1, 28},
      {6, "DSPFFRT2", 500, 100, 2, 1, 1},
  };
  for (const auto& c : cases)
    EXPECT_EQ(hybrid_answer(c.mode, c.name, c.m, c.n, c.threads, c.cards), c.answer)
        << c.name << " mode " << c.mode << ", n " << c.n;
}

TEST(Tuner, EveryQuestionHasAnAnswer) {
  for (const std::string precision : {"S", "D", "C", "Z"})
    for (const char* stem : {"POTRF", "GETRF", "GEQRF", "SPFFRT2"})
      for (int64_t mode = 1; mode <= 7; ++mode)
        for (const int64_t threads : {1, 8, 12})
          for (const int64_t cards : {-1, 1, 2})
            EXPECT_GT(hybrid_answer(mode, precision + stem, 50000, 50000, threads, cards), 0);
}

namespace {

// The capacity counts panels. The peak weighs a card against the others: with 1 and 2.5 the blocks
// below are 2 and 4 panels wide.
struct card_kind {
  int64_t capacity;
  double peak = 1;
};

// Ids count from 1 in the order of the list. The capacities must be in place before the division's
// commit(), which lays out the blocks by them.
int64_t commit(hybrid_division& division, int64_t panels, const hybrid_tuning& tuning,
               const std::vector<card_kind>& cards) {
  for (int id = 1; const card_kind& kind : cards) division.add_card(id++, kind.peak).capacity = kind.capacity;
  return division.commit(panels, tuning);
}

/// Each card's blocks from its current one on, as first+count
std::string blocks_of(hybrid_division& division) {
  std::string text;
  for (const card& each : division.cards()) {
    for (int64_t i = each.cursor; i < each.blocks; ++i)
      text += std::to_string(each.block_first[i]) + "+" + std::to_string(each.block_count[i]) + " ";
    text += each.state == card::phase::retired ? "retired|" : "|";
  }
  return text;
}

// With lead 4 and tail 2 the cards can get panels 5 to n - 3: for 20 panels that is 5 to 17, for 8
// only panel 5, and for 7 none.
constexpr hybrid_tuning tuning{
    .nb = 8, .grain = 2, .lead = 4, .tail = 2, .block_share = 50, .lookahead = 2, .memory_share = 100};

}  // namespace

// Where the cards can hold all panels together, everything is dealt at once: 13 panels go as 3 and
// 10 to capacities of 3 and 11. Capacities of 8 and 4 fall one short, so each card gets just one
// block.
TEST(Workdiv, FirstDivision) {
  const struct {
    int64_t panels;
    std::vector<card_kind> cards;
    const char* blocks;
  } cases[] = {
      {7, {{9}}, nullptr},        // no panel between lead and tail
      {20, {{9}, {1}}, nullptr},  // a card without room
      {8, {{9}, {9}}, "5+1 |retired|"},
      {20, {{21}, {21, 2.5}}, "5+2 11+2 17+1 |7+4 13+4 |"},
      {20, {{3}, {11}}, "5+2 9+1 |7+2 10+2 12+2 14+2 16+2 |"},
      {20, {{8}, {4}}, "5+2 |7+2 |"},  // 14 - 12 panels for the first
      {30, {{8}, {5}}, "5+4 |9+2 |"},
  };
  for (const auto& c : cases) {
    hybrid_division division;
    ASSERT_EQ(commit(division, c.panels, tuning, c.cards), c.blocks ? 0 : hybrid_undivided);
    if (!c.blocks) continue;
    EXPECT_EQ(blocks_of(division), c.blocks);
  }
}

// After the first return 17 panels are left, too many to hold, so card 1 only gets its next block,
// 11+4. After the second, panels 15 to 27 are dealt at once: 3 + 2 to the second card and four
// times 2 to the first, which fills their capacities of 5 and 8.
TEST(Workdiv, FromBlocksToDealing) {
  hybrid_division division;
  ASSERT_EQ(commit(division, 30, tuning, {{8}, {5}}), 0);
  division.take_back(division.cards()[0]);
  EXPECT_EQ(blocks_of(division), "11+4 |9+2 |");
  EXPECT_FALSE(division.interleaved());
  // 13 panels are left and fit. The second card's chunk is (11 + 1) 4 / 15.
  division.take_back(division.cards()[1]);
  EXPECT_EQ(blocks_of(division), "11+4 20+2 22+2 24+2 26+2 |15+3 18+2 |");
  EXPECT_TRUE(division.interleaved());
}

// A card keeps its id when another is left out: card 2 stands at index 0 here, so an id must not
// be used as an index into cards().
TEST(Workdiv, AShareOfZeroExcludesACard) {
  with_cards cards(2);
  orvo_offload_seam.card[1].share = 0;
  hybrid_division one, none;
  ASSERT_EQ(one.init(false), 0);
  ASSERT_EQ(one.cards().size(), 1u);
  EXPECT_EQ(one.cards()[0].id, 2);
  orvo_offload_seam.card[2].share = 0;
  EXPECT_EQ(none.init(false), ORVO_AO_NO_CARD);
}

namespace {

/// Threads and cards that end their work in random order, and a record of their own of what has been applied where.
/// In the column form a panel is its diagonal tile.
template <class Schedule>
class simulation {
 public:
  // Ten panels at least leave the cards one, number 6, even with lead 5 and tail 3, so commit()
  // must return 0.
  explicit simulation(unsigned seed) : random_(seed), panels_(between(10, 30)), threads_(between(1, 8)) {
    std::vector<card_kind> kinds(between(1, 3));
    const bool ample = between(0, 2) == 0;
    for (card_kind& kind : kinds) kind = {ample ? panels_ + 1 : between(2, 9), static_cast<double>(between(1, 3))};
    const hybrid_tuning answers{.nb = 8,
                                .grain = between(2, 8),
                                .lead = between(1, 5),
                                .tail = between(1, 3),
                                .block_share = between(20, 100),
                                .lookahead = between(1, 4),
                                .memory_share = 100};
    EXPECT_EQ(commit(division_, panels_, answers, kinds), 0);
    steps_.assign(panels_, std::vector<int64_t>(panels_, 0));
    // Panel 0 starts complete, since no earlier step exists whose host task could finish its
    // diagonal tile in end().
    steps_[0].assign(panels_, 1);
    holder_.assign(panels_, 0);
  }

  // A pass of the loop either ends one thread's task and asks for its next, or lets a card's
  // kernel end. The order within a pass matters: end() records the old task before next() picks a
  // new one, and begin() then checks that the record allows it.
  void run() {
    Schedule schedule(division_, [&](int id) { return cards_[id].running_slot < 0 ? orvo_card_idle : orvo_card_busy; });
    if (tiled && between(0, 1) == 0) drop_end_ = between(0, panels_);
    schedule.limit_drops(drop_end_);
    const int64_t card_slowness = between(1, 40);
    for (task& each : threads_) ASSERT_NO_FATAL_FAILURE(begin(each = schedule.next({})));

    for (;;) {
      std::vector<task*> able;
      for (task& each : threads_)
        if (each.kind == task::wait ? schedule.worth_asking_again(each) : each.kind != task::finished)
          able.push_back(&each);
      model& some_card = cards_[between(1, 3)];
      // No thread can go on and no kernel runs, so nothing can change any more. The check for
      // task::finished after the loop tells a regular end from a deadlock.
      if (able.empty() && std::ranges::all_of(cards_, [](const model& c) { return c.running_slot < 0; })) break;
      if (able.empty() || between(0, card_slowness) == 0) {
        some_card.running_slot = -1;
        continue;
      }
      task& mine = *able[between(0, std::ssize(able) - 1)];
      ASSERT_NO_FATAL_FAILURE(end(mine));
      ASSERT_NO_FATAL_FAILURE(begin(mine = schedule.next(mine)));
    }

    for (const task& each : threads_) ASSERT_EQ(each.kind, task::finished) << "a thread waits for ever";
    ASSERT_EQ(schedule.status(), 0);
    for (int64_t panel = 0; panel < panels_; ++panel) ASSERT_TRUE(factored(panel));
    for (const card& each : division_.cards()) ASSERT_EQ(each.state, card::phase::retired);
  }

  int64_t launches = 0;

 private:
  static constexpr bool tiled = std::is_same_v<Schedule, tile_schedule>;
  struct model {
    std::vector<int64_t> panels;  // by place
    int64_t steps = 0, running_slot = -1;
    // The panel in each slot, or -1 for none. load() sets steps back to 0 but leaves the slots
    // alone, so a reloaded card must find panel 0 in a slot once more.
    std::array<int64_t, card::slots> slots{0, -1, -1, -1, -1, -1};
  };

  // Both ends are included. A high of low - 1 would make the divisor 0, so callers must not pass
  // an empty range.
  int64_t between(int64_t low, int64_t high) { return low + static_cast<int64_t>(random_() % (high - low + 1)); }
  bool complete(int64_t panel, int64_t tile) const { return steps_[panel][tiled ? tile : panel] == panel + 1; }
  bool factored(int64_t panel) const {
    for (int64_t tile = panel; tile < panels_; ++tile)
      if (!complete(panel, tile)) return false;
    return true;
  }

  void begin(const task& t) {
    if (t.kind == task::host) {
      ASSERT_EQ(holder_[t.panel], 0);
      ASSERT_EQ(steps_[t.panel][t.tile], t.step);
      // A step needs its source tiles complete: for step 2 on panel 5, tile 7, those are tiles 5
      // and 7 of panel 2. Where step equals panel, the diagonal tile is enough.
      ASSERT_TRUE(complete(t.step, t.panel) && (t.step == t.panel || complete(t.step, t.tile)));
    } else if (t.kind == task::drop) {
      model& on = cards_[t.card->id];
      ASSERT_TRUE(factored(t.panel) && t.panel < drop_end_);
      // The slot of the running kernel must not be overwritten. Until the drop ends its slot
      // counts as empty, and a launch from it would fail in end().
      ASSERT_NE(t.slot, on.running_slot);
      on.slots[t.slot] = -1;
    } else if (t.card) {
      ASSERT_EQ(cards_[t.card->id].running_slot, -1);
    }
  }

  void end(const task& t) {
    if (t.kind == task::host) {
      ASSERT_EQ(steps_[t.panel][t.tile]++, t.step);
      // The last update of a diagonal tile also factors it. For panel 3, steps 0, 1 and 2 count to
      // 3 and this line makes it 4, which complete() asks for.
      if (t.tile == t.panel && t.step + 1 == t.panel) ++steps_[t.panel][t.tile];
    }
    if (!t.card) return;
    model& on = cards_[t.card->id];
    if (t.kind == task::drop) on.slots[t.slot] = t.panel;
    if (t.kind == task::load) load(*t.card, on);
    if (t.kind == task::take_back) take_back(*t.card, on);
    if (t.kind == task::launch) {
      ASSERT_EQ(t.step, on.steps++);
      ASSERT_EQ(on.slots[t.slot], t.step);
      ASSERT_EQ(t.card->returned + t.card->panels_held(), std::ssize(on.panels));
      on.running_slot = t.slot;
      ++launches;
    }
  }

  void load(const card& record, model& on) {
    on.panels.clear();
    on.steps = 0;
    for (int64_t i = record.cursor; i < record.started; ++i)
      for (int64_t panel = record.block(i).first; panel < record.block(i).last; ++panel) {
        ASSERT_TRUE(holder_[panel] == 0 && steps_[panel][panel] == 0);
        holder_[panel] = record.id;
        on.panels.push_back(panel);
      }
    ASSERT_FALSE(on.panels.empty());
    ASSERT_LE(std::ssize(on.panels), record.capacity);
  }

  // The card's step count becomes that of all tiles in the returned panels, and the host goes on
  // from there. Places on the card don't shift as blocks return, hence the offset by returned.
  void take_back(const card& record, const model& on) {
    const range block = record.current_block();
    ASSERT_EQ(record.steps, on.steps);
    for (int64_t panel = block.first; panel < block.last; ++panel) {
      ASSERT_EQ(on.panels.at(record.returned + panel - block.first), panel);
      ASSERT_EQ(std::exchange(holder_[panel], 0), record.id);
      steps_[panel].assign(panels_, on.steps);
    }
  }

  // Declared first because between() draws from it while panels_ and threads_ are initialized;
  // drop_end_ in turn needs panels_.
  std::minstd_rand random_;
  const int64_t panels_;
  std::vector<task> threads_;
  int64_t drop_end_ = panels_;
  hybrid_division division_;
  std::array<model, 4> cards_;
  std::vector<std::vector<int64_t>> steps_;
  std::vector<int> holder_;
};

// The last check asks for more than five launches per run on average, so a schedule that left
// everything to the host would fail.
template <class Schedule>
void simulate(unsigned runs) {
  int64_t launches = 0;
  for (unsigned seed = 1; seed <= runs; ++seed) {
    simulation<Schedule> one(seed * 7919);
    ASSERT_NO_FATAL_FAILURE(one.run()) << "seed " << seed;
    launches += one.launches;
  }
  EXPECT_GT(launches, 5 * runs);
}

}  // namespace

TEST(Schedules, ByColumnsInRandomOrder) { simulate<column_schedule>(3000); }

TEST(Schedules, ByTilesInRandomOrder) { simulate<tile_schedule>(1000); }
