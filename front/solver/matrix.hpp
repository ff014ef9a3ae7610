// The solver's own copy of a caller's matrix: checked, counted from 1, and with the diagonal entries that it needs.
// Everything here throws `failure` or std::bad_alloc.
#pragma once

#include <optional>

#include "core/range.hpp"
#include "core/types.hpp"
#include "front/array.hpp"
#include "front/solver/failure.hpp"

namespace orvo::solver {

/// Lists of numbers, one after another. The contents of both arrays count from 1.
template <class I>
struct compressed_rows {
  array<I> start;  // size() + 1
  array<I> index;

  int64_t size() const { return std::ssize(start) - 1; }
  int64_t entries() const { return start.back() - 1; }
  /// Where row i lies in `index`, all counted from 0
  range row(int64_t i) const { return {start[i] - 1, start[i + 1] - 1}; }
};

/// Neighbouring rows merged into dense blocks of varying size, as orvo_pds_convert_to_vbsr makes them
template <class I>
struct variable_blocks {
  int percent = 0;
  compressed_rows<I> rows;  // of blocks
  array<I> block_start;     // the first scalar row of each block row, from 1, and n + 1
  int64_t value_count = 0;
};

constexpr bool is_one_triangle(orvo_solver_kind kind) {
  return kind != ORVO_SOLVER_GENERAL && kind != ORVO_SOLVER_SYMMETRIC_PATTERN;
}

/// All of a matrix but its values
template <class I>
struct matrix_pattern {
  orvo_solver_kind kind = ORVO_SOLVER_GENERAL;  // a real symmetric matrix is always HERMITIAN here
  int64_t n = 0;                                // (block) rows
  int64_t block_size = 1;
  bool blocks_by_rows = false;  // false when block_size is 1
  /// Columns ascending. Of the symmetric kinds the upper triangle, and every row begins with its diagonal entry.
  compressed_rows<I> rows;
  array<I> added_diagonals;  // the rows, from 0 and ascending, whose diagonal entry the caller left out
  std::optional<variable_blocks<I>> merged;

  bool one_triangle() const { return is_one_triangle(kind); }
  int64_t scalar_rows() const { return n * block_size; }
  int64_t value_count() const { return rows.entries() * block_size * block_size; }
};

/// The number by which the layer knows the kind: a pds::matrix_type
int64_t matrix_type(orvo_solver_kind kind, bool complex);

template <class T, class I>
struct checked_matrix : matrix_pattern<I> {
  checked_matrix() = default;  // for another rank's copy, which gets only what a product reads
  /// Checks and copies `a`, with its values if it has any; merge_percent 0 leaves the rows apart.
  checked_matrix(const orvo_solver_matrix& a, int merge_percent);

  /// Takes values in the caller's pattern, and tells whether they differ from those before; BAD_MATRIX if one is not
  /// finite, and then has_values is false.
  bool set_values(const T* given);

  int64_t mtype() const { return matrix_type(this->kind, is_complex<T>); }
  /// What the entry lists of the analysis point into: the factorization's `a_values`
  const T* factor_input() const { return block_values.empty() ? values.data() : block_values.data(); }

  bool has_values = false;
  /// In the pattern `rows`. A Hermitian diagonal is real, and diagonal blocks of the symmetric kinds are whole: their
  /// lower triangle mirrors the upper one.
  array<T> values;
  real_of<T> least_entry = 0;  // the smallest modulus above 0; for complex values |re| + |im|
  array<T> block_values;       // in the pattern `merged`, for the symmetric kinds only
};

/// visit(i, j, value) for every entry of A, also for those that a stored triangle stands for
template <class T, class I, class Visit>
void for_each_entry(const checked_matrix<T, I>& a, Visit&& visit) {
  const int64_t size = a.block_size;
  const int64_t row_step = a.blocks_by_rows ? size : 1;
  const int64_t column_step = a.blocks_by_rows ? 1 : size;
  const bool hermitian = a.kind != ORVO_SOLVER_SYMMETRIC;
  const auto visit_block = [&](int64_t first_row, int64_t first_column, const T* block) {
    const bool mirrored = a.one_triangle() && first_row != first_column;
    for (int64_t i = 0; i < size; ++i)
      for (int64_t j = 0; j < size; ++j) {
        const T value = block[i * row_step + j * column_step];
        visit(first_row + i, first_column + j, value);
        if (mirrored) visit(first_column + j, first_row + i, hermitian ? conjugate(value) : value);
      }
  };
  for (int64_t i = 0; i < a.n; ++i)
    for (int64_t p = a.rows.row(i).first; p < a.rows.row(i).last; ++p)
      visit_block(i * size, (a.rows.index[p] - 1) * size, &a.values[p * size * size]);
}

/// BAD_ARGUMENT unless kind, types, order, base and block size of `a` are in range. Doesn't look at its arrays.
void check_description(const orvo_solver_matrix& a);

/// BAD_MATRIX unless the arrays of `a` are well formed, taken as the given rows (from 0) of a matrix of order a.n
template <class I>
void check_rows(const orvo_solver_matrix& a, range rows);

}  // namespace orvo::solver
