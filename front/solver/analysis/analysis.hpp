// The analysis: from a pattern to every index array of its factor. It allocates no values of the factor.
//
//   matching -> graph -> ordering -> elimination tree -> supernodes -> panels -> row and update lists -> entry lists
//
// Everything here throws `failure` or std::bad_alloc.
#pragma once

#include <functional>
#include <limits>
#include <span>

#include "core/direct_solver/factor.hpp"
#include "front/solver/analysis/scaling.hpp"
#include "front/solver/matrix.hpp"

namespace orvo::solver {

/// How supernodes are cut into panels of equal width, in scalars. A panel has at least one node of the graph.
struct panel_limits {
  int64_t width = 128;
  int64_t entries = std::numeric_limits<int64_t>::max();  // of its L part: a tall panel gets narrower,
  int64_t least_width = 16;                               // but no narrower than this
};

/// Fills counts[c] with the entries of column c of the factor of `graph` (no diagonal, both triangles), the diagonal
/// included; it holds zeros before. perm, inverse and parent (0 for a root) count from 1, as orvo_pds_lnnt_zovuvod has
/// them.
template <class I>
using column_counter =
    std::function<void(const compressed_rows<I>& graph, const I* perm, const I* inverse, const I* parent, I* counts)>;

/// A nested dissection: the node and the domain at each place, from 0. The leaves are the first domains, and each
/// separator comes after the domains that it separates.
template <class I>
struct dissected {
  array<I> node_at;
  array<I> domain_at;
};

template <class I>
struct analysis_parameters {
  int64_t threads = 1;
  int64_t domains = 0;  // leaves of the tree table, a power of two; 0: the largest one within `threads`
  panel_limits panels;
  bool matching = true;                 // allowed, where the kind, the storage and the last rows allow it too
  bool move_all_rows = false;           // of a general matrix, each to the column that it is matched to
  bool scale_symmetric_pattern = true;  // false where the factorization can't scale that kind
  std::span<const int64_t> last_rows;   // (block) rows from 0; BAD_ARGUMENT if out of range or repeated
  bool dense_last_rows = false;         // they are a Schur block
  std::span<const I> postponed;         // columns from 0 that share a node, which is eliminated last
  column_counter<I> count_columns;      // empty: orvo_pds_lnnt_zovuvod
  /// Dissects a graph of at least `many_nodes` without very long lists. Empty: orvo_pds_metis_nodend_zovuvod_zep
  std::function<dissected<I>(const compressed_rows<I>& edges)> dissect_large;
  int64_t many_nodes = 0;
};

/// The contents of all arrays count from 1, unless it is said otherwise. A "column" is a block column in block and
/// variable-block storage, and a "supernode" is a panel, after cutting. Arrays that a storage or a kind has no use for
/// are empty.
template <class I>
struct analysis {
  int64_t n = 0;            // columns
  int64_t scalar_rows = 0;  // the order of the matrix in scalars
  int64_t num_supernodes = 0;
  int64_t block_size = 1;  // of fixed blocks; 1 with variable ones
  bool variable_blocks = false;
  bool unsymmetric = false;  // the factor has a U part
  int64_t last_count = 0;    // the last rows are the last columns, and begin a supernode

  // --- the order
  array<I> col_global_index;  // n: the caller's number of factor column c; of merged rows, the number of the block
  array<I> perm_q;            // n, unsymmetric in scalar storage: the row matched to column j; j without a matching

  // --- supernodes
  array<I> super_first_col;         // num_supernodes + 1
  array<I> col_super;               // n
  array<I> super_parent;            // num_supernodes; 0 for a root
  array<I> super_order;             // num_supernodes: children before parents, the last rows last; all positive
  array<int64_t> super_rows_start;  // num_supernodes + 1
  array<I> super_rows;              // ascending, a supernode's own columns first
  array<int64_t> l_col_start;       // n + 1, in blocks: a column is as long as its supernode's row list
  /// n + 1, the same less the supernode's own columns; with variable blocks in scalars. Without U all ones.
  array<int64_t> u_col_start;

  // --- who updates whom
  array<I> super_has_updates;   // num_supernodes: the number of its sources
  array<int64_t> update_start;  // num_supernodes + 1, from 0
  array<I> update_super;        // the sources, ascending
  array<I> update_len;          // how many of a source's last rows reach the target

  // --- where the values of checked_matrix::factor_input go. The scatter's `entry_scale_col` is the matrix's
  // rows.index. For variable blocks with U the entries are scalars, and so are the positions of their targets.
  array<I> entry_col_start;       // n + 1
  array<int64_t> entry_target;    // position in L; negative for a mirrored entry, which only symmetric kinds have
  array<I> entry_value_pos;       // those of L, then those of U
  array<I> entry_scale_row;       // the same way: the caller's row. Only where the values may be scaled.
  array<I> u_entry_col_start;     // n + 1
  array<int64_t> u_entry_target;  // position in U

  // --- variable blocks
  array<int64_t> col_value_start;     // V, n + 1: the position in L of a column's first scalar
  array<int64_t> row_offset;          // O, beside super_rows, from 0: a block row's first scalar row in its panel
  array<int64_t> input_block_offset;  // P, from 0: where each block begins in the matrix's block_values
  array<int64_t> col_scalar_start;    // S, n + 1, in the factor's order

  // --- both kinds of blocks
  array<int64_t> solve_rows_start;  // num_supernodes + 1
  array<I> solve_rows;              // a supernode's own block columns, then the scalar rows below them
  array<I> scalar_order;            // scalar_rows: the caller's scalar row of each scalar column of the factor

  // --- the tree table: leaves, all separators, each separator; from entry 16383 on, the threads' panel bounds
  int64_t dist_threads = 1;  // its leaves
  array<I> snode_range;

  // --- sizes, in scalars
  int64_t l_size = 0, u_size = 0;
  int64_t tallest_panel = 0, widest_panel = 0;
  int64_t largest_panel = 0;  // height x width
  int64_t total_work = 0;     // the sum of scalar width x length of the row list, as the progress report counts
  double factor_flops = 0;    // operations on values of the matrix's type, a multiplication and an addition being two

  /// The view that kernels take
  pds::factor_structure<I> structure() const;
};

/// Analyses `a`, with its values if it has any, and sets `scales` for them. SINGULAR if the matching finds no nonzero
/// for some row. The caller has set its thread budget to parameters.threads. For n = 0 all arrays are empty.
template <class T, class I>
analysis<I> analyse(const checked_matrix<T, I>& a, const analysis_parameters<I>& parameters, scaling<T>& scales);

}  // namespace orvo::solver
