// The central analysis on several ranks. Rank 0 analyses as the single machine does, with a leaf or two for every rank;
// the others help it order a large graph and count the columns.
#pragma once

#include "cluster_solver/rank_factor.hpp"
#include "core/cluster/rank_store.hpp"
#include "core/serv/work_buffer.hpp"
#include "direct_solver/factor/schemes.hpp"
#include "front/cluster/road.hpp"
#include "front/solver/analysis/analysis.hpp"

namespace orvo::cluster {

template <class T, class I>
class store_road final : public shared_road<T, I> {
 public:
  explicit store_road(const job& agreed);
  ~store_road() override { release_store(store); }
  store_road(const store_road&) = delete;

  void analyse(const orvo_solver_matrix& a) override;
  void solve(int64_t nrhs, const T* b, T* x, const orvo_solve_options& options) override;
  bool order_may_improve() const override;

  /// The layer's driver alone, on the values that factor() has taken
  pds::factor_result run_driver(real_of<T> threshold, int64_t factor_index);

  int64_t leaves;  // of the tree
  solver::panel_limits panels;
  int64_t large_graph = 10'000;  // nodes; a smaller one rank 0 orders alone
  using shared_road<T, I>::solves;

  // On rank 0 only
  using shared_road<T, I>::matrix;
  using shared_road<T, I>::analysed_these;
  solver::scaling<T> scales;
  solver::analysis<I> plan;
  array<I> panel_bounds, tree_ranks;  // the map, as the factorization will compute it
  work_buffer<T> l_values, u_values;  // its own pieces; from the first factorization on, as are the pivots
  work_buffer<I> col_factor_data, col_fct_data;

  // On the other ranks only, filled by the factorization
  T *l_factor = nullptr, *u_factor = nullptr;  // the store's two tables, of one entry each
  rank_store<T, I> store = {};

  /// Of rank 0's analysis; on all ranks from the first factorization on
  struct {
    int64_t n, num_supernodes;
    int64_t variable_blocks;
    int64_t block_size, work_blocks;  // as the factorization takes them
  } sizes = {};

 private:
  using shared_road<T, I>::job_;

  void factor_present_values(bool raise_all_small) override;
  void order_anew(const std::function<void()>& factor) override;
  void arrange();
  void release_factor();
  void count_columns(const solver::compressed_rows<I>& graph, const I* perm, const I* inverse, const I* parent,
                     I* counts) const;
  void map_to_ranks();
  void publish();
  void prepare_factor();

  // Rank 0's further arguments of the factorization
  value_counts own_values_;
  array<int64_t> target_start_;
  array<I> target_row_, target_len_;
  work_buffer<int64_t> row_maps_, rel_rows_;
  work_buffer<T> work_;
  work_buffer<I> super_done_;
};

}  // namespace orvo::cluster
