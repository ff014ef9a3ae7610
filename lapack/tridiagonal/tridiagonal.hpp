// What the reductions to tridiagonal form in full and packed storage call of each other.
#pragma once

#include "core/lapack/reduction/tridiagonal.hpp"

namespace orvo {

/// Reduces the columns of a panel of A, which they may be part of or a copy (latrd.cpp). `slots` has a.n elements for
/// each thread.
template <class T>
void reduce_panel(stored_triangle<T> a, const tridiagonal_panel<T>& panel, real_of<T>* e, T* tau, int64_t threads,
                  T* slots);
/// Whether a panel of a matrix of order n deserves threads
template <class T>
bool panel_takes_threads(char uplo, int64_t n);

/// After the update with the panel of these steps, e takes the place of the reflectors' 1, and d is read off.
template <class T>
void restore_tridiagonal(stored_triangle<T> a, range steps, real_of<T>* d, const real_of<T>* e) {
  for (int64_t k = steps.first; k < steps.last; ++k) {
    const column_step step(a.upper, a.n, k);
    *a.at(step.unit, step.column) = e[step.index];
    d[step.column] = std::real(*a.at(step.column, step.column));
  }
}

}  // namespace orvo

/// The exported routine, with scalars by value and the budget of the call
template <class T>
void orvo_lapack_latrd(char uplo, int64_t n, int64_t nb, T* a, int64_t lda, orvo::real_of<T>* e, T* tau, T* w,
                       int64_t ldw, int64_t threads);
/// orvo_lapack_sytd2 with threads, in full storage
template <class T>
void orvo_lapack_sytd3(orvo::stored_triangle<T> a, orvo::real_of<T>* d, orvo::real_of<T>* e, T* tau, int64_t threads);
