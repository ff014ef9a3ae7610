// The equations that the layer solves have zeros on the faces of given value, half of the equation on each face of
// given slope, and on the sphere each inner row multiplied by its sine.
#include "front/poisson/boundaries.hpp"

namespace orvo::poisson {

template <class R>
template <class Visit>
void boundaries<R>::for_each_face_with(orvo_poisson_end given, Visit&& visit) const {
  for (int face = 0; face < shape_.faces(); ++face)
    if (shape_.given(face) == given) visit(face);
}

template <class R>
int64_t boundaries<R>::values_to_keep() const {
  int64_t count = 0;
  for_each_face_with(ORVO_END_VALUE, [&](int face) { count += shape_.face_points(face); });
  return count;
}

/// On the sphere: the coefficient with which point k of a face and its neighbour enter each other's equations, against
/// that on a box
template <class R>
double boundaries<R>::coupling(int face, int64_t k) const {
  if (!shape_.sphere()) return 1;
  const int64_t n = shape_.intervals(1);
  if (face / 2 == 1) return shape_.sine_between(face % 2 ? n : 1);
  return k == 0 || k == n ? 0 : 1 / shape_.sine(k);
}

template <class R>
void boundaries<R>::weigh_rows() const {
  const int64_t row = shape_.stride(1);
  for (int64_t j = 1; j < shape_.intervals(1); ++j) {
    const R sine = static_cast<R>(shape_.sine(j));
    for (int64_t i = j * row; i < (j + 1) * row; ++i) grid_[i] *= sine;
  }
}

template <class R>
void boundaries<R>::fill_repeats() const {
  for_each_face_with(ORVO_END_POLE, [&](int face) {
    shape_.for_each_point(face, [&](int64_t k, int64_t i) { grid_[i] = grid_[i - k]; });
  });
  for_each_face_with(ORVO_END_PERIODIC, [&](int face) {
    const int64_t period = shape_.intervals(face / 2) * shape_.stride(face / 2);
    if (face % 2) shape_.for_each_point(face, [&](int64_t, int64_t i) { grid_[i] = grid_[i - period]; });
  });
}

template <class R>
void boundaries<R>::impose(const void* const* slopes, R* kept) const {
  R* next = kept;
  for_each_face_with(ORVO_END_VALUE,
                     [&](int face) { shape_.for_each_point(face, [&](int64_t, int64_t i) { *next++ = grid_[i]; }); });
  if (shape_.sphere()) weigh_rows();

  // A given value g moves to its neighbour's right-hand side as g / step^2. A given slope s makes the point beyond the
  // face its neighbour's value plus 2 step s.
  for_each_face_with(ORVO_END_VALUE, [&](int face) {
    const double factor = 1 / (shape_.step(face / 2) * shape_.step(face / 2));
    const int64_t inward = shape_.inward(face);
    shape_.for_each_point(
        face, [&](int64_t k, int64_t i) { grid_[i + inward] += static_cast<R>(factor * coupling(face, k) * *kept++); });
  });
  for_each_face_with(ORVO_END_SLOPE, [&](int face) {
    if (!slopes || !slopes[face]) return;
    const R* slope = static_cast<const R*>(slopes[face]);
    const double factor = 2 / shape_.step(face / 2);
    shape_.for_each_point(
        face, [&](int64_t k, int64_t i) { grid_[i] += static_cast<R>(factor * coupling(face, k) * slope[k]); });
  });
  for_each_face_with(ORVO_END_SLOPE,
                     [&](int face) { shape_.for_each_point(face, [&](int64_t, int64_t i) { grid_[i] /= 2; }); });
  for_each_face_with(ORVO_END_VALUE,
                     [&](int face) { shape_.for_each_point(face, [&](int64_t, int64_t i) { grid_[i] = 0; }); });
  fill_repeats();
}

template <class R>
void boundaries<R>::restore(const R* kept) const {
  for_each_face_with(ORVO_END_VALUE,
                     [&](int face) { shape_.for_each_point(face, [&](int64_t, int64_t i) { grid_[i] = *kept++; }); });
  fill_repeats();
}

template <class R>
double boundaries<R>::weight(int64_t j) const {
  const int64_t n = shape_.intervals(shape_.last());
  const bool end = j == 0 || j == n;
  if (shape_.sphere()) return end ? shape_.sine_between(std::max<int64_t>(j, 1)) / 4 : shape_.sine(j);
  if (shape_.pair(shape_.last()) == ends::pp) return j == n ? 0 : 1;
  return end ? 0.5 : 1;
}

template <class R>
double boundaries<R>::equation_factor(int64_t j) const {
  const bool end = j == 0 || j == shape_.intervals(shape_.last());
  return end && shape_.pair(shape_.last()) == ends::pp ? 1 : weight(j);  // a pole's equation is not scaled either
}

template <class R>
template <class Value>
double boundaries<R>::mean(Value&& value) const {
  double sum = 0, weights = 0;
  for (int64_t j = 0; j <= shape_.intervals(shape_.last()); ++j) {
    sum += weight(j) * value(j);
    weights += weight(j);
  }
  return sum / weights;
}

template <class R>
void boundaries<R>::remove_mean_of_right_side() const {
  const int64_t n = shape_.intervals(shape_.last());
  const double constant = mean([&](int64_t j) { return mode_zero(j) / equation_factor(j); });
  for (int64_t j = 0; j <= n; ++j) mode_zero(j) -= static_cast<R>(constant * equation_factor(j));
  if (shape_.pair(shape_.last()) != ends::nn) return;
  // The solve in three dimensions accepts the column only if its sum, formed in this order, is exactly 0.
  R sum = 0;
  for (int64_t j = 0; j < n; ++j) sum += mode_zero(j);
  mode_zero(n) = -sum;
}

template <class R>
void boundaries<R>::remove_mean_of_solution() const {
  const R constant = static_cast<R>(mean([&](int64_t j) { return mode_zero(j); }));
  for (int64_t j = 0; j <= shape_.intervals(shape_.last()); ++j) mode_zero(j) -= constant;
}

template class boundaries<float>;
template class boundaries<double>;

}  // namespace orvo::poisson
