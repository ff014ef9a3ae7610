// The threaded steps of one merge. `threads` is the budget, or 1 where merges run side by side.
#pragma once

#include "core/lapack/divide_conquer/published.hpp"
#include "lapack/divide_conquer/plan.hpp"
#include "lapack/frame.hpp"

namespace orvo {

/// Returns k
template <class R>
int64_t orvo_lapack_laed2(const merge_problem<R>& merge, int64_t threads);
/// q has the n rows of the merged problem. Returns info.
template <class R>
int64_t orvo_lapack_laed3(int64_t k, int64_t n1, R* d, matrix_view<R> q, R rho, R* dlamda, const R* q2,
                          const int64_t* indx, const int64_t* ctot, R* w, R* s, int64_t threads);
/// The three steps of a secular equation on a team (laed3.cpp). With an order, scratch has k elements for each thread.
/// Returns laed4's info for the first root that was not found.
template <class R>
int64_t solve(const secular_equation<R>& equation, R* scratch, int64_t threads);

/// The failure with the lowest number among those that the threads of a region meet
class first_failure {
 public:
  void report(int64_t number) {
    int64_t seen = lowest_;
    while (number < seen)
      if (lowest_.compare_exchange_weak(seen, number)) return;
  }
  explicit operator bool() const { return lowest_ != none; }
  int64_t number() const { return lowest_; }

 private:
  static constexpr int64_t none = std::numeric_limits<int64_t>::max();
  std::atomic<int64_t> lowest_{none};
};

}  // namespace orvo
