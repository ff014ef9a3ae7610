/* Products and solves with sparse matrices, in the published argument lists.
 *
 * A routine's name is orvo_spblas_orvo_<p><format><operation>, p one of s, d (real), c, z (complex); with lp64_ before
 * the second orvo_ all its integers are 32 bits wide instead of 64. Every argument is a pointer. The formats are csr,
 * csc, coo, dia, sky and bsr. So y = 2 A x for compressed rows with 32-bit indices from 0 is
 *
 *   orvo_spblas_lp64_orvo_dcsrmv("N", &m, &k, &two, "G--C", val, indx, row_start, row_start + 1, x, &zero, y);
 *
 * No status is returned, and indices are not checked; orvo/sparse.h does both.
 *
 *   mv    y = alpha op(A) x + beta y          mm    C = alpha op(A) B + beta C
 *   sv    y = alpha op(A)^-1 x                sm    C = alpha op(A)^-1 B
 *   gemv  y = op(A) x, A square               symv  y = A x, A symmetric        trsv  y = op(A)^-1 x, A triangular
 *
 * transa: N for A, T for its transpose, C for its conjugate transpose. A is m x k, B and C have n columns.
 * matdescra[0]: the kind of matrix, G general, S symmetric, H Hermitian, T triangular, A antisymmetric, D diagonal
 * matdescra[1]: the triangle that is read, L or U; entries outside it are ignored
 * matdescra[2]: N for the stored diagonal, U for ones
 * matdescra[3]: C when indices count from 0 and dense matrices lie row by row; F when indices count from 1 and dense
 *               matrices lie column by column
 * The forms without matdescra count from 1, those with cspblas_ before p from 0: orvo_spblas_orvo_cspblas_dcsrgemv.
 *
 * Compressed rows: row i holds the entries pntrb[i] to pntre[i] - 1 of val and indx; in the short forms ia[i] to
 * ia[i + 1] - 1. Columns and entries may come in any order, and repeated entries add up.
 *
 * Coordinates (coo): entry p stands in row rowind[p] and column colind[p]; in any order, and repeated entries add up.
 *
 * Diagonals (dia): val[i + d lval] is the element in row i of diagonal idiag[d], which lies so many places above the
 * main one, or below it when negative. Dense matrices lie column by column, whatever matdescra[3] says.
 *
 * Skylines (sky): the rows of a lower triangle, or the columns of an upper one, each from its first stored element to
 * the diagonal. Row i ends before pntr[i + 1] - pntr[0]. Dense matrices lie column by column; a matrix of type G stands
 * for ones on the diagonal, transa C for the transpose, and H for S.
 *
 * Compressed rows of blocks (bsr): the same with lb x lb blocks in place of elements; m, k and the arrays count blocks.
 * The elements of a block lie by rows where indices count from 0, by columns where they count from 1. Triangles and
 * diagonals are those of the single elements. For bsrgemv transa C stands for the transpose.
 *
 * Two sparse matrices, compressed rows that count from 1:
 *   csradd    C = A + beta op(B)      csrmultcsr    C = op(A) B      csrmultd    C = op(A) B with a dense C, by columns
 * request: 1 makes the row pointers ic alone, 2 fills c and jc by them, 0 does both in one call with room for nzmax
 * entries. csradd sorts the rows of C. csrmultcsr sorts as `sort` says: 1 and 4 the rows of A, 2 and 5 of B, 3 and 6 of
 * both, in place; the rows of C unless it is 4 to 7.
 * info: 0 done; i > 0 row i of C doesn't fit nzmax, and c and jc are untouched; -1 more entries than the integers of
 * the routine can count; -2 no memory. */
#ifndef ORVO_SPBLAS_H
#define ORVO_SPBLAS_H

#include "orvo/spblas_forms.h"

#define ORVO_SPBLAS_DECLARE(exported, entry, list, T, I) ORVO_API void exported(ORVO_SPBLAS_PARAMETERS(list, T, I));
#define ORVO_SPBLAS_DECLARE_FORM(prefix, name, list) ORVO_SPBLAS_FOR_EACH_TYPE(ORVO_SPBLAS_DECLARE, prefix, name, list)

ORVO_BEGIN_DECLS

ORVO_SPBLAS_CSR_PRODUCTS(ORVO_SPBLAS_DECLARE_FORM)
ORVO_SPBLAS_CSR_SOLVES(ORVO_SPBLAS_DECLARE_FORM)
ORVO_SPBLAS_COO_PRODUCTS(ORVO_SPBLAS_DECLARE_FORM)
ORVO_SPBLAS_COO_SOLVES(ORVO_SPBLAS_DECLARE_FORM)
ORVO_SPBLAS_DIA_PRODUCTS(ORVO_SPBLAS_DECLARE_FORM)
ORVO_SPBLAS_DIA_SOLVES(ORVO_SPBLAS_DECLARE_FORM)
ORVO_SPBLAS_BSR_PRODUCTS(ORVO_SPBLAS_DECLARE_FORM)
ORVO_SPBLAS_BSR_SOLVES(ORVO_SPBLAS_DECLARE_FORM)
ORVO_SPBLAS_SKY_PRODUCTS(ORVO_SPBLAS_DECLARE_FORM)
ORVO_SPBLAS_SKY_SOLVES(ORVO_SPBLAS_DECLARE_FORM)
ORVO_SPBLAS_CSR_SUMS(ORVO_SPBLAS_DECLARE_FORM)

ORVO_END_DECLS

#endif
