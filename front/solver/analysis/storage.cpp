// Where the panels lie in L and U, in scalar, block and variable-block storage, and how large they are.
#include <algorithm>

#include "front/solver/analysis/steps.hpp"

namespace orvo::solver {
namespace {

/// starts[c + 1] - starts[c] = length(panel, c) for each column of each panel, all from 0
template <class I, class Length>
array<int64_t> column_starts(const analysis<I>& plan, Length&& length) {
  // Positions count from 1, and the extra last entry is one past the end: lengths 5, 4, 3 give 1,
  // 6, 10, 13. col_super holds panel numbers from 1, hence the - 1 before `length` sees them.
  array<int64_t> starts(plan.n + 1);
  starts[0] = 1;
  for (int64_t c = 0; c < plan.n; ++c) starts[c + 1] = starts[c] + length(plan.col_super[c] - 1, c);
  return starts;
}

// Everything here is in scalars, since the blocks differ in size. The steps build on each other:
// col_scalar_start gives the panel widths that U needs, and the heights must be complete before
// the lengths of the columns are taken from them.
template <class I>
void lay_out_variable_blocks(const variable_blocks<I>& merged, analysis<I>& plan) {
  // b counts from 1, as the stored block numbers do, so these can be passed on unchanged.
  const auto size_of_block = [&](int64_t b) { return int64_t{merged.block_start[b]} - merged.block_start[b - 1]; };
  const auto size_of_column = [&](int64_t c) { return size_of_block(plan.col_global_index[c]); };
  plan.col_scalar_start = column_starts(plan, [&](int64_t, int64_t c) { return size_of_column(c); });

  // heights[s] is a running sum while the rows of panel s are visited: rows of 3, 2 and 4 scalars
  // get the offsets 0, 3 and 5, and the sum ends as the height 9.
  array<int64_t> heights(plan.num_supernodes, 0);
  plan.row_offset.resize(plan.super_rows.size());
  for (int64_t s = 0; s < plan.num_supernodes; ++s) {
    for (int64_t q = plan.super_rows_start[s] - 1; q < plan.super_rows_start[s + 1] - 1; ++q) {
      plan.row_offset[q] = heights[s];
      heights[s] += size_of_column(plan.super_rows[q] - 1);
    }
  }
  // A block column fills the whole height of its panel, the part beside the diagonal included: 2
  // scalar columns of height 9 take 18 places.
  plan.col_value_start = column_starts(plan, [&](int64_t s, int64_t c) { return size_of_column(c) * heights[s]; });
  if (plan.unsymmetric) {
    plan.u_col_start = column_starts(plan, [&](int64_t s, int64_t c) {
      // U leaves out the panel's own rows, which L already has room for. With height 9 and panel
      // width 5, a column of 2 scalars takes 2 * 4 = 8 places.
      const int64_t width =
          plan.col_scalar_start[plan.super_first_col[s + 1] - 1] - plan.col_scalar_start[plan.super_first_col[s] - 1];
      return size_of_column(c) * (heights[s] - width);
    });
  }

  // The input blocks follow each other without gaps in the order of the merged pattern, from 0:
  // after a block of 3 by 2 the next one begins at 6.
  plan.input_block_offset.resize(merged.rows.entries());
  int64_t offset = 0;
  for (int64_t b = 0; b < merged.rows.size(); ++b) {
    for (int64_t p = merged.rows.row(b).first; p < merged.rows.row(b).last; ++p) {
      plan.input_block_offset[p] = offset;
      offset += size_of_block(b + 1) * size_of_block(merged.rows.index[p]);
    }
  }
}

/// What the solve reads of a factor in blocks
template <class I>
void list_scalar_rows(const matrix_pattern<I>& a, analysis<I>& plan) {
  const pds::factor_structure<I> structure = plan.structure();
  const auto scalars_of = [&](int64_t column) {
    return range{pds::first_scalar_of(structure, column), pds::first_scalar_of(structure, column + 1)};
  };
  plan.scalar_order.reserve(plan.scalar_rows);
  for (int64_t c = 1; c <= plan.n; ++c) {
    const int64_t block = plan.col_global_index[c - 1] - 1;
    // The number, from 1, of the block's first scalar in the caller's order. With equal blocks of
    // size 3, block 2 (from 0) begins at 7 and contributes 7, 8, 9.
    const int64_t first = a.merged ? a.merged->block_start[block] : block * a.block_size + 1;
    for (int64_t i = 0; i < scalars_of(c).size(); ++i) plan.scalar_order.push_back(static_cast<I>(first + i));
  }

  plan.solve_rows_start.resize(plan.num_supernodes + 1);
  plan.solve_rows_start[0] = 1;
  for (int64_t s = 1; s <= plan.num_supernodes; ++s) {
    const range own = pds::columns_of(structure, s);
    const int64_t width = scalars_of(own.last - 1).last - scalars_of(own.first).first;
    // One entry for each of the panel's own columns, but one for each scalar row below them: 2 own
    // columns of total width 6 in a panel of height 15 need 2 + 15 - 6 = 11. The loop that fills
    // solve_rows must write exactly this many, as it advances a bare pointer without a check.
    plan.solve_rows_start[s] = plan.solve_rows_start[s - 1] + own.size() + pds::height_of(structure, own.first) - width;
  }
  plan.solve_rows.resize(plan.solve_rows_start.back() - 1);
  I* next = plan.solve_rows.data();
  for (int64_t s = 1; s <= plan.num_supernodes; ++s) {
    for (int64_t q = plan.super_rows_start[s - 1] - 1; q < plan.super_rows_start[s] - 1; ++q) {
      const I row = plan.super_rows[q];
      // With s from 1, super_first_col[s] is the first column of the next panel, so a smaller row
      // is one of the panel's own and stays a column number.
      if (row < plan.super_first_col[s])
        *next++ = row;
      else
        for (int64_t i = scalars_of(row).first; i < scalars_of(row).last; ++i) *next++ = static_cast<I>(i + 1);
    }
  }
}

// Reads the finished column starts, so it has to run last. Sums and maxima build on what the plan
// already holds, which therefore must be zero before.
template <class I>
void measure(analysis<I>& plan) {
  const pds::factor_structure<I> structure = plan.structure();
  for (int64_t s = 1; s <= plan.num_supernodes; ++s) {
    const range own = pds::columns_of(structure, s);
    const int64_t width = pds::first_scalar_of(structure, own.last) - pds::first_scalar_of(structure, own.first);
    const int64_t height = pds::height_of(structure, own.first);
    plan.tallest_panel = std::max(plan.tallest_panel, height);
    plan.widest_panel = std::max(plan.widest_panel, width);
    // Taken panel by panel, as the tallest need not be the widest: 100 by 2 and 10 by 10 give 200,
    // not 1000.
    plan.largest_panel = std::max(plan.largest_panel, height * width);
    plan.total_work += width * (plan.super_rows_start[s] - plan.super_rows_start[s - 1]);
    plan.factor_flops += panel_flops(height, width, plan.unsymmetric);
  }
  // The position of the column after the last one marks the end of the storage.
  plan.l_size = pds::l_position_of(structure, plan.n + 1);
  plan.u_size = pds::u_position_of(structure, plan.n + 1);
}

}  // namespace

template <class I>
void lay_out_storage(const matrix_pattern<I>& a, analysis<I>& plan) {
  const auto listed = [&](int64_t s) { return plan.super_rows_start[s + 1] - plan.super_rows_start[s]; };
  plan.l_col_start = column_starts(plan, [&](int64_t s, int64_t) { return listed(s); });
  // A panel of 3 columns with 7 listed rows has 7 places per column in L and 4 in U. Without U all
  // lengths are 0, so every start is 1.
  plan.u_col_start = column_starts(plan, [&](int64_t s, int64_t) {
    return plan.unsymmetric ? listed(s) - (plan.super_first_col[s + 1] - plan.super_first_col[s]) : 0;
  });
  if (a.merged) lay_out_variable_blocks(*a.merged, plan);
  if (a.merged || a.block_size > 1) list_scalar_rows(a, plan);
  measure(plan);
}

template void lay_out_storage(const matrix_pattern<int32_t>&, analysis<int32_t>&);
template void lay_out_storage(const matrix_pattern<int64_t>&, analysis<int64_t>&);

}  // namespace orvo::solver
