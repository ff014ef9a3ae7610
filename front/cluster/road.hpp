// The ways from a matrix on rank 0 to its factor on all ranks, and to solutions on rank 0:
//
//   store road       rank 0 analyses as the single machine does, and the others keep copies of what they need
//   structure road   all ranks analyse, each into a record of its own
//   single road      the store road of one rank, which is the single machine's solver
//
// The store road is ORVO_CLUSTER_CENTRAL, the structure road ORVO_CLUSTER_DISTRIBUTED. The user's calls begin in
// cluster.cpp, which chooses the road; the steps are in these files:
//
//                 store road                                   structure road
//   analysis      front/solver/analysis/, on rank 0            front/cluster/distributed_analysis.cpp, which calls
//                                                              cluster_solver/ordering/ and symbolic/
//   factor        on both, front/cluster/factor.cpp, then
//                 cluster_solver/store/driver.cpp              cluster_solver/values/ and factor/driver.cpp
//                 then, on both, cluster_solver/factor/levels.cpp. A panel takes the steps of the single machine:
//                 direct_solver/factor/panel_step.hpp, with the kernels of core/direct_solver/kernels/
//   solve         on both, front/cluster/solve.cpp, then
//                 cluster_solver/solve/from_arguments.cpp      cluster_solver/solve/from_structure.cpp
//                 then, on both, cluster_solver/solve/one_column.cpp or many_columns.cpp
//
// The store road's factor and solve reach the layer as records, which cluster_solver/store/arguments.hpp and
// solve/arguments.hpp turn into the exported routines' arguments and back.
#pragma once

#include <functional>

#include "front/cluster/job.hpp"
#include "front/cluster/solve_memory.hpp"
#include "front/solver/factoring.hpp"

namespace orvo::cluster {

/// Before anything was measured
inline orvo_cluster_statistics no_statistics() { return {orvo_solver_get_statistics(nullptr), 0}; }

/// All ranks make every call together, and a failure is thrown on all. What is passed in is read on rank 0 only.
template <class T>
class road {
 public:
  virtual ~road() = default;

  /// `a` counts from 1, and has at least one row.
  virtual void analyse(const orvo_solver_matrix& a) = 0;
  /// `values` are in the pattern of `a`.
  virtual void factor(const T* values) = 0;
  /// There is a factor, and nrhs is at least 1. b and x may be the same array. x is set even if it is INACCURATE.
  virtual void solve(int64_t nrhs, const T* b, T* x, const orvo_solve_options& options) = 0;
  virtual void get_order(int64_t* rows) const { std::ranges::copy(order, rows); }

  // On every rank, after the analysis. A factorization or a solve may find a new order.
  array<int64_t> order;  // the (block) rows, from 0; the single road's solver has its own
  orvo_cluster_statistics statistics = no_statistics();
};

/// What the store road and the structure road share. As on the single machine, only the least of the small pivots are
/// raised by default, and all of them in another factor where x stays inaccurate. An order for other values, or for
/// none, may be what leaves the small ones: then the present values get one of their own.
template <class T, class I>
class shared_road : public road<T> {
 public:
  void factor(const T* values) final {
    factored_ = false;
    may_improve_ = false;
    take_values(values);
    const orvo_solver_status status = solver::status_of([&] { make_usable_factor(); });
    const bool usable = status == ORVO_SOLVER_OK;
    require(usable || status == ORVO_SOLVER_SINGULAR, status);
    if (usable && small_pivots() <= unavoidable_) return;
    may_improve_ = job_.comm.agree(order_may_improve()) != 0;
    if (usable) return improve_factor(0, false);
    require(may_improve_, status);
    factor_in_new_order(false);
  }

  /// Also to be called before a solve, which may have to correct so many columns. The factor `stands_alone` if that
  /// solve corrects none.
  void improve_factor(int64_t columns, bool stands_alone) {
    const bool pays = corrections_ + columns >= solver::corrections_per_arrangement;
    if (may_improve_ && (stands_alone || pays)) factor_in_new_order(true);
  }

  /// To be called after a solve
  void count_corrections(int64_t columns) {
    if (may_improve_) corrections_ += columns;
  }

  bool is_factored() const { return factored_; }
  bool has_other_factor() const { return !all_raised_ && !other_factor_tried && small_pivots() > 0; }
  /// Of the present values; called twice, it makes the first one again.
  void make_other_factor() { make_factor(!all_raised_); }

  /// On rank 0: whether an order for the present values may have fewer small pivots
  virtual bool order_may_improve() const { return false; }
  /// Factors the present values in an order of their own. A better factor may take more memory than there is: then the
  /// first one is made again if it was usable. Returns what went wrong with the new one.
  orvo_solver_status factor_in_new_order(bool first_is_usable) {
    factored_ = false;
    may_improve_ = false;
    const orvo_solver_status status = solver::status_of([&] { order_anew([&] { make_usable_factor(); }); });
    if (status != ORVO_SOLVER_OK) {
      require(first_is_usable && status != ORVO_SOLVER_STOPPED, status);
      make_usable_factor();
    }
    unavoidable_ = small_pivots();
    corrections_ = 0;
    return status;
  }

  /// The first step of factor()
  void take_values(const T* values) {
    orvo_solver_statistics& whole = this->statistics.whole;
    whole.perturbed_pivots = whole.positive_pivots = whole.negative_pivots = 0;
    whole.failed_row = -1;
    solves.forget_values();
    on_root(job_.comm, [&] {
      if (matrix->set_values(values)) analysed_these = false;
    });
  }

  // On rank 0
  std::optional<solver::checked_matrix<T, I>> matrix;
  bool analysed_these = false;      // values; else others, or none
  bool other_factor_tried = false;  // in vain, for the present values

  solve_memory<T, I> solves;

 protected:
  explicit shared_road(const job& agreed) : job_(agreed) {}

  virtual void factor_present_values(bool raise_all_small) = 0;
  /// Where order_may_improve(): finds that order, and calls factor(). If either fails, the order is the first one
  /// again, and there is no factor.
  virtual void order_anew(const std::function<void()>&) {}

  const job& job_;

 private:
  int64_t small_pivots() const { return job_.options.small_pivot == 0 ? this->statistics.whole.perturbed_pivots : 0; }

  void make_usable_factor() {
    other_factor_tried = false;
    const orvo_solver_status status = solver::status_of([&] { make_factor(false); });
    if (status == ORVO_SOLVER_SINGULAR && has_other_factor()) return make_other_factor();
    require(status == ORVO_SOLVER_OK, status);
  }

  void make_factor(bool raise_all_small) {
    factored_ = false;
    all_raised_ = raise_all_small;
    factor_present_values(raise_all_small);
    factored_ = true;
  }

  bool factored_ = false, all_raised_ = false;
  int64_t unavoidable_ = 0;                                    // small pivots that the last new order has left
  bool may_improve_ = false;                                   // the factor, in an order for the present values
  int64_t corrections_ = solver::corrections_per_arrangement;  // since the last new order; the first one doesn't wait
};

}  // namespace orvo::cluster
