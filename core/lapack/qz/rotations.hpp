// Complex plane rotations of neighbouring rows or columns, as the QZ method makes them: step j turns lines j and j + 1.
//
// An element is rounded alike wherever it stands and however the steps are grouped into calls. So the eigenvalues
// come out the same, bit for bit, with and without vectors and on any team.
#pragma once

#include "core/lapack/basics.hpp"

namespace orvo {

enum class step_order { rising, falling };

/// The rotations of consecutive steps, which are applied in this order. c and s begin with those of steps.first.
template <class T>
struct rotation_run {
  const real_of<T>* c;
  const T* s;
  range steps;
  step_order order = step_order::rising;
};

/// Where rotations are kept: c[0] and s[0] are those of step `origin`.
template <class T>
struct rotation_list {
  real_of<T>* c;
  T* s;
  int64_t origin = 0;

  rotation_run<T> run(range steps, step_order order = step_order::rising) const {
    return {c + (steps.first - origin), s + (steps.first - origin), steps, order};
  }
  /// Makes the rotation of step j that turns (f, g) into (r, 0), as lartg does, and leaves r and 0 in their places.
  ORVO_CORE_API rotation_run<T> eliminate(int64_t j, T& f, T& g) const;
};

/// A = G A in some columns: rot(A(j, :), A(j + 1, :), c, s)
template <class T>
ORVO_CORE_API void rotate_rows(const rotation_run<T>& run, const matrix_view<T>& a, range columns);
/// Q = Q G^H in some rows, which makes up for rotate_rows: rot(Q(:, j), Q(:, j + 1), c, conj(s))
template <class T>
ORVO_CORE_API void rotate_left_vectors(const rotation_run<T>& run, const matrix_view<T>& q, range rows);
/// A = A G in some rows: rot(A(:, j + 1), A(:, j), c, s)
template <class T>
ORVO_CORE_API void rotate_columns(const rotation_run<T>& run, const matrix_view<T>& a, range rows);

/// A pair of square matrices and the Q and Z that collect its transformations; those not wanted have no rows.
template <class T>
struct pencil {
  matrix_view<T> a, b, q, z;
  int64_t order() const { return a.cols; }
};

}  // namespace orvo
