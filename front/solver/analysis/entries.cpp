// The entry lists: for each column of the factor, the entries of the matrix that are copied into it, and where to.
#include <algorithm>
#include <numeric>

#include "direct_solver/shared_loop.hpp"
#include "front/solver/analysis/layer_calls.hpp"
#include "front/solver/analysis/steps.hpp"

namespace orvo::solver {
namespace {

// Lists the entries where one triangle is held. The layer's value_map routine does the mapping;
// this function sizes the arrays, since the routine gets bare pointers and cannot grow them.
template <class I>
void list_triangle(const compressed_rows<I>& rows, bool scaled, analysis<I>& plan) {
  const I n = static_cast<I>(plan.n), panels = static_cast<I>(plan.num_supernodes), want_rows = scaled ? 1 : 0;
  const int64_t entries = rows.entries();
  // The routine counts from 1 throughout. For col_global_index 3, 1, 2, inverse_of gives 1, 2, 0
  // and from_one makes that 2, 3, 1.
  const array<I> inverse = from_one(inverse_of<I>(plan.col_global_index, 1));
  array<int64_t> full_start(n + 1), long_work(n);
  // Room for both triangles: each entry off the diagonal twice, each diagonal one once. With n = 3
  // and 5 entries that is 3 + 2 * 2 = 7. It holds only if the pattern has its whole diagonal.
  array<I> full_index(2 * entries - n), full_source(2 * entries - n), work(n);
  plan.entry_col_start.resize(n + 1);
  plan.entry_target.resize(entries);
  plan.entry_value_pos.resize(entries);
  plan.entry_scale_row.resize(scaled ? entries : 0);
  symbolic_calls<I>::value_map(&n, rows.start.data(), rows.index.data(), plan.col_global_index.data(), inverse.data(),
                               &panels, plan.super_first_col.data(), nullptr, plan.super_rows_start.data(),
                               plan.super_rows.data(), plan.l_col_start.data(), plan.entry_value_pos.data(),
                               full_start.data(), full_index.data(), full_source.data(), work.data(), long_work.data(),
                               nullptr, plan.entry_col_start.data(), plan.entry_target.data(),
                               plan.entry_scale_row.data(), &want_rows);
}

/// Finds the place of an entry in L or U. Its row and column are units of the factor, from 0: scalars with variable
/// blocks, else whole columns.
template <class I>
class lu_places {
 public:
  explicit lu_places(const analysis<I>& plan) : plan_(plan) {
    if (!plan.variable_blocks) return;
    column_of_scalar_.reserve(plan.scalar_rows);
    // resize appends c up to the end of column c and leaves the earlier ones alone. Starts 1, 3, 4
    // give 0, 0, 1.
    for (I c = 0; c < plan.n; ++c) column_of_scalar_.resize(plan.col_scalar_start[c + 1] - 1, c);
  }

  struct place {
    int64_t list;    // column c of L is list c, column c of U list n + c
    int64_t target;  // from 1
  };

  place operator()(int64_t row, int64_t column) const {
    const int64_t r = column_of(row), c = column_of(column);
    // Supernodes are compared, not columns, so the whole diagonal block belongs to L, even its
    // part above the diagonal. With columns 0 to 2 in one supernode, entry (0, 2) goes to column 2
    // of L.
    if (plan_.col_super[r] >= plan_.col_super[c]) {
      const array<int64_t>& starts = plan_.variable_blocks ? plan_.col_value_start : plan_.l_col_start;
      return {c, start_of(starts, column) + row_in_panel(plan_.col_super[c] - 1, row)};
    }
    // U holds the rows right of the diagonal block as columns.
    const int64_t s = plan_.col_super[r] - 1;
    // row_in_panel also counts the diagonal block, which U's columns leave out, so its width is
    // subtracted. In a panel of columns 0 and 1 with rows 0, 1, 4, 7, entry (0, 7) is at position
    // 3, hence at 3 - 2 = 1 in U's column 0.
    const int64_t width = first_unit(plan_.super_first_col[s + 1] - 1) - first_unit(plan_.super_first_col[s] - 1);
    return {plan_.n + r, start_of(plan_.u_col_start, row) + row_in_panel(s, column) - width};
  }

 private:
  int64_t column_of(int64_t unit) const { return plan_.variable_blocks ? column_of_scalar_[unit] : unit; }
  int64_t first_unit(int64_t c) const { return plan_.variable_blocks ? plan_.col_scalar_start[c] - 1 : c; }

  // With variable blocks, starts has one number per block column, whose scalar columns lie one
  // after the other at equal height. A block column of 2 scalars and 12 values has height 6, so
  // its second scalar starts 6 further on.
  int64_t start_of(const array<int64_t>& starts, int64_t unit) const {
    if (!plan_.variable_blocks) return starts[unit];
    const int64_t c = column_of(unit);
    const int64_t height = (starts[c + 1] - starts[c]) / (first_unit(c + 1) - first_unit(c));
    return starts[c] + (unit - first_unit(c)) * height;
  }

  int64_t row_in_panel(int64_t s, int64_t unit) const {
    const I* const rows = plan_.super_rows.data();
    const int64_t r = column_of(unit), first = plan_.super_rows_start[s] - 1;
    // The binary search needs the panel's rows in ascending order, and r + 1 because they count
    // from 1. Nothing checks that the row was found: the entry has to lie in the panel's
    // structure.
    const int64_t q = std::lower_bound(rows + first, rows + plan_.super_rows_start[s + 1] - 1, r + 1) - rows;
    return plan_.variable_blocks ? plan_.row_offset[q] + unit - first_unit(r) : q - first;
  }

  const analysis<I>& plan_;
  array<I> column_of_scalar_;
};

template <class I>
void list_whole(const compressed_rows<I>& rows, bool scaled, int64_t threads, analysis<I>& plan) {
  const int64_t n = plan.n, entries = rows.entries();
  const array<I> column_unit = inverse_of<I>(plan.variable_blocks ? plan.scalar_order : plan.col_global_index, 1);
  array<I> row_unit = column_unit;
  // Row perm_q[j] moves to the place of column j and so takes that column's unit. With perm_q = 2,
  // 1 and columns in place, row 0 gets unit 1 and row 1 unit 0. Without perm_q, rows and columns
  // share one numbering.
  for (size_t j = 0; j < plan.perm_q.size(); ++j) row_unit[plan.perm_q[j] - 1] = column_unit[j];

  constexpr int64_t least_share = 1 << 14;
  const lu_places<I> place_of(plan);
  array<typename lu_places<I>::place> places(entries);
  // The places are kept because both the counting and the filling below need them. Each row writes
  // its own range of places, so the threads do not meet. 40000 entries ask for at most 2 threads.
  pds::shared_loop(rows.size(), std::min(threads, entries / least_share), [&](int64_t i) {
    for (int64_t p = rows.row(i).first; p < rows.row(i).last; ++p)
      places[p] = place_of(row_unit[i], column_unit[rows.index[p] - 1]);
  });

  // A counting sort over 2 n lists, first those of L, then those of U. Counts are put one position
  // late, so that the sum leaves the start of list l in next[l], and next[n] is the number of
  // entries in L.
  array<I> next(2 * n + 1, 0);
  for (const auto& place : places) ++next[place.list + 1];
  std::partial_sum(next.begin(), next.end(), next.begin());
  const I in_l = next[n];
  plan.entry_col_start.resize(n + 1);
  plan.u_entry_col_start.resize(n + 1);
  // The starts must be saved before the filling loop, which moves next forward. Those of U count
  // from 1 within U's own targets, hence the subtraction of in_l.
  for (int64_t c = 0; c <= n; ++c) {
    plan.entry_col_start[c] = next[c] + 1;
    plan.u_entry_col_start[c] = next[n + c] - in_l + 1;
  }

  plan.entry_target.resize(in_l);
  plan.u_entry_target.resize(entries - in_l);
  // One array serves both factors: the entries of L come first, those of U from in_l on. The
  // targets, in contrast, are split into two arrays.
  plan.entry_value_pos.resize(entries);
  plan.entry_scale_row.resize(scaled ? entries : 0);
  for (I i = 0; i < rows.size(); ++i) {
    for (I p = rows.start[i] - 1; p < rows.start[i + 1] - 1; ++p) {
      // Taking the entries in the matrix's order keeps each list ascending in its value positions.
      const I k = next[places[p].list]++;
      int64_t& target = k < in_l ? plan.entry_target[k] : plan.u_entry_target[k - in_l];
      target = places[p].target;
      plan.entry_value_pos[k] = p + 1;
      if (scaled) plan.entry_scale_row[k] = i + 1;
    }
  }
}

}  // namespace

// The unsymmetric route reads a.rows even where a merged pattern exists; only the triangle route
// works on merged blocks.
template <class I>
void list_entries(const matrix_pattern<I>& a, bool scaled, int64_t threads, analysis<I>& plan) {
  if (plan.unsymmetric)
    list_whole(a.rows, scaled, threads, plan);
  else
    list_triangle(a.merged ? a.merged->rows : a.rows, scaled, plan);
}

template void list_entries(const matrix_pattern<int32_t>&, bool, int64_t, analysis<int32_t>&);
template void list_entries(const matrix_pattern<int64_t>&, bool, int64_t, analysis<int64_t>&);

}  // namespace orvo::solver
