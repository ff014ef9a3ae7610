// What all ranks of one solver have agreed on, and how they stay together when one of them fails.
//
// The front throws solver::failure or std::bad_alloc. Whatever may throw on some ranks only, any allocation for
// instance, runs inside together() and sends no message there. So an exception that leaves a function here leaves it on
// all ranks.
#pragma once

#include "core/cluster/communicator.hpp"
#include "front/array.hpp"
#include "front/solver/failure.hpp"
#include "orvo/cluster.h"

namespace orvo::cluster {

using solver::require;
using solver::require_argument;

struct job {
  communicator comm;
  orvo_solver_matrix shape;     // rank 0's matrix without its arrays; block_size is at least 1
  orvo_solver_options options;  // rank 0's, checked; threads is at least 1; only rank 0 has a progress function
  int64_t mtype;

  bool is_root() const { return comm.rank() == 0; }
  int64_t scalar_rows() const { return shape.n * shape.block_size; }
  bool has_u() const { return mtype % 2 != 0; }
};

/// All ranks throw the status of the lowest one that has another than OK, and can tell its text.
inline void agree_on(const communicator& comm, orvo_solver_status status) {
  const int first = comm.first_failed(status != ORVO_SOLVER_OK);
  if (first == comm.size()) return;
  struct {
    orvo_solver_status status;
    char text[solver::bad_argument::longest_text];
  } failure = {status, {}};
  snprintf(failure.text, sizeof failure.text, "%s", orvo_solver_status_text(status));
  comm.bcast_record(failure, first);
  if (failure.status == ORVO_SOLVER_BAD_ARGUMENT) solver::bad_argument::quote(failure.text);
  if (failure.status == ORVO_SOLVER_BAD_MATRIX) solver::bad_matrix::quote(failure.text);
  throw solver::failure{failure.status};
}

template <class Step>
void together(const communicator& comm, Step&& step) {
  agree_on(comm, solver::status_of(step));
}

/// The same for a step that only rank 0 takes
template <class Step>
void on_root(const communicator& comm, Step&& step) {
  agree_on(comm, comm.rank() == 0 ? solver::status_of(step) : ORVO_SOLVER_OK);
}

/// What rank 0 broadcasts, as one index, to ranks that wait while it runs an algorithm of the single machine. The
/// layer's product announces itself.
enum class request {
  done = 0,
  product = 1,
  solve = 2,
  count = 3,
  prepare_product = 4,
  residuals = 5,
  dissect = 6,
  factor = 7,
  order = 8
};

template <class I>
void announce(const communicator& comm, request what) {
  I word = static_cast<I>(what);
  comm.bcast(&word, 1);
}

/// Rank 0 runs lead(), which may throw between two of its requests; the others run help(request) for each, which must
/// not throw. All end with rank 0's status.
template <class I, class Lead, class Help>
void led_by_root(const communicator& comm, Lead&& lead, Help&& help) {
  orvo_solver_status status = ORVO_SOLVER_OK;
  if (comm.rank() == 0) {
    status = solver::status_of(lead);
    announce<I>(comm, request::done);
  } else {
    I word;
    for (comm.bcast(&word, 1); word != 0; comm.bcast(&word, 1)) help(static_cast<request>(word));
  }
  agree_on(comm, status);
}

}  // namespace orvo::cluster
