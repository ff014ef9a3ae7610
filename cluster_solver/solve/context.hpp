// The solve with a factor that is spread over the ranks.
//
// Every rank has all rows of x, and starts with b in its own pieces and zeros elsewhere. Going up the tree, the true
// value of a row is the sum over the ranks; coming down, solved rows are broadcast within their node.
//
//   all ranks   allocate, agree; Bcast x; zero the rows of the others
//   up          a node of one rank: the forward sweep;   of several: the chain of sums, then the forward pipeline
//   D           on the own pieces
//   down        a node of one rank: the backward sweep;  of several: the backward pipeline
//   all ranks   send their rows to rank 0
//
// Nothing can fail after the agreement. Nothing hangs, even if every send waits for its receive: all ranks make their
// calls in one order, the nodes of a level are disjoint, and whether a call is made, and its count, depend only on
// tables that all hold alike. Only thread 0 calls MPI.
#pragma once

#include "cluster_solver/solve/plan.hpp"
#include "core/cluster/communicator.hpp"
#include "direct_solver/solve/phases.hpp"

namespace orvo::cluster {

/// One solve on one rank; it owns nothing. The map has passed is_sound on all ranks.
template <class T, class I>
struct orvo_pds_slv_context {
  communicator comm;
  rank_map<I> map;
  const int64_t* level_comms = nullptr;  // read on shared levels only
  rank_factor<const T, I> factor;
  pds::solve_form form;
  int64_t phase = pds::whole_solve;
  pds::rhs_block<T> x;  // rank 0 brings b and gets the solution; work space on the others

  solve_node<I> node(int64_t level) const { return {map, comm.rank(), level}; }
  pds::solve_steps steps() const { return pds::solve_steps_of(phase, {1, factor.structure.num_supernodes + 1}); }

  /// This rank's piece of a level, as the sweeps of the single machine take it
  pds::solve_factor<T, I> factor_at(int64_t level) const { return {form, factor.layout_of(level)}; }
  /// The scalar rows of any supernodes
  range rows_of(range supernodes) const {
    const range columns = columns_in(factor.structure, supernodes);
    return {pds::first_scalar_of(factor.structure, columns.first + 1),
            pds::first_scalar_of(factor.structure, columns.last + 1)};
  }
};

template <class T, class I>
using solve_context = orvo_pds_slv_context<T, I>;

// ---- The regions. Both return 0 or status_no_memory, alike on all ranks; after a failure x is as it was.

/// Broadcasts all columns and solves the first. `marks` has a word for each supernode. With the tree table, two ranks
/// of four leaves each give every leaf a thread of its own; it may be null.
template <class T, class I>
int32_t solve_one_column(const solve_context<T, I>& context, const I* tree, I* marks);

/// The threads share the columns.
template <class T, class I>
int32_t solve_many_columns(const solve_context<T, I>& context, int64_t threads);

// ---- The frame that both regions share

/// Of work space, in values
struct work_lengths {
  int64_t update = 0;   // of one panel, for one column
  int64_t message = 0;  // the longest that this rank receives and adds

  /// No update is under way while a message comes in, so one array serves both.
  int64_t of_thread(int64_t thread, int64_t columns) const {
    return std::max(update * columns, thread == 0 ? message : 0);
  }
};

template <class T, class I>
work_lengths work_lengths_of(const solve_context<T, I>& context);

/// The opening of a region: all threads of all ranks agree on their memory, and then every rank gets b.
class solve_opening {
 public:
  template <class T>
  bool pass(const communicator& comm, pds::rhs_block<T> x, bool have_memory, int64_t thread, int64_t team) {
    const bool all_threads_have = threads_.agree(have_memory, team);
    if (thread == 0) {
      passed_ = comm.agree(!all_threads_have) == 0;
      if (passed_) comm.bcast(x.x, x.ldx * x.nrhs);
    }
    team_barrier(team);
    return passed_;
  }
  bool passed() const { return passed_; }

 private:
  pds::memory_agreement threads_;
  bool passed_ = false;
};

/// In some columns, before the sweeps
template <class T, class I>
void zero_rows_of_others(const solve_context<T, I>& context, pds::rhs_block<T> columns);

/// If the form asks for it: before the sweeps, and again after them
template <class T, class I>
void conjugate_own_rows(const solve_context<T, I>& context, pds::rhs_block<T> columns);

/// Brings the rows of all ranks to rank 0.
template <class T, class I>
void collect_solution(const solve_context<T, I>& context, pds::rhs_block<T> columns);

}  // namespace orvo::cluster
