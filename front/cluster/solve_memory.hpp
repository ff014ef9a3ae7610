// What a rank keeps from one solve to the next.
#pragma once

#include "front/solver/matrix.hpp"

namespace orvo::cluster {

template <class T, class I>
struct solve_memory {
  array<T> columns;  // of the same size on all ranks
  array<I> marks;    // a word for each supernode, where the driver wants them lent

  // For refinement, made when it first needs them
  array<real_of<T>> moduli;         // of the matrix's values, on rank 0
  solver::compressed_rows<I> rows;  // the other ranks' copy of the matrix
  array<T> values;
  bool matrix_shared = false;  // alike on all ranks

  /// Before every factorization
  void forget_values() {
    moduli.clear();
    matrix_shared = false;
  }
};

}  // namespace orvo::cluster
