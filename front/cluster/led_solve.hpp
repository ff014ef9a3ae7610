// A solve with its refinement. Rank 0 runs the single machine's algorithm, and calls on the other ranks, which wait for
// its requests, for every substitution and for the products that they can share.
#pragma once

#include "front/cluster/job.hpp"
#include "front/cluster/layer_calls.hpp"
#include "front/cluster/solve_memory.hpp"
#include "front/solver/checked_solve.hpp"

namespace orvo::cluster {

/// A road brings the three steps of its substitution:
///
///   gather(nrhs, b, columns)    on rank 0: into the order of the factor
///   solve(nrhs, columns)        on all ranks; it throws on all or on none
///   scatter(nrhs, columns, x)   on rank 0
template <class T, class I, class Substitution>
class led_solve {
 public:
  /// `matrix` is read on rank 0 only.
  led_solve(const job& agreed, std::optional<solver::checked_matrix<T, I>>& matrix, solve_memory<T, I>& memory,
            Substitution& substitution)
      : job_(agreed), comm_(agreed.comm), matrix_(matrix), memory_(memory), substitution_(substitution) {}

  void run(int64_t nrhs, const T* b, T* x, const orvo_solve_options& options, orvo_solver_statistics& statistics) {
    solver::verdict result = {.backward_error = -1};
    statistics.iterations = result.iterations;
    statistics.backward_error = result.backward_error;
    led_by_root<I>(
        comm_, [&] { lead(nrhs, b, x, options, result); },
        // What fails here fails on rank 0 too, which then ends the requests.
        [&](request what) { solver::status_of([&] { help(what); }); });
    if (!solver::is_checked(options)) return;
    comm_.bcast_record(result);
    statistics.iterations = result.iterations;
    statistics.backward_error = result.backward_error;
    require(result.accurate, ORVO_SOLVER_INACCURATE);
  }

 private:
  void lead(int64_t nrhs, const T* b, T* x, const orvo_solve_options& options, solver::verdict& result) {
    const solver::right_hand_sides<T> sides(nrhs * job_.scalar_rows(), b, x, options);
    sides.keep_b([&] {
      substitute(nrhs, sides.b, sides.x);
      if (solver::is_checked(options)) result = refine(nrhs, sides, options);
    });
  }

  void help(request what) {
    if (what == request::product) return multiply(memory_.columns.data(), memory_.columns.data() + product_room());
    comm_.bcast(&nrhs_, 1);
    if (what == request::prepare_product) return prepare_product();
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

  solver::verdict refine(int64_t nrhs, const solver::right_hand_sides<T>& sides, const orvo_solve_options& options) {
    solver::linear_system<T> system =
        solver::system_of(*matrix_, memory_.moduli, options.operation, job_.options.threads,
                          [this](int64_t count, const T* b, T* x) { substitute(count, b, x); });
    // The ranks' product knows neither blocks nor transposition.
    if (comm_.size() > 1 && job_.shape.block_size == 1 && options.operation == ORVO_SOLVER_PLAIN) {
      system.multiply = [this](int64_t count, const T* x, T* y) {
        ask_for(request::prepare_product, count);
        prepare_product();
        multiply(const_cast<T*>(x), y);  // rank 0 only sends it
      };
    }
    return solver::refine(system, nrhs, sides.b, sides.x, solver::rules_for<T>(job_.shape.kind, options));
  }

  /// For each of x and y, on a rank that helps with the product
  int64_t product_room() const { return job_.shape.n * (nrhs_ / comm_.size() + 1); }

  /// On all ranks
  void prepare_product() {
    make_room(2 * product_room());
    if (memory_.matrix_shared) return;
    int64_t entries = job_.is_root() ? std::ssize(matrix_->values) : 0;
    comm_.bcast(&entries, 1);
    together(comm_, [&] {
      if (job_.is_root()) return;
      memory_.rows.start.resize(job_.shape.n + 1);
      memory_.rows.index.resize(entries);
      memory_.values.resize(entries);
    });
    comm_.bcast(rows().start.data(), job_.shape.n + 1);
    comm_.bcast(rows().index.data(), entries);
    comm_.bcast(values(), entries);
    memory_.matrix_shared = true;
  }

  /// On all ranks
  void multiply(T* x, T* y) {
    const I n = static_cast<I>(job_.shape.n), nrhs = static_cast<I>(nrhs_), mtype = static_cast<I>(job_.mtype);
    const I ranks = comm_.size();
    const int32_t number = comm_.number();
    I error = 0;
    layer_calls<T, I>::product(&error, &n, &nrhs, &mtype, &ranks, nullptr, rows().start.data(), rows().index.data(),
                               values(), x, y, nullptr, &number);
    require(error == 0, ORVO_SOLVER_NO_MEMORY);
  }

  solver::compressed_rows<I>& rows() { return job_.is_root() ? matrix_->rows : memory_.rows; }
  T* values() { return job_.is_root() ? matrix_->values.data() : memory_.values.data(); }

  const job& job_;
  const communicator& comm_;
  std::optional<solver::checked_matrix<T, I>>& matrix_;
  solve_memory<T, I>& memory_;
  Substitution& substitution_;
  int64_t nrhs_ = 0;  // of the last request
};

}  // namespace orvo::cluster
