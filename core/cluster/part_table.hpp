// The layout of a gather, a scatter or an exchange, with memory of its own.
#pragma once

#include "core/cluster/communicator.hpp"
#include "core/range.hpp"
#include "core/serv/work_buffer.hpp"

namespace orvo::cluster {

/// One count and one start for each rank, at first 0; false without memory
class part_table {
 public:
  explicit part_table(int64_t ranks) : ranks_(ranks), entries_(work_buffer<int64_t>::zeroed(2 * ranks)) {}
  explicit operator bool() const { return static_cast<bool>(entries_); }
  operator parts() const { return {counts(), starts()}; }

  int64_t* counts() const { return entries_.data(); }
  int64_t* starts() const { return entries_.data() + ranks_; }
  void set(int64_t rank, range part) {
    counts()[rank] = part.empty() ? 0 : part.size();
    starts()[rank] = part.empty() ? 0 : part.first;
  }
  /// Lays the parts one after another, and returns their total.
  int64_t pack() {
    int64_t total = 0;
    for (int64_t r = 0; r < ranks_; ++r) {
      starts()[r] = total;
      total += counts()[r];
    }
    return total;
  }
  /// From counting entries to counting their values
  void scale(int64_t factor) {
    for (int64_t k = 0; k < 2 * ranks_; ++k) entries_[k] *= factor;
  }

 private:
  int64_t ranks_;
  work_buffer<int64_t> entries_;
};

}  // namespace orvo::cluster
