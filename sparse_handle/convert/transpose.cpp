// The entries that transpose: a matrix between compressed columns and rows, and a handle into a new one.
#include "sparse_blas/transpose.hpp"

#include "sparse_handle/team.hpp"

namespace orvo::handles {
namespace {

using spblas::row_arrays;

/// Each form is the other's transpose.
template <class T, class I>
int convert_csc_csr(const I* control, int64_t n, row_arrays<T, I> csr, row_arrays<T, I> csc, bool conjugated) {
  // Any direction other than ORVO_SPARSE_FROM_CSR means CSC to CSR.
  const bool to_csr = control[ORVO_SPARSE_CONTROL_DIRECTION] != ORVO_SPARSE_FROM_CSR;
  const row_arrays<T, I> from = to_csr ? csc : csr;
  row_arrays<T, I> to = to_csr ? csr : csc;
  // Null values tell transpose_into to write pointers and indices only.
  if (control[ORVO_SPARSE_CONTROL_JOB] == ORVO_SPARSE_JOB_PATTERN) to.values = nullptr;
  n = std::max<int64_t>(n, 0);
  // The matrix is square, as there is a single dimension, and a negative one counts as zero.
  // Compressed columns read as rows describe the transpose, so transposing them once more gives
  // the rows of the matrix itself. The source has its own base, and transpose_into writes with
  // that of the target.
  const block_rows<T, I> a{{n, n, from.base, from.values, from.index, from.start, from.start + 1}, 1, true};
  // Only the way to CSR asks for a team, and transpose_into may still reduce it to one thread. The
  // other way always runs on one.
  return spblas::transpose_into(to_csr ? openmp_team() : 1, a, conjugated, to);
}

// The op decides only about conjugation: any value other than ORVO_SPARSE_CONJUGATE_TRANSPOSED
// gives the plain transpose.
template <class T, class I>
int transpose_handle(const handle<I>& source, uint32_t op, orvo_sparse** made) {
  *made = nullptr;
  const block_rows<T, I> a = plain_view<T>(source);
  if (!back_to_back(a)) return ORVO_SPARSE_NOT_SUPPORTED;
  new_rows<T, I> t;
  // A status other than zero leaves *made null. Until hand_over the new arrays belong to t.
  if (const int status = spblas::transposed_copy(openmp_team(), a, op == ORVO_SPARSE_CONJUGATE_TRANSPOSED, t))
    return status;
  // The result is handed over as BSR with the block size of the source, also if that is 1.
  return t.hand_over(ORVO_SPARSE_BSR, made);
}

}  // namespace

// Any nonzero conjugate asks for conjugated values. The two unnamed arguments of the BSR function
// are ignored.
#define ORVO_EXPORT(p, T, w, I)                                                                                     \
  extern "C" ORVO_API int orvo_sparse_##p##_convert_csc_to_csr_omp_##w(const I* control, const I* n, T* csr_values, \
                                                                       I* csr_index, I* csr_start, T* csc_values,   \
                                                                       I* csc_index, I* csc_start, I conjugate) {   \
    return convert_csc_csr<T, I>(                                                                                   \
        control, *n, {control[ORVO_SPARSE_CONTROL_CSR_BASE], csr_start, csr_index, csr_values},                     \
        {control[ORVO_SPARSE_CONTROL_OTHER_BASE], csc_start, csc_index, csc_values}, conjugate != 0);               \
  }                                                                                                                 \
  extern "C" ORVO_API int orvo_sparse_##p##_convert_bsr_transpose_##w(const orvo_sparse* a, I, I, uint32_t op,      \
                                                                      orvo_sparse** made) {                         \
    return transpose_handle<T>(*record_of<I>(a), op, made);                                                         \
  }
ORVO_SPARSE_FOR_EACH_TYPE(ORVO_EXPORT)

}  // namespace orvo::handles
