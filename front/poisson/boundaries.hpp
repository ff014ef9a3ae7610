// What a solve does around the steps of the layer: it brings the boundary conditions into the right-hand side, and
// takes the constant out of a singular problem. On a box that touches only faces and one column.
#pragma once

#include "front/poisson/grid.hpp"

namespace orvo::poisson {

template <class R>
class boundaries {
 public:
  boundaries(const grid_shape& shape, R* grid) : shape_(shape), grid_(grid) {}

  /// Room for the faces of given value
  int64_t values_to_keep() const;
  /// Keeps the given values, and makes the grid the right-hand side of the equations that the layer solves.
  void impose(const void* const* slopes, R* kept) const;
  /// Completes the solution with the given values and with the points that only repeat others.
  void restore(const R* kept) const;

  /// Of a singular problem, on the transformed grid: before the solves, and after them
  void remove_mean_of_right_side() const;
  void remove_mean_of_solution() const;

 private:
  template <class Visit>
  void for_each_face_with(orvo_poisson_end given, Visit&& visit) const;
  double coupling(int face, int64_t k) const;
  void weigh_rows() const;
  void fill_repeats() const;

  /// Position j of the column of mode 0: its weight in a mean, and what its equation has been multiplied by
  R& mode_zero(int64_t j) const { return grid_[j * shape_.stride(shape_.last())]; }
  double weight(int64_t j) const;
  double equation_factor(int64_t j) const;
  template <class Value>
  double mean(Value&& value) const;

  const grid_shape& shape_;
  R* grid_;
};

}  // namespace orvo::poisson
