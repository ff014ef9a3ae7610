// What the core asks of METIS (metis_adapter/).
#pragma once

#include "core/direct_solver/ordering/ordering.hpp"

namespace orvo::pds {

/// A connected graph of n vertices, and how it is to be cut
struct separator_task {
  int32_t n;
  int32_t *xadj, *adjncy, *weights;
  int32_t* side;  // the result: a bisection_side for each vertex
  int64_t tries;
  float balance;
  int trial;
};

/// The adapter exports one of these as `orvo_metis_adapter`.
using separator_search = ordering_status(const separator_task& task);

}  // namespace orvo::pds
