// The arithmetic on panels: one panel's update of another, and a panel's own factorization. The kernels see views,
// never the whole factor, so a panel may lie anywhere. core/direct_solver/factor.hpp tells the formats.
#pragma once

#include "core/direct_solver/factor.hpp"
#include "core/serv/barrier.hpp"
#include "core/serv/split.hpp"

namespace orvo::pds {

/// The threads that share one call, all with the same arguments but `member`. They meet on entry and on exit, and
/// divide the rows between them.
struct kernel_team {
  barrier_cell* cell = nullptr;
  int64_t size = 1;
  int64_t member = 0;

  bool leads() const { return member == 0; }
  void meet() const {
    if (size > 1) group_barrier(*cell, member, size);
  }
  range share(int64_t n) const { return size > 1 ? split_remainder_first(n, size, member) : range{0, n}; }
};

/// The work space of one team
template <class T>
struct panel_work {
  int64_t* row_map = nullptr;   // n: what orvo_pds_ldindx_zovuvod_zep has made of the target's list
  int64_t* rel_rows = nullptr;  // as long as the longest list
  T* values = nullptr;          // work_area_size(greatest height, greatest width); need not be zero
};

struct pivot_counts {
  int64_t perturbed = 0;
  int64_t positive = 0, negative = 0;  // of real symmetric and Hermitian matrices
};

/// Which pivots are small, and how far they are raised: see least_pivot and make_usable in pivots.hpp.
template <class R>
struct pivot_rule {
  R threshold;
  bool rows_below = false;  // the panel has some

  pivot_rule(R value, bool has_rows_below = false) : threshold(value), rows_below(has_rows_below) {}
};

/// The D of a panel. A negative pivot marks the two columns of a 2 x 2 block, and only there is `subdiagonal` read.
template <class T, class I>
struct pivot_blocks {
  const T* diagonal = nullptr;
  const T* subdiagonal = nullptr;
  int64_t stride = 1;
  const I* pivots = nullptr;
};

/// The last rows of a factored panel, from the first one that is a column of the target
template <class T, class I>
struct update_source {
  const T* l = nullptr;  // list.offset(list.length) x width
  int64_t ldl = 0;
  const T* u = nullptr;  // the same rows of U12^T
  int64_t ldu = 0;
  int64_t width = 0;
  row_list<I> list;
  pivot_blocks<T, I> d;
};

/// The last `count` (block) rows of a panel, none of them in its diagonal block
template <class T, class I>
update_source<T, I> last_rows_of(const panel_view<T, I>& panel, int64_t count) {
  const int64_t skipped = panel.list.offset(panel.list.length - count);
  return {.l = panel.l + skipped,
          .ldl = panel.ldl,
          .u = panel.u ? panel.u + (skipped - panel.width) : nullptr,
          .ldu = panel.ldu,
          .width = panel.width,
          .list = panel.list.tail(count),
          .d = {panel.l, panel.l + 1, panel.ldl + 1, panel.pivots}};
}

/// row_map[r - 1] = the distance of row r from the end of the list
template <class I>
void orvo_pds_ldindx_zovuvod_zep(const row_list<I>& list, int64_t* row_map) {
  for (int64_t i = 0; i < list.length; ++i) row_map[list.rows[i] - 1] = list.length - 1 - i;
}

/// With S the source's rows and S1 those of them that are the target's columns: target -= S S1^H, or S D S1^T (^H for a
/// Hermitian matrix); of an LU, L -= L U1^T and below the diagonal block U -= U L1^T. Every row of the source must be
/// in the target's list. Serves all storages, and cannot fail.
template <class T, class I>
ORVO_CORE_API void orvo_pds_upd_block(const kernel_team& team, factor_form form, const update_source<T, I>& source,
                                      const panel_view<T, I>& target, const panel_work<T>& work);

/// Factors a panel that has all its updates. Except by Cholesky, small pivots are counted and raised as make_usable in
/// pivots.hpp has it. The team's leader counts, and gets the result: 0, the scalar column (from 1) where Cholesky
/// failed, or -1 for a pivot that is zero or not finite. `work` holds width^2 values.
template <class T, class I>
ORVO_CORE_API int64_t orvo_pds_fct_block(const kernel_team& team, factor_form form, const panel_view<T, I>& panel,
                                         real_of<T> threshold, T* work, pivot_counts& counts);

// --- The steps of orvo_pds_fct_block, for those who have factored the diagonal block apart

/// Makes in `work` what orvo_pds_fct_below needs there: of a Bunch-Kaufman block, L11 with all interchanges applied.
template <class T, class I>
ORVO_CORE_API void orvo_pds_prepare_below(factor_form form, const panel_view<T, I>& panel, T* work);

/// Turns `rows` of A21 and A12^T, counted from 0 below the factored diagonal block, into those of L21 and U12^T.
template <class T, class I>
ORVO_CORE_API void orvo_pds_fct_below(factor_form form, const panel_view<T, I>& panel, range rows, const T* work);

// --- The n x n diagonal block. Each returns 0, or -1 for a pivot that is zero or not finite; the interchanges are
// valid even then.

/// Bunch-Kaufman, on the lower triangle
template <class T, class I>
ORVO_CORE_API int64_t orvo_pds_sytf2(bool hermitian, int64_t n, T* a, int64_t lda, I* pivots,
                                     pivot_rule<real_of<T>> rule, pivot_counts& counts);
/// Single symmetric pivots, the largest diagonal entry first, on the lower triangle
template <class T, class I>
ORVO_CORE_API int64_t orvo_pds_getf2(bool hermitian, int64_t n, T* a, int64_t lda, I* pivots,
                                     pivot_rule<real_of<T>> rule, pivot_counts& counts);
/// LU with complete pivoting
template <class T, class I>
ORVO_CORE_API int64_t orvo_pds_getc2(int64_t n, T* a, int64_t lda, I* row_pivots, I* col_pivots,
                                     pivot_rule<real_of<T>> rule, pivot_counts& counts);

}  // namespace orvo::pds
