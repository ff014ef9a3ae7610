// The second half of a merge: the roots of the secular equation and its eigenvectors U on the team, then Q = Q2 U in
// two products, which pass over the zero blocks of Q2.
#include "blas/level3/gemm/gemm.hpp"
#include "lapack/auxiliary/auxiliary.hpp"
#include "lapack/divide_conquer/merge.hpp"

namespace orvo {

template <class R>
int64_t solve(const secular_equation<R>& equation, R* scratch, int64_t threads) {
  // Shares are cut in granules of 16 floats or 8 doubles, so that neighbouring threads seldom
  // write to the same cache line of a vector.
  constexpr int64_t cache_line = 64 / sizeof(R);
  const int64_t k = equation.k;
  first_failure lost_root;
  lapack_region(threads, [&](int64_t thread, int64_t team) {
    const range mine = split_granules(k, cache_line, team, thread);
    for (int64_t j = mine.first; j < mine.last; ++j)
      if (equation.find_root(j) != 0) lost_root.report(j);
    // All roots must be tried before lost_root is read. Every thread then sees the same answer,
    // and either all return or all go on; if only some returned, the others would wait at the next
    // barrier for ever.
    team_barrier(team);
    if (lost_root) return;
    equation.correct_weights(mine);
    // The vectors are formed from the whole of the corrected weights, not just from the thread's
    // own share.
    team_barrier(team);
    equation.form_vectors(mine, scratch ? scratch + thread * k : nullptr);
  });
  // Only the index of a lost root was kept, so it is looked for again to get its info. As the
  // lowest index wins, the result does not depend on which thread failed first.
  return lost_root ? equation.find_root(lost_root.number()) : 0;
}

template <class R>
int64_t orvo_lapack_laed3(int64_t k, int64_t n1, R* d, matrix_view<R> q, R rho, R* dlamda, const R* q2,
                          const int64_t* indx, const int64_t* ctot, R* w, R* s, int64_t threads) {
  // Everything was deflated: d and q already hold the result and stay untouched.
  if (k == 0) return 0;
  const int64_t n = q.rows;
  work_buffer<R> scratch;
  if (threads > 1 && n > largest_sequential_secular<R>) scratch = work_buffer<R>(k * threads);
  // The buffer is empty when one thread is to do the work, up to n = 1000 for float and 400 for
  // double, or when its memory was not obtained. Both cases go to the sequential routine.
  if (!scratch) return orvo_lapack_xlaed3(k, n1, d, q, rho, dlamda, q2, indx, ctot, w, s);

  // U is built in the leading k by k block of q, the same memory that later receives the product.
  const secular_equation<R> equation{k, rho, dlamda, w, d, q.block({0, k}, {0, k}), indx, s};
  if (const int64_t info = solve(equation, scratch.data(), threads)) return info;

  // The lower half first: it overwrites no row of U that the upper half needs, as that has at most n1 columns.
  const auto multiply = [&](matrix_view<const R> half, range rows_of_u, int64_t first_row) {
    // No remaining column reaches into this half, so its rows of Q are zero and there is nothing
    // to multiply.
    if (rows_of_u.empty()) return orvo_lapack_laset('A', half.rows, k, R(0), R(0), q.at(first_row, 0), q.ld);
    // The product may overwrite these rows of U in q, so gemm reads them from a copy in s, packed
    // with half.cols as its leading dimension.
    orvo_lapack_lacpy('A', half.cols, k, q.at(rows_of_u.first, 0), q.ld, s, half.cols);
    orvo_blas_gemm('N', 'N', half.rows, k, half.cols, R(1), half.data, half.ld, s, half.cols, R(0), q.at(first_row, 0),
                   q.ld);
  };
  const packed_vectors<const R> packed(n, n1, ctot, q2);
  multiply(packed.lower, packed.with_lower, n1);
  multiply(packed.upper, packed.with_upper, 0);
  return 0;
}

#define INSTANTIATE(p, R)                                                                                   \
  template int64_t solve(const secular_equation<R>&, R*, int64_t);                                          \
  template int64_t orvo_lapack_laed3(int64_t, int64_t, R*, matrix_view<R>, R, R*, const R*, const int64_t*, \
                                     const int64_t*, R*, R*, int64_t);
ORVO_FOR_EACH_REAL(INSTANTIATE)

static int64_t refused_by_laed3(int64_t k, int64_t n, int64_t ldq) {
  // The results are the positions of k, n and ldq in the argument list of the exported routine.
  if (k < 0) return 1;
  if (n < k) return 2;
  if (ldq < std::max<int64_t>(1, n)) return 6;
  return 0;
}

}  // namespace orvo

using namespace orvo;

#define EXPORT(p, R)                                                                                                 \
  void orvo_lapack_##p##laed3(const int64_t* k, const int64_t* n, const int64_t* n1, R* d, R* q, const int64_t* ldq, \
                              const R* rho, R* dlamda, const R* q2, const int64_t* indx, const int64_t* ctot, R* w,  \
                              R* s, int64_t* info) {                                                                 \
    const int64_t position = refused_by_laed3(*k, *n, *ldq);                                                         \
    *info = position ? refuse<R>("LAED3", position)                                                                  \
                     : orvo_lapack_laed3<R>(*k, *n1, d, {q, *n, *k, *ldq}, *rho, dlamda, q2, indx, ctot, w, s,       \
                                            lapack_budget());                                                        \
  }
ORVO_FOR_EACH_REAL(EXPORT)
