/*
 * Reduces a pair of matrices to Hessenberg and triangular form and runs QZ sweeps on such a pair,
 * with complex rotations. Both stages work alike: rotations are found on a small diagonal block
 * and kept in the lists left and right, from which the apply methods replay them on the remaining
 * rows and columns. A replay must keep the order of finding, which is falling in the reduction and
 * rising in a sweep.
 */
#include "core/lapack/qz/steps.hpp"

#include "core/blas/level1.hpp"
#include "core/lapack/routines.hpp"

ORVO_LAPACK_COMPLEX_ROUTINE(hgeqz, void(char job, char compq, char compz, int64_t n, int64_t ilo, int64_t ihi, T* h,
                                        int64_t ldh, T* t, int64_t ldt, T* alpha, T* beta, T* q, int64_t ldq, T* z,
                                        int64_t ldz, T* work, int64_t lwork, orvo::real_of<T>* rwork, int64_t* info))

namespace orvo {

template <class T>
void reduction_block<T>::generate(range some) const {
  const matrix_view<T>& a = pair.a;
  const matrix_view<T>& b = pair.b;
  const range block{steps.first, steps.last + 1};
  for (int64_t j = some.last - 1; j >= some.first; --j) {
    const rotation_run<T> of_rows = left.eliminate(j, a(j, column), a(j + 1, column));
    rotate_rows(of_rows, a, block);
    // Rows j and j + 1 of B are zero left of column j. The rotation fills B(j + 1, j), which the
    // column rotation then removes.
    rotate_rows(of_rows, b, {j, block.last});
    const rotation_run<T> of_columns = right.eliminate(j, b(j + 1, j + 1), b(j + 1, j));
    rotate_columns(of_columns, a, block);
    rotate_columns(of_columns, b, {block.first, j + 1});
  }
}

template <class T>
void reduction_block<T>::apply(range some, range lines) const {
  // What `lines` holds of the next stretch of the numbering
  int64_t passed = 0;
  // `passed` grows even where nothing overlaps, so the calls below must keep the stretches that
  // lines() counts. With column 0, steps {3, 6}, and order and ihi 10, they take the numbers 0-1,
  // 2-4, 5-7, 8-10, 11-13 and 14-16, 17 in all.
  const auto next = [&](range stretch) {
    const int64_t shift = stretch.first - passed;
    passed += stretch.size();
    return overlap(stretch, {lines.first + shift, lines.last + shift});
  };
  const range before{0, steps.first}, behind{steps.last + 1, pair.order()};
  const rotation_run<T> of_rows = left.run(some, step_order::falling);
  const rotation_run<T> of_columns = right.run(some, step_order::falling);
  rotate_rows(of_rows, pair.a, next({column + 1, before.last}));
  rotate_rows(of_rows, pair.a, next(behind));
  rotate_rows(of_rows, pair.b, next(behind));
  rotate_columns(of_columns, pair.b, next(before));
  rotate_columns(of_columns, pair.a, next(before));
  rotate_columns(of_columns, pair.a, next({behind.first, ihi}));
}

template <class T>
void qz_sweep<T>::chase(range some) const {
  for (int64_t j = some.first; j < some.last; ++j) {
    if (j > steps.first) left.eliminate(j, h(j, j - 1), h(j + 1, j - 1));
    apply_left({j, j + 1}, {j, some.last + 1});
    // The next step needs only rows j + 1 and j + 2 of H, which hold H(j + 1, j) and the new bulge
    // H(j + 2, j); the last step has no row j + 2. Rows up to j meet no later row rotation of the
    // sweep, so they can wait for apply_right.
    rotate_columns(right.eliminate(j, t(j + 1, j + 1), t(j + 1, j)), h, {j + 1, std::min(j + 2, steps.last) + 1});
  }
}

template <class T>
void qz_sweep<T>::apply_left(range some, range columns) const {
  rotate_rows(left.run(some), h, columns);
  rotate_rows(left.run(some), t, columns);
}

template <class T>
void qz_sweep<T>::apply_right(range some, const matrix_view<T>& x, int64_t top) const {
  rotate_columns(right.run(some), x, {top, some.first});
  // chase has done the rows below j. Of steps {4, 7}, step 4 still owes row 4, step 5 rows 4 and
  // 5, and step 6 rows 4 to 6.
  for (int64_t j = some.first; j < some.last; ++j) rotate_columns(right.run({j, j + 1}), x, {some.first, j + 1});
}

template <class T>
void qz_sweep<T>::run() const {
  in_blocks(steps, window, [&](range some) {
    chase(some);
    // Must come before the next chase, which works on the first of these columns.
    apply_left(some, {some.last + 1, columns_end});
    apply_right(some, h, first_row);
    apply_right(some, t, first_row);
  });
}

}  // namespace orvo

using namespace orvo;

template <class T>
void orvo_lapack_xgghrd(const pencil<T>& pair, range active) {
  constexpr int64_t block_steps = 16;
  real_of<T> cq[block_steps], cz[block_steps];
  T sq[block_steps], sz[block_steps];
  // The last two active columns have nothing below the subdiagonal. For active {0, 5} the columns
  // are 0 to 2, and column 0 takes the steps 3, 2, 1.
  for (int64_t column = active.first; column < active.last - 2; ++column)
    in_blocks_backwards({column + 1, active.last - 1}, block_steps, [&](range steps) {
      const reduction_block<T> block{pair, column, active.last, steps, {cq, sq, steps.first}, {cz, sz, steps.first}};
      block.generate(steps);
      block.apply(steps, {0, block.lines()});
      rotate_left_vectors(block.left.run(steps, step_order::falling), pair.q, {0, pair.q.rows});
      rotate_columns(block.right.run(steps, step_order::falling), pair.z, {0, pair.z.rows});
    });
}

template <class T>
int64_t orvo_lapack_xhgeqz(char job, char compq, char compz, int64_t ilo, int64_t ihi, const pencil<T>& pair, T* alpha,
                           T* beta, T* work, int64_t lwork, real_of<T>* rwork) {
  const auto& [h, t, q, z] = pair;
  int64_t info;
  archive::hgeqz<T>(job, compq, compz, pair.order(), ilo, ihi, h.data, h.ld, t.data, t.ld, alpha, beta, q.data, q.ld,
                    z.data, z.ld, work, lwork, rwork, &info);
  return info;
}

template <class T>
real_of<T> orvo_lapack_lanhs(matrix_view<T> h) {
  real_of<T> norm = 0;
  // Elements below the subdiagonal are not read: for order 4 the lengths are 2, 3, 4, 4. hypot
  // joins the column norms without squares that could overflow.
  for (int64_t j = 0; j < h.cols; ++j) norm = std::hypot(norm, orvo_blas_xnrm2(std::min(j + 2, h.rows), h.at(0, j), 1));
  return norm;
}

#define INSTANTIATE(p, T)                                                                                        \
  template struct orvo::reduction_block<T>;                                                                      \
  template struct orvo::qz_sweep<T>;                                                                             \
  template void orvo_lapack_xgghrd(const pencil<T>&, range);                                                     \
  template int64_t orvo_lapack_xhgeqz(char, char, char, int64_t, int64_t, const pencil<T>&, T*, T*, T*, int64_t, \
                                      real_of<T>*);                                                              \
  template real_of<T> orvo_lapack_lanhs(matrix_view<T>);
ORVO_FOR_EACH_COMPLEX(INSTANTIATE)
