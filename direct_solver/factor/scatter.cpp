/*
 * Brings the matrix's values into the dense storage of panels and reads diagonals, pivots and
 * complement blocks back out. To load, scatter zeroes a range of columns and lets one panel_loader
 * fill them column by column, by blocks or by scalars; targets worked out beforehand say where a
 * value goes, so no row is searched for. The zeroing has to come first, as the loader writes only
 * where the matrix has an entry. Nothing is kept between calls: results go straight into the
 * caller's panel or array.
 */
#include "direct_solver/factor/scatter.hpp"

#include "core/direct_solver/kernels/pivots.hpp"

namespace orvo::pds {
namespace {

/// Copies the entries of single columns into one panel.
template <class T, class I>
class panel_loader {
 public:
  panel_loader(const factor_structure<I>& structure, factor_form form, const matrix_entries<T, I>& entries,
               const panel_view<T, I>& panel)
      : f_(structure), form_(form), in_(entries), panel_(panel) {}

  /// The first scalar column in the panel of (block) column c
  int64_t offset(int64_t c) const { return panel_.list.offset(c - panel_.columns.first); }

  void load_scalars(int64_t c) const {
    // The target in L that belongs to panel_.l[0]. The difference is thus an offset from 0: a
    // target of l_start + 7, or its negative, lands in panel_.l[7].
    const int64_t l_start = l_position_of(f_, panel_.columns.first) + 1;
    for (int64_t p = in_.entry_col_start[c - 1] - 1; p < in_.entry_col_start[c] - 1; ++p) {
      const int64_t target = in_.entry_target[p];
      const T value = scalar(p, c, target < 0);
      // Assigned, not added: of two entries with the same target the later one stays.
      panel_.l[std::abs(target) - l_start] = mirrored(form_.hermitian && target < 0, value);
    }
    if (!form_.has_u()) return;
    const int64_t u_start = u_position_of(f_, panel_.columns.first) + 1;
    // Targets in U are used without std::abs, so they must be positive.
    for (int64_t q = in_.u_entry_col_start[c - 1] - 1; q < in_.u_entry_col_start[c] - 1; ++q)
      panel_.u[in_.u_entry_target[q] - u_start] = scalar(l_entries() + q, c, false);
  }

  void load_blocks(int64_t c) const {
    const int64_t width = panel_.list.size(c - panel_.columns.first);
    // Variable blocks are read column by column, whatever blocks_by_rows says.
    const bool by_rows = in_.blocks_by_rows && !variable_input();
    const int64_t first = in_.entry_col_start[c - 1] - 1;
    for (int64_t p = first; p < in_.entry_col_start[c] - 1; ++p) {
      const int64_t target = in_.entry_target[p];
      // Index from 0 in the panel's list of row blocks: with a column start of 11, a target of -13
      // gives 2, the third block.
      const int64_t position = std::abs(target) - f_.l_col_start[c - 1];
      // Without U a column's first entry is its diagonal block, of which the matrix has the upper triangle.
      const bool reversed = target < 0 || (p == first && !form_.has_u());
      // A reversed block that is stored by rows already lies in the order of the target's columns.
      // The two conditions cancel out, hence the != between them.
      copy_block(block(p), panel_.list.size(position), width, reversed != by_rows, reversed && form_.hermitian,
                 panel_.l + panel_.list.offset(position) + offset(c) * panel_.ldl, panel_.ldl);
    }
    if (!form_.has_u()) return;
    for (int64_t q = in_.u_entry_col_start[c - 1] - 1; q < in_.u_entry_col_start[c] - 1; ++q) {
      const int64_t position = in_.u_entry_target[q] - f_.u_col_start[c - 1];
      // The panel holds U transposed, so the reading order is the opposite of that for an
      // unreversed block of L.
      copy_block(block(l_entries() + q), width, width, !by_rows, false,
                 panel_.u + position * width + offset(c) * panel_.ldu, panel_.ldu);
    }
  }

 private:
  // The number of L's entries, behind which those of U begin in entry_value_pos: a last column
  // start of 21 means 20 entries, and U's first is at index 20.
  int64_t l_entries() const { return in_.entry_col_start[f_.n] - 1; }
  bool variable_input() const { return f_.variable_blocks() && !form_.has_u(); }

  /// Entry p, from 0, of column c, scaled. A mirrored entry's own column is the row in which it lands.
  T scalar(int64_t p, int64_t c, bool is_mirrored) const {
    const int64_t position = in_.entry_value_pos[p] - 1;
    if (!in_.scale) return in_.a_values[position];
    // With U the rows' factors stand behind n column factors: for n = 100, row 7 uses scale[106]
    // and column 7 uses scale[6].
    const int64_t row = in_.entry_scale_row[p] + (form_.has_u() ? f_.n : 0);
    const int64_t col = is_mirrored ? f_.col_global_index[c - 1] : in_.entry_scale_col[position];
    return in_.a_values[position] * (in_.scale[row - 1] * in_.scale[col - 1]);
  }

  const T* block(int64_t p) const {
    const int64_t number = in_.entry_value_pos[p] - 1;
    // Fixed blocks lie without gaps: of size 3, the block with position 5 starts at 4 * 9 = 36.
    return in_.a_values + (variable_input() ? in_.input_block_offset[number] : number * f_.block_size * f_.block_size);
  }

  static void copy_block(const T* from, int64_t height, int64_t width, bool row_by_row, bool conjugated, T* to,
                         int64_t ld) {
    // For a block of 2 by 3, the target's element (1, 0) comes from from[1] if read by columns and
    // from from[3] if read by rows.
    const int64_t down = row_by_row ? width : 1;
    const int64_t across = row_by_row ? 1 : height;
    for (int64_t j = 0; j < width; ++j)
      for (int64_t i = 0; i < height; ++i) to[i + j * ld] = mirrored(conjugated, from[i * down + j * across]);
  }

  // References, so a loader must not outlive the arguments of the scatter call that makes it.
  const factor_structure<I>& f_;
  factor_form form_;
  const matrix_entries<T, I>& in_;
  const panel_view<T, I>& panel_;
};

}  // namespace

template <class T, class I>
void scatter(const factor_structure<I>& structure, factor_form form, const matrix_entries<T, I>& entries,
             const panel_view<T, I>& panel, range columns) {
  if (columns.empty()) return;
  const panel_loader<T, I> loader(structure, form, entries, panel);
  const int64_t first = loader.offset(columns.first);
  // One past the range, so for the panel's end offset() must give its full width in scalars.
  const int64_t last = loader.offset(columns.last);
  std::fill(panel.l + first * panel.ldl, panel.l + last * panel.ldl, T(0));
  if (form.has_u()) std::fill(panel.u + first * panel.ldu, panel.u + last * panel.ldu, T(0));
  for (int64_t c = columns.first; c < columns.last; ++c) {
    // The test of scale matters because block() hands out raw values; only scalar() applies the
    // factors.
    if (structure.block_size > 1 && !entries.scale)
      loader.load_blocks(c);
    else
      loader.load_scalars(c);
  }
}

template <class T, class I>
void orvo_pds_collect_diag(const factor_structure<I>& structure, const matrix_entries<T, I>& entries,
                           const panel_view<T, I>& panel, T* diagonal) {
  for (int64_t c = panel.columns.first; c < panel.columns.last; ++c) {
    // A column's positions start at the panel's first row, so the diagonal is c - first further
    // down: start 41 and third column give 43. Mirrored entries have negative targets and do not
    // match.
    const int64_t on_diagonal = structure.l_col_start[c - 1] + (c - panel.columns.first);
    diagonal[c - 1] = T(0);
    for (int64_t p = entries.entry_col_start[c - 1] - 1; p < entries.entry_col_start[c] - 1; ++p)
      if (entries.entry_target[p] == on_diagonal) diagonal[c - 1] = entries.a_values[entries.entry_value_pos[p] - 1];
  }
}

template <class T, class I>
void collect_pivots(factor_form form, const panel_view<T, I>& panel, T* pivots) {
  // The diagonal of a Cholesky factor holds square roots of the pivots, so a stored 3 is reported
  // as 9.
  for (int64_t j = 0; j < panel.width; ++j) {
    const T d = panel.l[j + j * panel.ldl];
    pivots[panel.first_scalar + j] = form.shape == factor_shape::cholesky ? d * d : d;
  }
}

template <class T, class I>
void orvo_pds_schur_copy(factor_form form, const panel_view<T, I>& panel, const schur_block<T>& schur) {
  for (int64_t j = 0; j < panel.width; ++j) {
    const int64_t col = panel.columns.first + j;
    // Without U only the lower triangle of the diagonal block is read, and mirroring supplies the
    // rest. With U the block is full in panel.l.
    for (int64_t i = form.has_u() ? 0 : j; i < panel.height; ++i) {
      const int64_t row = panel.list.rows[i];
      const T value = panel.l[i + j * panel.ldl];
      schur.at(row, col) = value;
      if (!form.has_u())
        schur.at(col, row) = mirrored(form.hermitian, value);
      else if (i >= panel.width)
        schur.at(col, row) = panel.u[i - panel.width + j * panel.ldu];
    }
  }
}

#define INSTANTIATE(T, I)                                                                                              \
  template void scatter(const factor_structure<I>&, factor_form, const matrix_entries<T, I>&, const panel_view<T, I>&, \
                        range);                                                                                        \
  template void orvo_pds_collect_diag(const factor_structure<I>&, const matrix_entries<T, I>&,                         \
                                      const panel_view<T, I>&, T*);                                                    \
  template void collect_pivots(factor_form, const panel_view<T, I>&, T*);                                              \
  template void orvo_pds_schur_copy(factor_form, const panel_view<T, I>&, const schur_block<T>&);
ORVO_PDS_FOR_EACH_TYPE(INSTANTIATE)

}  // namespace orvo::pds
