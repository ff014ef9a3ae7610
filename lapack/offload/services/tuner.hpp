// The sizes that steer a hybrid factorization: a lookup in fixed tables.
#pragma once

#include <cstdint>
#include <string_view>

namespace orvo {

/// The tuner's questions. All but the first count panels, or percent.
namespace hybrid_mode {
enum : int64_t {
  panel_width = 1,
  grain,         // panels that the slowest card gets in one turn
  host_lead,     // panels after the first that the host keeps
  host_tail,     // and at the end
  block_share,   // of a card's capacity that one block may fill
  lookahead,     // the host takes a block back when it has no more than these left to factor
  memory_share,  // of a card's free memory that a hybrid plans with
};
}

/// The number of cards in a question for the panel width, which is asked before they are counted
inline constexpr int64_t cards_not_counted = -1;

/// The tuner's answers for one call
struct hybrid_tuning {
  int64_t nb, grain, lead, tail, block_share, lookahead, memory_share;
};

/// All answers for a call on so many cards
hybrid_tuning tune_hybrid(std::string_view name, int64_t m, int64_t n, int64_t threads, int64_t cards);

/// `name` is a routine with its precision, such as "DGETRF" or "ZSPFFRT2", in either case. A front passes its order as
/// m and the columns to eliminate as n. The answer is -1 for an unknown mode, and otherwise above 0.
int64_t hybrid_answer(int64_t mode, std::string_view name, int64_t m, int64_t n, int64_t threads, int64_t cards);

}  // namespace orvo
