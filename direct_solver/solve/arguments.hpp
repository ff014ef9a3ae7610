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

template <class T, class I>
solve_factor<T, I> factor_from_arguments(solve_form form, factor_structure<I> structure, variable_block_arrays blocks,
                                         factor_values<const T, I> values, int64_t max_sn_rows) {
  structure.col_value_start = blocks.blk_val_ptr;
  structure.row_offset = blocks.blk_row_off;
  structure.col_scalar_start = blocks.blk_start;
  if (!form.has_u()) values.u_values = nullptr;
  return {form, {structure, values}, max_sn_rows * structure.block_size};
}

}  // namespace orvo::pds

/// The factor, from the parameters that all exported solves name alike
#define ORVO_PDS_FACTOR_OF_HEIGHT(T, I, blocks, height)                                                       \
  factor_from_arguments<T, I>(form_from_arguments(*unsym, *factor_kind, *pivot_kind, *sym_kind, *transposed), \
                              {.n = *n_block_rows,                                                            \
                               .num_supernodes = *n_supernodes,                                               \
                               .block_size = *block_size,                                                     \
                               .super_first_col = sn_start,                                                   \
                               .super_rows_start = sn_row_ptr,                                                \
                               .super_rows = row_index,                                                       \
                               .l_col_start = col_ptr,                                                        \
                               .u_col_start = u_col_ptr},                                                     \
                              blocks, {l_values, u_values, ipiv, ipiv_t}, height)
#define ORVO_PDS_FACTOR_FROM_ARGUMENTS(T, I, blocks) ORVO_PDS_FACTOR_OF_HEIGHT(T, I, blocks, *max_sn_rows)
