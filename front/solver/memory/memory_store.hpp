// The factor in memory. factor.cpp factors, sweeps.cpp solves.
#pragma once

#include "core/serv/work_buffer.hpp"
#include "front/solver/factor_store.hpp"

namespace orvo::solver {

template <class T, class I>
class memory_store final : public factor_store<T, I> {
 public:
  /// Takes no memory before the first factorization; later ones reuse it.
  explicit memory_store(const problem<T, I>& problem) : problem_(problem) {}

  factor_outcome factor(real_of<T> threshold) override;
  void solve(int64_t nrhs, const T* b, T* x, const orvo_solve_options& options) override;
  void get_schur(T* complement) const override;
  void get_diagonals(T* of_matrix, T* pivots) const override;
  array<I> find_small_pivots(real_of<T> threshold) const override;

  pds::panel_layout<T, I> layout() const {
    T* const u_values = problem_.plan.unsymmetric ? u_values_.data() : nullptr;
    return {problem_.plan.structure(), {l_values_.data(), u_values, col_factor_data_.data(), col_fct_data_.data()}};
  }

 private:
  void allocate();

  const problem<T, I>& problem_;
  work_buffer<T> l_values_, u_values_;             // without U, one value stands for it
  work_buffer<I> col_factor_data_, col_fct_data_;  // a scalar row each; Cholesky leaves them at "no interchange"
  work_buffer<T> schur_;
  work_buffer<T> matrix_diagonal_, factor_diagonal_;

  // The factorization's work space
  work_buffer<int64_t> row_maps_, rel_rows_;
  work_buffer<T> work_;
  work_buffer<I> super_done_, ready_queue_;
  bool allocated_ = false;
  array<T> solve_work_;  // both are kept between solves, to spare the page faults
  array<I> solve_marks_;
};

}  // namespace orvo::solver
