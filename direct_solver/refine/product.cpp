// Products with the solver's matrix, as calls of the sparse BLAS.
#include "core/direct_solver/factor.hpp"
#include "core/direct_solver/records.hpp"
#include "direct_solver/refine/refine.hpp"
#include "orvo/pds_refine.h"
#include "orvo/spblas.h"

namespace orvo::pds {
namespace {

// Multiplies the solver's sparse matrix, or its transpose or conjugate transpose, by one or more
// vectors through the sparse BLAS. The value type and index width pick a set of four routines at
// compile time, and the matrix type and transpose mode become letters of the call. Block size,
// number of vectors and block layout then choose among the four. Blocks stored by rows go one
// vector at a time, between two shifts of the index arrays.
template <class T, class I>
struct sparse_products;
#define PRODUCTS_OF(prefix, T, I)                \
  template <>                                    \
  struct sparse_products<T, I> {                 \
    static constexpr auto csrmv = prefix##csrmv; \
    static constexpr auto csrmm = prefix##csrmm; \
    static constexpr auto bsrmv = prefix##bsrmv; \
    static constexpr auto bsrmm = prefix##bsrmm; \
  };
#define PRODUCTS(p, T) PRODUCTS_OF(orvo_spblas_orvo_##p, T, int64_t) PRODUCTS_OF(orvo_spblas_lp64_orvo_##p, T, int32_t)
ORVO_FOR_EACH_PRECISION(PRODUCTS)

struct product_letters {
  char type, transa;
};

constexpr product_letters letters_of(bool complex, int64_t mtype, int64_t mode) {
  constexpr int64_t plain = 0, transposed = 1, conjugate_transposed = 2;
  // Odd types are passed as general. Real values have no conjugate to take, so mode 2 becomes 'C'
  // for a complex matrix and 'T' for a real one.
  if (mtype % 2 != 0) return {'G', mode == plain ? 'N' : complex && mode == conjugate_transposed ? 'C' : 'T'};
  if (!complex) return {'S', 'N'};
  // A Hermitian matrix equals its conjugate transpose, so only mode 1 changes the product. For the
  // complex symmetric case below, the plain transpose is the matrix itself and mode 2 is the one
  // that matters.
  if (mtype == complex_definite || mtype == complex_hermitian)
    return {'H', mode == plain || mode == conjugate_transposed ? 'N' : 'T'};
  return {'S', mode == plain || mode == transposed ? 'N' : 'C'};
}

template <class T, class I>
void shift_indices(const solver_matrix<T, I>& a, I by) {
  // The ends of row_ptr give the number of stored blocks: (1, 3, 4) means 3, and a shift by -1
  // leaves (0, 2, 3).
  const int64_t entries = a.row_ptr[a.n] - a.row_ptr[0];
  for (int64_t i = 0; i <= a.n; ++i) a.row_ptr[i] += by;
  for (int64_t p = 0; p < entries; ++p) a.col_idx[p] += by;
}

}  // namespace

template <class T, class I>
void multiply(const solver_matrix<T, I>& a, int64_t transpose_mode, I nrhs, const T* x, T* y, bool as_several) {
  using call = sparse_products<T, I>;
  // The sparse BLAS takes blocks to lie by rows exactly where indices count from 0; several vectors would then too.
  const bool from_zero = a.blocks_by_rows && a.block_size >= 2;
  const auto [type, transa] = letters_of(is_complex<T>, a.mtype, transpose_mode);
  const char form[6] = {type, 'U', 'N', from_zero ? 'C' : 'F'};
  const T one = 1, zero = 0;
  // Both pointers lead into row_ptr itself, so the shifts further down take effect through them.
  const I *n = &a.n, *size = &a.block_size, *starts = a.row_ptr, *ends = a.row_ptr + 1;
  const I length = a.n * a.block_size;
  const bool single = nrhs == 1 && !as_several;

  if (a.block_size == 1 && single) {
    call::csrmv(&transa, n, n, &one, form, a.values, a.col_idx, starts, ends, x, &zero, y);
  } else if (a.block_size == 1) {
    call::csrmm(&transa, n, &nrhs, n, &one, form, a.values, a.col_idx, starts, ends, x, n, &zero, y, n);
  } else if (!single && !from_zero) {
    call::bsrmm(&transa, n, &nrhs, n, size, &one, form, a.values, a.col_idx, starts, ends, x, &length, &zero, y,
                &length);
  } else {
    // A single vector with blocks by columns also comes here and needs no shift. The shift changes
    // the matrix's own arrays, so nobody else may read them until it is undone after the loop.
    if (from_zero) shift_indices<T, I>(a, -1);
    for (int64_t j = 0; j < nrhs; ++j)
      call::bsrmv(&transa, n, n, size, &one, form, a.values, a.col_idx, starts, ends, x + j * length, &zero,
                  y + j * length);
    if (from_zero) shift_indices<T, I>(a, 1);
  }
}

#define INSTANTIATE(T, I) template void multiply(const solver_matrix<T, I>&, int64_t, I, const T*, T*, bool);
ORVO_PDS_FOR_EACH_TYPE(INSTANTIATE)

#define EXPORT_ONE(name, T, I)                                                                                      \
  extern "C" ORVO_API void name(const I* transpose, const I* n, const I* nrhs, const I* mtype,                      \
                                const I* blocks_by_rows, const I* threads, I* row_ptr, I* col_idx, const T* values, \
                                const T* x, T* y, const void*, const I* lb) {                                       \
    multiply<T, I>({*n, *mtype, row_ptr, col_idx, values, *lb, *blocks_by_rows == 1}, *transpose, *nrhs, x, y,      \
                   threads[2] > 0);                                                                                 \
  }
#define EXPORT(copy, R, C, I) \
  EXPORT_ONE(orvo_pds_##copy##amuxy_zovuvod, R, I) EXPORT_ONE(orvo_pds_##copy##c_amuxy_zovuvod, C, I)
ORVO_PDS_FOR_EACH_COPY(EXPORT)

}  // namespace orvo::pds
