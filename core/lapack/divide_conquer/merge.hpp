// The sequential pieces of a merge of divide and conquer, which finds the eigenvalues and vectors of D + rho z z^T.
// Permutations and other index arrays count from 1, as callers of laed2 and laed3 see them.
#pragma once

#include "core/lapack/basics.hpp"

namespace orvo {

/// The kinds of eigenvector in a merge: where they are not zero, or that they are finished
enum column_type : int64_t { upper_column = 1, full_column, lower_column, deflated_column };

/// The arrays of one merge, by the names of laed2
template <class R>
struct ORVO_CORE_API merge_problem {
  int64_t n, n1;
  R* d;
  matrix_view<R> q;
  int64_t* indxq;
  R* rho;
  R *z, *dlamda, *w, *q2;
  int64_t *indx, *indxc, *indxp, *coltyp;

  /// Makes z a unit vector and rho positive, and sorts the eigenvalues into indx. Returns what counts as zero.
  R prepare() const;
  bool is_negligible(R tolerance) const;
  /// Sorts out the eigenvalues that are finished, rotating q where two are close. The others go to dlamda and w; indx
  /// lists the columns by type, and coltyp(1..4) counts them.
  void deflate(R tolerance) const;
};

/// Where q2 holds the columns, which are in the order of their types: the upper halves that are not zero, the lower
/// halves that are not zero, and the deflated columns.
template <class R>
struct packed_vectors {
  range with_upper, with_lower, deflated;
  matrix_view<R> upper, lower, finished;

  packed_vectors(int64_t n, int64_t n1, const int64_t* counts, R* q2)
      : with_upper{0, counts[0] + counts[1]},
        with_lower{counts[0], with_upper.last + counts[2]},
        deflated{with_lower.last, n},
        upper{q2, n1, with_upper.size(), std::max<int64_t>(1, n1)},
        lower{q2 + n1 * upper.cols, n - n1, with_lower.size(), std::max<int64_t>(1, n - n1)},
        finished{lower.data + lower.rows * lower.cols, n, deflated.size(), n} {}
};

/// 1 + rho sum w(i)^2 / (poles(i) - x) = 0, with k poles. The three steps go in this order; each may be divided.
template <class R>
struct ORVO_CORE_API secular_equation {
  int64_t k;
  R rho;
  const R* poles;
  R* w;
  R* roots;
  matrix_view<R> vectors;  // k x k
  const int64_t* order;    // row i of a vector is its element order(i); null: element i
  R* products;             // k elements of scratch

  /// Leaves poles - root in the root's column. Returns 0, or laed4's info.
  int64_t find_root(int64_t j) const;
  /// Replaces w by the vector for which the roots found are exact (Gu and Eisenstat): the eigenvectors are then
  /// orthogonal however close the roots are.
  void correct_weights(range rows) const;
  /// scratch has k elements, and is needed only with an order.
  void form_vectors(range columns, R* scratch) const;
};

/// What laed8 and the merges before it leave behind, so that z can be found without the eigenvectors. Each subproblem
/// has a number: the leaves come first, then level after level.
template <class R>
struct merge_history {
  int64_t levels;
  int64_t *prmptr, *perm, *qptr, *givptr, *givcol;
  R *givnum, *q;

  int64_t number(int64_t level, int64_t index) const {
    return (int64_t{2} << levels) - (int64_t{2} << (levels - level)) + index;
  }
  /// The eigenvectors of a leaf or of a secular equation
  matrix_view<R> vectors(int64_t number, int64_t order) const { return {q + qptr[number] - 1, order, order, order}; }
};

/// A merge that keeps such a history and multiplies the vectors of a dense matrix, if there are any
template <class T>
struct ORVO_CORE_API recorded_merge {
  using R = real_of<T>;
  merge_history<R> history;
  int64_t level, index;  // the lowest merges have level 1
  int64_t n;
  R* d;
  R rho;
  int64_t* indxq;
  matrix_view<T> vectors, copy;  // without rows if not wanted; deflate leaves the vectors that go on in `copy`
  R* work;                       // 3 n
  int64_t* iwork;                // 2 n

  /// Extends the history, so the merges of a level must pass here in their order. Returns what is left to solve.
  secular_equation<R> deflate() const;
};

/// The order that sorts the k ascending roots and the n - k descending deflated eigenvalues behind them
template <class R>
ORVO_CORE_API void sort_merged(int64_t n, int64_t k, const R* d, int64_t* indxq);

}  // namespace orvo
