/*
 * Reserves, fills and frees the memory of a packed operand for real matrix products. The alloc
 * function makes room for a header and the matrix, and orvo_blas_xgemm_pack writes both in the
 * plain form. Each takes its leading dimension from orvo_blas_padded_ld, so an operand fits if it
 * is packed with the identifier and sizes that it was allocated for.
 */
#include "core/blas/gemm/gemm_pack.hpp"

#include <algorithm>

#include "core/serv/work_buffer.hpp"
#include "core/transpose/omatcopy2.hpp"
#include "orvo/blas.h"

using orvo::upper;

template <class T>
static T* orvo_blas_gemm_alloc(char identifier, int64_t m, int64_t n, int64_t k) {
  constexpr int64_t header = sizeof(orvo_blas_pack_header) / sizeof(T);
  const bool is_a = upper(identifier) == 'A';
  // Room for either form: in panels the rows of A or the columns of B are rounded up to strips, of which none is wider
  // than two cache lines.
  constexpr int64_t widest_strip = 128 / sizeof(T);
  const int64_t rows = is_a ? m + widest_strip : k, columns = is_a ? k : n + widest_strip;
  // An A of doubles with m = 100 gets 116 rows, which take 15 lines of 8 elements, so ld is 120.
  // Negative sizes count as 0.
  const int64_t ld = orvo_blas_padded_ld<T>(std::max<int64_t>(rows, 0));
  int64_t count;
  // A product that wrapped around would give a buffer too small for the matrix, so overflow ends
  // in null.
  if (__builtin_mul_overflow(ld, std::max<int64_t>(columns, 0), &count)) return nullptr;
  return orvo::work_buffer<T>(count + header).release();
}

template <class T>
void orvo_blas_xgemm_pack(char identifier, char trans, int64_t m, int64_t n, int64_t k, T alpha, const T* x,
                          int64_t ldx, T* packed) {
  const bool is_a = upper(identifier) == 'A';
  if (!is_a && upper(identifier) != 'B') return;
  const int64_t rows = std::max<int64_t>(is_a ? m : k, 0), cols = std::max<int64_t>(is_a ? k : n, 0);
  const int64_t ld = orvo_blas_padded_ld<T>(rows);
  auto& header = *reinterpret_cast<orvo_blas_pack_header*>(packed);
  header = {.offset = sizeof header / sizeof(T), .lda = ld, .ldb = ld, .alpha = alpha == T(0) ? 0.0 : 1.0};
  const bool transposed = upper(trans) != 'N';
  // The copy already has alpha in it, so the header's factor must not be alpha again. A transposed
  // X lies in memory as cols x rows, hence the swapped sizes.
  orvo_trans_omatcopy2_seq('C', transposed ? 'T' : 'N', transposed ? cols : rows, transposed ? rows : cols, alpha, x,
                           ldx, 1, packed + header.offset, ld, 1);
}

#define EXPORT(p, T)                                                                                           \
  template void orvo_blas_xgemm_pack(char, char, int64_t, int64_t, int64_t, T, const T*, int64_t, T*);         \
  T* orvo_blas_##p##gemm_alloc(const char* identifier, const int64_t* m, const int64_t* n, const int64_t* k) { \
    return orvo_blas_gemm_alloc<T>(*identifier, *m, *n, *k);                                                   \
  }                                                                                                            \
  void orvo_blas_##p##gemm_free(T* packed) { orvo_serv_deallocate(packed); }
ORVO_FOR_EACH_REAL(EXPORT)
