// A matrix as the ranks of a caller hold it, and the cluster solver on it.
#pragma once

#include "front/cluster/job.hpp"
#include "front/solver/matrix.hpp"
#include "services/split.hpp"
#include "tests/support/ranks.hpp"
#include "tests/support/solver/sparse_system.hpp"

namespace orvo::test {

/// Some (block) rows of a matrix, with their values times `share`
template <class T, class I = int32_t>
struct matrix_piece : caller_matrix<T, I> {
  int64_t n;
  orvo_cluster_rows rows;

  matrix_piece(const caller_matrix<T, I>& whole, range some, real_of<T> share = 1)
      : caller_matrix<T, I>(whole), n(std::ssize(whole.start) - 1), rows{some.first, some.size()} {
    const int64_t base = whole.format.base, area = whole.format.block_size * whole.format.block_size;
    const range entries{whole.start[some.first] - base, whole.start[some.last] - base};
    this->start.assign(whole.start.begin() + some.first, whole.start.begin() + some.last + 1);
    for (I& start : this->start) start -= static_cast<I>(entries.first);
    this->columns.assign(whole.columns.begin() + entries.first, whole.columns.begin() + entries.last);
    this->values.assign(whole.values.begin() + entries.first * area, whole.values.begin() + entries.last * area);
    for (T& value : this->values) value *= share;
  }
  /// This rank's part of an even split
  matrix_piece(const caller_matrix<T, I>& whole, const cluster::communicator& comm)
      : matrix_piece(whole, split_even(std::ssize(whole.start) - 1, comm.size(), comm.rank())) {}

  orvo_solver_matrix description() const {
    orvo_solver_matrix a = caller_matrix<T, I>::description();
    a.n = n;
    return a;
  }
};

/// Owns a cluster solver. `status` is that of the analysis.
class cluster_handle {
 public:
  cluster_handle(const cluster::communicator& comm, const orvo_solver_matrix& a, const orvo_cluster_rows* rows,
                 const orvo_cluster_options& options = {})
      : status(orvo_cluster_analyse(comm.number(), &a, rows, &options, &solver_)) {}
  ~cluster_handle() { orvo_cluster_release(solver_); }
  cluster_handle(const cluster_handle&) = delete;

  orvo_cluster* get() const { return solver_; }
  orvo_cluster_statistics statistics() const { return orvo_cluster_get_statistics(solver_); }

 private:
  orvo_cluster* solver_ = nullptr;

 public:
  const orvo_solver_status status;
};

inline orvo_cluster_options cluster_options(orvo_cluster_analysis analysis, int threads = 1) {
  orvo_cluster_options options = {};
  options.analysis = analysis;
  options.solver.threads = threads;
  return options;
}

/// For tests that take a road by themselves. It wants its matrix from 1.
inline cluster::job job_for(const cluster::communicator& comm, const orvo_solver_matrix& a, int threads) {
  const bool complex = a.value_type == ORVO_SOLVER_COMPLEX8 || a.value_type == ORVO_SOLVER_COMPLEX16;
  return {comm, a, cluster_options(ORVO_CLUSTER_CENTRAL, threads).solver, solver::matrix_type(a.kind, complex)};
}

/// Whether all ranks have the same numbers as rank 0
template <class T>
bool same_on_all(const cluster::communicator& comm, const std::vector<T>& mine) {
  std::vector<T> first = mine;
  comm.bcast(first.data(), std::ssize(first));
  return !comm.agree(first != mine);
}

template <class I>
bool is_permutation(std::vector<I> order) {
  std::ranges::sort(order);
  for (int64_t k = 0; k < std::ssize(order); ++k)
    if (order[k] != k) return false;
  return true;
}

}  // namespace orvo::test
