// The share of the factor that one rank holds: one piece of consecutive supernodes on each level of the tree.
//
//   whole factor   | leaf 0 | leaf 1 | leaf 2 | leaf 3 | sep 01 | sep 23 |     root      |
//   rank 1's                         | level 0|                      | 1 |   | 2 |
//   its storage    | level 0| 1 | 2 |
//
// The pieces lie level after level without gaps, on rank 0 too. The pivots stay where they are in the whole factor.
// Supernodes count from 1 here.
#pragma once

#include "core/cluster/structure.hpp"
#include "core/direct_solver/factor.hpp"
#include "core/direct_solver/panel_map.hpp"

namespace orvo::cluster {

/// Scalars in L and in U
struct value_counts {
  int64_t l = 0, u = 0;
};

/// Where supernode s, which may be one past the last, starts in the whole factor
template <class I>
value_counts start_of(const pds::factor_structure<I>& f, bool has_u, int64_t s) {
  const int64_t column = f.super_first_col[s - 1];
  return {pds::l_position_of(f, column), has_u ? pds::u_position_of(f, column) : 0};
}

template <class I>
value_counts values_in(const pds::factor_structure<I>& f, bool has_u, range supernodes) {
  if (supernodes.empty()) return {};
  const value_counts first = start_of(f, has_u, supernodes.first), last = start_of(f, has_u, supernodes.last);
  return {last.l - first.l, last.u - first.u};
}

/// The (block) columns of some supernodes, from 0
template <class I>
range columns_in(const pds::factor_structure<I>& f, range supernodes) {
  if (supernodes.empty()) return {0, 0};
  return {f.super_first_col[supernodes.first - 1] - 1, f.super_first_col[supernodes.last - 1] - 1};
}

/// Which supernodes a rank holds, and where in its storage
struct rank_pieces {
  static constexpr int64_t most_levels = 32;

  int64_t levels = 0;
  range pieces[most_levels] = {};
  value_counts starts[most_levels + 1] = {};  // of each level, and the end

  value_counts size() const { return starts[levels]; }
  /// The level on which this rank holds supernode s, or -1
  int64_t level_of(int64_t s) const {
    for (int64_t level = 0; level < levels; ++level)
      if (pieces[level].holds(s)) return level;
    return -1;
  }
  bool holds(int64_t s) const { return level_of(s) >= 0; }

  /// From the map, whose supernodes count from `base`
  template <class I>
  static rank_pieces of(const pds::factor_structure<I>& f, bool has_u, const I* panel_bounds, int64_t levels,
                        int64_t rank, int64_t base = 1) {
    rank_pieces mine;
    for (int64_t level = 0; level < levels; ++level) {
      range piece = pds::load_pair(panel_bounds, rank * levels + level);
      if (!piece.empty()) piece = {piece.first + 1 - base, piece.last + 1 - base};
      mine.append(piece, values_in(f, has_u, piece));
    }
    return mine;
  }
  /// Of a process that is alone: everything, as one piece
  template <class I>
  static rank_pieces whole(const pds::factor_structure<I>& f, bool has_u) {
    const range all{1, f.num_supernodes + 1};
    rank_pieces mine;
    mine.append(all, values_in(f, has_u, all));
    return mine;
  }

 private:
  void append(range piece, value_counts values) {
    pieces[levels] = piece;
    starts[levels + 1] = {starts[levels].l + values.l, starts[levels].u + values.u};
    ++levels;
  }
};

/// Of a rank that has only the row lists of its leaves, and then those of all separators: entry k of the whole array of
/// lists is its entry k - leaves, or from supernode first_separator on, k - separators. All 0 where it has all lists.
struct row_origins {
  int64_t leaves = 0, separators = 0;
  int64_t first_separator = 0;

  /// From the two entries of the rank's orvo_pds_share_info, and the tree table
  template <class I>
  static row_origins of(const pds::factor_structure<I>& f, const I* tree, int64_t tree_leaves, int64_t leaf_row_start,
                        int64_t leaf_row_count) {
    const range top = pds::load_pair(tree, tree_leaves);
    const int64_t first = top.empty() ? f.num_supernodes + 1 : top.first;
    return {leaf_row_start - 1, f.super_rows_start[first - 1] - 1 - leaf_row_count, first};
  }
};

/// Owns nothing. T may be const. `values.u_values` is null without U.
template <class T, class I>
struct rank_factor : rank_pieces {
  pds::factor_structure<I> structure;
  pds::factor_values<T, I> values;
  row_origins rows = {};

  bool has_u() const { return values.u_values != nullptr; }

  /// Finds the supernodes of a run that lies at l and u: one of this rank's pieces, or a message.
  pds::panel_layout<T, I> layout_at(range supernodes, T* l, T* u) const {
    const value_counts start = supernodes.empty() ? value_counts{} : start_of(structure, has_u(), supernodes.first);
    const int64_t row_origin = supernodes.first < rows.first_separator ? rows.leaves : rows.separators;
    return {structure,
            {l, has_u() ? u : nullptr, values.col_factor_data, values.col_fct_data},
            {start.l, start.u, row_origin}};
  }

  /// Where the piece of a level starts
  T* l_of(int64_t level) const { return values.l_values + starts[level].l; }
  T* u_of(int64_t level) const { return has_u() ? values.u_values + starts[level].u : nullptr; }
  pds::panel_layout<T, I> layout_of(int64_t level) const { return layout_at(pieces[level], l_of(level), u_of(level)); }

  /// A supernode that this rank holds
  pds::panel_view<T, I> view_of(int64_t s) const { return layout_of(level_of(s))(s); }
};

/// The index arrays of the solver's record, as the kernels take them
template <class I>
pds::factor_structure<I> structure_of(const structure<I>& s) {
  return {.n = s.n,
          .num_supernodes = s.nsuper,
          .col_global_index = s.local_aux_a,
          .super_first_col = s.xsuper,
          .col_super = s.snode,
          .super_rows_start = s.xlindx,
          .super_rows = s.lindx,
          .l_col_start = s.xlnz,
          .u_col_start = s.xunz,
          .super_has_updates = s.nmod,
          .update_start = s.upd_in_ptr,
          .update_super = s.upd_in_src,
          .update_len = s.upd_in_len};
}

/// What rank `rank` of `ranks` holds of the record's factor. `base`: 0 until the factorization has raised the map to 1.
template <class T, class I>
rank_factor<T, I> factor_of(const structure<I>& s, int64_t rank, int64_t ranks, int64_t base) {
  const pds::factor_structure<I> f = structure_of(s);
  const bool has_u = s.full_rows != 0;
  const rank_pieces mine =
      ranks == 1 ? rank_pieces::whole(f, has_u) : rank_pieces::of(f, has_u, s.panel_bounds, s.num_levels, rank, base);
  return {mine, f, {static_cast<T*>(s.l_values), has_u ? static_cast<T*>(s.u_values) : nullptr, s.pivots, s.pivots2}};
}

}  // namespace orvo::cluster
