/* The forms of the sparse BLAS: every routine is listed once here, and declared and exported from that line for four
 * precisions and two index widths.
 *
 * An argument list names each argument in its order and wraps it in its kind: C a letter or a string of letters, I an
 * integer or integer array, T an element or array of elements; IO and TO are the same, written by the routine. All are
 * pointers. */
#ifndef ORVO_SPBLAS_FORMS_H
#define ORVO_SPBLAS_FORMS_H

#include "orvo/types.h"

/* ---- Compressed rows (csr) or columns (csc) ---- */

#define ORVO_SPBLAS_CSR_MV(C, I, T, IO, TO) \
  C(transa), I(m), I(k), T(alpha), C(matdescra), T(val), I(indx), I(pntrb), I(pntre), T(x), T(beta), TO(y)
/* n stands between m and k here. ldb and ldc step between rows of B and C when matdescra[3] is C
   and between columns when it is F: with ldb 4, the element in row 2, column 1, both from 0, is
   b[2 * 4 + 1] = b[9] in the first case and b[2 + 1 * 4] = b[6] in the second. */
#define ORVO_SPBLAS_CSR_MM(C, I, T, IO, TO)                                                                        \
  C(transa), I(m), I(n), I(k), T(alpha), C(matdescra), T(val), I(indx), I(pntrb), I(pntre), T(b), I(ldb), T(beta), \
      TO(c), I(ldc)
/* A is square, so m alone gives its size. The row pointers ia stand before the columns ja, while
   the lists for two sparse matrices put ja first; both have the same type, so a swapped pair
   compiles without complaint. */
#define ORVO_SPBLAS_CSR_GEMV(C, I, T, IO, TO) C(transa), I(m), T(a), I(ia), I(ja), T(x), TO(y)
/* Same shape as the gemv list, but the leading letter selects the stored triangle instead of a
   transpose. Both are const char*, so the compiler can't tell a mix-up. */
#define ORVO_SPBLAS_CSR_SYMV(C, I, T, IO, TO) C(uplo), I(m), T(a), I(ia), I(ja), T(x), TO(y)
/* A solve needs a square matrix, hence no k, and it has no beta because the old contents of y
   don't enter the result. */
#define ORVO_SPBLAS_CSR_SV(C, I, T, IO, TO) \
  C(transa), I(m), T(alpha), C(matdescra), T(val), I(indx), I(pntrb), I(pntre), T(x), TO(y)
/* n counts the right-hand sides, the columns of B and C; the order of A is m, so k is missing
   although the product list has it. */
#define ORVO_SPBLAS_CSR_SM(C, I, T, IO, TO) \
  C(transa), I(m), I(n), T(alpha), C(matdescra), T(val), I(indx), I(pntrb), I(pntre), T(b), I(ldb), TO(c), I(ldc)
/* Three separate letters carry what matdescra packs into one string for csrsv: the triangle, then
   the transpose, then whether the diagonal is taken as ones. Their order matters, since all three
   share one type. */
#define ORVO_SPBLAS_CSR_TRSV(C, I, T, IO, TO) C(uplo), C(transa), C(diag), I(m), T(a), I(ia), I(ja), T(x), TO(y)

/* ---- Coordinates (coo) ---- */

#define ORVO_SPBLAS_COO_MV(C, I, T, IO, TO) \
  C(transa), I(m), I(k), T(alpha), C(matdescra), T(val), I(rowind), I(colind), I(nnz), T(x), T(beta), TO(y)
/* nnz is needed because coordinates have no row pointers from which the number of entries could be
   read. */
#define ORVO_SPBLAS_COO_MM(C, I, T, IO, TO)                                                                         \
  C(transa), I(m), I(n), I(k), T(alpha), C(matdescra), T(val), I(rowind), I(colind), I(nnz), T(b), I(ldb), T(beta), \
      TO(c), I(ldc)
/* There is no argument for the index base. It follows from the routine's name, so the forms with
   and without cspblas_ can share this list. */
#define ORVO_SPBLAS_COO_GEMV(C, I, T, IO, TO) C(transa), I(m), T(val), I(rowind), I(colind), I(nnz), T(x), TO(y)
#define ORVO_SPBLAS_COO_SYMV(C, I, T, IO, TO) C(uplo), I(m), T(val), I(rowind), I(colind), I(nnz), T(x), TO(y)
/* nnz counts the stored entries, including those outside the triangle that matdescra selects,
   which are skipped and not removed from the count. */
#define ORVO_SPBLAS_COO_SV(C, I, T, IO, TO) \
  C(transa), I(m), T(alpha), C(matdescra), T(val), I(rowind), I(colind), I(nnz), T(x), TO(y)
#define ORVO_SPBLAS_COO_SM(C, I, T, IO, TO) \
  C(transa), I(m), I(n), T(alpha), C(matdescra), T(val), I(rowind), I(colind), I(nnz), T(b), I(ldb), TO(c), I(ldc)
/* The three letters lead as in the compressed-row list; the index arrays and nnz follow val. */
#define ORVO_SPBLAS_COO_TRSV(C, I, T, IO, TO) \
  C(uplo), C(transa), C(diag), I(m), T(val), I(rowind), I(colind), I(nnz), T(x), TO(y)

/* ---- Diagonals (dia) ---- */

#define ORVO_SPBLAS_DIA_MV(C, I, T, IO, TO) \
  C(transa), I(m), I(k), T(alpha), C(matdescra), T(val), I(lval), I(idiag), I(ndiag), T(x), T(beta), TO(y)
/* lval is the distance in val between the starts of two neighbouring diagonals, and ndiag the
   length of idiag. With lval 5, row 1 of diagonal number 2 is val[1 + 2 * 5] = val[11]. */
#define ORVO_SPBLAS_DIA_MM(C, I, T, IO, TO)                                                                        \
  C(transa), I(m), I(n), I(k), T(alpha), C(matdescra), T(val), I(lval), I(idiag), I(ndiag), T(b), I(ldb), T(beta), \
      TO(c), I(ldc)
#define ORVO_SPBLAS_DIA_GEMV(C, I, T, IO, TO) C(transa), I(m), T(val), I(lval), I(idiag), I(ndiag), T(x), TO(y)
#define ORVO_SPBLAS_DIA_SYMV(C, I, T, IO, TO) C(uplo), I(m), T(val), I(lval), I(idiag), I(ndiag), T(x), TO(y)
/* idiag holds signed distances from the main diagonal, not positions, so it isn't shifted by an
   index base. */
#define ORVO_SPBLAS_DIA_SV(C, I, T, IO, TO) \
  C(transa), I(m), T(alpha), C(matdescra), T(val), I(lval), I(idiag), I(ndiag), T(x), TO(y)
#define ORVO_SPBLAS_DIA_SM(C, I, T, IO, TO) \
  C(transa), I(m), I(n), T(alpha), C(matdescra), T(val), I(lval), I(idiag), I(ndiag), T(b), I(ldb), TO(c), I(ldc)
#define ORVO_SPBLAS_DIA_TRSV(C, I, T, IO, TO) \
  C(uplo), C(transa), C(diag), I(m), T(val), I(lval), I(idiag), I(ndiag), T(x), TO(y)

/* ---- Compressed rows of square blocks (bsr) ---- */

#define ORVO_SPBLAS_BSR_MV(C, I, T, IO, TO) \
  C(transa), I(m), I(k), I(lb), T(alpha), C(matdescra), T(val), I(indx), I(pntrb), I(pntre), T(x), T(beta), TO(y)
/* lb follows the block counts, here after k. With m = 3 and lb = 2, A has six rows of single
   elements, and C must have as many; n counts plain columns, not blocks. */
#define ORVO_SPBLAS_BSR_MM(C, I, T, IO, TO)                                                                      \
  C(transa), I(m), I(n), I(k), I(lb), T(alpha), C(matdescra), T(val), I(indx), I(pntrb), I(pntre), T(b), I(ldb), \
      T(beta), TO(c), I(ldc)
/* With no k in the list, lb comes directly after m. */
#define ORVO_SPBLAS_BSR_GEMV(C, I, T, IO, TO) C(transa), I(m), I(lb), T(a), I(ia), I(ja), T(x), TO(y)
#define ORVO_SPBLAS_BSR_SYMV(C, I, T, IO, TO) C(uplo), I(m), I(lb), T(a), I(ia), I(ja), T(x), TO(y)
#define ORVO_SPBLAS_BSR_SV(C, I, T, IO, TO) \
  C(transa), I(m), I(lb), T(alpha), C(matdescra), T(val), I(indx), I(pntrb), I(pntre), T(x), TO(y)
/* Like the other solves this drops k, so lb moves up behind n. The bsr lists take one more integer
   than their csr counterparts, in a place where a forgotten one shifts every later argument. */
#define ORVO_SPBLAS_BSR_SM(C, I, T, IO, TO) \
  C(transa), I(m), I(n), I(lb), T(alpha), C(matdescra), T(val), I(indx), I(pntrb), I(pntre), T(b), I(ldb), TO(c), I(ldc)
#define ORVO_SPBLAS_BSR_TRSV(C, I, T, IO, TO) C(uplo), C(transa), C(diag), I(m), I(lb), T(a), I(ia), I(ja), T(x), TO(y)

/* ---- Skyline (sky) ---- */

#define ORVO_SPBLAS_SKY_MV(C, I, T, IO, TO) \
  C(transa), I(m), I(k), T(alpha), C(matdescra), T(val), I(pntr), T(x), T(beta), TO(y)
/* One pntr array replaces the pair pntrb and pntre, since a row ends where the next begins, so it
   needs m + 1 values. No column array is passed: a row runs without gaps to the diagonal, and its
   length fixes its first column. */
#define ORVO_SPBLAS_SKY_MM(C, I, T, IO, TO) \
  C(transa), I(m), I(n), I(k), T(alpha), C(matdescra), T(val), I(pntr), T(b), I(ldb), T(beta), TO(c), I(ldc)
#define ORVO_SPBLAS_SKY_SV(C, I, T, IO, TO) C(transa), I(m), T(alpha), C(matdescra), T(val), I(pntr), T(x), TO(y)
#define ORVO_SPBLAS_SKY_SM(C, I, T, IO, TO) \
  C(transa), I(m), I(n), T(alpha), C(matdescra), T(val), I(pntr), T(b), I(ldb), TO(c), I(ldc)

/* ---- Two sparse matrices in compressed rows ---- */

#define ORVO_SPBLAS_CSR_ADD(C, I, T, IO, TO)                                                                         \
  C(trans), I(request), I(sort), I(m), I(n), T(a), I(ja), I(ia), T(beta), T(b), I(jb), I(ib), TO(c), IO(jc), IO(ic), \
      I(nzmax), IO(info)
/* sorts A and B in place where the caller asks for it */
#define ORVO_SPBLAS_CSR_MULT(C, I, T, IO, TO)                                                                   \
  C(trans), I(request), I(sort), I(m), I(n), I(k), TO(a), IO(ja), IO(ia), TO(b), IO(jb), IO(ib), TO(c), IO(jc), \
      IO(ic), I(nzmax), IO(info)
/* A and B are read-only here, unlike in csrmultcsr. A dense C has a size known beforehand, so
   request, sort, nzmax and info fall away and ldc describes the room instead. */
#define ORVO_SPBLAS_CSR_MULTD(C, I, T, IO, TO) \
  C(trans), I(m), I(n), I(k), T(a), I(ja), I(ia), T(b), I(jb), I(ib), TO(c), I(ldc)

/* ---- The forms: X(what stands before the precision letter, what follows it, argument list) ---- */

/* clang-format off */
#define ORVO_SPBLAS_CSR_PRODUCTS(X) \
  X(, csrmv, CSR_MV)                \
  X(, cscmv, CSR_MV)                \
  X(, csrmm, CSR_MM)                \
  X(, cscmm, CSR_MM)                \
  X(, csrgemv, CSR_GEMV)            \
  X(cspblas_, csrgemv, CSR_GEMV)    \
  X(, csrsymv, CSR_SYMV)            \
  X(cspblas_, csrsymv, CSR_SYMV)

/* The empty first argument is intended: pasting with it leaves the name unchanged, so csrsv
   becomes orvo_spblas_orvo_dcsrsv, while cspblas_ gives orvo_spblas_orvo_cspblas_dcsrtrsv. */
#define ORVO_SPBLAS_CSR_SOLVES(X) \
  X(, csrsv, CSR_SV)              \
  X(, cscsv, CSR_SV)              \
  X(, csrsm, CSR_SM)              \
  X(, cscsm, CSR_SM)              \
  X(, csrtrsv, CSR_TRSV)          \
  X(cspblas_, csrtrsv, CSR_TRSV)

/* The forms with matdescra appear once because matdescra[3] states the index base; the short ones
   have no such argument and need a second line with cspblas_. */
#define ORVO_SPBLAS_COO_PRODUCTS(X) \
  X(, coomv, COO_MV)                \
  X(, coomm, COO_MM)                \
  X(, coogemv, COO_GEMV)            \
  X(cspblas_, coogemv, COO_GEMV)    \
  X(, coosymv, COO_SYMV)            \
  X(cspblas_, coosymv, COO_SYMV)

#define ORVO_SPBLAS_COO_SOLVES(X) \
  X(, coosv, COO_SV)              \
  X(, coosm, COO_SM)              \
  X(, cootrsv, COO_TRSV)          \
  X(cspblas_, cootrsv, COO_TRSV)

/* No cspblas_ lines: idiag holds distances, so the short forms have no index base to tell apart. */
#define ORVO_SPBLAS_DIA_PRODUCTS(X) \
  X(, diamv, DIA_MV)                \
  X(, diamm, DIA_MM)                \
  X(, diagemv, DIA_GEMV)            \
  X(, diasymv, DIA_SYMV)

#define ORVO_SPBLAS_DIA_SOLVES(X) \
  X(, diasv, DIA_SV)              \
  X(, diasm, DIA_SM)              \
  X(, diatrsv, DIA_TRSV)

#define ORVO_SPBLAS_BSR_PRODUCTS(X) \
  X(, bsrmv, BSR_MV)                \
  X(, bsrmm, BSR_MM)                \
  X(, bsrgemv, BSR_GEMV)            \
  X(cspblas_, bsrgemv, BSR_GEMV)    \
  X(, bsrsymv, BSR_SYMV)            \
  X(cspblas_, bsrsymv, BSR_SYMV)

#define ORVO_SPBLAS_BSR_SOLVES(X) \
  X(, bsrsv, BSR_SV)              \
  X(, bsrsm, BSR_SM)              \
  X(, bsrtrsv, BSR_TRSV)          \
  X(cspblas_, bsrtrsv, BSR_TRSV)

/* A line here yields eight functions, so these two stand for sixteen. */
#define ORVO_SPBLAS_SKY_PRODUCTS(X) \
  X(, skymv, SKY_MV)                \
  X(, skymm, SKY_MM)

#define ORVO_SPBLAS_SKY_SOLVES(X) \
  X(, skysv, SKY_SV)              \
  X(, skysm, SKY_SM)

#define ORVO_SPBLAS_CSR_SUMS(X) \
  X(, csradd, CSR_ADD)          \
  X(, csrmultcsr, CSR_MULT)     \
  X(, csrmultd, CSR_MULTD)
/* clang-format on */

/* ---- Expansion ---- */

/* X(exported name, name of the template behind it, argument list, element type, index type) for the eight members of a
 * form */
#define ORVO_SPBLAS_FOR_EACH_TYPE(X, prefix, name, list)                                 \
  X(orvo_spblas_orvo_##prefix##s##name, prefix##name, list, float, int64_t)              \
  X(orvo_spblas_orvo_##prefix##d##name, prefix##name, list, double, int64_t)             \
  X(orvo_spblas_orvo_##prefix##c##name, prefix##name, list, orvo_complex8, int64_t)      \
  X(orvo_spblas_orvo_##prefix##z##name, prefix##name, list, orvo_complex16, int64_t)     \
  X(orvo_spblas_lp64_orvo_##prefix##s##name, prefix##name, list, float, int32_t)         \
  X(orvo_spblas_lp64_orvo_##prefix##d##name, prefix##name, list, double, int32_t)        \
  X(orvo_spblas_lp64_orvo_##prefix##c##name, prefix##name, list, orvo_complex8, int32_t) \
  X(orvo_spblas_lp64_orvo_##prefix##z##name, prefix##name, list, orvo_complex16, int32_t)

/* The list as parameters:   const char* transa, const int64_t* m, ...   and as bare names:   transa, m, ... */
#define ORVO_SPBLAS_PARAMETERS(list, T, I) \
  ORVO_SPBLAS_##list(ORVO_IN_char, ORVO_IN_##I, ORVO_IN_##T, ORVO_OUT_##I, ORVO_OUT_##T)
/* Expands the same list as the parameters do, so a forwarding call keeps their order when a list
   changes. */
#define ORVO_SPBLAS_NAMES(list) ORVO_SPBLAS_##list(ORVO_NAME, ORVO_NAME, ORVO_NAME, ORVO_NAME, ORVO_NAME)

#define ORVO_NAME(name) name
#define ORVO_IN_char(name) const char* name
/* The suffix must match the type's spelling in ORVO_SPBLAS_FOR_EACH_TYPE, because the macro is
   found by pasting ORVO_IN_ and that name. A new type therefore has to be a single word and needs
   an ORVO_IN_ and an ORVO_OUT_ macro. */
#define ORVO_IN_int32_t(name) const int32_t* name
#define ORVO_IN_int64_t(name) const int64_t* name
#define ORVO_IN_float(name) const float* name
#define ORVO_IN_double(name) const double* name
#define ORVO_IN_orvo_complex8(name) const orvo_complex8* name
#define ORVO_IN_orvo_complex16(name) const orvo_complex16* name
/* Without const, these serve arguments that are both read and written too, such as y in y = alpha
   op(A) x + beta y. */
#define ORVO_OUT_int32_t(name) int32_t* name
#define ORVO_OUT_int64_t(name) int64_t* name
#define ORVO_OUT_float(name) float* name
#define ORVO_OUT_double(name) double* name
#define ORVO_OUT_orvo_complex8(name) orvo_complex8* name
#define ORVO_OUT_orvo_complex16(name) orvo_complex16* name

#endif
