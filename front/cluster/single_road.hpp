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
    this->order.resize(a.n);
    reporting([&] { solver_->get_order(this->order.data()); });
  }
  void factor(const T* values) override {
    reporting([&] { solver_->factor(values); });
  }
  void solve(int64_t nrhs, const T* b, T* x, const orvo_solve_options& options) override {
    reporting([&] { solver_->solve(nrhs, b, x, options); });
  }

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
