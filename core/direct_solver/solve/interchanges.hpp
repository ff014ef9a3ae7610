// The row interchanges of one diagonal block of order w, on its rows of the right-hand sides. Pivots count from 1.
#pragma once

#include <utility>

#include "core/direct_solver/kernels/pivots.hpp"
#include "core/direct_solver/solve/rows.hpp"

namespace orvo::pds {

/// Exchanges rows i and pivots(i), i ascending. The last entry could only name itself, and isn't read.
template <class T, class I>
void apply_interchanges(int64_t w, const I* pivots, rhs_block<T> x) {
  for (int64_t j = 0; j < x.nrhs; ++j) {
    T* b = x.column(j);
    for (int64_t i = 0; i + 1 < w; ++i)
      if (pivots[i] != i + 1) std::swap(b[i], b[pivots[i] - 1]);
  }
}

/// Undoes them: the same, i descending.
template <class T, class I>
void orvo_pds_luspxm(int64_t w, const I* pivots, rhs_block<T> x) {
  for (int64_t j = 0; j < x.nrhs; ++j) {
    T* b = x.column(j);
    for (int64_t i = w - 2; i >= 0; --i)
      if (pivots[i] != i + 1) std::swap(b[i], b[pivots[i] - 1]);
  }
}

/// Those of a Bunch-Kaufman block: both rows of a 2 x 2 pivot hold -p, and the second one is exchanged with row p.
template <class T, class I>
void apply_bunch_kaufman_interchanges(int64_t w, const I* pivots, rhs_block<T> x) {
  for (int64_t j = 0; j < x.nrhs; ++j) {
    T* b = x.column(j);
    for_each_interchange(w, pivots, [=](int64_t, int64_t row, int64_t other) { std::swap(b[row], b[other]); });
  }
}

template <class T, class I>
void undo_bunch_kaufman_interchanges(int64_t w, const I* pivots, rhs_block<T> x) {
  for (int64_t j = 0; j < x.nrhs; ++j) {
    T* b = x.column(j);
    for (int64_t i = w - 1; i >= 0; --i) {
      std::swap(b[i], b[std::abs(pivots[i]) - 1]);
      if (pivots[i] < 0) --i;
    }
  }
}

}  // namespace orvo::pds
