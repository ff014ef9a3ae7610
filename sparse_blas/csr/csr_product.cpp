// Products with matrices in compressed rows (csr) and compressed columns (csc).
#include "sparse_blas/csr/csr.hpp"

#include "core/spblas/csr/csr.hpp"
#include "sparse_blas/csr/csr_row_local.hpp"
#include "sparse_blas/descriptor.hpp"
#include "sparse_blas/drivers.hpp"
#include "sparse_blas/exports.hpp"
#include "sparse_blas/general_copy.hpp"
#include "sparse_blas/team.hpp"
#include "sparse_blas/transpose.hpp"

using namespace orvo::spblas;
using orvo::range;

/// For a product that writes op(A) out first
template <class T, class I>
static call_budget budget_with_copy(orvo_spblas_kernel_code code, const orvo_spblas_csr_arrays<T, I>& a, int64_t n) {
  constexpr int near = 3, scattered = 9;  // regions that a team costs
  const int64_t entries = code.type == matrix_type::g ? entries_or_rows(a) : 2 * entries_or_rows(a);
  const double microseconds = product_time(entries, n, 0.2, 0.1);
  const bool is_near = orvo::worth_a_team(microseconds, near) && near_diagonal(a);
  return call_budget::now(microseconds, is_near ? near : scattered);
}

template <class T, class I>
void orvo_spblas_csr_mmout_omp(orvo_spblas_kernel_code code, const orvo_spblas_csr_arrays<T, I>& a, T alpha,
                               dense<const T> b, T beta, dense<T> c, int64_t n) {
  if (n < 1) return;
  if (row_local(code)) {
    const row_local_product<T, I> product{code, a, alpha, b, beta, c, n};
    return multiply_row_local(product, call_budget::now(product.microseconds()));
  }
  // Columns that repay the copy of any matrix, or of a scattered one. In the other layout threads divide them.
  const bool repays_a_copy = n >= (c.by_rows() ? 16 : 32);
  constexpr int64_t worth_it_if_scattered = 4;
  // A small matrix is sooner read by each thread for its columns than transposed.
  const bool divides = !c.by_rows() && code.type == matrix_type::g && a.entries() <= 20'000;
  const int64_t entries = entries_or_rows(a);
  const call_budget budget = repays_a_copy && !divides
                                 ? budget_with_copy(code, a, n)
                                 : call_budget::now(csr_product_time(code, entries, n), shared_row_regions(code, n));
  const auto multiply_general_copy = [&] {
    orvo::handles::new_rows<T, I> copy;
    if (!general_copy<T, I>(budget.threads, code, {a, 1, true}, copy)) return false;
    multiply_row_local<T, I>({{operation::n, matrix_type::g}, copy.view(), alpha, b, beta, c, n}, budget);
    return true;
  };
  if (repays_a_copy && !(divides && budget.threads > 1) && multiply_general_copy()) return;
  add_to_shared_rows(
      budget, csr_private_outputs, entries, a.rows, c, a.cols, n, beta,
      [&](int64_t team, int64_t t) { return balanced_rows(a, team, t); },
      [&](range rows) {
        const range columns = column_window(a, rows);
        return code.type == matrix_type::g ? columns : hull(rows, columns);
      },
      [&](dense<T> out, range rows, range columns) {
        orvo_spblas_csr_mmout_par(code, a, rows, alpha, b.from_column(columns.first), beta, out, columns.size());
      },
      [&] { return n >= worth_it_if_scattered && multiply_general_copy(); });
}

template <class T, class I>
void orvo::spblas::multiply_csr(transposition trans, description kind, bool by_columns, orvo_spblas_csr_arrays<T, I> a,
                                T alpha, dense<const T> b, T beta, dense<T> c, int64_t n) {
  const decoded product = decode<T>(trans, kind, by_columns);
  const int64_t rows_of_c = by_columns == (trans == transposition::n) ? a.cols : a.rows;
  // General matrices and triangles may have any shape.
  if (kind.type == matrix_type::d) {  // so may a diagonal, whose code doesn't tell that it is transposed
    a.cols = a.rows + a.cols - rows_of_c;
    a.rows = rows_of_c;
  } else if (kind.type != matrix_type::g && kind.type != matrix_type::t) {
    // All others are square. For the product with A itself the number of its row pointers is the order, and the other
    // size doesn't count; for the transposed one the smaller size is, and what C has beyond is only scaled.
    if (trans == transposition::n) {
      a.cols = a.rows;
    } else {
      a.rows = a.cols = std::max<int64_t>(std::min(a.rows, a.cols), 0);
      scale(beta, c, {a.rows, rows_of_c}, n);
    }
  }
  orvo_spblas_csr_mmout_omp(product.code, a, product.sign(alpha), b, beta, c, n);
}

namespace {

/// A type letter that names no matrix leaves C as it is.
template <class T, class I>
void multiply(transposition trans, std::optional<description> kind, bool by_columns, orvo_spblas_csr_arrays<T, I> a,
              T alpha, dense<const T> b, T beta, dense<T> c, int64_t n) {
  if (kind) multiply_csr(trans, *kind, by_columns, a, alpha, b, beta, c, n);
}

template <class T, class I>
void mv(bool by_columns, const char* transa, const I* m, const I* k, const T* alpha, const char* matdescra,
        const T* val, const I* indx, const I* pntrb, const I* pntre, const T* x, const T* beta, T* y) {
  const I base = read_base(matdescra);
  multiply<T, I>(read_transa(*transa), read_matdescra(matdescra, csr_products), by_columns,
                 {by_columns ? *k : *m, by_columns ? *m : *k, base, val, indx, pntrb, pntre}, *alpha, dense_vector(x),
                 *beta, dense_vector(y), 1);
}

template <class T, class I>
void mm(bool by_columns, const char* transa, const I* m, const I* n, const I* k, const T* alpha, const char* matdescra,
        const T* val, const I* indx, const I* pntrb, const I* pntre, const T* b, const I* ldb, const T* beta, T* c,
        const I* ldc) {
  const I base = read_base(matdescra);
  const layout lay = layout_of(base);
  multiply<T, I>(read_transa(*transa), read_matdescra(matdescra, csr_products), by_columns,
                 {by_columns ? *k : *m, by_columns ? *m : *k, base, val, indx, pntrb, pntre}, *alpha,
                 dense_matrix(b, *ldb, lay), *beta, dense_matrix(c, *ldc, lay), *n);
}

template <class T, class I>
void gemv(I base, const char* transa, const I* m, const T* a, const I* ia, const I* ja, const T* x, T* y) {
  multiply<T, I>(read_transa(*transa), description{matrix_type::g}, false, {*m, *m, base, a, ja, ia, ia + 1}, T(1),
                 dense_vector(x), T(0), dense_vector(y), 1);
}

template <class T, class I>
void symv(I base, const char* uplo, const I* m, const T* a, const I* ia, const I* ja, const T* x, T* y) {
  multiply<T, I>(transposition::n, description{matrix_type::s, read_triangle(*uplo), diagonal::n}, false,
                 {*m, *m, base, a, ja, ia, ia + 1}, T(1), dense_vector(x), T(0), dense_vector(y), 1);
}

}  // namespace

// The routines by the names behind which they are exported; each takes the arguments of its form.

ORVO_SPBLAS_ENTRY(csrmv, mv, false)
ORVO_SPBLAS_ENTRY(cscmv, mv, true)
ORVO_SPBLAS_ENTRY(csrmm, mm, false)
ORVO_SPBLAS_ENTRY(cscmm, mm, true)
ORVO_SPBLAS_ENTRY(csrgemv, gemv, 1)
ORVO_SPBLAS_ENTRY(cspblas_csrgemv, gemv, 0)
ORVO_SPBLAS_ENTRY(csrsymv, symv, 1)
ORVO_SPBLAS_ENTRY(cspblas_csrsymv, symv, 0)

ORVO_SPBLAS_CSR_PRODUCTS(ORVO_SPBLAS_EXPORT_FORM)

#define ORVO_INSTANTIATE(T, I)                                                                                \
  template void orvo::spblas::multiply_csr(transposition, description, bool, orvo_spblas_csr_arrays<T, I>, T, \
                                           dense<const T>, T, dense<T>, int64_t);                             \
  template void orvo_spblas_csr_mmout_omp(orvo_spblas_kernel_code, const orvo_spblas_csr_arrays<T, I>&, T,    \
                                          dense<const T>, T, dense<T>, int64_t);
ORVO_SPBLAS_FOR_EACH_MATRIX(ORVO_INSTANTIATE)
