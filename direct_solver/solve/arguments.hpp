// From the argument lists of the exported schemes to the records that travel inside.
#pragma once

#include "core/direct_solver/solve/sweeps.hpp"

namespace orvo::pds {

/// What these schemes leave in `status`
constexpr int scheme_status(bool had_memory) { return had_memory ? 0 : 2; }

/// The three arrays that follow `status` for variable blocks
struct variable_block_arrays {
  const int64_t* blk_val_ptr = nullptr;
  const int64_t* blk_row_off = nullptr;
  const int64_t* blk_start = nullptr;
};

/// Here every `factor_kind` but 2 is Cholesky, and every `sym_kind` but 1 Hermitian.
constexpr solve_form form_from_arguments(int64_t unsym, int64_t factor_kind, int64_t pivot_kind, int64_t sym_kind,
                                         int64_t transpose_mode) {
  const auto factor = factor_form::from_switches(unsym, factor_kind == 2 ? 2 : 0, pivot_kind, sym_kind == 1 ? 1 : -1);
  solve_form form = solve_form_of(factor, transpose_mode);
  form.unit_backward = form.shape == solve_shape::cholesky && factor_kind != 0 && transpose_mode == not_transposed;
  return form;
}

/// The sizes and the arrays of a factor, as the exported solves name them
struct factor_sizes {
  int64_t n_block_rows, n_supernodes, block_size;
  int64_t max_sn_rows = 0;
};
template <class T, class I>
struct factor_arrays {
  const I* sn_start;
  const int64_t* sn_row_ptr;
  const I* row_index;
  const int64_t* col_ptr;
  const T* l_values;
  const int64_t* u_col_ptr;
  const T* u_values;
  const I *ipiv, *ipiv_t;
};

template <class T, class I>
solve_factor<T, I> factor_from_arguments(solve_form form, const factor_sizes& sizes, const factor_arrays<T, I>& arrays,
                                         const variable_block_arrays& blocks) {
  const factor_structure<I> structure = {.n = sizes.n_block_rows,
                                         .num_supernodes = sizes.n_supernodes,
                                         .block_size = sizes.block_size,
                                         .super_first_col = arrays.sn_start,
                                         .super_rows_start = arrays.sn_row_ptr,
                                         .super_rows = arrays.row_index,
                                         .l_col_start = arrays.col_ptr,
                                         .u_col_start = arrays.u_col_ptr,
                                         .col_value_start = blocks.blk_val_ptr,
                                         .row_offset = blocks.blk_row_off,
                                         .col_scalar_start = blocks.blk_start};
  const T* u_values = form.has_u() ? arrays.u_values : nullptr;
  return {
      form, {structure, {arrays.l_values, u_values, arrays.ipiv, arrays.ipiv_t}}, sizes.max_sn_rows * sizes.block_size};
}

}  // namespace orvo::pds
