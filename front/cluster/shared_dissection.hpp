// The order of elimination of a graph on rank 0, found by all ranks
#pragma once

#include "front/cluster/job.hpp"
#include "front/solver/analysis/analysis.hpp"

namespace orvo::cluster {

/// All ranks call it together, and a failure is thrown on all; only rank 0 passes a graph and gets its dissection. R is
/// a precision.
template <class R, class I>
solver::dissected<I> dissect_on_all_ranks(const job& agreed, int64_t leaves, const solver::compressed_rows<I>* edges);

}  // namespace orvo::cluster
