// The factorization of one panel: its diagonal block by the team's leader, then the rows below by all members.
#include "core/blas/level3.hpp"
#include "core/direct_solver/kernels/pivots.hpp"
#include "core/lapack/cholesky/cholesky.hpp"

namespace orvo::pds {
namespace {

// Yields 0, the column counted from 1 where the Cholesky routine stopped, or -1 for a diagonal
// entry that is not finite. `counts` changes only on success.
template <class T, class I>
int64_t factor_definite(const panel_view<T, I>& panel, pivot_counts& counts) {
  if (const int64_t column = orvo_lapack_xpotrf('L', panel.width, panel.l, panel.ldl)) return column;
  // The routine's 0 alone is not relied on: an infinite pivot is positive and has a square root,
  // so the diagonal is tested entry by entry.
  for (int64_t j = 0; j < panel.width; ++j)
    if (!is_finite(panel.l[j + j * panel.ldl])) return -1;
  counts.positive += panel.width;
  return 0;
}

template <class T, class I>
int64_t factor_diagonal(factor_form form, const panel_view<T, I>& p, real_of<T> threshold, pivot_counts& counts) {
  // Rows below raise the floor for tiny pivots when the threshold is negative. In double
  // precision, -1e-8 gives about 9.5e-15 with rows below and 1.2e-15 without.
  const pivot_rule rule(threshold, p.below() > 0);
  switch (form.shape) {
    case factor_shape::cholesky: return factor_definite(p, counts);
    case factor_shape::single_pivots:
      return orvo_pds_getf2(form.hermitian, p.width, p.l, p.ldl, p.pivots, rule, counts);
    case factor_shape::bunch_kaufman:
      return orvo_pds_sytf2(form.hermitian, p.width, p.l, p.ldl, p.pivots, rule, counts);
    default: return orvo_pds_getc2(p.width, p.l, p.ldl, p.pivots, p.col_pivots, rule, counts);
  }
}

/// Rows below the diagonal block, of L or of U
template <class T>
struct lower_rows {
  int64_t m, n;
  T* a;
  int64_t lda;

  T* column(int64_t j) const { return a + j * lda; }

  // Replays on these rows the interchanges chosen in the diagonal block, in the same order, since
  // later ones act on columns already moved.
  template <class I>
  void interchange_columns(const I* pivots) const {
    for_each_interchange(n, pivots, [&](int64_t, int64_t j, int64_t other) {
      std::swap_ranges(column(j), column(j) + m, column(other));
    });
  }

  /// A = A op(triangle)^-1
  void solve(char uplo, char trans, char diag, const T* triangle, int64_t ldt) const {
    // A 1 x 1 unit triangle is the identity, so that solve is skipped.
    if (n > 1 || diag == 'N') orvo_blas_xtrsm('R', uplo, trans, diag, m, n, T(1), triangle, ldt, a, lda);
  }

  /// A = A D^-1, D standing in the diagonal block
  template <class I>
  void divide(bool hermitian, const T* block, int64_t ldb, const I* pivots) const {
    for (int64_t j = 0; j < n; ++j) {
      const T* d = block + j + j * ldb;
      T* __restrict x1 = column(j);
      if (pivots[j] > 0) {
        const T reciprocal = T(1) / d[0];
        for (int64_t i = 0; i < m; ++i) x1[i] *= reciprocal;
        continue;
      }
      // The second column of a pair is consumed here, while `d` still points at the first: d[0],
      // d[1] and d[1 + ldb] are the block's lower triangle. For 1, 2, 1 the row (5, 4) becomes (1,
      // 2).
      T* __restrict x2 = column(++j);
      const pair_inverse<T> inverse(hermitian, d[0], d[1], d[1 + ldb]);
      for (int64_t i = 0; i < m; ++i) {
        // Both old values are read first, as each result needs both.
        const T y1 = x1[i];
        const T y2 = x2[i];
        x1[i] = inverse.first(y1, y2);
        x2[i] = inverse.second(y1, y2);
      }
    }
  }
};

}  // namespace

// The other shapes solve with the triangle in the panel itself. Here `work` gets a copy, because
// the panel must keep D for the division.
template <class T, class I>
void orvo_pds_prepare_below(factor_form form, const panel_view<T, I>& panel, T* work) {
  if (form.shape != factor_shape::bunch_kaufman) return;
  const int64_t w = panel.width;
  // Only the lower triangle is filled; the later solve reads no more.
  for (int64_t j = 0; j < w; ++j) std::copy_n(panel.l + j + j * panel.ldl, w - j, work + j + j * w);
  // The entry under the diagonal of a 2 x 2 block belongs to D.
  for (int64_t j = 0; j < w; ++j) {
    if (panel.pivots[j] > 0) continue;
    work[j + 1 + j * w] = T(0);
    ++j;
  }
  // Bunch-Kaufman has left the columns before a pivot as they were.
  for_each_interchange(w, panel.pivots, [&](int64_t pivot, int64_t i, int64_t other) {
    // With pivots 1, -4, -4, 4 the one call is (1, 2, 3), which swaps rows 2 and 3 in column 0
    // alone.
    for (int64_t j = 0; j < pivot; ++j) std::swap(work[i + j * w], work[other + j * w]);
  });
}

// Needs the diagonal block factored and `work` prepared. Members with disjoint `rows` write
// disjoint entries, so no barrier is needed inside.
template <class T, class I>
void orvo_pds_fct_below(factor_form form, const panel_view<T, I>& panel, range rows, const T* work) {
  if (rows.empty()) return;
  const lower_rows<T> l21{rows.size(), panel.width, panel.l + panel.width + rows.first, panel.ldl};
  if (form.shape == factor_shape::cholesky) {
    l21.solve('L', is_complex<T> ? 'C' : 'T', 'N', panel.l, panel.ldl);
  } else if (form.has_u()) {
    // L21 = A21 Q U11^-1,  U12^T = A12^T P^T L11^-T
    l21.interchange_columns(panel.col_pivots);
    l21.solve('U', 'N', 'N', panel.l, panel.ldl);
    // `u` has no rows for the diagonal block, hence no offset by the width as in `l`.
    const lower_rows<T> u12{rows.size(), panel.width, panel.u + rows.first, panel.ldu};
    u12.interchange_columns(panel.pivots);
    u12.solve('L', 'T', 'U', panel.l, panel.ldl);
  } else {
    // L21 = A21 P^T L11^-T D^-1
    const char trans = is_complex<T> && form.hermitian ? 'C' : 'T';
    l21.interchange_columns(panel.pivots);
    if (form.shape == factor_shape::bunch_kaufman)
      l21.solve('L', trans, 'U', work, panel.width);
    else
      l21.solve('L', trans, 'U', panel.l, panel.ldl);
    // D is read from the panel, since `work` has zeros in place of its off-diagonal entries.
    l21.divide(form.hermitian, panel.l, panel.ldl, panel.pivots);
  }
}

template <class T, class I>
int64_t orvo_pds_fct_block(const kernel_team& team, factor_form form, const panel_view<T, I>& panel,
                           real_of<T> threshold, T* work, pivot_counts& counts) {
  int64_t info = 0;
  team.meet();
  if (team.leads()) {
    info = factor_diagonal(form, panel, threshold, counts);
    if (panel.below() > 0) orvo_pds_prepare_below(form, panel, work);
  }
  // The others read the diagonal block, the pivots and `work`, so they wait until the leader has
  // written them.
  team.meet();
  // The other members don't learn of a failure; their rows are then wasted work, and no more.
  if (info == 0) orvo_pds_fct_below(form, panel, team.share(panel.below()), work);
  // A leader that failed must still come here, or the others would wait forever.
  team.meet();
  // Members other than the leader return 0 whatever happened.
  return info;
}

#define INSTANTIATE(T, I)                                                                                       \
  template void orvo_pds_prepare_below(factor_form, const panel_view<T, I>&, T*);                               \
  template void orvo_pds_fct_below(factor_form, const panel_view<T, I>&, range, const T*);                      \
  template int64_t orvo_pds_fct_block(const kernel_team&, factor_form, const panel_view<T, I>&, real_of<T>, T*, \
                                      pivot_counts&);
ORVO_PDS_FOR_EACH_TYPE(INSTANTIATE)

}  // namespace orvo::pds
