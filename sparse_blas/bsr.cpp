// Products and triangular solves with matrices in compressed rows of square blocks (bsr).
#include "sparse_blas/bsr.hpp"

#include "core/spblas/bsr.hpp"
#include "core/spblas/csr/csr.hpp"
#include "core/spblas/turned_blocks.hpp"
#include "sparse_blas/csr/csr.hpp"
#include "sparse_blas/descriptor.hpp"
#include "sparse_blas/drivers.hpp"
#include "sparse_blas/exports.hpp"
#include "sparse_blas/general_copy.hpp"
#include "sparse_blas/team.hpp"

using namespace orvo::spblas;
using orvo::range;

// Sizes in a count blocks, those of B and C elements, hence the factors of lb. The cheap cases
// leave first; then the product goes either by rows of C that no other thread writes, or through
// rows that the threads share.
template <class T, class I>
void orvo_spblas_bsr_mmout_omp(orvo_spblas_kernel_code code, const orvo_spblas_bsr_arrays<T, I>& a, T alpha,
                               dense<const T> b, T beta, dense<T> c, int64_t n) {
  if (n < 1) return;
  if (is_identity(code)) return multiply_identity(a.rows * a.lb, a.cols * a.lb, alpha, b, beta, c, n);
  // Blocks of one element are plain compressed rows. A typed matrix with whole_diagonal_blocks set
  // stays on the block path even then.
  if (a.lb == 1 && (code.type == matrix_type::g || !a.whole_diagonal_blocks))
    return orvo_spblas_csr_mmout_omp<T, I>(code, a, alpha, b, beta, c, n);
  // From block rows to element rows: with lb = 3 the blocks [2, 4) are the elements [6, 12).
  const auto elements = [&](range blocks) { return range{blocks.first * a.lb, blocks.last * a.lb}; };
  const auto share = [&](int64_t team, int64_t t) { return balanced_rows(a, team, t); };

  const double work = elements_or_rows(a);
  constexpr int regions_of_copy = 5;  // what a team costs that writes the general matrix out first
  // The budget weighs the time of the product against the team's starts, so regions must be known
  // before it is taken.
  int regions = row_local(code) ? 1 : shared_row_regions(code, n);
  // Where the copy will be tried, its cost counts even if the shared way would need fewer regions:
  // 2 become 5.
  if (!row_local(code) && n >= bsr_columns_worth_a_copy) regions = std::max(regions, regions_of_copy);
  const call_budget budget = call_budget::now(bsr_product_time(code, a, n), regions);
  // For codes where a row of the matrix adds to its own row of C alone. The pieces then write
  // disjoint rows and need neither copies nor locks. The matrix is a parameter because the general
  // copy goes this way too.
  const auto multiply_row_local = [&](orvo_spblas_kernel_code own, const orvo_spblas_bsr_arrays<T, I>& m) {
    // A line of C is filled soon where a strip of the matrix writes whole ones.
    const bool whole_lines = c.column_step == 1 && c.row_step == n && n % (64 / sizeof(T)) == 0;
    // Streaming asks for rows of C without gaps that end on a line's border: for doubles 64 / 8 =
    // 8, so n = 16 will do and n = 12 won't. It is also kept to general matrices and to results
    // that outgrow the caches.
    const bool stream = own.type == matrix_type::g && whole_lines && outgrows_caches(beta, m.rows * m.lb, n);
    run_in_pieces(product_team(budget, work * n, m.rows), work * n, [&](int64_t piece, int64_t pieces) {
      orvo_spblas_bsr_mmout_par(own, m, balanced_rows(m, pieces, piece), alpha, b, beta, c, n, stream);
      // Each piece ends its own streams, on the thread that wrote them.
      if (stream) orvo_spblas_end_streams();
    });
  };
  if (row_local(code)) return multiply_row_local(code, a);
  // The copy holds op(A) written out, so it is multiplied as a general matrix that isn't
  // transposed, with the same alpha. It lives until the product returns. If it can't be made, the
  // product goes on below with the original.
  if (orvo::handles::new_rows<T, I> copy;
      n >= bsr_columns_worth_a_copy && general_copy<T, I>(budget.threads, code, a, copy))
    return multiply_row_local({operation::n, matrix_type::g}, copy.view());
  // Here a row of the matrix may add to rows of C that other threads add to as well. C has as many
  // rows as A has columns: that holds for transposed matrices and for square ones.
  add_to_shared_rows(
      budget, csr_private_outputs, work, a.rows, c, a.cols * a.lb, n, beta, share,
      [&](range rows) {
        // The rows of C that a share writes. A general matrix writes where its columns point;
        // other types also write their own rows, so block rows [2, 4) with columns [0, 3) give [0,
        // 4).
        const range columns = column_window(a, rows);
        return elements(code.type == matrix_type::g ? columns : hull(rows, columns));
      },
      [&](dense<T> out, range rows, range columns) {
        // B is moved to the first column of the share, while out is used as it comes.
        orvo_spblas_bsr_mmout_par(code, a, rows, alpha, b.from_column(columns.first), beta, out, columns.size());
      });
}

template <class T, class I>
void orvo_spblas_bsr_smout_omp(orvo_spblas_kernel_code code, const orvo_spblas_bsr_arrays<T, I>& a, T alpha,
                               dense<const T> b, dense<T> c, int64_t n) {
  // The right-hand sides don't depend on each other, so they are what is divided. The kernel gets
  // neither alpha nor B: it solves in place in the columns handed to it.
  solve_by_columns(alpha, b, c, a.rows * a.lb, n,
                   [&](dense<T> some, int64_t columns) { orvo_spblas_bsr_smout_par(code, a, some, columns); });
}

template <class T, class I>
void orvo::spblas::multiply_bsr(transposition trans, description kind, orvo_spblas_bsr_arrays<T, I> a, T alpha,
                                dense<const T> b, T beta, dense<T> c, int64_t n) {
  // Gives the kernel's code and the sign that alpha has to take with it.
  const decoded product = decode<T>(trans, kind);
  // With 5 block rows, 3 block columns, lb = 2 and no transposition, C has 10 rows: the product
  // fills the first 6 and rows 6 to 9 are scaled here. The length must be read before the sizes
  // are cut down.
  if (kind.type != matrix_type::g && kind.type != matrix_type::t) {
    // such a matrix is square: what C has beyond it is only scaled
    const int64_t length = trans == transposition::n ? a.rows : a.cols;
    a.rows = a.cols = std::min(a.rows, a.cols);
    scale(beta, c, {a.rows * a.lb, length * a.lb}, n);
  }
  orvo_spblas_bsr_mmout_omp(product.code, a, product.sign(alpha), b, beta, c, n);
}

namespace {

/// Blocks lie by rows in matrices that count from 0, by columns in those that count from 1.
template <class T, class I>
orvo_spblas_bsr_arrays<T, I> blocks(I m, I k, I lb, int base, const T* val, const I* indx, const I* pntrb,
                                    const I* pntre) {
  return {{m, k, static_cast<I>(base), val, indx, pntrb, pntre}, lb, base == 0};
}

template <class T, class I>
void multiply(transposition trans, description kind, orvo_spblas_bsr_arrays<T, I> a, T alpha, dense<const T> b, T beta,
              dense<T> c, int64_t n) {
  // An empty matrix or block size leaves C untouched, without even applying beta.
  if (a.rows < 1 || a.cols < 1 || a.lb < 1) return;
  multiply_bsr(trans, kind, a, alpha, b, beta, c, n);
}

/// A type letter that names no matrix stands for a symmetric one.
description read_product(const char* matdescra) {
  // The fallback reads the lower triangle and a stored diagonal.
  return read_matdescra(matdescra, bsr_products).value_or(description{matrix_type::s, triangle::l, diagonal::n});
}

template <class T, class I>
void gemv(int base, const char* transa, const I* m, const I* lb, const T* a, const I* ia, const I* ja, const T* x,
          T* y) {
  const transposition trans = orvo::upper(*transa) == 'N' ? transposition::n : transposition::t;  // C too
  // The three-array form: a row ends where the next begins, so ia + 1 serves as the array of ends.
  // The matrix is square, and beta = 0 makes y the bare product.
  multiply<T, I>(trans, {matrix_type::g}, blocks(*m, *m, *lb, base, a, ja, ia, ia + 1), T(1), dense_vector(x), T(0),
                 dense_vector(y), 1);
}

template <class T, class I>
void symv(int base, const char* uplo, const I* m, const I* lb, const T* a, const I* ia, const I* ja, const T* x, T* y) {
  // Only the triangle that uplo names is read as stored; the symmetric type stands for the other
  // one.
  multiply<T, I>(transposition::n, {matrix_type::s, read_triangle(*uplo, bsr_products), diagonal::n},
                 blocks(*m, *m, *lb, base, a, ja, ia, ia + 1), T(1), dense_vector(x), T(0), dense_vector(y), 1);
}

template <class T, class I>
void trsv(int base, const char* uplo, const char* transa, const char* diag, const I* m, const I* lb, const T* a,
          const I* ia, const I* ja, const T* x, T* y) {
  const description kind{matrix_type::t, read_triangle(*uplo, bsr_solves), read_diagonal(*diag, bsr_solves)};
  // Solves for y with x as the right-hand side and alpha = 1.
  orvo_spblas_bsr_smout_omp<T, I>(decode<T>(read_transa(*transa, bsr_solves), kind).code,
                                  blocks(*m, *m, *lb, base, a, ja, ia, ia + 1), T(1), dense_vector(x), dense_vector(y),
                                  1);
}

}  // namespace

// The routines by the names behind which they are exported

template <class T, class I>
void orvo_spblas_orvo_bsrmv(const char* transa, const I* m, const I* k, const I* lb, const T* alpha,
                            const char* matdescra, const T* val, const I* indx, const I* pntrb, const I* pntre,
                            const T* x, const T* beta, T* y) {
  // A vector is a matrix of one column, so this shares the whole path with bsrmm.
  multiply<T, I>(read_transa(*transa, bsr_products), read_product(matdescra),
                 blocks(*m, *k, *lb, read_base(matdescra), val, indx, pntrb, pntre), *alpha, dense_vector(x), *beta,
                 dense_vector(y), 1);
}
template <class T, class I>
void orvo_spblas_orvo_bsrmm(const char* transa, const I* m, const I* n, const I* k, const I* lb, const T* alpha,
                            const char* matdescra, const T* val, const I* indx, const I* pntrb, const I* pntre,
                            const T* b, const I* ldb, const T* beta, T* c, const I* ldc) {
  // The base read from matdescra settles three things: where indices begin, how the elements lie
  // inside a block, and how B and C lie.
  const int base = read_base(matdescra);
  multiply<T, I>(read_transa(*transa, bsr_products), read_product(matdescra),
                 blocks(*m, *k, *lb, base, val, indx, pntrb, pntre), *alpha, dense_matrix(b, *ldb, layout_of(base)),
                 *beta, dense_matrix(c, *ldc, layout_of(base)), *n);
}
template <class T, class I>
void orvo_spblas_orvo_bsrsv(const char* transa, const I* m, const I* lb, const T* alpha, const char* matdescra,
                            const T* val, const I* indx, const I* pntrb, const I* pntre, const T* x, T* y) {
  // The result is zero whatever the matrix holds, so neither the matrix nor x is read. The length
  // is multiplied in 64 bits: with 32-bit indices, 100000 rows of blocks of 50000 would overflow.
  if (*alpha == T(0)) return scale(T(0), dense_vector(y), {0, int64_t{*m} * *lb}, 1);
  orvo_spblas_bsr_smout_omp<T, I>(
      decode<T>(read_transa(*transa, bsr_solves), *read_matdescra(matdescra, bsr_solves)).code,
      blocks(*m, *m, *lb, read_base(matdescra), val, indx, pntrb, pntre), *alpha, dense_vector(x), dense_vector(y), 1);
}
template <class T, class I>
void orvo_spblas_orvo_bsrsm(const char* transa, const I* m, const I* n, const I* lb, const T* alpha,
                            const char* matdescra, const T* val, const I* indx, const I* pntrb, const I* pntre,
                            const T* b, const I* ldb, T* c, const I* ldc) {
  const int base = read_base(matdescra);
  // Only the sizes and the layout differ from bsrsv: n right-hand sides, laid out as the base
  // tells.
  orvo_spblas_bsr_smout_omp<T, I>(
      decode<T>(read_transa(*transa, bsr_solves), *read_matdescra(matdescra, bsr_solves)).code,
      blocks(*m, *m, *lb, base, val, indx, pntrb, pntre), *alpha, dense_matrix(b, *ldb, layout_of(base)),
      dense_matrix(c, *ldc, layout_of(base)), *n);
}

// The last argument is the base handed to the shared routine, and through blocks() it also picks
// the order of elements in a block: by columns for the plain names, by rows for those with
// cspblas.
ORVO_SPBLAS_ENTRY(bsrgemv, gemv, 1)
ORVO_SPBLAS_ENTRY(cspblas_bsrgemv, gemv, 0)
ORVO_SPBLAS_ENTRY(bsrsymv, symv, 1)
ORVO_SPBLAS_ENTRY(cspblas_bsrsymv, symv, 0)
ORVO_SPBLAS_ENTRY(bsrtrsv, trsv, 1)
ORVO_SPBLAS_ENTRY(cspblas_bsrtrsv, trsv, 0)

ORVO_SPBLAS_BSR_PRODUCTS(ORVO_SPBLAS_EXPORT_FORM)
ORVO_SPBLAS_BSR_SOLVES(ORVO_SPBLAS_EXPORT_FORM)

#define ORVO_INSTANTIATE(T, I)                                                                             \
  template void orvo::spblas::multiply_bsr(transposition, description, orvo_spblas_bsr_arrays<T, I>, T,    \
                                           dense<const T>, T, dense<T>, int64_t);                          \
  template void orvo_spblas_bsr_mmout_omp(orvo_spblas_kernel_code, const orvo_spblas_bsr_arrays<T, I>&, T, \
                                          dense<const T>, T, dense<T>, int64_t);                           \
  template void orvo_spblas_bsr_smout_omp(orvo_spblas_kernel_code, const orvo_spblas_bsr_arrays<T, I>&, T, \
                                          dense<const T>, dense<T>, int64_t);
ORVO_SPBLAS_FOR_EACH_MATRIX(ORVO_INSTANTIATE)
