// The steps of the distributed analysis in their order: analyse_on_all_ranks, at the end. The functions before it
// prepare what each of the layer's steps reads, and turn its result into what the next one needs.
#include "front/cluster/distributed_analysis.hpp"

#include <numeric>

#include "cluster_solver/rank_factor.hpp"
#include "core/direct_solver/ordering/ordering.hpp"
#include "front/cluster/layer_calls.hpp"
#include "front/solver/analysis/steps.hpp"

namespace orvo::cluster {
namespace {

void require_done(int32_t status) { require(status == 0, ORVO_SOLVER_NO_MEMORY); }

// Each pointer becomes null in the record before its array is freed, so the record keeps no
// address of freed memory.
template <class... T>
void release(T*&... arrays) {
  (orvo_serv_free(std::exchange(arrays, nullptr)), ...);
}

template <class I>
void provide_for_ordering(structure<I>& s, int64_t ranks) {
  for (I** rows : {&s.offd_ptr, &s.full_ptr, &s.t_colptr, &s.counters, &s.count_buf, &s.symb_work, &s.perm})
    provide(*rows, int64_t{s.n} + 1);
  provide(s.offd_ptr_local, int64_t{s.nloc} + 1);
  provide(s.t_row, s.ia[s.nloc]);
  provide(s.vtxdist, ranks + 1);
  provide(s.ranges, 2 * ranks);
  provide(s.srccount, ranks * s.nloc);
}

/// The columns of all ranks' rows; `starts` are those of all n.
template <class I>
array<I> gather_pattern(const structure<I>& s, const communicator& comm, const I* starts, const I* own) {
  // `own` counts from 0 at this rank's first row, `starts` from 0 at row 0 of the whole. With
  // starts 0, 2, 3, 6, 8, a rank that has rows 2 and 3 copies 8 - 3 = 5 columns to place 3. The
  // share then fills in the other ranks' pieces, each from the start of its first row.
  array<I> columns;
  together(comm, [&] { columns.resize(starts[s.n]); });
  std::copy_n(own, starts[s.first + s.nloc] - starts[s.first], columns.data() + starts[s.first]);
  comm.share(columns.data(), [&](int rank) { return starts[s.vtxdist[rank]]; });
  return columns;
}

/// Rows by position; those for which wanted(position) is false are empty.
template <class I, class Wanted>
void permute_rows(const structure<I>& s, const I* starts, const array<I>& columns, I*& new_starts, I*& new_columns,
                  Wanted&& wanted) {
  // perm[k] must be the row at position k here. With perm 2, 0, 1 and rows of 1, 2 and 3 entries
  // the new starts are 0, 3, 4, 6; if position 1 is not wanted, they are 0, 3, 3, 5. The column
  // numbers are copied as they are, so they remain those of the old order.
  provide(new_starts, int64_t{s.n} + 1);
  new_starts[0] = 0;
  for (I k = 0; k < s.n; ++k)
    new_starts[k + 1] = new_starts[k] + (wanted(k) ? starts[s.perm[k] + 1] - starts[s.perm[k]] : 0);
  provide(new_columns, new_starts[s.n]);
  for (I k = 0; k < s.n; ++k)
    std::copy_n(columns.data() + starts[s.perm[k]], new_starts[k + 1] - new_starts[k], new_columns + new_starts[k]);
}

template <class I>
void set_order(structure<I>& s, const array<I>& row_at, const array<I>& graph) {
  // This turns perm round: the ordering left the place of each row in it, and from here on it has
  // the row at each place, with iperm as its inverse. leaves_first reads the earlier form, so it
  // must have run before.
  std::copy(row_at.begin(), row_at.end(), s.perm);
  for (I k = 0; k < s.n; ++k) s.iperm[row_at[k]] = k;
  permute_rows(s, s.offd_ptr, graph, s.perm_offd_ptr, s.perm_offd_col, [](I) { return true; });
}

/// The final order, with its elimination tree and counts
template <class R, class I>
solver::ordered_nodes<I> order_columns(structure<I>& s, const array<I>& node_weights, array<I>& graph) {
  for (I** columns : {&s.iperm, &s.parent, &s.colcnt}) provide(*columns, s.n);
  provide(s.domain_bounds, 4 * int64_t{s.num_domains});
  const solver::dissected<I> first = leaves_first(s, node_weights);
  set_order(s, first.node_at, graph);
  // The ranges are half open and follow each other. Leaves of 3 and 4 columns get [0, 3) and [3,
  // 7), and the separators together get [7, n) as the pair behind the leaves.
  range columns{0, 0};
  for (I leaf = 0; leaf < s.num_domains; ++leaf) {
    columns = {columns.last, columns.last + node_weights[leaf]};
    pds::store_pair(s.domain_bounds, leaf, columns);
  }
  pds::store_pair(s.domain_bounds, s.num_domains, {columns.last, s.n});
  require_done(analysis_calls<R, I>::elimination_tree(&s));

  // The counts read the whole graph where the block's was.
  structure<I> whole = s;
  // Only the copy's pointers change. Its other arrays are those of s, so the counts arrive in
  // s.colcnt, which is read below, and s keeps its own offd_ptr_local.
  whole.offd_ptr_local = s.offd_ptr;
  whole.offd_col_local = graph.data();
  require_done(analysis_calls<R, I>::column_counts(&whole));

  solver::ordered_nodes<I> nodes =
      solver::in_postorder_by_domain(first, array<I>(s.parent, s.parent + s.n), array<I>(s.colcnt, s.colcnt + s.n),
                                     array<I>(s.n, 1), s.num_domains, s.n);
  // The postorder renumbers the columns, so perm, iperm and the permuted graph are made anew, and
  // parent and colcnt are replaced by those of the new numbering. The later steps need all five in
  // the same order.
  set_order(s, nodes.node_at, graph);
  std::ranges::copy(nodes.tree.parent, s.parent);
  std::ranges::copy(nodes.tree.count, s.colcnt);
  return nodes;
}

/// Supernodes may store some zeros to get wider, as on the single machine, unless they are to be cut: the row list of a
/// panel is built from its children's and its own columns, and would lack the zeros that later panels bring.
template <class I>
void cut_supernodes(structure<I>& s, const solver::column_tree<I>& tree, const solver::panel_limits& panels) {
  const array<I> relaxed = solver::find_supernodes(tree, true);
  array<I> first_column = solver::find_supernodes(tree, false);
  auto next = relaxed.begin();
  // A strict start is dropped if it lies inside a relaxed supernode that is no wider than a panel.
  // With strict starts 0, 2, 3, relaxed starts 0, 3 and a width of 4, column 2 goes, since 3 - 0
  // <= 4; with a width of 2 it stays. `next` only moves forward, so the columns must ascend.
  // Column 0 starts both lists, so the first comparison fails before *(next - 1) is read.
  std::erase_if(first_column, [&](I column) {
    while (*next < column) ++next;
    return *next > column && *next - *(next - 1) <= panels.width;
  });
  first_column = solver::cut_into_panels(first_column, tree.width, {}, panels);

  s.nsuper = static_cast<I>(first_column.size() - 1);
  provide(s.xsuper, int64_t{s.nsuper} + 1);
  provide(s.snode, s.n);
  for (I k = 0; k < s.nsuper; ++k) {
    const I first = first_column[k], last = first_column[k + 1] - 1;
    // xsuper and snode count from 1, while the columns in first_column and parent count from 0.
    s.xsuper[k] = first + 1;
    std::fill(s.snode + first, s.snode + last + 1, k + 1);
    // Within a supernode each column is one entry longer than the next, stored zeros included. For
    // columns 4 to 6 with a count of 5 in the last, the first gets 2 + 5 = 7.
    s.colcnt[first] = last - first + s.colcnt[last];
  }
  s.xsuper[s.nsuper] = s.n + 1;

  provide(s.local_aux_a, s.n);
  provide(s.local_aux_b, s.nsuper);
  std::transform(s.perm, s.perm + s.n, s.local_aux_a, [](I row) { return row + 1; });
  // The parent of a supernode is the one that holds the parent of its last column. `end` is the
  // next supernode's first column from 1, so the last column from 0 is end - 2. A root gets 0,
  // which is no supernode's number.
  std::transform(s.xsuper + 1, s.xsuper + s.nsuper + 1, s.local_aux_b,
                 [&](I end) { return s.parent[end - 2] < 0 ? 0 : s.snode[s.parent[end - 2]]; });
}

template <class R, class I>
void list_rows_and_updates(structure<I>& s) {
  provide(s.xlnz, int64_t{s.n} + 1);
  provide(s.xunz, int64_t{s.n} + 1);
  std::fill_n(s.xunz, int64_t{s.n} + 1, 1);
  for (int64_t** starts : {&s.xlindx, &s.upd_out_ptr, &s.upd_in_ptr}) provide(*starts, int64_t{s.nsuper} + 1);
  provide(s.nmod, s.nsuper);
  require_done(analysis_calls<R, I>::row_lists(&s));
  require_done(analysis_calls<R, I>::update_counts(&s));
  require_done(analysis_calls<R, I>::update_lists(&s));
}

/// On one process the threads stand for the ranks.
template <class I>
distribution<I> distribute(structure<I>& s, const array<I>& domain_start, int64_t ranks) {
  const int64_t leaves = s.num_domains;
  distribution<I> tables{array<I>(4 * leaves), array<I>(pds::panel_bounds_length(leaves))};
  solver::fill_tree_table<I>(tables.tree.data(), leaves, s.nsuper, [&](int64_t domain) {
    // An empty domain at the very end starts at n, where snode has no element. It gets the number
    // behind the last supernode instead.
    return domain_start[domain] < s.n ? s.snode[domain_start[domain]] : s.nsuper + 1;
  });
  provide(s.panel_bounds, std::ssize(tables.map));
  provide(s.tree_rank_ranges, 4 * leaves);
  for (int64_t pair = 0; pair < leaves * s.num_levels; ++pair) pds::store_pair(tables.map.data(), pair, {});
  pds::orvo_pds_new_pdist_calc(tables.tree.data(), leaves, ranks == 1 ? leaves : ranks, s.xsuper, s.xlnz,
                               tables.map.data(), s.tree_rank_ranges);
  return tables;
}

/// The positions whose rows a rank gets: those of its leaves, and the top of the tree
struct needed_rows {
  range leaves, top;
  bool holds(int64_t position) const { return leaves.holds(position) || top.holds(position); }

  template <class I>
  static needed_rows of(const structure<I>& s, const communicator& comm, const distribution<I>& tables) {
    // A single process needs every row, so its leaves are all positions and the top is empty.
    if (comm.size() == 1) return {{0, s.n}, {0, 0}};
    const pds::factor_structure<I> f = structure_of(s);
    // A rank's pairs in the map begin at rank * num_levels: with 3 levels, rank 2 reads pair 6.
    // The top is the pair behind those of the leaves in the tree table.
    return {columns_in(f, pds::load_pair(tables.map.data(), int64_t{comm.rank()} * s.num_levels)),
            columns_in(f, pds::load_pair(tables.tree.data(), s.num_domains))};
  }
};

template <class I>
void note_owners_and_counts(structure<I>& s, const needed_rows& rows, int64_t ranks) {
  provide(s.owner, s.n);
  // vtxdist speaks of rows in the input's order, owner of positions in the final one, hence the
  // way through iperm.
  for (I r = 0; r < ranks; ++r)
    for (I row = s.vtxdist[r]; row < s.vtxdist[r + 1]; ++row) s.owner[s.iperm[row]] = r;
  // The 1 taken off each row is its diagonal entry, which every row in full_ptr must therefore
  // have. A row of 4 entries adds 3.
  const auto off_diagonal = [&](range positions) {
    I count = 0;
    for (int64_t k = positions.first; k < positions.last; ++k)
      count += s.full_ptr[s.perm[k] + 1] - s.full_ptr[s.perm[k]] - 1;
    return count;
  };
  s.offd_top = s.offd_top_full = off_diagonal(rows.top);
  s.offd_dom_top = s.offd_dom_top_full = s.offd_top + off_diagonal(rows.leaves);
}

// The maps must point into a g_values that has only this rank's rows, so they are made of a pattern whose other rows
// are empty. `columns` are those of the graph, or with whole rows those of A.
template <class R, class I>
void map_values(structure<I>& s, const needed_rows& rows, const array<I>& columns) {
  const auto needed = [&](I position) { return rows.holds(position); };
  provide(s.l_map_ptr, int64_t{s.n} + 1);
  if (s.full_rows) {
    permute_rows(s, s.full_ptr, columns, s.perm_ptr, s.perm_col, needed);
    const I entries = s.perm_ptr[s.n];
    provide(s.u_map_ptr, int64_t{s.n} + 1);
    for (I** sources : {&s.l_map_src, &s.u_map_src}) provide(*sources, entries);
    // L and U each get room for all kept entries, which bounds either of them without counting how
    // they divide.
    for (int64_t** targets : {&s.l_map_dst, &s.u_map_dst}) provide(*targets, entries);
    return require_done(analysis_calls<R, I>::map_to_l_and_u(&s));
  }

  permute_rows(s, s.offd_ptr, columns, s.perm_offd_ptr, s.perm_offd_col, needed);
  // An edge between two needed rows is stored at both ends, so half the entries suffice. A row of
  // the top may also have edges to other ranks' leaves. Those are stored once and not mapped here,
  // as their earlier end is an empty row, so the half is still enough.
  const int64_t entries = int64_t{s.n} + s.perm_offd_ptr[s.n] / 2;  // an edge is mapped from its earlier end
  provide(s.l_map_src, entries);
  provide(s.l_map_dst, entries);
  require_done(analysis_calls<R, I>::map_to_l(&s));
  // The sources still count a diagonal entry for every row before, empty or not.
  for (I column = 0, foreign = 0; column < s.n; ++column) {
    // The sign of a source is kept and its size shrinks by the number of empty rows before the
    // column. With 2 of them, 7 becomes 5 and -7 becomes -5.
    if (!needed(column)) ++foreign;
    for (I k = s.l_map_ptr[column]; k < s.l_map_ptr[column + 1] && needed(column); ++k)
      s.l_map_src[k] += s.l_map_src[k] < 0 ? foreign : -foreign;
  }
}

}  // namespace

template <class I>
solver::dissected<I> leaves_first(const structure<I>& s, const array<I>& node_weights) {
  const int64_t leaves = s.num_domains;
  array<I> row_at(s.n);
  for (I row = 0; row < s.n; ++row) row_at[s.perm[row]] = row;

  solver::dissected<I> result{array<I>(s.n), array<I>(s.n)};
  // Two places are filled at once: leaves from 0, separators from the sum of the leaves' weights.
  // `taken` runs through the old order, where both are mixed.
  I taken = 0, next_of_leaves = 0, next_of_separators = std::accumulate(&node_weights[0], &node_weights[leaves], I{0});
  I separator = static_cast<I>(leaves);
  const auto take = [&](I& next, I count, I domain) {
    std::copy_n(row_at.data() + taken, count, result.node_at.data() + next);
    std::fill_n(result.domain_at.data() + next, count, domain);
    taken += count;
    next += count;
  };
  // The weights come level by level, the separators' numbers in the order they are met. With 4
  // leaves, leaf 1 is followed by the separator with weight 8 - 4 + 0 = 4, leaf 3 by those with
  // weights 8 - 4 + 1 = 5 and 8 - 2 + 0 = 6. With 8 leaves the third separator met gets number 10
  // but has weight 12. The formula needs a power of two.
  for (I leaf = 0; leaf < leaves; ++leaf) {
    take(next_of_leaves, node_weights[leaf], leaf);
    // Then come the separators of the subtrees that end with this leaf.
    for (int64_t below = 2; (leaf + 1) % below == 0; below *= 2)
      take(next_of_separators, node_weights[2 * leaves - 2 * leaves / below + leaf / below], separator++);
  }
  return result;
}

void require_ordered(const communicator& comm, int32_t status) {
  // The ranks ask each other only after a failure, so all must come here with the same status, or
  // some would wait for the rest. A failure not explained by METIS counts as one of memory.
  require(status == 0 || !comm.agree(!pds::has_metis()), ORVO_SOLVER_NOT_INSTALLED);
  require_done(status);
}

template <class R, class I>
distribution<I> analyse_on_all_ranks(structure<I>& s, const communicator& comm, const solver::panel_limits& panels) {
  array<I> node_weights;
  together(comm, [&] {
    provide_for_ordering(s, comm.size());
    node_weights.resize(2 * s.num_domains);
  });
  require_done(analysis_calls<R, I>::graph(&s));
  require_ordered(comm, analysis_calls<R, I>::ordering(&s, node_weights.data()));

  // The gather reads offd_col_local, so the local arrays can go only after it. From here on
  // `pattern` is the graph's only copy in the input's order.
  array<I> pattern = gather_pattern(s, comm, s.offd_ptr, s.offd_col_local);
  release(s.offd_col_local, s.t_row);
  distribution<I> tables;
  together(comm, [&] {
    const solver::ordered_nodes<I> nodes = order_columns<R>(s, node_weights, pattern);
    cut_supernodes(s, nodes.tree, panels);
    list_rows_and_updates<R>(s);
    tables = distribute(s, nodes.domain_start, comm.size());
  });

  // With whole rows the value maps need A's own entries, so these replace the graph, which the
  // ordering steps no longer need. The gather communicates, so it stands between the two blocks of
  // local work.
  if (s.full_rows) pattern = gather_pattern(s, comm, s.full_ptr, s.ja);
  together(comm, [&] {
    const needed_rows rows = needed_rows::of(s, comm, tables);
    note_owners_and_counts(s, rows, comm.size());
    map_values<R>(s, rows, pattern);
  });
  release(s.perm_offd_col, s.perm_col, s.index_buf, s.count_buf, s.symb_work);
  return tables;
}

template <class I>
int64_t values_needed(const structure<I>& s, const communicator& comm, const distribution<I>& tables) {
  const needed_rows rows = needed_rows::of(s, comm, tables);
  // One value for the diagonal of each row, then the off-diagonal ones: 20 rows of leaves, 5 of
  // the top and 60 other entries make 85.
  return rows.leaves.size() + rows.top.size() + (s.full_rows ? s.offd_dom_top_full : s.offd_dom_top);
}

template solver::dissected<int32_t> leaves_first(const structure<int32_t>&, const array<int32_t>&);
template solver::dissected<int64_t> leaves_first(const structure<int64_t>&, const array<int64_t>&);
#define INSTANTIATE(copy, R, C, I) \
  template distribution<I> analyse_on_all_ranks<R, I>(structure<I>&, const communicator&, const solver::panel_limits&);
ORVO_PDS_FOR_EACH_COPY(INSTANTIATE)
template int64_t values_needed(const structure<int32_t>&, const communicator&, const distribution<int32_t>&);
template int64_t values_needed(const structure<int64_t>&, const communicator&, const distribution<int64_t>&);

}  // namespace orvo::cluster
