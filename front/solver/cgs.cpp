// CGS on M^-1 A x = c, c = M^-1 b, from x = 0 and with c as the shadow vector. The layer has the whole iteration for
// complex values, and its steps for real ones. Its own verdict isn't used, as an exact step ends in a "breakdown": the
// true residual decides.
#include "front/solver/cgs.hpp"

#include <exception>

#include "core/direct_solver/factor.hpp"
#include "core/direct_solver/records.hpp"
#include "core/direct_solver/vectors.hpp"
#include "front/solver/routines.hpp"

namespace orvo::solver {
namespace {

// Number of scalars of one right-hand side that cgs_i, cgs_a and cgs_b hand on to each other; the
// array must live as long as the iteration.
constexpr int64_t record_length = 7;

// Both iterations start from this record. complex_cgs takes it by value and adds the callback for
// the preconditioner to its own copy.
template <class T, class I>
orvo_pds_solver_struct solver_record(const linear_system<T>& system, const checked_matrix<T, I>& a,
                                     const iteration_rules& rules) {
  orvo_pds_solver_struct record;
  record.n = system.n;
  record.reals_per_value = is_complex<T> ? 2 : 1;
  record.print_progress = rules.print ? 1 : 0;
  record.mtype = a.mtype();
  record.solve_threads = system.threads;
  record.transpose_mode = rules.transpose_mode;
  record.cgs_max_iterations = rules.max_iterations;
  // With the default limit of 100, real_cgs may give up as stagnant from iteration 50 on.
  record.cgs_stagnation_from = ceil_div(rules.max_iterations, 2);
  return record;
}

/// x holds c before; returns the number of iterations.
template <class T, class I>
int64_t real_cgs(const linear_system<T>& system, const orvo_pds_solver_struct& record, double tolerance,
                 const T* shadow, T* x) {
  using layer = routines<T, I>;
  const I one = 1;
  const I n = static_cast<I>(system.n);
  const I threads = static_cast<I>(system.threads);
  // From x = 0 the first residual is c itself, so r has to be copied before x is cleared.
  array<T> r(x, x + n);
  array<T> q(n), p(n), v(n), product(n);
  T records[record_length] = {};
  I status = 0;
  I iterations = 0;
  // Both steps take the same arguments. A status other than 0 ends the loop, and x keeps what it
  // has got so far.
  const auto step = [&](auto routine) {
    routine(&one, &n, r.data(), x, q.data(), p.data(), v.data(), shadow, &status, &iterations, records, nullptr,
            nullptr, nullptr, &threads);
    return status == 0;
  };
  // Leaves M^-1 A of in v. The product is formed and solved in `product` and swapped in only
  // afterwards, so `of` may be v itself.
  const auto precondition_product = [&](const array<T>& of) {
    system.multiply(1, of.data(), product.data());
    system.solve(1, product.data(), product.data());
    v.swap(product);
  };

  // A squared norm, as the root taken for `measure` shows. It must be read while x still holds c.
  const double first_norm = pds::orvo_pds_cnorm2(n, x);
  pds::orvo_pds_pvclrr(n, x);
  layer::cgs_i(&one, &n, r.data(), x, q.data(), p.data(), v.data(), shadow, &status, &iterations, records);
  double best = std::numeric_limits<double>::infinity();
  while (step(layer::cgs_a)) {
    precondition_product(p);
    if (!step(layer::cgs_b)) break;
    // v is now the update that x has got.
    const double measure = std::sqrt(pds::orvo_pds_cnorm2(n, v.data()) / first_norm);
    pds::orvo_pds_wr_test_cgs(iterations, measure, record.print_progress);
    best = std::min(best, measure);
    // Written as a negation so that a NaN counts as divergence too.
    const bool diverges = !(measure <= static_cast<double>(record.cgs_divergence));
    // With a tolerance of 1e-12, an iteration in the second half goes on only if some update has
    // come down to 1e-6 of c.
    const bool stagnates = iterations >= record.cgs_stagnation_from && best > std::sqrt(tolerance);
    if (measure < tolerance || diverges || stagnates || iterations >= record.cgs_max_iterations) break;
    // x has moved by v, so r loses M^-1 A v and stays the residual of the preconditioned system.
    precondition_product(v);
    for (int64_t i = 0; i < n; ++i) r[i] -= v[i];
  }
  return iterations;
}

/// The system's solve as the layer calls it. What it throws waits until the layer has returned.
template <class T>
struct preconditioner {
  const linear_system<T>& system;
  // Set in apply and thrown again by complex_cgs, so that no exception has to unwind through the
  // layer's frames.
  std::exception_ptr thrown;

  static int64_t apply(void* context, int64_t nrhs, void* x, const void* b) {
    preconditioner& self = *static_cast<preconditioner*>(context);
    try {
      // The solve works in place on x, and b stays as the layer gave it.
      std::copy_n(static_cast<const T*>(b), nrhs * self.system.n, static_cast<T*>(x));
      self.system.solve(nrhs, static_cast<T*>(x), static_cast<T*>(x));
      return 0;
    } catch (...) {
      self.thrown = std::current_exception();
      return 1;
    }
  }
};

template <class T, class I>
int64_t complex_cgs(const linear_system<T>& system, checked_matrix<T, I>& a, orvo_pds_solver_struct record,
                    double tolerance, T* shadow, T* x) {
  // Counted in real numbers, not complex ones: n = 1000 and 4 threads make 10000 + 18 + 16 =
  // 10034.
  const int64_t length = 10 * system.n + 18 + 4 * system.threads;
  // The layer takes the length as an I. With 32 bits that ends near n = 214 million, and the check
  // comes before the allocation.
  require(length <= std::numeric_limits<I>::max(), ORVO_SOLVER_TOO_LARGE);
  array<real_of<T>> work(length);
  preconditioner<T> factor{system, nullptr};
  record.precondition = preconditioner<T>::apply;
  // Points to a local object, so the record's copy is of use only during this call.
  record.context = &factor;
  constexpr int tolerance_entry = 12;
  double parameters[tolerance_entry + 1] = {};
  parameters[tolerance_entry] = tolerance;

  const I one = 1;
  const I n = static_cast<I>(system.n);
  const I lwork = static_cast<I>(length);
  const I copy_x = 0;
  I status = 0;
  I iterations = 0;
  constexpr std::nullptr_t none = nullptr;
  routines<T, I>::cgs(&n, &one, a.values.data(), a.rows.start.data(), a.rows.index.data(), shadow, x, none, none, none,
                      none, none, none, none, none, none, none, none, none, &status, &record, parameters, none,
                      work.data(), &lwork, &iterations, &copy_x, none, none, none, none, none, none, none);
  // Comes before the result is used: after a failed solve the iterate means nothing, and the
  // caller gets the original exception.
  if (factor.thrown) std::rethrow_exception(factor.thrown);
  return iterations;
}

// The plain solve gives c, which stays in x as the answer unless the iteration brings a finite
// one. Either way the residual against b, which is never overwritten, makes the verdict.
template <class T, class I>
verdict iterate_column(const linear_system<T>& system, checked_matrix<T, I>& a, const T* b, T* x,
                       const iteration_rules& rules) {
  using R = real_of<T>;
  const int64_t n = system.n;
  std::copy_n(b, n, x);
  system.solve(1, x, x);

  int64_t iterations = 0;
  const R size = largest_modulus(n, x, system.threads);
  // Zero, subnormal, infinite and NaN sizes skip the iteration. For b = 0, x = 0 stands with 0
  // iterations.
  if (std::isnormal(size)) {
    // The iteration squares its vectors, so it gets a c of size about 1.
    const R unit = std::ldexp(R(1), std::ilogb(size));
    // The unit is a power of two, so scaling there and back costs no digits in the normal range: a
    // largest modulus of 6 gives the unit 4 and entries up to 1.5.
    array<T> c(n);
    for (int64_t i = 0; i < n; ++i) c[i] = x[i] / unit;
    // y enters as c and leaves as the solution, while c itself has to last as the shadow vector.
    array<T> y = c;
    const orvo_pds_solver_struct record = solver_record(system, a, rules);
    if constexpr (is_complex<T>)
      iterations = complex_cgs(system, a, record, rules.tolerance, c.data(), y.data());
    else
      iterations = real_cgs<T, I>(system, record, rules.tolerance, c.data(), y.data());
    if (std::isfinite(largest_modulus(n, y.data(), system.threads)))
      for (int64_t i = 0; i < n; ++i) x[i] = y[i] * unit;
  }

  // Of an ill-conditioned system even the rounded solution has a residual above the tolerance, but not a large one.
  const residual_size r = measure_residual(system, b, x);
  const double limit = 10 * rules.tolerance;
  // In double precision the second bound is about 1.5e-8. Both comparisons fail for a NaN, which
  // is thus never accepted.
  const bool rounded = r.backward_error <= limit && r.relative <= std::sqrt(std::numeric_limits<R>::epsilon());
  return {r.relative <= limit || rounded, iterations, r.backward_error};
}

}  // namespace

template <class T, class I>
verdict iterate(const linear_system<T>& system, checked_matrix<T, I>& changed, int64_t nrhs, const T* b, T* x,
                const iteration_rules& rules) {
  verdict result;
  // Each column is scaled, iterated and judged by itself, and `include` merges its verdict into
  // the common one.
  for (int64_t j = 0; j < nrhs; ++j)
    result.include(iterate_column(system, changed, b + j * system.n, x + j * system.n, rules));
  return result;
}

// The template's body is in this source file, so callers can link only against the type pairs
// instantiated here.
#define INSTANTIATE(T, I)                                                                         \
  template verdict iterate(const linear_system<T>&, checked_matrix<T, I>&, int64_t, const T*, T*, \
                           const iteration_rules&);
ORVO_PDS_FOR_EACH_TYPE(INSTANTIATE)

}  // namespace orvo::solver
