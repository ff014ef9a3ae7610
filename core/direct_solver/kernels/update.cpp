// The update of a target panel by the last rows of a source. Every kind of factor comes down to C -= A B^T:
//
//        source          target
//       +------+       +--------+
//       |      |       | .  . . |      B: the source's rows that are columns of the target
//     B | ==== |  -->  | x  x . |      A: those and all rows below
//     B | ==== |       | x  x . |
//       | ---- |       | .  . . |      Where A's rows are consecutive rows of the target, one product goes straight
//       +------+       | x  x . |      into it. Otherwise the product is formed apart and then subtracted.
//                      +--------+
#include "core/blas/level3.hpp"
#include "core/direct_solver/kernels/pivots.hpp"

namespace orvo::pds {
namespace {

/// Consecutive scalar rows of the target, packed into one entry of the work space. No panel has 2^31 rows: the dense
/// triangle behind it would have 2^61 entries.
struct target_run {
  int64_t first, length;

  int64_t packed() const { return first << 32 | length; }
  static target_run unpacked(int64_t word) { return {word >> 32, word & 0xffffffff}; }
};

/// Runs shorter than this, on average, are subtracted faster entry by entry.
constexpr int64_t long_run = 8;

/// One of the target's two arrays; U lacks the rows of the diagonal block.
template <class T>
struct target_block {
  T* c;
  int64_t ldc;
  int64_t first_row;
};

template <class T>
struct operand {
  const T* values;
  int64_t ld;
};

/// What one member of the team does for one pair of panels
template <class T, class I>
class pair_update {
 public:
  pair_update(const update_source<T, I>& source, const panel_view<T, I>& target, const panel_work<T>& work)
      : rows_(source.list), target_(target), work_(work), depth_(source.width) {
    inside_ = std::lower_bound(rows_.rows, rows_.rows + rows_.length, target.columns.last) - rows_.rows;
    columns_ = rows_.offset(inside_);
  }

  /// The source's rows that are columns of the target, in list entries and in scalars
  int64_t inside() const { return inside_; }
  int64_t columns() const { return columns_; }
  /// Work space behind the largest product
  T* spare() const { return work_.values + rows_.offset(rows_.length) * columns_; }

  /// C -= A op(B) in the rows at `positions` of the source's list
  void subtract(range positions, operand<T> a, char trans, operand<T> b, target_block<T> to) const {
    if (positions.empty()) return;
    const int64_t first = rows_.offset(positions.first);
    const int64_t m = rows_.offset(positions.last) - first;
    if (consecutive(positions) && consecutive({0, inside_})) {
      T* c = to.c + (target_row(positions.first) - to.first_row) + target_row(0) * to.ldc;
      return orvo_blas_xgemm('N', trans, m, columns_, depth_, T(-1), a.values + first, a.ld, b.values, b.ld, T(1), c,
                             to.ldc);
    }
    T* product = work_.values + first * columns_;
    orvo_blas_xgemm('N', trans, m, columns_, depth_, T(1), a.values + first, a.ld, b.values, b.ld, T(0), product, m);

    int64_t* places = work_.rel_rows + positions.first;
    if (rows_.scalar() && list_places(positions, to.first_row, places) * long_run > m)
      subtract_entries(product, m, places, to);
    else
      subtract_runs(product, m, places, list_runs(positions, to.first_row, places), to);
  }

 private:
  int64_t from_end(int64_t position) const { return work_.row_map[rows_.rows[position] - 1]; }
  bool consecutive(range positions) const {
    return from_end(positions.first) - from_end(positions.last - 1) < positions.size();
  }
  /// The scalar row in the target; for the first inside() positions it is the column as well.
  int64_t target_row(int64_t position) const {
    return target_.list.offset(target_.list.length - 1 - from_end(position));
  }

  /// The target's row for each of the scalar rows at `positions`; returns the number of runs that they form.
  int64_t list_places(range positions, int64_t first_row, int64_t* places) const {
    const int64_t last_row = target_.list.length - 1 - first_row;
    for (int64_t i = 0; i < positions.size(); ++i) places[i] = last_row - from_end(positions.first + i);
    int64_t runs = 1;
    for (int64_t i = 1; i < positions.size(); ++i) runs += places[i] == places[i - 1] + 1 ? 0 : 1;
    return runs;
  }

  /// The same rows as runs, of any storage; returns their number.
  int64_t list_runs(range positions, int64_t first_row, int64_t* runs) const {
    int64_t count = 0;
    target_run run{target_row(positions.first) - first_row, 0};
    for (int64_t p = positions.first; p < positions.last; ++p) {
      const int64_t row = target_row(p) - first_row;
      if (row != run.first + run.length) {
        runs[count++] = run.packed();
        run = {row, 0};
      }
      run.length += rows_.size(p);
    }
    runs[count++] = run.packed();
    return count;
  }

  void subtract_entries(const T* product, int64_t m, const int64_t* places, target_block<T> to) const {
    for (int64_t j = 0; j < inside_; ++j) {
      T* __restrict c = to.c + target_row(j) * to.ldc;
      const T* __restrict from = product + j * m;
      for (int64_t i = 0; i < m; ++i) c[places[i]] -= from[i];
    }
  }

  void subtract_runs(const T* product, int64_t m, const int64_t* runs, int64_t count, target_block<T> to) const {
    for (int64_t p = 0; p < inside_; ++p) {
      const int64_t first_column = target_row(p);
      for (int64_t j = 0; j < rows_.size(p); ++j) {
        const T* __restrict from = product + (rows_.offset(p) + j) * m;
        for (int64_t r = 0; r < count; ++r) {
          const target_run run = target_run::unpacked(runs[r]);
          T* __restrict c = to.c + (first_column + j) * to.ldc + run.first;
          for (int64_t i = 0; i < run.length; ++i) c[i] -= from[i];
          from += run.length;
        }
      }
    }
  }

  const row_list<I>& rows_;
  const panel_view<T, I>& target_;
  const panel_work<T>& work_;
  int64_t depth_;  // the source's width
  int64_t inside_, columns_;
};

/// `rows` of S D, into an array of leading dimension ldb
template <class T, class I>
void multiply_by_d(bool hermitian, const update_source<T, I>& source, range rows, T* b, int64_t ldb) {
  const pivot_blocks<T, I>& d = source.d;
  for (int64_t j = 0; j < source.width; ++j) {
    const T* __restrict x1 = source.l + j * source.ldl;
    T* __restrict y1 = b + j * ldb;
    const T d11 = d.diagonal[j * d.stride];
    if (d.pivots[j] > 0) {
      for (int64_t i = rows.first; i < rows.last; ++i) y1[i] = x1[i] * d11;
      continue;
    }
    const T d21 = d.subdiagonal[j * d.stride];
    const T d12 = mirrored(hermitian, d21);
    ++j;
    const T d22 = d.diagonal[j * d.stride];
    const T* __restrict x2 = source.l + j * source.ldl;
    T* __restrict y2 = b + j * ldb;
    for (int64_t i = rows.first; i < rows.last; ++i) {
      y1[i] = x1[i] * d11 + x2[i] * d21;
      y2[i] = x1[i] * d12 + x2[i] * d22;
    }
  }
}

}  // namespace

template <class T, class I>
void orvo_pds_upd_block(const kernel_team& team, factor_form form, const update_source<T, I>& source,
                        const panel_view<T, I>& target, const panel_work<T>& work) {
  const pair_update<T, I> update(source, target, work);
  if (update.inside() == 0) return;
  const range mine = team.share(source.list.length);
  const operand<T> l{source.l, source.ldl};
  const target_block<T> target_l{target.l, target.ldl, 0};
  team.meet();
  if (form.shape == factor_shape::cholesky) {
    update.subtract(mine, l, is_complex<T> ? 'C' : 'T', l, target_l);
  } else if (form.has_u()) {
    const operand<T> u{source.u, source.ldu};
    update.subtract(mine, l, 'T', u, target_l);
    update.subtract(overlap(mine, {update.inside(), source.list.length}), u, 'T', l,
                    {target.u, target.ldu, target.width});
  } else {
    multiply_by_d(form.hermitian, source, team.share(update.columns()), update.spare(), update.columns());
    team.meet();
    update.subtract(mine, l, is_complex<T> && form.hermitian ? 'C' : 'T', {update.spare(), update.columns()}, target_l);
  }
  team.meet();
}

#define INSTANTIATE(T, I)                                                                       \
  template void orvo_pds_upd_block(const kernel_team&, factor_form, const update_source<T, I>&, \
                                   const panel_view<T, I>&, const panel_work<T>&);
ORVO_PDS_FOR_EACH_TYPE(INSTANTIATE)

}  // namespace orvo::pds
