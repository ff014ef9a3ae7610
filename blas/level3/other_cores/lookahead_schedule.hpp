// Who does what in a product whose panels of A are packed ahead of their use.
//
// C is cut into blocks of rows and columns, the depth into steps. A task multiplies one block of op(A) with one of
// op(B) into one of C. The tasks that share a block of A form a panel: it is packed once, panel p into buffer p mod 2.
// Row blocks are slowest, then depth steps, then column blocks:
//   2 row blocks, 2 steps, 3 column blocks:   panel 0 tasks 0 1 2, panel 1 tasks 3 4 5, ...   tasks 1 and 4 share C
#pragma once

#include <algorithm>
#include <cstdint>

namespace orvo {

struct lookahead_work {
  enum : int64_t { pack, multiply, finished } kind;
  int64_t panel;
  int64_t index;  // which piece of the panel to pack, or the column block to multiply with
};

/// Hands out the work of one product to groups of threads, and keeps three orders without any barrier between them: a
/// panel is complete before its tasks begin; a buffer is filled again only after every task that reads it; and the
/// depth steps of a block of C follow each other.
///
/// Panel 0 is packed before the first call. Callers lock `next` and `finish`; a group reads its own work freely.
class lookahead_schedule {
 public:
  struct group {
    lookahead_work work;
    int64_t task;  // that it multiplies, or `none`
  };

  lookahead_schedule(int64_t panels, int64_t columns, group* groups, int64_t count)
      : columns_(columns), total_(panels * columns), packed_(columns), groups_(groups), count_(count) {
    for (int64_t g = 0; g < count; ++g) groups[g].task = none;
  }

  /// Pieces into which a panel is cut
  int64_t pieces() const { return std::max<int64_t>(8, count_); }
  const lookahead_work& work(int64_t g) const { return groups_[g].work; }
  group* groups() const { return groups_; }

  /// Finds new work for group g. False: there is none now, ask again.
  bool next(int64_t g) {
    const int64_t done = std::min(next_, lowest_running());  // all tasks below are finished
    if (next_ == total_) {
      groups_[g].work = {lookahead_work::finished, 0, 0};
    } else if (packed_ < total_ && issued_ < pieces() && packed_ - done <= columns_) {
      groups_[g].work = {lookahead_work::pack, packed_ / columns_, issued_++};
    } else if (next_ < packed_ && next_ - done < columns_) {
      groups_[g].work = {lookahead_work::multiply, next_ / columns_, next_ % columns_};
      groups_[g].task = next_++;
    } else {
      return false;
    }
    return true;
  }

  /// Group g has done its work.
  void finish(int64_t g) {
    groups_[g].task = none;
    if (groups_[g].work.kind != lookahead_work::pack || ++completed_ < pieces()) return;
    issued_ = completed_ = 0;
    packed_ += columns_;
  }

 private:
  static constexpr int64_t none = INT64_MAX;

  int64_t lowest_running() const {
    int64_t lowest = none;
    for (int64_t g = 0; g < count_; ++g) lowest = std::min(lowest, groups_[g].task);
    return lowest;
  }

  int64_t columns_, total_;
  int64_t next_ = 0;                    // lowest task not handed out
  int64_t packed_;                      // tasks below it have their panel
  int64_t issued_ = 0, completed_ = 0;  // pieces of the panel at packed_
  group* groups_;
  int64_t count_;
};

}  // namespace orvo
