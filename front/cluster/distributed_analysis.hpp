// The distributed analysis: the layer's steps on the solver's record, and the front's work between them.
//
//   graph -> ordering ->  whole graph, domains  -> elimination tree -> counts ->  postorder, supernodes
//         -> row lists -> update lists ->  tree table, map to the ranks, own rows  -> value maps
//
// Up to the ordering the ranks share the work. After it each one repeats all of it, on the whole graph.
#pragma once

#include "core/cluster/structure.hpp"
#include "front/cluster/job.hpp"
#include "front/solver/analysis/analysis.hpp"

namespace orvo::cluster {

/// Replaces one of the record's arrays by `count` uninitialised elements, or throws.
template <class... Size, class T>
void provide(T*& array, int64_t count, Size... value_bytes) {
  require(renew(array, count, value_bytes...), ORVO_SOLVER_NO_MEMORY);
}

/// For the status of an ordering, which is the same on all ranks: throws on all if it failed.
void require_ordered(const communicator& comm, int32_t status);

/// The ordering has numbered side 0, side 2, separator, and so on within the sides. This puts all leaves first and the
/// separators behind them, which changes no fill. `perm` has the place of each row.
template <class I>
solver::dissected<I> leaves_first(const structure<I>& s, const array<I>& node_weights);

/// The tables that the steps change or read in another form, as the single machine has them: supernodes from 1
template <class I>
struct distribution {
  array<I> tree;  // 2 num_domains pairs
  array<I> map;   // num_domains x num_levels pairs; those of ranks that don't exist are empty
};

/// The record holds the problem and this rank's block of rows; it gets all index arrays but domain_bounds and
/// panel_bounds, of which it gets only the room. R is the precision.
template <class R, class I>
distribution<I> analyse_on_all_ranks(structure<I>& s, const communicator& comm, const solver::panel_limits& panels);

/// Values in the rows of this rank's leaves and of the top of the tree: the length of g_values
template <class I>
int64_t values_needed(const structure<I>& s, const communicator& comm, const distribution<I>& tables);

}  // namespace orvo::cluster
