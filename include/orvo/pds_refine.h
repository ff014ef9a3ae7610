/* The direct solver's routines that improve a solution: products with the matrix, the division by a diagonal, and the
 * conjugate gradient squared iteration (CGS). Copies and conventions are those of orvo/pds.h; c_ marks complex values.
 * A block of vectors is nrhs columns, one after the other. */
#ifndef ORVO_PDS_REFINE_H
#define ORVO_PDS_REFINE_H

#include "orvo/pds_copies.h"

ORVO_BEGIN_DECLS

/* y = op(A) x; `transpose` 0: A, 2: A^H, else A^T. A has n rows of lb x lb blocks, whose elements lie row by row if
 * blocks_by_rows is 1; then the index arrays are changed and restored. An even mtype gives the upper triangle of a
 * symmetric matrix, or for complex values with 4 and -4 of a Hermitian one. threads: three numbers; if the last is
 * positive, one vector is treated like several. The team is that of the sparse products. */
#define ORVO_PDS_DECLARE_AMUXY_OF(name, T, I)                                                                \
  ORVO_API void name(const I* transpose, const I* n, const I* nrhs, const I* mtype, const I* blocks_by_rows, \
                     const I* threads, I* row_ptr, I* col_idx, const T* values, const T* x, T* y,            \
                     const void* unused12, const I* lb);
#define ORVO_PDS_DECLARE_AMUXY(copy, R, C, I)                     \
  ORVO_PDS_DECLARE_AMUXY_OF(orvo_pds_##copy##amuxy_zovuvod, R, I) \
  ORVO_PDS_DECLARE_AMUXY_OF(orvo_pds_##copy##c_amuxy_zovuvod, C, I)
ORVO_PDS_FOR_EACH_COPY(ORVO_PDS_DECLARE_AMUXY)

/* error = -i if d(i) is the first zero of d, else 0. Then, if `divide` is 1, y = x / d by rows, and if copy_back is 1
 * too, x = y. The real routine counts the signs of d up to its first zero; the complex one divides by conj(d) if
 * `conjugate` is 1. */
#define ORVO_PDS_DECLARE_DIAG(copy, R, C, I)                                                                           \
  ORVO_API void orvo_pds_##copy##diag_zovuvod(const I* n, const I* nrhs, const void* unused3, const void* unused4,     \
                                              const R* d, R* x, R* y, I* error, const I* copy_back, const I* divide,   \
                                              const I* threads, I* positive, I* negative);                             \
  ORVO_API void orvo_pds_##copy##c_diag_zovuvod(const I* n, const I* nrhs, const void* unused3, const void* unused4,   \
                                                const C* d, C* x, C* y, I* error, const I* copy_back, const I* divide, \
                                                const I* threads, const I* conjugate);
ORVO_PDS_FOR_EACH_COPY(ORVO_PDS_DECLARE_DIAG)

/* The vector steps of a real CGS iteration with an operator B, on the residual r and the iterate x:
 *   cgs_i once; then again and again   cgs_a;  v = B p;  cgs_b, which adds an update to x and leaves it in v;  r -= B
 * v. records: 7 values a column. status: 0, or a breakdown: 1 and 2 (cgs_a), beta is huge or tiny; 3 and 4 (cgs_b),
 * alpha is. cgs_a counts the iterations. */
#define ORVO_PDS_DECLARE_CGS_STEP(name, R, I)                                                                     \
  ORVO_API void name(const I* nrhs, const I* n, const R* r, R* x, R* q, R* p, R* v, const R* shadow, I* status,   \
                     I* iterations, R* records, const void* unused12, const void* unused13, const void* unused14, \
                     const I* threads);
#define ORVO_PDS_DECLARE_CGS_STEPS(copy, R, C, I)                                                                      \
  ORVO_API void orvo_pds_##copy##cgs_i(const I* nrhs, const I* n, const R* r, R* x, R* q, R* p, R* v, const R* shadow, \
                                       I* status, I* iterations, R* records);                                          \
  ORVO_PDS_DECLARE_CGS_STEP(orvo_pds_##copy##cgs_a, R, I)                                                              \
  ORVO_PDS_DECLARE_CGS_STEP(orvo_pds_##copy##cgs_b, R, I)
ORVO_PDS_FOR_EACH_COPY(ORVO_PDS_DECLARE_CGS_STEPS)

/* Solves M^-1 op(A) x = c by complex CGS from x = 0, M being the factor behind the solver's record; x holds c before.
 * It has converged when no update is as large as parameters[12] times its column of c; then x is copied to `shadow` too
 * if copy_x is not 0. lwork is exactly nrhs (10 n + 18 + 4 threads), with the record's threads.
 * status: 0 converged, or a solve failed (the record's solve_status is -3); 1 to 4 breakdown; -1 divergence; -2
 * stagnation; -3 too many iterations; -4 wrong lwork. The record's refinement_failed is set unless it converged.
 * The record is liborvo.so's, and so this serves that library alone. */
struct orvo_pds_solver_struct;
#define ORVO_PDS_DECLARE_PRE_CGS(copy, R, C, I)                                                                     \
  ORVO_API void orvo_pds_##copy##c_pre_cgs_zovuvod(                                                                 \
      const I* n, const I* nrhs, const C* values, I* row_ptr, I* col_idx, C* shadow, C* x, const void* unused8,     \
      const void* unused9, const void* unused10, const void* unused11, const void* unused12, const void* unused13,  \
      const void* unused14, const void* unused15, const void* unused16, const void* unused17, const void* unused18, \
      const void* unused19, I* status, struct orvo_pds_solver_struct* solver, const double* parameters,             \
      const void* unused23, R* work, const I* lwork, I* iterations, const I* copy_x, const void* unused28,          \
      const void* unused29, const void* unused30, const void* unused31, const void* unused32, const void* unused33, \
      const void* unused34);
ORVO_PDS_FOR_EACH_COPY(ORVO_PDS_DECLARE_PRE_CGS)

ORVO_END_DECLS

#endif
