// The sequential pieces of the QZ method. In both of its stages rotations are found one after the other in a small
// block on the diagonal, and the rest of the pair receives them later, a run at a time. All indices count from 0.
#pragma once

#include "core/lapack/qz/rotations.hpp"

namespace orvo {

/// in_blocks from the end: the piece at the beginning of r comes last and is the short one.
template <class Block>
void in_blocks_backwards(range r, int64_t length, Block&& block) {
  for (int64_t last = r.last; last > r.first; last -= length) block(range{std::max(last - length, r.first), last});
}

/// Some steps of the reduction of one column of A to Hessenberg form, from the bottom up. Step j removes A(j + 1,
/// column) by a rotation of rows, and what that leaves in B(j + 1, j) by one of columns.
///
///         A  . . c c . .      B  . . c c . .       x  the block: both kinds, as they are found
///            r r x x r r             x x r r       r  row rotations only
///            r r x x r r               x r r       c  column rotations only
///            . . c c . .                 . .
template <class T>
struct ORVO_CORE_API reduction_block {
  pencil<T> pair;
  int64_t column, ihi;  // A is zero from row ihi on
  range steps;
  rotation_list<T> left, right;

  /// Finds some of the steps, which must follow those found before.
  void generate(range some) const;
  /// The rows and columns outside the block are numbered through: columns of A, columns of B, rows of B, rows of A.
  int64_t lines() const { return ihi - column - 1 + 2 * pair.order() - 3 * (steps.size() + 1); }
  void apply(range some, range lines) const;
};

/// One QZ sweep: step j moves the bulge from H(j + 1, j - 1) to H(j + 2, j). The left rotation of the first step comes
/// from the shift. Row rotations reach up to column `columns_end`, column rotations begin in row `first_row`.
template <class T>
struct ORVO_CORE_API qz_sweep {
  static constexpr int64_t window = 16;  // steps that are found together

  matrix_view<T> h, t;
  range steps;
  int64_t first_row, columns_end;
  rotation_list<T> left, right;

  /// Finds the next steps, whose columns must have received all earlier row rotations. Their own row rotations go up to
  /// column some.last, and the column rotation of step j to the rows below j.
  void chase(range some) const;
  /// The row rotations of some steps on columns of H and T
  void apply_left(range some, range columns) const;
  /// What chase left of the column rotations of some steps, from row `top` down, in H or T
  void apply_right(range some, const matrix_view<T>& x, int64_t top) const;
  /// The whole sweep
  void run() const;
};

}  // namespace orvo

/// gghrd on one thread and without memory. B is triangular, and Q and Z are set; `active` is ilo to ihi.
template <class T>
ORVO_CORE_API void orvo_lapack_xgghrd(const orvo::pencil<T>& pair, orvo::range active);
/// The published routine; returns info
template <class T>
ORVO_CORE_API int64_t orvo_lapack_xhgeqz(char job, char compq, char compz, int64_t ilo, int64_t ihi,
                                         const orvo::pencil<T>& pair, T* alpha, T* beta, T* work, int64_t lwork,
                                         orvo::real_of<T>* rwork);
/// The Frobenius norm of an upper Hessenberg matrix
template <class T>
ORVO_CORE_API orvo::real_of<T> orvo_lapack_lanhs(orvo::matrix_view<T> h);
