// Triangular and diagonal solves with matrices in compressed rows (csr) and compressed columns (csc).
#include "core/spblas/csr/csr.hpp"
#include "sparse_blas/csr/csr.hpp"
#include "sparse_blas/descriptor.hpp"
#include "sparse_blas/drivers.hpp"
#include "sparse_blas/exports.hpp"

using namespace orvo::spblas;

// The kernel is handed neither alpha nor B, only `some`, a part of C with its number of columns,
// and solves there in place. So alpha times B has to be in that part before the kernel runs, which
// is left to solve_by_columns.
template <class T, class I>
void orvo_spblas_csr_smout_omp(orvo_spblas_kernel_code code, const orvo_spblas_csr_arrays<T, I>& a, T alpha,
                               dense<const T> b, dense<T> c, int64_t n) {
  solve_by_columns(alpha, b, c, a.rows, n,
                   [&](dense<T> some, int64_t columns) { orvo_spblas_csr_smout_par(code, a, some, columns); });
}

namespace {

/// C = alpha op(A)^-1 B. The arrays hold the rows of A, or with `by_columns` its columns.
template <class T, class I>
void solve(transposition trans, description kind, bool by_columns, const orvo_spblas_csr_arrays<T, I>& a, T alpha,
           dense<const T> b, dense<T> c, int64_t n) {
  // Compressed columns aren't converted: `by_columns` only changes the kernel code that decode
  // picks, and the same arrays are passed on.
  orvo_spblas_csr_smout_omp(decode<T>(trans, kind, by_columns).code, a, alpha, b, c, n);
}

// One right-hand side, solved as a matrix of a single column. With `by_columns`, pntrb and pntre
// delimit columns instead of rows.
template <class T, class I>
void sv(bool by_columns, const char* transa, const I* m, const T* alpha, const char* matdescra, const T* val,
        const I* indx, const I* pntrb, const I* pntre, const T* x, T* y) {
  const I base = read_base(matdescra);
  // A triangular or diagonal solve needs a square matrix, so m serves as both dimensions.
  solve<T, I>(read_transa(*transa), *read_matdescra(matdescra, csr_solves), by_columns,
              {*m, *m, base, val, indx, pntrb, pntre}, *alpha, dense_vector(x), dense_vector(y), 1);
}

template <class T, class I>
void sm(bool by_columns, const char* transa, const I* m, const I* n, const T* alpha, const char* matdescra,
        const T* val, const I* indx, const I* pntrb, const I* pntre, const T* b, const I* ldb, T* c, const I* ldc) {
  const I base = read_base(matdescra);
  // The index base also settles how B and C lie, so ldb and ldc are read in the same layout.
  const layout lay = layout_of(base);
  solve<T, I>(read_transa(*transa), *read_matdescra(matdescra, csr_solves), by_columns,
              {*m, *m, base, val, indx, pntrb, pntre}, *alpha, dense_matrix(b, *ldb, lay), dense_matrix(c, *ldc, lay),
              *n);
}

// No matdescra here: the base is fixed by the exported routine, the type is triangular, and alpha
// is 1.
template <class T, class I>
void trsv(I base, const char* uplo, const char* transa, const char* diag, const I* m, const T* a, const I* ia,
          const I* ja, const T* x, T* y) {
  // A row ends where the next begins, so `ia` needs m + 1 elements: with base 1, {1, 3, 4} gives
  // begins {1, 3} and ends {3, 4}, rows of two entries and one.
  solve<T, I>(read_transa(*transa), {matrix_type::t, read_triangle(*uplo), read_diagonal(*diag)}, false,
              {*m, *m, base, a, ja, ia, ia + 1}, T(1), dense_vector(x), dense_vector(y), 1);
}

}  // namespace

// The routines by the names behind which they are exported; each takes the arguments of its form.

ORVO_SPBLAS_ENTRY(csrsv, sv, false)
ORVO_SPBLAS_ENTRY(cscsv, sv, true)
ORVO_SPBLAS_ENTRY(csrsm, sm, false)
ORVO_SPBLAS_ENTRY(cscsm, sm, true)
ORVO_SPBLAS_ENTRY(csrtrsv, trsv, 1)
ORVO_SPBLAS_ENTRY(cspblas_csrtrsv, trsv, 0)

ORVO_SPBLAS_CSR_SOLVES(ORVO_SPBLAS_EXPORT_FORM)

#define ORVO_INSTANTIATE(T, I)                                                                             \
  template void orvo_spblas_csr_smout_omp(orvo_spblas_kernel_code, const orvo_spblas_csr_arrays<T, I>&, T, \
                                          dense<const T>, dense<T>, int64_t);
ORVO_SPBLAS_FOR_EACH_MATRIX(ORVO_INSTANTIATE)
