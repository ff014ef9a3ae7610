// A general band, in full storage, is made upper bidiagonal by sweeps. Sweep j annihilates column j and row j and
// chases the bulges down the band, kd = kl + ku rows and columns a step, with a reflector from the left and one from
// the right.
//
// The reflectors of sweep j are kept in column j and row j, each at the indices that it acts on. The first has its tau
// in an array and an element of the bidiagonal in place of its leading 1; the others have their tau there.
#pragma once

#include "core/lapack/basics.hpp"

namespace orvo {

template <class T>
struct general_band {
  matrix_view<T> a;
  int64_t kl, ku;
  T* tauq;  // of the first reflectors, one a sweep
  T* taup;
  bool keeps_left, keeps_right;  // the reflectors after the first

  int64_t kd() const { return kl + ku; }
  int64_t sweeps() const { return kd() == 0 ? 0 : std::min(a.rows, a.cols); }
  /// Step s > 0 begins at row j + kl + 1 + (s - 1) kd and column j + 1 + (s - 1) kd, and needs two of each.
  int64_t steps(int64_t sweep) const {
    const int64_t room = std::min(a.rows - kl, a.cols) - sweep - 2;
    return kd() == 1 || room < 1 ? 1 : 1 + ceil_div(room, kd());
  }
};

/// One step; work has 2 kd elements.
template <class T>
ORVO_CORE_API void chase_step(const general_band<T>& band, int64_t sweep, int64_t step, T* work);

/// The left or the right reflectors of some consecutive sweeps, the first of which begins at index 0. Block b holds
/// step b of every sweep, and the product of all reflectors, sweep by sweep, is E(last) ... E(1) E(0).
template <class T>
struct sweep_group {
  bool by_columns;
  int64_t length, sweeps;
  int64_t first_size, later_size;  // of the reflectors of block 0, and of the others
  const T* v;
  int64_t ldv;
  const T* tau;

  int64_t blocks() const { return 1 + ceil_div(std::max<int64_t>(length - first_size, 0), later_size); }
  int64_t size(int64_t block) const { return block == 0 ? first_size : later_size; }
  /// The indices that a block acts on
  range span(int64_t block) const {
    const int64_t first = block == 0 ? 0 : first_size + (block - 1) * later_size;
    return {first, std::min(first + size(block) + sweeps - 1, length)};
  }
};

}  // namespace orvo

/// Forms E(block), the product of the block's reflectors, as a full matrix of the order of its span.
template <class T>
ORVO_CORE_API void orvo_lapack_xgeeh2(const orvo::sweep_group<T>& group, int64_t block, T* e, int64_t lde);
