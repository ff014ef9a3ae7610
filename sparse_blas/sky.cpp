// Products and triangular solves with skyline matrices (sky). Dense operands lie column by column, whatever the base.
#include "core/spblas/sky.hpp"
#include "sparse_blas/descriptor.hpp"
#include "sparse_blas/drivers.hpp"
#include "sparse_blas/exports.hpp"
#include "sparse_blas/team.hpp"

using namespace orvo::spblas;
using orvo::range;

namespace {

// Turns the multiplications of a whole call into the time that call_budget::now() weighs: 9000
// stored elements times 10 columns are 90000 multiplications, or 100 microseconds.
constexpr double multiplications_a_microsecond = 900;  // on one thread: measured

/// C = alpha op(A) B + beta C for an m x k matrix A
template <class T, class I>
void multiply(const char* transa, const char* matdescra, int64_t m, int64_t n, int64_t k, T alpha, const T* val,
              const I* pntr, dense<const T> b, T beta, dense<T> c) {
  // An empty A ends the call too: with only k zero, C isn't even scaled by beta.
  if (m == 0 || n == 0 || k == 0) return;
  // a letter that names no matrix stands for ones on the diagonal
  const auto kind = read_matdescra(matdescra, sky_products).value_or(description{matrix_type::d, {}, diagonal::u});
  const transposition trans = read_transa(*transa, sky_products);
  // The second letter is read whatever the first one says, so matdescra must hold at least two.
  const decoded product = decode<T>(trans, kind, read_triangle(matdescra[1], sky_products) == triangle::u);
  const orvo_spblas_kernel_code code = product.code;

  const int64_t length = trans == transposition::n ? m : k;
  // Only the leading square of A takes part: of a 5 x 3 matrix 3 rows, while all 5 rows of C are
  // still scaled by beta. With alpha zero no row is left, so neither val nor pntr is read and the
  // driver does nothing but scale.
  const orvo_spblas_sky_arrays<T, I> a{alpha == T(0) ? 0 : std::min(m, k), val, pntr};
  // A difference of two pointers, so the base cancels out. An identity counts its ones instead and
  // leaves pntr unread.
  const double stored = a.rows < 1 || is_identity(code) ? a.rows : pntr[a.rows] - pntr[0];
  // The time is that of all n columns, but the work handed on is for one: the driver multiplies it
  // by n itself where it divides columns.
  add_to_shared_rows(
      call_budget::now(stored * n / multiplications_a_microsecond, shared_row_regions(code, n)), csr_private_outputs,
      stored, a.rows, c, length, n, beta,
      [&](int64_t team, int64_t t) {
        if (code.type == matrix_type::d) return orvo::split_even(a.rows, team, t);
        // Counts one for each row besides its elements, so that empty rows weigh something.
        // boundary() subtracts work(0), so the base doesn't matter. With pntr 1, 2, 4, 8 the work
        // is 1, 3, 6, 11, and two threads get rows 0 to 1 and row 2.
        const auto work = [&](int64_t i) { return int64_t{pntr[i]} + i; };
        return range{boundary(t, team, a.rows, work), boundary(t + 1, team, a.rows, work)};
      },
      [&](range rows) {
        // Unless the product is row local, a row of A also adds to the rows of C that its column
        // range names, so the range must cover both.
        range touched = rows;
        if (!row_local(code))
          for (int64_t i = rows.first; i < rows.last; ++i) touched = hull(touched, a.columns(i));
        return touched;
      },
      [&](dense<T> out, range rows, range columns) {
        // Only B is moved to the first column here: out begins there already.
        orvo_spblas_sky_mmout_par(code, a, rows, product.sign(alpha), b.from_column(columns.first), out,
                                  columns.size());
      });
}

/// C = alpha op(A)^-1 B for an m x m matrix A. With alpha zero neither A nor B is read.
template <class T, class I>
void solve(const char* transa, const char* matdescra, int64_t m, int64_t n, T alpha, const T* val, const I* pntr,
           dense<const T> b, dense<T> c) {
  if (alpha == T(0)) return scale(alpha, c, {0, m}, n);
  const bool upper = read_triangle(matdescra[1], sky_solves) == triangle::u;
  const auto kind = *read_matdescra(matdescra, sky_solves);
  const orvo_spblas_kernel_code code = decode<T>(read_transa(*transa, sky_solves), kind, upper).code;
  const orvo_spblas_sky_arrays<T, I> a{m, val, pntr};
  // More than 500 columns for each thread are needed before a team solves: with a budget of 4
  // threads, 2000 columns stay on one and 2001 use all four.
  solve_by_columns(alpha, b, c, m, n,
                   [&](dense<T> some, int64_t columns) { orvo_spblas_sky_smout_par(code, a, some, columns); });
}

}  // namespace

// The routines by the names behind which they are exported.

template <class T, class I>
void orvo_spblas_orvo_skymv(const char* transa, const I* m, const I* k, const T* alpha, const char* matdescra,
                            const T* val, const I* pntr, const T* x, const T* beta, T* y) {
  multiply(transa, matdescra, *m, 1, *k, *alpha, val, pntr, dense_vector(x), *beta, dense_vector(y));
}

template <class T, class I>
void orvo_spblas_orvo_skymm(const char* transa, const I* m, const I* n, const I* k, const T* alpha,
                            const char* matdescra, const T* val, const I* pntr, const T* b, const I* ldb, const T* beta,
                            T* c, const I* ldc) {
  multiply(transa, matdescra, *m, *n, *k, *alpha, val, pntr, dense_matrix(b, *ldb, layout::columns), *beta,
           dense_matrix(c, *ldc, layout::columns));
}

template <class T, class I>
void orvo_spblas_orvo_skysv(const char* transa, const I* m, const T* alpha, const char* matdescra, const T* val,
                            const I* pntr, const T* x, T* y) {
  solve(transa, matdescra, *m, 1, *alpha, val, pntr, dense_vector(x), dense_vector(y));
}

template <class T, class I>
void orvo_spblas_orvo_skysm(const char* transa, const I* m, const I* n, const T* alpha, const char* matdescra,
                            const T* val, const I* pntr, const T* b, const I* ldb, T* c, const I* ldc) {
  solve(transa, matdescra, *m, *n, *alpha, val, pntr, dense_matrix(b, *ldb, layout::columns),
        dense_matrix(c, *ldc, layout::columns));
}

// The exported functions call the templates above by name, so these lists must come after them.
ORVO_SPBLAS_SKY_PRODUCTS(ORVO_SPBLAS_EXPORT_FORM)
ORVO_SPBLAS_SKY_SOLVES(ORVO_SPBLAS_EXPORT_FORM)
