// The way through a division: tears cut the matrix into leaves, which the threads solve side by side; then neighbours
// are merged level by level. While a level has many merges each runs on one thread, and the last ones, where the time
// is, each have the whole team.
#pragma once

#include <numeric>

#include "lapack/divide_conquer/merge.hpp"

namespace orvo {

/// What the two algorithms of laed0 share. They differ in what becomes of the eigenvectors.
template <class R>
class division {
 public:
  /// Returns info
  int64_t run() {
    if (plan_.threaded_leaves) allocate_scratch();
    tear();
    solve_leaves();
    for (int64_t level = 1; level <= plan_.levels && !failure_; ++level) merge_level(level);
    if (failure_) return failure_.number();
    sort_values();
    sort_vectors();
    return 0;
  }

 protected:
  struct scratch {
    R* work;
    int64_t* iwork;
  };

  /// iwork has the published layout: scratch, then indxq.
  division(const division_plan& plan, int64_t threads, R* d, R* e, R* work, int64_t* iwork)
      : plan_(plan), threads_(threads), d_(d), e_(e), indxq_(iwork + 4 * plan.n + 3), callers_{work, iwork} {}
  ~division() = default;

  /// The elements of work that a merge to this order needs
  virtual int64_t merge_work(int64_t order) const = 0;
  /// Where the eigenvectors of a leaf are to go
  virtual matrix_view<R> vectors_of_leaf(int64_t leaf) const = 0;
  virtual void use_vectors_of_leaf(int64_t /*leaf*/, int64_t /*threads*/) const {}
  /// Returns info
  virtual int64_t merge(int64_t level, int64_t index, scratch own, int64_t threads) = 0;
  /// Puts the eigenvectors into the order of indxq.
  virtual void sort_vectors() const = 0;

  template <class T>
  void copy_sorted(matrix_view<T> unsorted, matrix_view<T> sorted) const {
    lapack_region(threads_, [&](int64_t thread, int64_t team) {
      const range mine = split_remainder_first(plan_.n, team, thread);
      for (int64_t j = mine.first; j < mine.last; ++j)
        std::copy_n(unsorted.at(0, indxq_[j] - 1), sorted.rows, sorted.at(0, j));
    });
  }

  const division_plan plan_;
  const int64_t threads_;
  R *const d_, *const e_;
  int64_t* const indxq_;  // for the rows of each subproblem, the order that sorts its eigenvalues
  scratch callers_;

 private:
  /// Each thread gets what the largest leaf or merge needs that it may meet alone.
  void allocate_scratch() {
    constexpr int64_t alignment = 32;
    int64_t level = 0;
    while (level < plan_.levels && plan_.parts(level + 1) >= plan_.least_threaded_merges) ++level;
    const int64_t order = plan_.largest_part(level);
    work_stride_ = round_up(std::max(stedc_work(plan_.largest_part(0)), merge_work(order)), alignment);
    iwork_stride_ = round_up(stedc_iwork(order), alignment);
    own_work_ = work_buffer<R>(threads_ * work_stride_);
    own_iwork_ = work_buffer<int64_t>(threads_ * iwork_stride_);
  }
  bool has_scratch() const { return own_work_ && own_iwork_; }
  scratch scratch_of(int64_t thread) const {
    return {&own_work_[thread * work_stride_], &own_iwork_[thread * iwork_stride_]};
  }

  /// T = diag(T1, T2) + |e| v v^T at every border between two leaves
  void tear() const {
    for (int64_t leaf = 1; leaf < plan_.parts(0); ++leaf) {
      const int64_t row = plan_.part(0, leaf).first;
      d_[row - 1] -= std::abs(e_[row - 1]);
      d_[row] -= std::abs(e_[row - 1]);
    }
  }

  /// The solvers of the leaves may take a NaN for a split, and return finite eigenvalues without a word.
  bool holds_nan(range rows) const {
    const auto is_nan = [](R x) { return std::isnan(x); };
    return std::any_of(d_ + rows.first, d_ + rows.last, is_nan) ||
           std::any_of(e_ + rows.first, e_ + rows.last - 1, is_nan);
  }

  void solve_leaves() {
    const bool side_by_side = has_scratch();
    const int64_t leaves = plan_.parts(0);
    lapack_dynamic_loop(side_by_side ? std::min(threads_, leaves) : 1, leaves, [&](int64_t leaf, int64_t thread) {
      const range rows = plan_.part(0, leaf);
      if (failure_.number() < plan_.failure_in(rows)) return;
      if (holds_nan(rows)) return failure_.report(plan_.failure_in(rows));
      const matrix_view<R> z = vectors_of_leaf(leaf);
      const auto [work, iwork] = side_by_side ? scratch_of(thread) : callers_;
      R *d = d_ + rows.first, *e = e_ + rows.first;
      const bool divided = side_by_side && rows.size() >= plan_.least_divided_leaf;
      if ((divided ? orvo_lapack_stedc(d, e, z, work, iwork) : orvo_lapack_steqr(d, e, z, work)) != 0)
        return failure_.report(plan_.failure_in(rows));
      use_vectors_of_leaf(leaf, side_by_side ? 1 : threads_);
      std::iota(indxq_ + rows.first, indxq_ + rows.last, 1);
    });
  }

  /// All merges of a level are made even after one has failed, as others may wait for it.
  void merge_level(int64_t level) {
    const int64_t merges = plan_.parts(level);
    const bool side_by_side = has_scratch() && merges >= plan_.least_threaded_merges;
    lapack_dynamic_loop(side_by_side ? std::min(threads_, merges) : 1, merges, [&](int64_t index, int64_t thread) {
      const scratch own = side_by_side ? scratch_of(thread) : callers_;
      if (merge(level, index, own, side_by_side ? 1 : threads_) != 0)
        failure_.report(plan_.failure_in(plan_.part(level, index)));
    });
  }

  void sort_values() const {
    const int64_t n = plan_.n;
    // The rotations of a deflation may leave close eigenvalues out of order by a rounding error.
    for (int64_t next = 1; next < n; ++next)
      for (int64_t i = next; i > 0 && d_[indxq_[i] - 1] < d_[indxq_[i - 1] - 1]; --i)
        std::swap(indxq_[i], indxq_[i - 1]);
    R* values = callers_.work;
    for (int64_t i = 0; i < n; ++i) values[i] = d_[indxq_[i] - 1];
    std::copy_n(values, n, d_);
  }

  work_buffer<R> own_work_;
  work_buffer<int64_t> own_iwork_;
  int64_t work_stride_ = 0, iwork_stride_ = 0;
  first_failure failure_;
};

}  // namespace orvo
