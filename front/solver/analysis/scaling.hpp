// Scale factors that make the large entries of a matrix about 1, and follow its values from one factorization to the
// next.
#pragma once

#include "front/solver/matrix.hpp"

namespace orvo::solver {

template <class T>
struct scaling {
  bool wanted = false;  // as the analysis found: for this kind, this storage and these options
  /// Powers of two, by the caller's numbers: n for the symmetric kinds; else n of the columns, then n of the rows.
  /// Empty until values have been matched: the factorization scales exactly if it is not.
  array<real_of<T>> scale;
  array<uint8_t> matched;  // for each entry of the matrix, whether it belongs to the last matching
};

/// What the matching tells of each column j, from 0
template <class I>
struct matched_columns {
  array<I> row;            // it is matched to
  array<double> mirrored;  // the modulus of the scaled mirror image (j, i) of that entry (i, j)
  array<double> diagonal;  // the modulus of the scaled diagonal entry; a matched one has 1, the largest
  double weak = 0;         // a diagonal entry so small is no pivot as it stands
};

/// Matches the values of `a` and sets the scales from that; SINGULAR if there is no matching.
template <class T, class I>
matched_columns<I> match_and_scale(const checked_matrix<T, I>& a, scaling<T>& scales);

/// To be called before each factorization. Matches again, and takes the new scales, if there are none yet or the values
/// have drifted from them; SINGULAR if there is no matching. Returns the largest modulus as the factorization will see
/// it, scaled or not.
template <class T, class I>
real_of<T> follow_values(const checked_matrix<T, I>& a, scaling<T>& scales);

}  // namespace orvo::solver
