// What a rank keeps from one solve to the next.
#pragma once

#include "front/solver/matrix.hpp"

namespace orvo::cluster {

template <class T, class I>
struct solve_memory {
  array<T> columns;  // of the same size on all ranks
  array<I> marks;    // a word for each supernode, where the driver wants them lent

  // For refinement, made when it first needs them
  solver::checked_matrix<T, I> copy;  // of rank 0's matrix, on the other ranks
  bool matrix_shared = false;         // alike on all ranks
  array<real_of<T>> moduli;           // of the matrix's values
  array<real_of<T>> residual_work;

  /// Before every factorization
  void forget_values() {
    moduli.clear();
    matrix_shared = false;
  }
};

}  // namespace orvo::cluster
