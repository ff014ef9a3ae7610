// The values of the matrix on their way into a panel, and the parts of a panel that a caller may ask to see.
#pragma once

#include "core/direct_solver/factor.hpp"

namespace orvo::pds {

/// For each column of the factor, the entries of the matrix that land in it. All count from 1.
template <class T, class I>
struct matrix_entries {
  const T* a_values = nullptr;
  const I* entry_col_start = nullptr;     // n + 1; null: the factor holds the values already
  const int64_t* entry_target = nullptr;  // (block) position in L; negative for a mirrored entry
  const I* entry_value_pos = nullptr;     // (block) position in a_values: those of L, then those of U
  const I* u_entry_col_start = nullptr;
  const int64_t* u_entry_target = nullptr;

  const real_of<T>* scale = nullptr;   // null: not scaled. With U, the rows' factors follow the columns'.
  const I* entry_scale_row = nullptr;  // beside entry_value_pos
  const I* entry_scale_col = nullptr;  // beside a_values

  bool blocks_by_rows = false;                  // of fixed blocks in a_values
  const int64_t* input_block_offset = nullptr;  // from 0: where each variable block starts in a_values
};

/// Clears the (block) columns `columns` of a panel, by their numbers from 1, and copies their entries in. Entries are
/// blocks if the structure's block_size is above 1 and they are not scaled.
template <class T, class I>
void scatter(const factor_structure<I>& structure, factor_form form, const matrix_entries<T, I>& entries,
             const panel_view<T, I>& panel, range columns);

// --- for scalar storage

/// diagonal[c - 1] = the matrix's unscaled entry on the diagonal of each column c of the panel; 0 if there is none
template <class T, class I>
void orvo_pds_collect_diag(const factor_structure<I>& structure, const matrix_entries<T, I>& entries,
                           const panel_view<T, I>& panel, T* diagonal);

/// The same for the pivots of a factored panel: of Cholesky, the squares of its diagonal
template <class T, class I>
void collect_pivots(factor_form form, const panel_view<T, I>& panel, T* pivots);

/// A dense complement, row by row, of the columns from `first_col` (from 1) on
template <class T>
struct schur_block {
  T* values = nullptr;
  int64_t size = 0;
  int64_t first_col = 0;

  T& at(int64_t row, int64_t col) const { return values[(row - first_col) * size + (col - first_col)]; }
};

/// Copies a panel of the complement, updated but not factored, into both triangles.
template <class T, class I>
void orvo_pds_schur_copy(factor_form form, const panel_view<T, I>& panel, const schur_block<T>& schur);

}  // namespace orvo::pds
