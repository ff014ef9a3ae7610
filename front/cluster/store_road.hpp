// The central analysis on several ranks. Rank 0 analyses as the single machine does, with a leaf or two for every rank;
// the others help it count the columns.
#pragma once

#include <optional>

#include "front/cluster/road.hpp"
#include "front/solver/analysis/analysis.hpp"

namespace orvo::cluster {

template <class T, class I>
class store_road final : public road<T> {
 public:
  explicit store_road(const job& agreed);

  void analyse(const orvo_solver_matrix& a) override;
  void factor(const T* values) override;
  void solve(int64_t nrhs, const T* b, T* x, const orvo_solve_options& options) override;

  int64_t leaves;  // of the tree
  solver::panel_limits panels;

  // On rank 0 only
  std::optional<solver::checked_matrix<T, I>> matrix;
  solver::scaling<T> scales;
  solver::analysis<I> plan;
  array<I> panel_bounds, tree_ranks;  // the map, as the factorization will compute it

 private:
  void count_columns(const solver::compressed_rows<I>& graph, const I* perm, const I* inverse, const I* parent,
                     I* counts) const;
  void map_to_ranks();
  void publish();

  const job& job_;
};

}  // namespace orvo::cluster
