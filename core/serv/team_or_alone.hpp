// Whether a thread's calls are quicker with a team or alone, judged by what came out. No look at the machine tells all
// that makes a team slow: a thread that waits for a core, a runtime that starts its threads anew, a library that spins.
//
//   with a team   while it isn't slower than one thread says that it would be   then a trial alone
//   alone         for a while                                                   then a trial with a team
//
// A trial gets as much work as the other side did lately, but no more than 20 ms. Whoever was quicker stays for twenty
// times as long as the trial took. So a call that states its time wrongly loses little, and a team that is quick is
// never put to the test.
#pragma once

#include <algorithm>

namespace orvo {

/// From one question for threads to the next; in seconds
struct call_round {
  double expected = 0;  // what one thread would take for the call, as it says
  bool had_team = false;
  double in_region = 0;  // what the team took
  double whole = 0;      // with what the program did before the next call: a team may slow that down, too
};

class team_or_alone {
 public:
  void learn(const call_round& round);

  /// Whether one thread had better do this work. Small calls tell nothing about one that is larger than all of them.
  bool alone(double expected) const { return is_alone_ && expected <= team_.expected; }

 private:
  /// What counts as lately, and the longest trial: a thread that waits for its core holds up a team for 4 to 16 ms, now
  /// and then also on an idle machine.
  static constexpr double span = 0.02;

  /// The latest rounds of one kind
  struct record {
    double expected = 0, whole = 0;

    void add(const call_round& round) {
      if (whole > span) {
        expected /= 2;
        whole /= 2;
      }
      expected += round.expected;
      whole += round.whole;
    }
    bool is_quicker_than(const record& other) const { return whole * other.expected <= other.whole * expected; }
  };

  void change() {
    is_alone_ = !is_alone_;
    is_first_ = true;
    (is_alone_ ? alone_ : team_) = {};
  }
  void finish_trial(const record& present, const record& former);

  record team_, alone_;
  bool is_alone_ = false, is_trial_ = false;
  bool is_first_ = true;  // since the change: that round still pays for threads that start, wake or spin
  /// Until the next trial: of the time alone, or of what teams may lose. At first that is more, for the system takes up
  /// to a tenth of a second to spread new threads over the cores.
  double left_ = 0.1;
};

inline void team_or_alone::finish_trial(const record& present, const record& former) {
  constexpr double stays = 20, longest_alone = 0.5;
  is_trial_ = false;
  left_ = stays * present.whole;
  if (!present.is_quicker_than(former)) change();
  if (is_alone_) left_ = std::min(left_, longest_alone);
}

inline void team_or_alone::learn(const call_round& round) {
  constexpr double clearly = 1.2, most_saved = 0.03;  // more than a single hold-up
  if (!round.had_team && !is_alone_) return;          // it was alone for another reason
  const bool was_too_large = round.had_team && is_alone_;
  if (!was_too_large) {
    if (is_first_) {
      is_first_ = false;
      return;
    }
    record& present = is_alone_ ? alone_ : team_;
    const record& former = is_alone_ ? team_ : alone_;
    present.add(round);
    if (is_trial_) {
      if (present.expected >= former.expected || present.whole >= span) finish_trial(present, former);
      return;
    }
  }
  if (is_alone_)
    left_ -= round.whole;
  else
    left_ = std::min(left_ + clearly * round.expected - round.in_region, std::max(left_, most_saved));
  if (left_ > 0) return;
  is_trial_ = true;
  change();
}

}  // namespace orvo
