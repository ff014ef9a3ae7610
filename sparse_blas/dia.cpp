// Products and triangular solves with matrices stored by diagonals (dia). Dense operands lie column by column.
#include "core/spblas/dia.hpp"

#include "sparse_blas/descriptor.hpp"
#include "sparse_blas/drivers.hpp"
#include "sparse_blas/exports.hpp"
#include "sparse_blas/team.hpp"

using namespace orvo::spblas;
using orvo::range;

namespace {

// Turns the work of a product into an estimate of its time for the budget: 65000 multiplications
// count as 10 microseconds. A larger value makes calls look shorter.
constexpr double multiplications_a_microsecond = 6500;  // on one thread: measured

/// C = alpha op(A) B + beta C for an m x k matrix A; C = beta C when the letters name none
template <class T, class I>
void multiply(transposition trans, std::optional<description> kind, orvo_spblas_dia_arrays<T, I> a, T alpha,
              dense<const T> b, T beta, dense<T> c, int64_t n) {
  const int64_t length = trans == transposition::n ? a.rows : a.cols;
  if (!kind) return scale(beta, c, {0, length}, n);
  const decoded product = decode<T>(trans, *kind);
  // A transposed product with a symmetric or diagonal matrix is decoded to a plain one, so the
  // kernel needs the sizes of op(A): a 3 x 5 diagonal matrix with T becomes 5 x 3. A general one
  // stays 3 x 5, as its code still says transposed.
  if (trans != transposition::n && !transposed(product.code)) std::swap(a.rows, a.cols);  // as many rows as C has
  // Ones on the diagonal need no stored values, so the kernel gets no diagonals to read and the
  // work counts as 0.
  if (is_identity(product.code)) a.ndiag = 0;
  // Each diagonal counts with the full length, even where it leaves the matrix: a 4 x 4 matrix
  // with three diagonals counts 12 for one column, not 10. Starting from a double keeps the
  // product from overflowing as an integer.
  const double work = static_cast<double>(length) * a.ndiag * n;
  const call_budget budget = call_budget::now(work / multiplications_a_microsecond);
  // Pieces are ranges of rows of C even when A is transposed, so no two write the same element and
  // each can apply beta to its own rows.
  run_in_pieces(product_team(budget, work, length), work, [&](int64_t piece, int64_t pieces) {
    const range rows = orvo::split_even(length, pieces, piece);
    orvo_spblas_dia_mmout_par(product.code, a, rows, product.sign(alpha), b, beta, c, n);
  });
}

/// C = alpha op(A)^-1 B
template <class T, class I>
void solve(transposition trans, description kind, const orvo_spblas_dia_arrays<T, I>& a, T alpha, dense<const T> b,
           dense<T> c, int64_t n) {
  // Only the code is kept: the solves here know just triangular and diagonal matrices, for which
  // decode never changes the sign of alpha.
  const orvo_spblas_kernel_code code = decode<T>(trans, kind).code;
  // The kernel gets neither B nor alpha: it solves in place, so alpha B has to be in these columns
  // before it is called.
  solve_by_columns(alpha, b, c, a.rows, n,
                   [&](dense<T> some, int64_t columns) { orvo_spblas_dia_smout_par(code, a, some, columns); });
}

}  // namespace

// The routines by the names behind which they are exported.

template <class T, class I>
void orvo_spblas_orvo_diamv(const char* transa, const I* m, const I* k, const T* alpha, const char* matdescra,
                            const T* val, const I* lval, const I* idiag, const I* ndiag, const T* x, const T* beta,
                            T* y) {
  multiply<T, I>(read_transa(*transa), read_matdescra(matdescra, csr_products), {*m, *k, val, *lval, idiag, *ndiag},
                 *alpha, dense_vector(x), *beta, dense_vector(y), 1);
}

template <class T, class I>
void orvo_spblas_orvo_diamm(const char* transa, const I* m, const I* n, const I* k, const T* alpha,
                            const char* matdescra, const T* val, const I* lval, const I* idiag, const I* ndiag,
                            const T* b, const I* ldb, const T* beta, T* c, const I* ldc) {
  // The fourth letter of matdescra is not looked at, so B and C are taken by columns whatever it
  // says.
  multiply<T, I>(read_transa(*transa), read_matdescra(matdescra, csr_products), {*m, *k, val, *lval, idiag, *ndiag},
                 *alpha, dense_matrix(b, *ldb, layout::columns), *beta, dense_matrix(c, *ldc, layout::columns), *n);
}

template <class T, class I>
void orvo_spblas_orvo_diagemv(const char* transa, const I* m, const T* val, const I* lval, const I* idiag,
                              const I* ndiag, const T* x, T* y) {
  multiply<T, I>(read_transa(*transa), description{matrix_type::g}, {*m, *m, val, *lval, idiag, *ndiag}, T(1),
                 dense_vector(x), T(0), dense_vector(y), 1);
}

template <class T, class I>
void orvo_spblas_orvo_diasymv(const char* uplo, const I* m, const T* val, const I* lval, const I* idiag, const I* ndiag,
                              const T* x, T* y) {
  multiply<T, I>(transposition::n, description{matrix_type::s, read_triangle(*uplo), diagonal::n},
                 {*m, *m, val, *lval, idiag, *ndiag}, T(1), dense_vector(x), T(0), dense_vector(y), 1);
}

template <class T, class I>
void orvo_spblas_orvo_diasv(const char* transa, const I* m, const T* alpha, const char* matdescra, const T* val,
                            const I* lval, const I* idiag, const I* ndiag, const T* x, T* y) {
  // In csr_solves each type letter names a matrix, so there is a description to take. Only T gives
  // a triangular solve; G and the rest use the diagonal alone.
  solve<T, I>(read_transa(*transa), *read_matdescra(matdescra, csr_solves), {*m, *m, val, *lval, idiag, *ndiag}, *alpha,
              dense_vector(x), dense_vector(y), 1);
}

template <class T, class I>
void orvo_spblas_orvo_diasm(const char* transa, const I* m, const I* n, const T* alpha, const char* matdescra,
                            const T* val, const I* lval, const I* idiag, const I* ndiag, const T* b, const I* ldb, T* c,
                            const I* ldc) {
  solve<T, I>(read_transa(*transa), *read_matdescra(matdescra, csr_solves), {*m, *m, val, *lval, idiag, *ndiag}, *alpha,
              dense_matrix(b, *ldb, layout::columns), dense_matrix(c, *ldc, layout::columns), *n);
}

template <class T, class I>
void orvo_spblas_orvo_diatrsv(const char* uplo, const char* transa, const char* diag, const I* m, const T* val,
                              const I* lval, const I* idiag, const I* ndiag, const T* x, T* y) {
  // L and N are the letters looked for: another uplo means upper, and another diag means ones on
  // the diagonal, whatever the array holds there.
  solve<T, I>(read_transa(*transa), {matrix_type::t, read_triangle(*uplo), read_diagonal(*diag)},
              {*m, *m, val, *lval, idiag, *ndiag}, T(1), dense_vector(x), dense_vector(y), 1);
}

ORVO_SPBLAS_DIA_PRODUCTS(ORVO_SPBLAS_EXPORT_FORM)
ORVO_SPBLAS_DIA_SOLVES(ORVO_SPBLAS_EXPORT_FORM)
