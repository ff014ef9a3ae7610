// Right-hand sides on their way between the caller's order and scale and the factor's.
//
// Row i of x, in the factor's order, is the caller's row d(i) = perm(i), or perm_q(perm(i)) on the side of a general
// matrix whose rows were matched: the gather's, and in a transposed solve the scatter's. That side also takes the
// second half of the scales. Without scaling there is no matching.
#pragma once

#include "core/direct_solver/factor.hpp"
#include "services/split.hpp"

namespace orvo::pds {

/// How the threads of a gather or scatter share the work
enum class transfer_split { by_columns, by_rows };

/// The arguments that gathers and scatters have in common
template <class R, class I>
struct transfer_arguments {
  int64_t n, mtype;
  const I *perm, *perm_q;
  const R* scale;
  int64_t scale_on, scale_divide, first_row, transpose_mode;

  bool scaled() const { return scale_on > 0; }
  bool general() const { return mtype > 10; }
};

template <class R, class I>
struct row_transfer {
  range rows;  // of x, from 0
  const I* perm;
  const I* matching = nullptr;
  const R* scale = nullptr;  // by the caller's row
  bool divide;

  row_transfer(const transfer_arguments<R, I>& a, bool matched_side, bool divides)
      : rows{a.first_row - 1, std::max(a.first_row - 1, a.n)}, perm(a.perm), divide(divides) {
    if (!a.scaled()) return;
    const bool matched = a.general() && matched_side;
    matching = matched ? a.perm_q : nullptr;
    scale = matched ? a.scale + a.n : a.scale;
  }

  /// d(i), both from 0
  int64_t callers_row(int64_t i) const { return (matching ? matching[perm[i] - 1] : perm[i]) - 1; }
  /// Runs loop(rescaled), where rescaled(value, caller's row) scales a value. The choice is made here, outside the
  /// loop: inside, it would be vectorized into masked loads from a null `scale`, which take ten times as long.
  template <class Loop>
  void with_scaling(Loop&& loop) const {
    if (!scale) return loop([](auto value, int64_t) { return value; });
    if (divide) return loop([this](auto value, int64_t row) { return value / scale[row]; });
    loop([this](auto value, int64_t row) { return value * scale[row]; });
  }
  /// The rows of one thread, when they are shared
  range share(int64_t thread, int64_t team) const { return split_even(rows.size(), team, thread).moved_by(rows.first); }
};

/// x(i) = b(d(i)), scaled; both have n rows.
template <class T, class I>
void orvo_pds_psol_fwgath(const transfer_arguments<real_of<T>, I>& arguments, transfer_split split, int64_t threads,
                          int64_t nrhs, const T* b, T* x);

/// Row d(i) of the result = x(i), scaled. With `result_in_b` 1 the result is b; with 0 it replaces x, by way of `work`:
/// one column if the rows are shared, else one for each thread.
template <class T, class I>
void orvo_pds_psol_bwscat(const transfer_arguments<real_of<T>, I>& arguments, transfer_split split, int64_t threads,
                          int64_t nrhs, int64_t result_in_b, T* x, T* b, T* work);

}  // namespace orvo::pds
