// One rank that analyses centrally is the single machine.
#pragma once

#include "front/cluster/road.hpp"
#include "front/solver/solver.hpp"

namespace orvo::cluster {

template <class T, class I>
class single_road final : public road<T> {
 public:
  explicit single_road(const job& agreed) : job_(agreed) {}

  void analyse(const orvo_solver_matrix& a) override {
    solver_ = solver::make_solver<T, I>(a, job_.options);
    reporting([] {});
  }
  void factor(const T* values) override {
    reporting([&] { solver_->factor(values); });
  }
  /// A failure leaves b as it was, as on several ranks; the single machine may have overwritten it by then.
  void solve(int64_t nrhs, const T* b, T* x, const orvo_solve_options& options) override {
    if (b != x) return reporting([&] { solver_->solve(nrhs, b, x, options); });
    const array<T> given(b, b + nrhs * job_.scalar_rows());
    const orvo_solver_status status = solver::status_of([&] { solve(nrhs, given.data(), x, options); });
    if (status != ORVO_SOLVER_OK && status != ORVO_SOLVER_INACCURATE) std::ranges::copy(given, x);
    require(status == ORVO_SOLVER_OK, status);
  }
  void get_order(int64_t* rows) const override { solver_->get_order(rows); }

 private:
  /// The statistics tell of a failure too.
  template <class Step>
  void reporting(Step&& step) {
    const orvo_solver_status status = solver::status_of(step);
    this->statistics.whole = solver_->get_statistics();
    this->statistics.own_factor_entries = this->statistics.whole.factor_entries;
    require(status == ORVO_SOLVER_OK, status);
  }

  const job& job_;
  std::unique_ptr<orvo_solver> solver_;
};

}  // namespace orvo::cluster
