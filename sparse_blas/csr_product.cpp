// Products with matrices in compressed rows (csr) and compressed columns (csc).
#include "sparse_blas/csr.hpp"

#include "core/spblas/csr.hpp"
#include "core/transpose/omatcopy2.hpp"
#include "sparse_blas/descriptor.hpp"
#include "sparse_blas/drivers.hpp"
#include "sparse_blas/exports.hpp"
#include "sparse_blas/team.hpp"

using namespace orvo::spblas;
using orvo::range;

/// C = alpha op(A) B + beta C where threads own rows of C, for a B and C that lie by columns. An entry of A meets a row
/// of B, so B is turned round first: then these are neighbours in memory. False without memory for the copy.
template <class T, class I, class Share>
static bool multiply_by_rows(orvo_spblas_kernel_code code, const orvo_spblas_csr_arrays<T, I>& a, T alpha,
                             dense<const T> b, T beta, dense<T> c, int64_t n, int64_t threads, Share&& share) {
  constexpr int64_t most = 64, height = 64;  // columns at a time; rows of C before they are turned round
  // The turned rows of B come first, then 64 rows of C for each thread. Sized for the widest
  // block, the buffer serves the others too: n = 100 gives blocks of 64 and 36 columns.
  const orvo::work_buffer<T> copy((a.cols + threads * height) * std::min(n, most));
  // C is still untouched here, so the caller can fall back without applying beta twice.
  if (!copy) return false;
  orvo::in_blocks({0, n}, most, [&](range columns) {
    const dense<const T> from = b.from_column(columns.first);
    const dense<T> to = c.from_column(columns.first);
    const int64_t width = columns.size();
    orvo::run_team(threads, [&](int64_t t, int64_t team) {
      const range own = orvo::split_even(a.cols, team, t);
      orvo_trans_omatcopy2_seq('C', 'T', own.size(), width, T(1), from.at(own.first, 0), b.column_step, 1,
                               &copy[own.first * width], width, 1);
      // A row of A may need rows of B that another thread turns, so no product may start before
      // the whole copy is there.
      orvo::team_barrier(team);
      T* const made = &copy[(a.cols + t * height) * width];
      orvo::in_blocks(share(team, t), height, [&](range rows) {
        // The view is moved back so that rows keep their numbers in C: in a block from row 128
        // with width 64, row 130 lands at made + 128. Only rows of this block may be reached
        // through it.
        const dense<T> out{made - rows.first * width, width, 1};
        orvo_spblas_csr_mmout_par(code, a, rows, alpha, {copy.data(), width, 1}, T(0), out, width);
        // Each element of C is updated only here and once, so beta is applied here and the kernel
        // gets 0 for its scratch rows.
        for_each_element(to, rows, width, [&](T& y, int64_t i, int64_t j) { y = orvo::scaled(beta, y) + out(i, j); });
      });
    });
  });
  return true;
}

// Where a row of C needs one row of A alone, threads own rows of C. Otherwise a row of A may add
// to several rows of C, and add_to_shared_rows has to bring together what different threads add to
// the same one.
template <class T, class I>
void orvo_spblas_csr_mmout_omp(orvo_spblas_kernel_code code, const orvo_spblas_csr_arrays<T, I>& a, T alpha,
                               dense<const T> b, T beta, dense<T> c, int64_t n) {
  if (n < 1) return;
  const thread_budget budget = thread_budget::now();
  // A transposed 3 x 5 diagonal matrix arrives with a.rows = 5 but pointers for 3 rows, so its
  // rows can't be balanced by their entries.
  const auto share = [&](int64_t team, int64_t t) {
    // the diagonal may be longer than the list of rows
    return code.type == matrix_type::d ? orvo::split_even(a.rows, team, t) : balanced_rows(a, team, t);
  };

  const double work = code.type == matrix_type::d ? a.rows : a.entries();
  if (row_local(code)) {
    // Turning B touches a.cols rows and folding the result back a.rows, so the larger side sets
    // the bar: 1000 x 4000 needs 64000 entries. Without memory for the copy, the team below works
    // from B as it lies.
    const int64_t threads = product_team(budget, work * n, a.rows);
    // The copy costs about as much as 16 entries a row.
    if (n >= 8 && c.column_step != 1 && b.column_step != 1 && work >= 16.0 * std::max(a.rows, a.cols) &&
        multiply_by_rows(code, a, alpha, b, beta, c, n, threads, share))
      return;
    orvo::run_team(threads, [&](int64_t t, int64_t team) {
      orvo_spblas_csr_mmout_par(code, a, share(team, t), alpha, b, beta, c, n);
    });
    return;
  }
  add_to_shared_rows(
      budget, work, a.rows, c, a.cols, n, beta, share,
      [&](range rows) {
        // The columns met in these rows of A are the rows of C that they add to. Types other than
        // g may also add to rows of C with their own numbers: rows 10 to 20 with columns 0 to 12
        // need 0 to 20.
        const range columns = column_window(a, rows);
        return code.type == matrix_type::g ? columns : hull(rows, columns);
      },
      [&](dense<T> out, range rows, range columns) {
        orvo_spblas_csr_mmout_par(code, a, rows, alpha, b.from_column(columns.first), beta, out, columns.size());
      });
}

namespace {

/// C = alpha op(A) B + beta C. `a` holds the rows of A, or with `by_columns` its columns.
template <class T, class I>
void multiply(transposition trans, std::optional<description> kind, bool by_columns, orvo_spblas_csr_arrays<T, I> a,
              T alpha, dense<const T> b, T beta, dense<T> c, int64_t n) {
  // A type letter that names no matrix leaves C as it is: not even beta is applied.
  if (!kind) return;
  // The arrays of csc are read as rows of A^T, so N becomes a transposed product with the other
  // triangle. For a skew matrix A^T = -A, which turns alpha = 2 into -2.
  const decoded product = decode<T>(trans, *kind, by_columns);
  const matrix_type type = kind->type;
  if (type != matrix_type::g && trans == transposition::n) a.cols = a.rows;  // the other size isn't looked at
  if (type == matrix_type::d && !by_columns) std::swap(a.rows, a.cols);      // as many rows as C has
  if (type == matrix_type::s || type == matrix_type::h || type == matrix_type::a)
    a.rows = a.cols = std::min(a.rows, a.cols);
  orvo_spblas_csr_mmout_omp(product.code, a, product.sign(alpha), b, beta, c, n);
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
  // Row i ends where row i + 1 starts, so one list of m + 1 pointers serves as both: 1, 3, 4 with
  // base 1 means two entries, then one.
  multiply<T, I>(read_transa(*transa), description{matrix_type::g}, false, {*m, *m, base, a, ja, ia, ia + 1}, T(1),
                 dense_vector(x), T(0), dense_vector(y), 1);
}

template <class T, class I>
void symv(I base, const char* uplo, const I* m, const T* a, const I* ia, const I* ja, const T* x, T* y) {
  // No transa is needed, as A^T = A. Complex values are taken as symmetric, not Hermitian, so the
  // mirrored half is not conjugated.
  multiply<T, I>(transposition::n, description{matrix_type::s, read_triangle(*uplo), diagonal::n}, false,
                 {*m, *m, base, a, ja, ia, ia + 1}, T(1), dense_vector(x), T(0), dense_vector(y), 1);
}

}  // namespace

// The routines by the names behind which they are exported; each takes the arguments of its form.

template <class T, class I, class... Arguments>
void orvo_spblas_orvo_csrmv(Arguments... arguments) {
  mv<T, I>(false, arguments...);
}
template <class T, class I, class... Arguments>
void orvo_spblas_orvo_cscmv(Arguments... arguments) {
  mv<T, I>(true, arguments...);
}
template <class T, class I, class... Arguments>
void orvo_spblas_orvo_csrmm(Arguments... arguments) {
  mm<T, I>(false, arguments...);
}
template <class T, class I, class... Arguments>
void orvo_spblas_orvo_cscmm(Arguments... arguments) {
  mm<T, I>(true, arguments...);
}
// There is no matdescra to read the base from, so it is fixed: 1 here and 0 in the cspblas forms.
template <class T, class I, class... Arguments>
void orvo_spblas_orvo_csrgemv(Arguments... arguments) {
  gemv<T, I>(1, arguments...);
}
template <class T, class I, class... Arguments>
void orvo_spblas_orvo_cspblas_csrgemv(Arguments... arguments) {
  gemv<T, I>(0, arguments...);
}
template <class T, class I, class... Arguments>
void orvo_spblas_orvo_csrsymv(Arguments... arguments) {
  symv<T, I>(1, arguments...);
}
template <class T, class I, class... Arguments>
void orvo_spblas_orvo_cspblas_csrsymv(Arguments... arguments) {
  symv<T, I>(0, arguments...);
}

ORVO_SPBLAS_CSR_PRODUCTS(ORVO_SPBLAS_EXPORT_FORM)

#define ORVO_INSTANTIATE(T, I)                                                                             \
  template void orvo_spblas_csr_mmout_omp(orvo_spblas_kernel_code, const orvo_spblas_csr_arrays<T, I>&, T, \
                                          dense<const T>, T, dense<T>, int64_t);
ORVO_SPBLAS_FOR_EACH_MATRIX(ORVO_INSTANTIATE)
