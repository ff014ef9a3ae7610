// What the routines of refinement share: the product with the solver's matrix, and quotients.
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

}  // namespace orvo::pds
