// A solve with its refinement. Rank 0 runs the single machine's algorithm, and calls on the other ranks, which wait for
// its requests:
//
//   solve       the substitution
//   product     A x of one column, for which each rank takes some rows
//   residuals   b - A x of several columns and their sizes, for which each rank takes some columns
//   factor      the road's other factor
//   order       a new order, for the present values
#pragma once

#include "core/serv/split.hpp"
#include "front/cluster/job.hpp"
#include "front/cluster/layer_calls.hpp"
#include "front/cluster/road.hpp"
#include "front/cluster/solve_memory.hpp"
#include "front/solver/refinement/checked_solve.hpp"

namespace orvo::cluster {

/// A road brings the three steps of its substitution:
///
///   gather(nrhs, b, columns)    on rank 0: into the order of the factor
///   solve(nrhs, columns)        on all ranks; it throws on all or on none
///   scatter(nrhs, columns, x)   on rank 0
///
/// and prepare(), which all ranks call before these and after each change of the order.
template <class T, class I, class Substitution>
class led_solve {
 public:
  /// The road's statistics tell of the factorization, and run() adds those of the solve.
  led_solve(const job& agreed, shared_road<T, I>& road, Substitution& substitution, const orvo_solve_options& options)
      : job_(agreed),
        comm_(agreed.comm),
        matrix_(road.matrix ? *road.matrix : road.solves.copy),
        memory_(road.solves),
        substitution_(substitution),
        options_(options),
        road_(road),
        statistics_(road.statistics.whole) {}

  void run(int64_t nrhs, const T* b, T* x) {
    require(road_.is_factored(), ORVO_SOLVER_NOT_FACTORED);
    road_.improve_factor(nrhs, !solver::is_checked(options_));
    substitution_.prepare();
    solver::verdict result = {.backward_error = -1};
    record(result);
    led_by_root<I>(
        comm_, [&] { lead(nrhs, b, x, result); },
        // What fails here fails on rank 0 too, which then ends the requests.
        [&](request what) { solver::status_of([&] { help(what); }); });
    if (!solver::is_checked(options_)) return;
    comm_.bcast_record(result);
    record(result);
    road_.count_corrections(nrhs * result.iterations);
    require(result.accurate, ORVO_SOLVER_INACCURATE);
  }

 private:
  solver::refinement_rules rules() const {
    return solver::rules_for<T>(job_.shape.kind, options_, statistics_.perturbed_pivots > 0);
  }

  void record(const solver::verdict& result) {
    statistics_.iterations = result.iterations;
    statistics_.backward_error = result.backward_error;
  }

  void lead(int64_t nrhs, const T* b, T* x, solver::verdict& result) {
    const solver::right_hand_sides<T> sides(nrhs * job_.scalar_rows(), b, x, solver::is_checked(options_));
    sides.keep_b([&] { solve_and_check(nrhs, sides, result); });
  }

  void solve_and_check(int64_t nrhs, const solver::right_hand_sides<T>& sides, solver::verdict& result) {
    substitute(nrhs, sides.b, sides.x);
    if (!solver::is_checked(options_)) return;
    const bool iterates_later = road_.has_other_factor();
    result = refine(nrhs, sides.b, sides.x, iterates_later ? without_iterations(rules()) : rules());
    if (result.accurate || result.singular) return;

    const int64_t count = nrhs * job_.scalar_rows();
    const bool b_is_finite = std::isfinite(solver::largest_modulus(count, sides.b, job_.options.threads));
    if (b_is_finite && road_.order_may_improve()) {
      announce<I>(comm_, request::order);
      take_new_order();
      array<T> x(count);
      solver::verdict other;
      solve_and_check(nrhs, {count, sides.b, x.data(), false}, other);
      sides.take_if_better(x, other, result);
    } else if (b_is_finite && iterates_later) {
      try_other_factor(nrhs, sides, result);
    } else if (iterates_later) {
      result = refine(nrhs, sides.b, sides.x, rules());  // no factor makes up for such a b
    }
  }

  /// On all ranks
  void take_new_order() {
    const orvo_solver_status status = road_.factor_in_new_order(true);
    substitution_.prepare();
    require(status == ORVO_SOLVER_OK || status == ORVO_SOLVER_SINGULAR, status);
  }

  /// If that one doesn't make x accurate, the first factor is made again, whatever went wrong, and x is iterated.
  void try_other_factor(int64_t nrhs, const solver::right_hand_sides<T>& sides, solver::verdict& result) {
    array<T> x(nrhs * job_.scalar_rows());
    // From the factor at hand: it doesn't show the errors that another one has left in x.
    const auto solve_anew = [&] {
      substitute(nrhs, sides.b, x.data());
      const solver::verdict other = refine(nrhs, sides.b, x.data(), rules());
      sides.take_if_better(x, other, result);
      result.singular = other.singular;
    };
    const orvo_solver_status status = solver::status_of([&] {
      factor_otherwise();
      solve_anew();
    });
    if (result.accurate) return;
    factor_otherwise();
    require(status == ORVO_SOLVER_OK || status == ORVO_SOLVER_SINGULAR, status);
    // An x beyond the range of the type tells nothing about the factors.
    road_.other_factor_tried = !std::isinf(result.backward_error);
    if (!result.singular) solve_anew();
  }

  void factor_otherwise() {
    announce<I>(comm_, request::factor);
    road_.make_other_factor();
  }

  void help(request what) {
    T* const columns = memory_.columns.data();
    if (what == request::factor) return road_.make_other_factor();
    if (what == request::order) return take_new_order();
    if (what == request::product) return multiply_by_rows(columns, columns + job_.shape.n);
    comm_.bcast(&nrhs_, 1);
    if (what == request::prepare_product) return prepare_product();
    if (what == request::residuals) return measure_own_columns();
    make_room(nrhs_ * job_.scalar_rows());
    substitution_.solve(nrhs_, memory_.columns.data());
  }

  void ask_for(request what, int64_t nrhs) {
    nrhs_ = nrhs;
    announce<I>(comm_, what);
    comm_.bcast(&nrhs_, 1);
  }

  void substitute(int64_t nrhs, const T* b, T* x) {
    ask_for(request::solve, nrhs);
    make_room(nrhs * job_.scalar_rows());
    T* columns = memory_.columns.data();
    substitution_.gather(nrhs, b, columns);
    substitution_.solve(nrhs, columns);
    substitution_.scatter(nrhs, columns, x);
  }

  /// On all ranks. They agree only when the array grows.
  void make_room(int64_t count) {
    if (std::ssize(memory_.columns) >= count) return;
    memory_.columns = array<T>();  // the old one goes first
    array<T> larger;
    together(comm_, [&] { larger.resize(count); });
    memory_.columns = std::move(larger);
  }

  /// A x = b for this rank alone; it allocates
  solver::linear_system<T> own_system() {
    return solver::system_of(matrix_, memory_.moduli, options_.operation, job_.options.threads, nullptr);
  }

  solver::verdict refine(int64_t nrhs, const T* b, T* x, const solver::refinement_rules& rules) {
    solver::linear_system<T> system = own_system();
    system.solve = [this](int64_t count, const T* b, T* x) { substitute(count, b, x); };
    if (comm_.size() > 1) {
      system.measure_together = [this](int64_t count, const T* const* b, const T* x, T* r,
                                       solver::residual_size* sizes) { measure_on_all_ranks(count, b, x, r, sizes); };
      // The ranks' product knows neither blocks nor transposition.
      if (job_.shape.block_size == 1 && options_.operation == ORVO_SOLVER_PLAIN) {
        system.multiply = [this](int64_t, const T* x, T* y) {
          ask_for(request::prepare_product, 1);
          prepare_product();
          multiply_by_rows(const_cast<T*>(x), y);  // rank 0 only sends it
        };
      }
    }
    return solver::refine(system, nrhs, b, x, rules);
  }

  /// On all ranks. Its blocks may lie otherwise than the caller's, so rank 0 tells how.
  void share_matrix() {
    if (memory_.matrix_shared) return;
    const int64_t rows = job_.shape.n;
    int64_t form[] = {matrix_.kind, matrix_.blocks_by_rows, std::ssize(matrix_.rows.index)};
    comm_.bcast(form, std::ssize(form));
    const int64_t entries = form[2];
    const int64_t values = entries * job_.shape.block_size * job_.shape.block_size;
    together(comm_, [&] {
      if (job_.is_root()) return;
      matrix_.kind = static_cast<orvo_solver_kind>(form[0]);
      matrix_.n = rows;
      matrix_.block_size = job_.shape.block_size;
      matrix_.blocks_by_rows = form[1] != 0;
      matrix_.rows.start.resize(rows + 1);
      matrix_.rows.index.resize(entries);
      matrix_.values.resize(values);
    });
    comm_.bcast(matrix_.rows.start.data(), rows + 1);
    comm_.bcast(matrix_.rows.index.data(), entries);
    comm_.bcast(matrix_.values.data(), values);
    memory_.matrix_shared = true;
  }

  // ---- The product of one column

  void prepare_product() {
    make_room(2 * job_.shape.n);
    share_matrix();
  }

  /// On all ranks
  void multiply_by_rows(T* x, T* y) {
    const I n = static_cast<I>(job_.shape.n), one = 1, mtype = static_cast<I>(job_.mtype);
    const I ranks = comm_.size();
    const int32_t number = comm_.number();
    I error = 0;
    layer_calls<T, I>::product(&error, &n, &one, &mtype, &ranks, nullptr, matrix_.rows.start.data(),
                               matrix_.rows.index.data(), matrix_.values.data(), x, y, nullptr, &number);
    require(error == 0, ORVO_SOLVER_NO_MEMORY);
  }

  // ---- The residuals of several columns

  range columns_of(int rank) const { return split_remainder_first(nrhs_, comm_.size(), rank); }

  /// What a rank needs for its columns
  struct residual_work {
    solver::linear_system<T> system;
    array<const T*> b;
    array<solver::residual_size> sizes;
  };

  /// On all ranks. The columns that come from rank 0, and their residuals, find room in the memory.
  residual_work prepare_residuals() {
    const int64_t count = columns_of(0).size(), n = job_.scalar_rows();
    share_matrix();
    make_room(3 * count * n);
    residual_work work;
    together(comm_, [&] {
      work.system = own_system();
      work.b.resize(count);
      work.sizes.resize(count);
      orvo::make_room(memory_.residual_work, 2 * count * n);
    });
    return work;
  }

  /// On rank 0
  void measure_on_all_ranks(int64_t count, const T* const* b, const T* x, T* r, solver::residual_size* sizes) {
    const int64_t n = job_.scalar_rows();
    ask_for(request::residuals, count);
    const residual_work work = prepare_residuals();
    for (int rank = 1; rank < comm_.size(); ++rank) {
      const range theirs = columns_of(rank);
      comm_.send(x + theirs.first * n, theirs.size() * n, rank, tag::entries);
      for (int64_t k = theirs.first; k < theirs.last; ++k) comm_.send(b[k], n, rank, tag::right_hand_side);
    }
    solver::measure_residuals(work.system, columns_of(0).size(), b, x, r, sizes, memory_.residual_work);
    for (int rank = 1; rank < comm_.size(); ++rank) {
      const range theirs = columns_of(rank);
      for (int64_t k = theirs.first; k < theirs.last; ++k) {
        double size[2];
        comm_.recv(size, 2, rank, tag::counts);
        sizes[k] = {size[0], size[1]};
        if (sizes[k].exceeds(rules().target)) comm_.recv(r + k * n, n, rank, tag::entries);
      }
    }
  }

  /// On the others
  void measure_own_columns() {
    const int64_t n = job_.scalar_rows(), count = columns_of(comm_.rank()).size();
    residual_work work = prepare_residuals();
    T *const x = memory_.columns.data(), *const b = x + count * n, *const r = b + count * n;
    comm_.recv(x, count * n, 0, tag::entries);
    for (int64_t k = 0; k < count; ++k) {
      comm_.recv(b + k * n, n, 0, tag::right_hand_side);
      work.b[k] = b + k * n;
    }
    solver::measure_residuals(work.system, count, work.b.data(), x, r, work.sizes.data(), memory_.residual_work);
    for (int64_t k = 0; k < count; ++k) {
      const double size[] = {work.sizes[k].backward_error, work.sizes[k].relative};
      comm_.send(size, 2, 0, tag::counts);
      if (work.sizes[k].exceeds(rules().target)) comm_.send(r + k * n, n, 0, tag::entries);
    }
  }

  const job& job_;
  const communicator& comm_;
  solver::checked_matrix<T, I>& matrix_;  // the others hold a copy of rank 0's once that is shared
  solve_memory<T, I>& memory_;
  Substitution& substitution_;
  const orvo_solve_options& options_;
  shared_road<T, I>& road_;
  orvo_solver_statistics& statistics_;
  int64_t nrhs_ = 0;  // of the last request
};

}  // namespace orvo::cluster
