// The factor of the direct solver: its arrays, and the view of one panel that every kernel works on.
//
// A panel (supernode) is a run of columns with one list of rows, its own columns first. In scalars it is h x w:
//
//              w                     w
//          +-------+
//        w |  A11  |             +-------+
//          +-------+       h - w | U12^T |      U exists only in an LU factor, and is never conjugated.
//    h - w |  L21  |             +-------+
//          +-------+
//           l_values              u_values      both column by column
//
// Interchanges stay inside the diagonal block: the columns of L21 and U12^T are in pivoted order, their rows never
// move.
//
//   Cholesky        L11 with its diagonal                                              L21 = A21 L11^-H
//   single pivots   P A11 P^T = L11 D L11^T, unit L11, D on the diagonal, P as getrf's   L21 = A21 P^T L11^-T D^-1
//   Bunch-Kaufman   as LAPACK's sytf2 and hetf2 leave it with "L"                      the same, as by syconv
//   LU              P A11 Q = L11 U11, as getc2 leaves it                    L21 = A21 Q U11^-1, U12 = L11^-1 P A12
//
// For a Hermitian matrix read ^H for ^T beside D. The upper triangle of a symmetric diagonal block is scratch.
#pragma once

#include <type_traits>

#include "core/range.hpp"
#include "core/types.hpp"

/// X(value type, index type): the table from which the solver's templates are instantiated
#define ORVO_PDS_FOR_EACH_VALUE(X, I) X(float, I) X(double, I) X(orvo_complex8, I) X(orvo_complex16, I)
#define ORVO_PDS_FOR_EACH_TYPE(X) ORVO_PDS_FOR_EACH_VALUE(X, int32_t) ORVO_PDS_FOR_EACH_VALUE(X, int64_t)

namespace orvo::pds {

enum class factor_shape { cholesky, single_pivots, bunch_kaufman, lu };

/// Which factorization the panels hold
struct factor_form {
  factor_shape shape = factor_shape::cholesky;
  bool hermitian = false;  // the mirrored half is conjugated; of no account for real values

  bool has_u() const { return shape == factor_shape::lu; }
  bool has_d() const { return shape == factor_shape::single_pivots || shape == factor_shape::bunch_kaufman; }

  /// From the switches of the exported routines; `pivot_mode` is their kernel_param2.
  static constexpr factor_form from_switches(int64_t unsymmetric, int64_t factor_kind, int64_t pivot_mode,
                                             int64_t hermitian_sign) {
    if (unsymmetric != 0) return {factor_shape::lu, false};
    if (factor_kind == 0) return {factor_shape::cholesky, hermitian_sign < 0};
    return {pivot_mode == 0 ? factor_shape::bunch_kaufman : factor_shape::single_pivots, hermitian_sign < 0};
  }
};

/// The same as the switches that the exported routines take, in the width of their indices
template <class I>
struct form_switches {
  I unsymmetric, factor_kind, pivot_mode, hermitian_sign;

  explicit form_switches(factor_form form)
      : unsymmetric(form.has_u() ? 1 : 0),
        factor_kind(form.shape == factor_shape::cholesky ? 0 : 2),
        pivot_mode(form.shape == factor_shape::single_pivots ? 1 : 0),
        hermitian_sign(form.hermitian ? -1 : 1) {}
};

/// The index arrays of a factor; it owns none. Panels, columns, rows and positions count from 1, but for the two
/// arrays that say otherwise. With blocks, columns and rows are those of blocks. What a routine doesn't read may be
/// null.
template <class I>
struct factor_structure {
  int64_t n = 0;
  int64_t num_supernodes = 0;
  int64_t block_size = 1;  // l_col_start and u_col_start count blocks of this size squared

  const I* col_global_index = nullptr;  // n: the caller's number of each column
  const I* super_first_col = nullptr;   // panels + 1
  const I* col_super = nullptr;         // n: the panel of each column

  const int64_t* super_rows_start = nullptr;  // panels + 1: where each list starts in super_rows
  const I* super_rows = nullptr;              // ascending lists
  const int64_t* l_col_start = nullptr;       // n + 1: where each column starts in l_values
  const int64_t* u_col_start = nullptr;       // n + 1: the same in u_values

  const I* super_has_updates = nullptr;   // panels: 0 skips the panel's list of sources
  const int64_t* update_start = nullptr;  // panels + 1, from 0: where each list starts in the next two
  const I* update_super = nullptr;        // the earlier panels that update it, ascending
  const I* update_len = nullptr;          // how many last rows of each do

  // Blocks of varying size: all null without them. Then block_size bears on u_col_start alone.
  const int64_t* col_value_start = nullptr;   // n + 1: where each block column starts in l_values, in scalars
  const int64_t* row_offset = nullptr;        // beside super_rows, from 0: the scalar row in its panel
  const int64_t* col_scalar_start = nullptr;  // n + 1: the first scalar column of each block column

  bool variable_blocks() const { return col_scalar_start != nullptr; }
};

/// I, constant if T is: a routine that only reads a factor works on views of `const T`.
template <class T, class I>
using pivot_of = std::conditional_t<std::is_const_v<T>, const I, I>;

/// The numbers of a factor; it owns none.
template <class T, class I>
struct factor_values {
  T* l_values = nullptr;
  T* u_values = nullptr;                      // null unless the factor is an LU
  pivot_of<T, I>* col_factor_data = nullptr;  // a scalar row: row interchanges, local to the panel, from 1
  pivot_of<T, I>* col_fct_data = nullptr;     // the same for the column interchanges of LU
};

/// The rows of a panel, or its last ones: (block) rows by their position in the list, from 0, and the scalar rows that
/// they stand for.
template <class I>
struct row_list {
  const I* rows = nullptr;  // from 1
  int64_t length = 0;
  int64_t block_size = 1;
  const int64_t* row_offset = nullptr;        // with variable blocks: beside `rows`,
  const int64_t* col_scalar_start = nullptr;  // and the factor's whole array

  bool scalar() const { return block_size == 1 && col_scalar_start == nullptr; }
  /// The first scalar row of the matrix, from 0, at a position, and how many there are
  int64_t first_scalar(int64_t position) const {
    const int64_t row = rows[position] - 1;
    return col_scalar_start ? col_scalar_start[row] - 1 : row * block_size;
  }
  int64_t size(int64_t position) const {
    return col_scalar_start ? col_scalar_start[rows[position]] - col_scalar_start[rows[position] - 1] : block_size;
  }
  /// The number of scalar rows before a position, which may be `length`
  int64_t offset(int64_t position) const {
    if (!col_scalar_start) return position * block_size;
    if (position == 0) return 0;
    return row_offset[position - 1] - row_offset[0] + size(position - 1);
  }
  /// The last `count` rows
  row_list tail(int64_t count) const {
    const int64_t skipped = length - count;
    return {rows + skipped, count, block_size, row_offset ? row_offset + skipped : nullptr, col_scalar_start};
  }
};

/// One panel, in scalars whatever the storage
template <class T, class I>
struct panel_view {
  T* l = nullptr;  // height x width
  int64_t ldl = 0;
  T* u = nullptr;  // (height - width) x width; null without U
  int64_t ldu = 0;
  int64_t height = 0, width = 0;
  int64_t first_scalar = 0;  // its first scalar column, from 0
  range columns = {0, 0};    // its (block) columns, by their numbers from 1; they open the list
  row_list<I> list;
  pivot_of<T, I>* pivots = nullptr;      // `width` row interchanges
  pivot_of<T, I>* col_pivots = nullptr;  // `width` column interchanges of LU

  int64_t below() const { return height - width; }
};

/// Where an array that holds only a share of the factor starts within the whole one, from 0: in scalars, and in list
/// entries. All 0 on one machine.
struct factor_origins {
  int64_t l = 0, u = 0, rows = 0;
};

/// Finds the panels of a factor in scalar, block or variable-block storage.
template <class T, class I>
struct panel_layout {
  factor_structure<I> structure;
  factor_values<T, I> values;
  factor_origins origins = {};

  /// Panel s, from 1
  panel_view<T, I> operator()(int64_t s) const {
    const factor_structure<I>& f = structure;
    panel_view<T, I> panel;
    panel.columns = columns_of(f, s);
    const int64_t first = panel.columns.first;
    panel.first_scalar = first_scalar_of(f, first);
    panel.width = first_scalar_of(f, panel.columns.last) - panel.first_scalar;
    panel.height = height_of(f, first);
    panel.ldl = panel.height;
    panel.ldu = panel.below();
    panel.l = values.l_values + (l_position_of(f, first) - origins.l);
    if (values.u_values) panel.u = values.u_values + (u_position_of(f, first) - origins.u);
    if (values.col_factor_data) panel.pivots = values.col_factor_data + panel.first_scalar;
    if (values.col_fct_data) panel.col_pivots = values.col_fct_data + panel.first_scalar;

    const int64_t start = f.super_rows_start[s - 1] - 1 - origins.rows;
    panel.list.rows = f.super_rows + start;
    panel.list.length = f.super_rows_start[s] - f.super_rows_start[s - 1];
    panel.list.block_size = f.variable_blocks() ? 1 : f.block_size;
    panel.list.row_offset = f.row_offset ? f.row_offset + start : nullptr;
    panel.list.col_scalar_start = f.col_scalar_start;
    return panel;
  }
};

/// The (block) columns of panel s, by their numbers from 1
template <class I>
range columns_of(const factor_structure<I>& f, int64_t s) {
  return {f.super_first_col[s - 1], f.super_first_col[s]};
}

/// Of (block) column c, from 1 to n + 1: its first scalar column, and where its values start in L and U, all from 0
template <class I>
int64_t first_scalar_of(const factor_structure<I>& f, int64_t c) {
  return f.variable_blocks() ? f.col_scalar_start[c - 1] - 1 : (c - 1) * f.block_size;
}
template <class I>
int64_t l_position_of(const factor_structure<I>& f, int64_t c) {
  return f.variable_blocks() ? f.col_value_start[c - 1] - 1 : (f.l_col_start[c - 1] - 1) * f.block_size * f.block_size;
}
template <class I>
int64_t u_position_of(const factor_structure<I>& f, int64_t c) {
  return (f.u_col_start[c - 1] - 1) * f.block_size * f.block_size;
}

/// The scalar rows of the panel that holds (block) column c
template <class I>
int64_t height_of(const factor_structure<I>& f, int64_t c) {
  if (!f.variable_blocks()) return (f.l_col_start[c] - f.l_col_start[c - 1]) * f.block_size;
  return (f.col_value_start[c] - f.col_value_start[c - 1]) / (f.col_scalar_start[c] - f.col_scalar_start[c - 1]);
}

/// Scalars of one thread's work area in the factorization, for the greatest scalar height and width of a panel
constexpr int64_t work_area_size(int64_t height, int64_t width) { return height * width + 2 * width * width; }

}  // namespace orvo::pds
