// The grid of a Poisson problem: its steps, its faces, and the modes along its axes.
#pragma once

#include <algorithm>
#include <cmath>
#include <numbers>

#include "core/poisson/records.hpp"
#include "orvo/poisson.h"

namespace orvo::poisson {

/// Of a problem that has been checked
class grid_shape {
 public:
  explicit grid_shape(const orvo_poisson_problem& problem) : problem_(problem) {
    for (int k = 0; k < problem.rank; ++k) points_[k] = problem.axis[k].intervals + 1;
  }

  int rank() const { return problem_.rank; }
  int last() const { return problem_.rank - 1; }
  double q() const { return problem_.q; }
  bool sphere() const { return problem_.sphere; }
  bool poles() const { return problem_.axis[1].low == ORVO_END_POLE; }
  int64_t intervals(int axis) const { return points_[axis] - 1; }
  int64_t stride(int axis) const { return axis == 0 ? 1 : points_[axis - 1] * stride(axis - 1); }
  double step(int axis) const {
    return (problem_.axis[axis].to - problem_.axis[axis].from) / static_cast<double>(intervals(axis));
  }

  /// Face 2 axis + end
  int faces() const { return 2 * rank(); }
  orvo_poisson_end given(int face) const {
    return face % 2 ? problem_.axis[face / 2].high : problem_.axis[face / 2].low;
  }
  int64_t face_points(int face) const { return stride(3) / points_[face / 2]; }
  /// From a point of a face to its neighbour inside
  int64_t inward(int face) const { return face % 2 ? -stride(face / 2) : stride(face / 2); }
  /// Calls visit(index in the face, index in the grid).
  template <class Visit>
  void for_each_point(int face, Visit&& visit) const {
    const int axis = face / 2;
    const int64_t inner = stride(axis), outer = stride(axis + 1), size = stride(3);
    int64_t k = 0;
    for (int64_t first = face % 2 ? outer - inner : 0; first < size; first += outer)
      for (int64_t i = first; i < first + inner; ++i) visit(k++, i);
  }

  ends pair(int axis) const {
    const orvo_poisson_axis& a = problem_.axis[axis];
    if (a.low == ORVO_END_VALUE) return a.high == ORVO_END_VALUE ? ends::dd : ends::dn;
    if (a.low == ORVO_END_SLOPE) return a.high == ORVO_END_VALUE ? ends::nd : ends::nn;
    return ends::pp;
  }

  bool has_given_value() const {
    for (int face = 0; face < faces(); ++face)
      if (given(face) == ORVO_END_VALUE) return true;
    return false;
  }
  /// Whether constants solve the homogeneous problem
  bool singular() const { return !has_given_value() && q() == 0; }

  /// The eigenvalue of the mode at position k of a transformed axis, times the square of the last axis's step. The
  /// solves also run over the positions without a mode, which get one that is harmless.
  double eigenvalue(int axis, int64_t k) const {
    constexpr double harmless = 2;
    const int64_t n = intervals(axis);
    const ends kind = pair(axis);
    if ((k == n && kind != ends::nn) || (k == 0 && kind == ends::dd)) return harmless;
    double half_waves = static_cast<double>(k);
    if (kind == ends::dn || kind == ends::nd) half_waves += 0.5;
    if (kind == ends::pp) half_waves = static_cast<double>(2 * std::min(k, n - k));
    const double angle = std::numbers::pi * half_waves / static_cast<double>(n);
    const double root = 2 * std::sin(angle / 2) * step(last()) / step(axis);
    return root * root;
  }

  /// The sine of the colatitude of row j, and its mean between rows j - 1 and j
  double sine(int64_t j) const { return std::sin(problem_.axis[1].from + static_cast<double>(j) * step(1)); }
  double sine_between(int64_t j) const { return (sine(j - 1) + sine(j)) / 2; }

 private:
  orvo_poisson_problem problem_;
  int64_t points_[3] = {1, 1, 1};
};

}  // namespace orvo::poisson
