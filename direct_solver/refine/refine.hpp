// What the routines of refinement share: the product with the solver's matrix, and the steps of CGS.
#pragma once

#include <type_traits>

#include "core/types.hpp"
#include "direct_solver/shared_loop.hpp"

namespace orvo::pds {

/// The solver's matrix. The index arrays count from 1; a product with blocks by rows changes and restores them.
template <class T, class I>
struct solver_matrix {
  I n;  // (block) rows
  int64_t mtype;
  I* row_ptr;
  I* col_idx;
  const T* values;
  I block_size = 1;
  bool blocks_by_rows = false;
};

/// y = op(A) x for nrhs columns. `as_several` sends even one column to the routines for several.
template <class T, class I>
void multiply(const solver_matrix<T, I>& a, int64_t transpose_mode, I nrhs, const T* x, T* y, bool as_several = false);

/// A real type in which squares of R neither overflow nor underflow
template <class R>
using wider = std::conditional_t<std::is_same_v<R, float>, double, long double>;

/// x / y; of complex values by the plain formula, in the wider type
template <class T>
T quotient(T x, T y) {
  if constexpr (is_complex<T>) {
    using R = real_of<T>;
    const wider<R> a = x.real(), b = x.imag(), c = y.real(), d = y.imag();
    const wider<R> square = c * c + d * d;
    return {static_cast<R>((a * c + b * d) / square), static_cast<R>((b * c - a * d) / square)};
  } else {
    return x / y;
  }
}

/// The scalars of one column's iteration
template <class T>
struct orvo_pds_cgs_record {
  T rho;  // (r, shadow)
  T previous_rho;
  T beta;   // rho / previous_rho
  T alpha;  // rho / sigma
  T last_beta, last_alpha;
  T sigma;  // (v, shadow)
};
inline constexpr int64_t cgs_record_length = 7;

enum orvo_pds_cgs_status : int { no_breakdown = 0, huge_beta = 1, tiny_beta = 2, huge_alpha = 3, tiny_alpha = 4 };

/// The vectors of an iteration, each nrhs columns of n
template <class T>
struct cgs_state {
  int64_t nrhs, n;
  const T* r;
  T *x, *q, *p, *v;
  const T* shadow;
  orvo_pds_cgs_record<T>* records;
  int64_t threads = 1;
};

/// q = p = 0, previous_rho = 1
template <class T>
void cgs_start(const cgs_state<T>& state);

/// The new direction p. `iteration` counts from 1.
template <class T>
orvo_pds_cgs_status cgs_direction(const cgs_state<T>& state, int64_t iteration);

/// With v = B p: adds an update to x, and leaves it in v.
template <class T>
orvo_pds_cgs_status cgs_update(const cgs_state<T>& state, int64_t iteration);

}  // namespace orvo::pds
