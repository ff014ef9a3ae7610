#include "sparse_handle/convert/transpose.hpp"

#include "core/sparse_handle/blocks.hpp"
#include "sparse_blas/team.hpp"
#include "sparse_handle/convert/counting_sort.hpp"

namespace orvo::handles {

template <class T, class I>
int transpose_into(int64_t threads, const block_rows<T, I>& a, bool conjugated, const row_arrays<T, I>& t) {
  // Threads write into each other's cache lines: a team costs as much as many regions.
  constexpr int regions = 24;
  const double an_entry = 1.4e-3 + 0.4e-3 * static_cast<double>(a.lb * a.lb);  // microseconds on one thread
  if (!worth_a_team(an_entry * static_cast<double>(stored_entries(a)) / regions)) threads = 1;

  const auto walk = [&](int64_t chunk, int64_t chunks, auto&& visit) {
    const block_rows<T, I> source = a;  // a copy, which no store to an index can change
    const range rows = spblas::balanced_rows(source, chunks, chunk);
    for (int64_t i = rows.first; i < rows.last; ++i)
      for (int64_t p = source.begin(i), end = source.end(i); p < end; ++p) visit(source.column(p), p, i);
  };
  return with_block_size(a.lb, [&](auto b) {
    const auto place = [t, b, conjugated, from = a.val](int64_t to, int64_t p, int64_t i) {
      t.index[to] = static_cast<I>(i + t.base);
      if (t.values)
        copy_block(b, block_at(from + p * b * b, b, true), block_at(t.values + to * b * b, b, false), conjugated);
    };
    return counting_sort(threads, stored_entries(a), a.cols, t.base, t.start, walk, place);
  });
}

template <class T, class I>
int transposed_copy(int64_t threads, const block_rows<T, I>& a, uint32_t op, new_rows<T, I>& t) {
  t = new_rows<T, I>({a.cols, a.rows, a.base, a.lb, a.blocks_by_rows});
  if (!t.allocate_starts() || !t.allocate_entries(stored_entries(a))) return ORVO_SPARSE_ALLOCATION_FAILED;
  return transpose_into<T, I>(threads, a, op == ORVO_SPARSE_CONJUGATE_TRANSPOSED,
                              {t.base, t.start.data(), t.index.data(), t.values.data()});
}

namespace {

/// Each form is the other's transpose.
template <class T, class I>
int convert_csc_csr(const I* control, int64_t n, row_arrays<T, I> csr, row_arrays<T, I> csc, bool conjugated) {
  const bool to_csr = control[ORVO_SPARSE_CONTROL_DIRECTION] != ORVO_SPARSE_FROM_CSR;
  const row_arrays<T, I> from = to_csr ? csc : csr;
  row_arrays<T, I> to = to_csr ? csr : csc;
  if (control[ORVO_SPARSE_CONTROL_JOB] == ORVO_SPARSE_JOB_PATTERN) to.values = nullptr;
  n = std::max<int64_t>(n, 0);
  const block_rows<T, I> a{{n, n, from.base, from.values, from.index, from.start, from.start + 1}, 1, true};
  return transpose_into(to_csr ? openmp_team() : 1, a, conjugated, to);
}

template <class T, class I>
int transpose_handle(const handle<I>& source, uint32_t op, orvo_sparse** made) {
  *made = nullptr;
  const block_rows<T, I> a = plain_view<T>(source);
  if (!back_to_back(a)) return ORVO_SPARSE_NOT_SUPPORTED;
  new_rows<T, I> t;
  if (const int status = transposed_copy(openmp_team(), a, op, t)) return status;
  return t.hand_over(ORVO_SPARSE_BSR, made);
}

}  // namespace

#define ORVO_EXPORT(p, T, w, I)                                                                                     \
  template int transpose_into(int64_t, const block_rows<T, I>&, bool, const row_arrays<T, I>&);                     \
  template int transposed_copy(int64_t, const block_rows<T, I>&, uint32_t, new_rows<T, I>&);                        \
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
