// A Poisson solve: transform along x (and y), tridiagonal solves along the last axis, and back. With h the step of that
// axis all equations are multiplied by h^2; the right-hand side gets that factor on the way back along x.
#include <limits>
#include <memory>

#include "core/poisson/trig.hpp"
#include "front/allocated.hpp"
#include "front/poisson/boundaries.hpp"
#include "front/refusal.hpp"
#include "orvo/poisson_steps.h"

// Solves Poisson's equation on a box of two or three dimensions or on a sphere.
// orvo_poisson_prepare checks the problem and makes a solver for its precision, whose prepare
// builds the tables and coefficients and fills block_, the parameters that the steps of the layer
// share. A solve works in the user's grid: the boundary conditions go into the right-hand side,
// the steps run on a copy of block_, whose status carries a failure from one step to the next, and
// the given values are put back at the end.
struct orvo_poisson : orvo::allocated {
  virtual ~orvo_poisson() = default;
  virtual orvo_poisson_status prepare() = 0;
  virtual orvo_poisson_status solve(void* grid, const void* const* slopes) const = 0;
};

namespace orvo::poisson {
namespace {

// --- what can be solved

bool check(bool condition, const char* demand) { return refusal<orvo_poisson>::check(condition, demand); }

// `transformed` is true for an axis that isn't the last. A pole is neither plain nor periodic, so
// it is refused here, and is_legal_sphere must replace it first.
bool is_legal(const orvo_poisson_axis& a, bool transformed) {
  const auto is_plain = [](orvo_poisson_end end) { return end == ORVO_END_VALUE || end == ORVO_END_SLOPE; };
  if (!check(a.intervals >= 2, "an axis needs two intervals or more")) return false;
  if (!check(a.from < a.to, "an axis must lead from a smaller to a larger coordinate")) return false;
  if (a.low != ORVO_END_PERIODIC)
    return check(is_plain(a.low) && is_plain(a.high),
                 "an end has a kind that is unknown or doesn't suit the other end");
  return check(a.high == a.low, "an axis must be periodic at both ends or at neither") &&
         check(!transformed || a.intervals % 2 == 0,
               "a periodic axis that isn't the last needs an even number of intervals");
}

bool is_legal_sphere(const orvo_poisson_axis& longitude, const orvo_poisson_axis& colatitude) {
  constexpr double pi = std::numbers::pi, slack = 1e-6;  // pi may have been rounded to single precision
  orvo_poisson_axis band = colatitude;
  if (band.low == ORVO_END_POLE && band.high == ORVO_END_POLE) {
    if (!check(longitude.low == ORVO_END_PERIODIC, "between two poles the longitude must be periodic")) return false;
    if (!check(band.from <= slack && band.to >= pi - slack, "poles lie at 0 and pi")) return false;
    // The tests below then treat two poles like two given values. A pole at one end only isn't
    // replaced, and is_legal refuses it.
    band.low = band.high = ORVO_END_VALUE;
  }
  return is_legal(longitude, true) && is_legal(band, false) &&
         check(band.low == ORVO_END_VALUE && band.high == ORVO_END_VALUE,
               "the colatitude ends at two poles or at two given values") &&
         check(band.from >= 0 && band.to <= pi + slack, "the colatitude lies within 0 and pi");
}

/// The equations are multiplied and divided by the squares of the steps, in the grid's precision.
bool step_is_in_range(const orvo_poisson_axis& a, bool single) {
  // A step of 1e-20 has the square 1e-40, which isn't normal in single precision but is in double.
  // A square that overflows or isn't a number is refused too.
  const double step = (a.to - a.from) / static_cast<double>(a.intervals);
  return single ? std::isnormal(static_cast<float>(step * step)) : std::isnormal(step * step);
}

bool is_legal(const orvo_poisson_problem& p) {
  if (!check(p.rank == 2 || p.rank == 3, "the rank must be 2 or 3")) return false;
  if (!check(p.q >= 0 && std::isfinite(p.q), "q must be 0 or positive, and finite")) return false;
  if (p.sphere && !(check(p.rank == 2, "a sphere has rank 2") && is_legal_sphere(p.axis[0], p.axis[1]))) return false;
  int64_t room = int64_t{1} << 54;  // points, whose bytes are far from overflowing
  for (int k = 0; k < p.rank; ++k) {
    if (!p.sphere && !is_legal(p.axis[k], k < p.rank - 1)) return false;
    if (!check(step_is_in_range(p.axis[k], p.single), "the square of a step is beyond the grid's precision"))
      return false;
    // Strictly fewer intervals than `room` means that the points, one more, still fit, and it
    // keeps the + 1 from overflowing. An axis of 2^20 points leaves room for 2^34 on the others.
    if (!check(p.axis[k].intervals < room, "the grid has too many points")) return false;
    room /= p.axis[k].intervals + 1;
  }
  return true;
}

// --- the steps of the layer

using step_fn = int64_t(const orvo_pdepl_task_params*);
struct both_ways {
  step_fn *forward, *backward;
};
struct steps_for_ends {
  both_ways rows_2d, along_x, along_y;
  step_fn *solve_2d, *solve_3d;
};

#define BOTH_WAYS(p, shape, pair) \
  { orvo_pdepl_##p##_ft_##shape##_##pair, orvo_pdepl_##p##_inv_ft_##shape##_##pair }
#define STEPS(p, R, pair)                                                                                     \
  {BOTH_WAYS(p, 2d, pair), BOTH_WAYS(p, 3d_x, pair), BOTH_WAYS(p, 3d_y, pair), orvo_pdepl_##p##_lu_2d_##pair, \
   orvo_pdepl_##p##_lu_3d_##pair},
// steps_of indexes these tables with the value of `ends`, so the pairs must come in the order of
// that enumeration. Each entry is filled by position, in the order of the members of
// steps_for_ends.
constexpr steps_for_ends single_steps[] = {ORVO_PDEPL_FOR_EACH_PAIR(STEPS, s, float)};
constexpr steps_for_ends double_steps[] = {ORVO_PDEPL_FOR_EACH_PAIR(STEPS, d, double)};

template <class R>
class solver : public orvo_poisson {
 public:
  explicit solver(const orvo_poisson_problem& problem) : shape_(problem) {}

  orvo_poisson_status prepare() override {
    const double h = shape_.step(shape_.last());
    // The factor h^2 rides on the first axis alone. The second has 1, so that three dimensions
    // don't apply it twice; in two dimensions build is told of one axis only.
    const typename trig_tables<R>::axis axes[] = {{shape_.pair(0), shape_.intervals(0), h * h},
                                                  {shape_.pair(1), shape_.intervals(1), 1}};
    const fft::status built = transforms_.build(axes, shape_.rank() - 1, block_);
    if (built == fft::not_installed) return ORVO_POISSON_NOT_INSTALLED;
    if (built != fft::success || !fill_coefficients(h * h * shape_.q())) return ORVO_POISSON_NO_MEMORY;
    block_.nx = shape_.intervals(0);
    block_.ny = shape_.intervals(1);
    block_.nz = shape_.intervals(2);
    block_.singular_line0 = shape_.singular() ? 1 : 0;
    // Preparing still succeeds. Each solve copies this status, its steps then do nothing, and it
    // returns ORVO_POISSON_FAILED.
    if (loses_a_mode(h * h * shape_.q())) block_.status = line_failed;
    return ORVO_POISSON_OK;
  }

  orvo_poisson_status solve(void* grid, const void* const* slopes) const override {
    const boundaries<R> faces(shape_, static_cast<R*>(grid));
    const work_buffer<R> kept(std::max<int64_t>(faces.values_to_keep(), 1));
    if (!kept) return ORVO_POISSON_NO_MEMORY;
    orvo_pdepl_task_params block = block_;
    field_of<R>(block.grid_s, block.grid_d) = static_cast<R*>(grid);
    const auto run = [&](step_fn* step) { block.status = step(&block); };  // after a failure the steps do nothing

    faces.impose(slopes, kept.data());
    for (int axis = 0; axis < shape_.last(); ++axis) run(transform_along(axis).forward);
    // The column of mode 0 exists only between the last forward transform and the first backward
    // one. A singular problem leaves its solution open by a constant, so the right-hand side loses
    // its mean before the solves, and the solution its own after them.
    if (shape_.singular()) faces.remove_mean_of_right_side();
    run(tridiagonal_solves());
    if (shape_.singular()) faces.remove_mean_of_solution();
    for (int axis = shape_.last() - 1; axis >= 0; --axis) run(transform_along(axis).backward);
    // This runs after a failure too, so the given values return to their faces, but the rest of
    // the grid is then no solution.
    faces.restore(kept.data());

    if (block.status == done) return ORVO_POISSON_OK;
    return block.status == no_workspace ? ORVO_POISSON_NO_MEMORY : ORVO_POISSON_FAILED;
  }

 private:
  /// The diagonal of a box is 2 + h^2 q + the eigenvalues. The solves of the sphere get q and its weights apart.
  bool fill_coefficients(double q) {
    const int64_t nx = shape_.intervals(0), ny = shape_.intervals(1);
    const bool needs_y = shape_.rank() == 3 || shape_.sphere();
    coefficients_ = work_buffer<R>(nx + 1 + (needs_y ? ny + 1 : 0));
    if (!coefficients_) return false;
    R *along_x = coefficients_.data(), *along_y = along_x + nx + 1;
    // 2 + q goes into one array at most: into along_x on a box of rank 2, and into along_y in
    // three dimensions, where having it in both would count it twice.
    for (int64_t i = 0; i <= nx; ++i) along_x[i] = static_cast<R>(shape_.eigenvalue(0, i) + (needs_y ? 0 : 2 + q));
    for (int64_t j = 0; needs_y && j <= ny; ++j)
      along_y[j] = static_cast<R>(shape_.sphere() ? shape_.sine(j) : 2 + q + shape_.eigenvalue(1, j));

    if (shape_.rank() == 3) {
      field_of<R>(block_.diag_x_s, block_.diag_x_d) = along_x;
      field_of<R>(block_.diag_y_s, block_.diag_y_d) = along_y;
    } else {
      field_of<R>(block_.diag_s, block_.diag_d) = along_x;
    }
    if (shape_.sphere()) {
      field_of<R>(block_.sph_weights_s, block_.sph_weights_d) = along_y;
      field_of<R>(block_.sph_q_s, block_.sph_q_d) = static_cast<R>(q);
    }
    return true;
  }

  /// A mode rests on q and its eigenvalues along all axes. They stand beside a 2 on the diagonal, and when rounding
  /// leaves too little of them the mode comes out wrong without a word: by up to 5 per cent at the limit.
  bool loses_a_mode(double q) const {
    // A sum between 2 and 4 is rounded by up to eps, which is a twentieth of `least`: hence the 5
    // per cent. In single precision `least` is about 2.4e-6.
    constexpr double eps = std::numeric_limits<R>::epsilon(), least = 20 * eps;
    if (shape_.sphere()) return !shape_.has_given_value() && q > 0 && q < eps;
    const int last = shape_.last();
    // The constant of the other axes then has nothing but its waves along the last one. (Between slopes its system is
    // solved without rounding the diagonal.)
    if (shape_.singular() && shape_.pair(last) == ends::pp && shape_.eigenvalue(last, 1) < least) return true;
    // Between given values position 0 has no mode and eigenvalue answers 2, which would hide a
    // loss; the smoothest mode is at 1. With 3000 intervals it gives about (pi / 3000)^2 = 1.1e-6,
    // too little in single precision if q and the other axes add nothing.
    const double along_last = shape_.eigenvalue(last, shape_.pair(last) == ends::dd ? 1 : 0);
    const auto is_lost = [&](int64_t i, int64_t j) {
      const double along_y = shape_.rank() == 3 ? shape_.eigenvalue(1, j) : 0;
      const double size = q + shape_.eigenvalue(0, i) + along_y + along_last;
      return size > 0 && size < least;  // only the constant of a singular problem has 0
    };
    return is_lost(0, 0) || is_lost(0, 1) || is_lost(1, 0) || is_lost(1, 1);  // the smoothest ones
  }

  const steps_for_ends& steps_of(int axis) const {
    return field_of<R>(single_steps, double_steps)[static_cast<int>(shape_.pair(axis))];
  }
  both_ways transform_along(int axis) const {
    if (shape_.rank() == 2) return steps_of(0).rows_2d;
    return axis == 0 ? steps_of(0).along_x : steps_of(1).along_y;
  }
  step_fn* tridiagonal_solves() const {
    // This is asked before sphere(), which is true with poles as well.
    if (shape_.poles()) return field_of<R>(orvo_pdepl_s_lu_sph_2d_pp, orvo_pdepl_d_lu_sph_2d_pp);
    if (shape_.sphere()) return field_of<R>(orvo_pdepl_s_lu_sph_2d_dd, orvo_pdepl_d_lu_sph_2d_dd);
    return shape_.rank() == 2 ? steps_of(1).solve_2d : steps_of(2).solve_3d;
  }

  const grid_shape shape_;
  orvo_pdepl_task_params block_{};
  trig_tables<R> transforms_;
  work_buffer<R> coefficients_;
};

}  // namespace
}  // namespace orvo::poisson

orvo_poisson_status orvo_poisson_prepare(const orvo_poisson_problem* problem, orvo_poisson** solver) {
  orvo::refusal<orvo_poisson>::forget();
  if (solver) *solver = nullptr;
  if (!problem || !solver || !orvo::poisson::is_legal(*problem)) return ORVO_POISSON_BAD_ARGUMENT;
  std::unique_ptr<orvo_poisson> made;
  if (problem->single)
    made.reset(new orvo::poisson::solver<float>(*problem));
  else
    made.reset(new orvo::poisson::solver<double>(*problem));
  if (!made) return ORVO_POISSON_NO_MEMORY;
  const orvo_poisson_status status = made->prepare();
  if (status == ORVO_POISSON_OK) *solver = made.release();
  return status;
}

// A null `slope`, or a null entry in it, counts as a slope of 0. Entries go by 2 axis + end: the
// upper face of y is slope[3].
orvo_poisson_status orvo_poisson_solve(const orvo_poisson* solver, void* grid, const void* const slope[6]) {
  orvo::refusal<orvo_poisson>::forget();
  return solver && grid ? solver->solve(grid, slope) : ORVO_POISSON_BAD_ARGUMENT;
}

// Null is allowed, and the virtual destructor frees a solver of either precision.
void orvo_poisson_free(orvo_poisson* solver) { delete solver; }

const char* orvo_poisson_status_text(orvo_poisson_status status) {
  switch (status) {
    case ORVO_POISSON_OK: return "done";
    case ORVO_POISSON_BAD_ARGUMENT: return orvo::refusal<orvo_poisson>::text();
    case ORVO_POISSON_NO_MEMORY: return "not enough memory";
    case ORVO_POISSON_NOT_INSTALLED: return "liborvo_fftw.so isn't installed";
    case ORVO_POISSON_FAILED: return "the system is singular, or too nearly so for this precision";
  }
  return "unknown status";
}
