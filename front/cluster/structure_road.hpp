// The distributed analysis. Rank 0 deals the rows out, and every rank fills a record of its own, on which the layer's
// steps then work.
#pragma once

#include <span>

#include "front/cluster/distributed_analysis.hpp"
#include "front/cluster/road.hpp"

namespace orvo::cluster {

template <class T, class I>
class structure_road final : public shared_road<T, I> {
 public:
  explicit structure_road(const job& agreed);
  ~structure_road() override { release_arrays(record); }
  structure_road(const structure_road&) = delete;

  void analyse(const orvo_solver_matrix& a) override;
  void solve(int64_t nrhs, const T* b, T* x, const orvo_solve_options& options) override;

  /// Rank 0's values into every rank's share of the factor. The record's tree table and map then count from 0.
  void load();

  solver::panel_limits panels;
  using shared_road<T, I>::matrix;
  using shared_road<T, I>::solves;
  structure<I> record = {};
  distribution<I> tables;

  // On rank 0, by the caller's numbers; empty if nothing is scaled. The symmetric kinds have one scale for both.
  std::span<const real_of<T>> row_scales() const { return std::span(scales_.scale).last(scaled_rows()); }
  std::span<const real_of<T>> column_scales() const { return std::span(scales_.scale).first(scaled_rows()); }

 private:
  using shared_road<T, I>::job_;

  void factor_present_values(bool raise_all_small) override;
  void deal_rows();
  int64_t scaled_rows() const { return scales_.scale.empty() ? 0 : record.n; }
  bool has_mixed_units() const;
  real_of<T> follow_values();
  array<T> values_to_deal() const;
  void deal_values();
  void describe_factor();
  void write_tables();
  void prepare_factor();

  // On rank 0
  solver::scaling<T> scales_;
  array<I> inserted_;               // where the dealt rows have a diagonal entry that `matrix` lacks
  array<int64_t> counts_, starts_;  // of each rank's entries
};

}  // namespace orvo::cluster
