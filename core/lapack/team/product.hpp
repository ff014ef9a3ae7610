// The trailing product of a factorization, computed by a whole team.
//
// The protocol lets a kernel keep each factored panel packed in a slot from its factorization to its last update. This
// kernel keeps none, since packing once gains nothing over the products of the archive; so any number of panels may be
// in use at a time.
#pragma once

#include <atomic>

#include "core/lapack/basics.hpp"
#include "core/lapack/schedule/team_context.hpp"

namespace orvo {

enum class product_mode : int64_t {
  prepare = 0,   // one thread, before the first panel
  take_in = 1,   // a team: A is a panel that has just been factored
  multiply = 2,  // a team: C -= A B, each member its share of the rows, without a barrier
  retire = 3,    // one thread, after a panel's last update
  release = 4,   // one thread, at the end
};

}  // namespace orvo

/// Returns 0, or 1 when it refuses, to every member alike. Only `multiply` reads B or writes anything.
template <class T>
ORVO_CORE_API int orvo_blas_xgemm_internal_team(orvo::product_mode mode, int64_t slot, const orvo::team_member& member,
                                                orvo::matrix_view<const T> a, orvo::matrix_view<const T> b,
                                                orvo::matrix_view<T> c);

namespace orvo {

/// The team product during one factorization. It is on from a successful prepare() until it refuses a panel.
template <class T>
class team_product {
 public:
  explicit team_product(int64_t sources) : slots_(std::clamp<int64_t>(sources, 1, 2)) {}
  ~team_product() {
    if (prepared_) call(product_mode::release, 0, {});
  }
  bool is_on() const { return on_.load(std::memory_order_relaxed); }

  void prepare() {
    prepared_ = call(product_mode::prepare, 0, {});
    on_ = prepared_;
    if (!prepared_) call(product_mode::release, 0, {});
  }
  /// `below`: the part of the panel under its diagonal block
  void take_in(int64_t panel, const team_member& member, matrix_view<const T> below) {
    if (is_on() && !call(product_mode::take_in, panel, member, below)) on_ = false;
  }
  void multiply(int64_t panel, const team_member& member, matrix_view<const T> a, matrix_view<const T> b,
                matrix_view<T> c) {
    call(product_mode::multiply, panel, member, a, b, c);
  }
  /// Retires those of the first `finished` panels that nobody else has.
  void retire(int64_t finished) {
    for (int64_t panel = retired_; panel < finished; panel = retired_)
      if (retired_.compare_exchange_strong(panel, panel + 1)) call(product_mode::retire, panel, {});
  }

 private:
  bool call(product_mode mode, int64_t panel, const team_member& member, matrix_view<const T> a = {},
            matrix_view<const T> b = {}, matrix_view<T> c = {}) {
    return orvo_blas_xgemm_internal_team<T>(mode, panel % slots_, member, a, b, c) == 0;
  }

  const int64_t slots_;
  bool prepared_ = false;
  std::atomic<bool> on_{false};
  std::atomic<int64_t> retired_{0};
};

}  // namespace orvo
