/* The direct solver's routines that come before any arithmetic: graph, ordering, counts, value map, variable blocks.
 * Copies and conventions are those of orvo/pds.h. */
#ifndef ORVO_PDS_ANALYSIS_H
#define ORVO_PDS_ANALYSIS_H

#include "orvo/pds_copies.h"

ORVO_BEGIN_DECLS

/* The graph of a pattern: for each row the others that it shares an entry with. Every row holds its diagonal. With
 * one_triangle 1 that comes first, and the pattern is the upper triangle, or either one if `sequential`; else the
 * pattern is whole and symmetric. work: 2n + 2. */
#define ORVO_PDS_DECLARE_LADJ(copy, I)                                                                                \
  ORVO_API void orvo_pds_##copy##ladj_mod_zovuvod(                                                                    \
      const I* n, const void* unused2, const void* unused3, const I* nthreads, const I* sequential, const I* row_ptr, \
      const I* col_idx, const void* unused8, I* adj_ptr, I* adj_idx, I* work, const I* one_triangle);
ORVO_PDS_FOR_EACH_INDEX(ORVO_PDS_DECLARE_LADJ)

/* A nested-dissection ordering of a graph: perm[k] is the vertex at place k, iperm its inverse. All arrays count from 1
 * if `numbering` is 1, else from 0; xadj and adjncy are changed and restored.
 * options[0] 0: the defaults. Else [4] bit 0: print the time; [5] bit 0: merge alike vertices (the default), bit 1:
 * components one by one, all in the first leaf; [6] above 0: vertices of more than [6] / 10 times the mean degree come
 * last; [7] separators tried for each bisection.
 * `domains` is rounded up to a power of two, D. ranges: 2D pairs (first, last) of places: the D leaves, an unused pair,
 * the separators in pre-order. A pair is empty if last < first, or if both lie below the first place.
 * error: 0 before; not 0 after a lack of memory, with 2^31 edges or more, or without liborvo_metis.so. */
#define ORVO_PDS_DECLARE_NODEND(copy, I)                                                                         \
  ORVO_API void orvo_pds_##copy##metis_nodend_zovuvod_zep(const I* n, I* xadj, I* adjncy, const I* numbering,    \
                                                          const I* options, I* perm, I* iperm, const I* threads, \
                                                          I* ranges, I* domains, I* error);
ORVO_PDS_FOR_EACH_INDEX(ORVO_PDS_DECLARE_NODEND)

/* For liborvo.so, whose control and graph records it takes: the recursion of that ordering. The graph is consumed; its
 * vertices get the numbers just below `last`, from 0. A first call has first_leaf 0, domains and separator_base D,
 * multiplier 1, and all ranges -1. With several threads it opens nested regions. */
#define ORVO_PDS_DECLARE_DISSECTION(copy, I)                                                                         \
  ORVO_API void orvo_pds_##copy##metis_mlevelnesteddissection_zovuvod(                                               \
      void* control, void* graph, I* order, float balance, I last, I* ranges, I first_leaf, I domains, I multiplier, \
      I threads, I separator_base, I* error);
ORVO_PDS_FOR_EACH_INDEX(ORVO_PDS_DECLARE_DISSECTION)

/* The entries of the Cholesky factor of a permuted symmetric pattern, given whole, with elimination tree `parent`: in
 * all, left of the diagonal in each row, and in each column, which are added to colcount. status: 0, or 1 without
 * memory. */
#define ORVO_PDS_DECLARE_LNNT(copy, I)                                                                       \
  ORVO_API void orvo_pds_##copy##lnnt_zovuvod(const I* n, const I* row_ptr, const I* col_idx, const I* perm, \
                                              const I* iperm, const I* parent, int64_t* total, I* rowcount,  \
                                              I* colcount, const void* unused10, I* status);
ORVO_PDS_FOR_EACH_INDEX(ORVO_PDS_DECLARE_LNNT)

/* From one triangle, each row's diagonal first: the whole permuted pattern with sorted rows (full_ptr, full_idx and
 * full_src, 2 nnz - n entries), and for each column of the factor the positions of its entries in the matrix (map_src)
 * and in the factor (map_dst; negative where the entry is mirrored), on request with their old rows. work_a and work_b
 * hold n each. */
#define ORVO_PDS_DECLARE_INVS_PERM(copy, I)                                                             \
  ORVO_API void orvo_pds_##copy##invs_perm_mod_zovuvod(                                                 \
      const I* n, const I* row_ptr, const I* col_idx, const I* perm, const I* iperm, const I* nsuper,   \
      const I* super_col, const void* unused8, const int64_t* super_row_ptr, const I* super_rows,       \
      const int64_t* col_val_start, I* map_src, int64_t* full_ptr, I* full_idx, I* full_src, I* work_a, \
      int64_t* work_b, void* unused18, I* map_ptr, int64_t* map_dst, I* map_row, const I* want_map_row);
ORVO_PDS_FOR_EACH_INDEX(ORVO_PDS_DECLARE_INVS_PERM)

/* Compressed rows to dense blocks of varying size. A row joins the block of the row above it if their patterns in
 * A + A^T are similarity_percent alike. Blocks lie by columns, block row after block row. Of the four arrays, a null
 * one is allocated (release it with orvo_serv_free) and another one is filled. Without memory no output is written;
 * with more values than the integers can count only value_count is, as -1. */
#define ORVO_PDS_DECLARE_VBSR(copy, R, C, I)                                                                         \
  ORVO_API void orvo_pds_##copy##convert_to_vbsr(const I* n, const R* values, const I* row_ptr, const I* col_idx,    \
                                                 I* nblocks, R** block_values, I** block_row_ptr, I** block_col_idx, \
                                                 I** block_start, I* max_block_size, I similarity_percent,           \
                                                 I* value_count, I reals_per_value);
ORVO_PDS_FOR_EACH_COPY(ORVO_PDS_DECLARE_VBSR)

ORVO_END_DECLS

#endif
