// From one block size to another: between a caller's CSR and BSR arrays, and from a BSR handle to a new one.
#include "core/sparse_handle/reblock.hpp"

#include "core/sparse_handle/blocks.hpp"
#include "core/sparse_handle/sort.hpp"
#include "core/spblas/csr/csr.hpp"
#include "core/spblas/sparse_rows.hpp"
#include "sparse_blas/transpose.hpp"
#include "sparse_handle/team.hpp"

namespace orvo::handles {
namespace {

using spblas::row_arrays;

/// For a new matrix made of all elements of this one
template <class T, class I>
int64_t reblock_team(const block_rows<T, I>& a) {
  // The estimate grows with the elements of a block: with lb = 2 a block takes 0.007 + 4 * 0.0015
  // = 0.013 microseconds, a million of them 13 milliseconds.
  constexpr double an_entry = 7e-3, an_element = 1.5e-3;  // microseconds on one thread
  const double blocks = static_cast<double>(stored_entries(a));
  return openmp_team(blocks * (an_entry + an_element * static_cast<double>(a.lb * a.lb)), 3);
}

/// Writes the row pointers for groups of k x k; false without memory.
template <class T, class I>
bool count_merged(const block_rows<T, I>& a, int64_t k, I base, I* start) {
  // A last, incomplete group counts too: 5 rows with k = 2 make 3 groups. The counts go to start +
  // 1, so that counts_to_pointers can turn them into pointers in place; start needs room for
  // groups + 1 elements.
  const int64_t groups = ceil_div(a.rows, k);
  return share_rows_with_marks<I>(reblock_team(a), groups, ceil_div(a.cols, k),
                                  [&](range some, I* marks) { count_merged_rows(a, k, some, marks, start + 1); }) &&
         spblas::counts_to_pointers(start, groups, base);
}

// Uses the same groups and the same number of marks as count_merged, so that both passes see the
// same merged blocks.
template <class T, class I>
bool fill_merged(const block_rows<T, I>& a, int64_t k, const merged_blocks<T, I>& c) {
  return share_rows_with_marks<I>(reblock_team(a), ceil_div(a.rows, k), ceil_div(a.cols, k),
                                  [&](range some, I* marks) { fill_merged_rows(a, k, some, marks, c); });
}

// --- the caller's arrays

template <class T, class I>
int csr_to_bsr(I job, int64_t rows, int64_t b, int64_t stride, row_arrays<T, I> csr, row_arrays<T, I> bsr) {
  // Refuses a stride below b * b without computing that product, which might overflow. For b = 3 a
  // stride of 8 fails, as 8 / 3 = 2, while 9 passes. Testing b first keeps the division from a
  // zero.
  if (b < 1 || stride / b < b) return ORVO_SPARSE_INVALID_VALUE;
  // CSR is taken as BSR with blocks of one element, so the merging code serves here as well. A
  // negative row count becomes an empty matrix.
  block_rows<T, I> a{
      {std::max<int64_t>(rows, 0), 0, csr.base, csr.values, csr.index, csr.start, csr.start + 1}, 1, true};
  // The caller does not tell the number of columns. It is taken from the entries themselves, as
  // the end of the window that their columns span; the number of marks depends on it.
  a.cols = spblas::column_window(a, {0, a.rows}).last;

  // A counting call leaves the number of blocks in this element, so a later call with the same
  // array has to put the base back.
  bsr.start[0] = bsr.base;
  if (job == ORVO_SPARSE_JOB_COUNT) {
    if (!count_merged(a, b, bsr.base, bsr.start)) return ORVO_SPARSE_ALLOCATION_FAILED;
    // Reports the number of blocks in place of the first pointer: with base 1 the pointers 1, 3,
    // 4, 7 become 6, 3, 4, 7.
    bsr.start[0] = bsr.start[ceil_div(a.rows, b)] - bsr.base;
    return ORVO_SPARSE_OK;
  }
  // Without a values array only the pattern is filled in. The base of the BSR arrays also selects
  // the layout of the blocks: by rows if it is 0, else by columns.
  T* values = job >= ORVO_SPARSE_JOB_VALUES ? bsr.values : nullptr;
  const bool filled = fill_merged<T, I>(a, b, {bsr.base, bsr.start, bsr.index, values, stride, bsr.base == 0});
  return filled ? ORVO_SPARSE_OK : ORVO_SPARSE_ALLOCATION_FAILED;
}

/// On one thread: where a row begins depends on the zeros before it.
template <class T, class I>
int bsr_to_csr(const I* control, int64_t rows, int64_t b, int64_t stride, row_arrays<T, I> csr, row_arrays<T, I> bsr) {
  const bool drop_zeros = control[ORVO_SPARSE_CONTROL_DROP_ZEROS] == 1;
  const bool with_values = control[ORVO_SPARSE_CONTROL_JOB] != ORVO_SPARSE_JOB_PATTERN;
  int64_t next = 0;
  csr.start[0] = csr.base;
  // Here rows counts rows of blocks, while row runs over rows of elements. With b = 2, row 5 is
  // row 1 within the blocks of block row 2, and each block is visited b times, once for each of
  // its rows.
  for (int64_t row = 0; row < rows * b; ++row) {
    for (int64_t p = bsr.start[row / b] - bsr.base; p < bsr.start[row / b + 1] - bsr.base; ++p)
      for (int64_t j = 0; j < b; ++j) {
        // The value is read only on demand, so a conversion of the pattern that keeps zeros never
        // touches bsr.values.
        const auto value = [&] { return block_at(bsr.values + p * stride, b, bsr.base == 0)(row % b, j); };
        if (drop_zeros && value() == T(0)) continue;
        // With b = 2, a BSR base of 1 and a CSR base of 0, block column 3 and j = 1 give (3 - 1) *
        // 2 + 1 = 5.
        const int64_t column = (bsr.index[p] - bsr.base) * b + j + csr.base;
        // Tested in 64 bits before the entry is stored. The second test covers the row pointer
        // written after the row, which can reach next + 1 plus the base. On failure the rows
        // before this one are already written.
        if (!fits<I>(column) || !fits<I>(next + 1 + csr.base)) return ORVO_SPARSE_ALLOCATION_FAILED;
        csr.index[next] = static_cast<I>(column);
        if (with_values) csr.values[next] = value();
        ++next;
      }
    csr.start[row + 1] = static_cast<I>(next + csr.base);
  }
  return ORVO_SPARSE_OK;
}

// Any direction other than ORVO_SPARSE_FROM_CSR means BSR to CSR.
template <class T, class I>
int convert_csr_bsr(const I* control, int64_t rows, int64_t b, int64_t stride, row_arrays<T, I> csr,
                    row_arrays<T, I> bsr) {
  if (control[ORVO_SPARSE_CONTROL_DIRECTION] != ORVO_SPARSE_FROM_CSR)
    return bsr_to_csr(control, rows, b, stride, csr, bsr);
  return csr_to_bsr(control[ORVO_SPARSE_CONTROL_JOB], rows, b, stride, csr, bsr);
}

// --- handles; the blocks keep their layout

template <class T, class I>
int merge_blocks(const block_rows<T, I>& a, int64_t k, new_rows<T, I>& c) {
  // The new blocks have to tile the matrix exactly; nothing is padded here, unlike in the
  // conversion of the caller's CSR arrays.
  if (a.rows % k != 0 || a.cols % k != 0) return ORVO_SPARSE_REBLOCK_BAD_SHAPE;
  std::atomic<bool> repeats{false};
  // Two blocks at the same position would land in the same place of a merged block, so a matrix
  // with repeats is refused below. Missing memory for the marks has a status of its own.
  const bool looked = share_rows_with_marks<I>(reblock_team(a), a.rows, a.cols, [&](range rows, I* marks) {
    if (has_repeats(a, rows, marks)) repeats = true;
  });
  if (!looked) return ORVO_SPARSE_REBLOCK_NO_WORK_MEMORY;

  // Six block rows with lb = 2 and k = 3 become two with a block size of 6.
  c = new_rows<T, I>({a.rows / k, a.cols / k, a.base, a.lb * k, a.blocks_by_rows});
  // The order matters: c.entries() reads the pointers that count_merged has just written, and
  // filling needs both. The chain stops at the first failure, and all of them give the same
  // status.
  const bool done = !repeats && c.allocate_starts() && count_merged(a, k, c.base, c.start.data()) &&
                    c.allocate_entries(c.entries()) &&
                    fill_merged<T, I>(a, k,
                                      {c.base, c.start.data(), c.index.data(), c.values.data(),
                                       c.block_size * c.block_size, c.blocks_by_rows});
  return done ? int{ORVO_SPARSE_OK} : int{ORVO_SPARSE_REBLOCK_FAILED};
}

// Every block yields k * k smaller ones, including those full of zeros: one with lb = 6 and k = 3
// gives 9 with a block size of 2. So the size of the result is known without a counting pass.
template <class T, class I>
int split_blocks(const block_rows<T, I>& a, int64_t k, new_rows<T, I>& c) {
  c = new_rows<T, I>({a.rows * k, a.cols * k, a.base, a.lb / k, a.blocks_by_rows});
  // The dimensions grow by k and may no longer fit the index type. This is settled before any
  // memory is asked for.
  if (!fits<I>(c.rows) || !fits<I>(c.cols) || !c.allocate_starts() || !c.allocate_entries(a.entries() * k * k))
    return ORVO_SPARSE_REBLOCK_FAILED;
  c.start[0] = c.base;
  share_rows(reblock_team(a), a.rows, [&](range rows) { split_rows(a, rows, c); });
  return ORVO_SPARSE_OK;
}

template <class T, class I>
int reblock(const handle<I>& source, int64_t b, orvo_sparse** made) {
  *made = nullptr;
  const block_rows<T, I> a = plain_view<T>(source);
  // One block size has to divide the other: from lb = 4, b = 8 merges with k = 2, b = 2 splits
  // with k = 2, and b = 6 is refused. An equal size counts as merging with k = 1. Testing b < 1
  // first keeps the remainder from a division by zero.
  if (b < 1 || (b % a.lb != 0 && a.lb % b != 0)) return ORVO_SPARSE_REBLOCK_BAD_BLOCK;
  if (!back_to_back(a)) return ORVO_SPARSE_REBLOCK_FAILED;
  new_rows<T, I> c;
  // A code other than zero ends the call with *made still null.
  if (const int code = b % a.lb == 0 ? merge_blocks(a, b / a.lb, c) : split_blocks(a, a.lb / b, c)) return code;
  if (c.hand_over(ORVO_SPARSE_BSR, made) != ORVO_SPARSE_OK) return ORVO_SPARSE_REBLOCK_FAILED;
  return ORVO_SPARSE_OK;
}

}  // namespace

// The control array holds an index base for each side, so the two may differ. The block conversion
// ignores its two unnamed arguments and returns its status as an I.
#define ORVO_EXPORT(p, T, w, I)                                                                                       \
  extern "C" ORVO_API int orvo_sparse_##p##_csrbsr_##w(const I* control, const I* m, const I* block, const I* stride, \
                                                       T* csr_values, I* csr_index, I* csr_start, T* bsr_values,      \
                                                       I* bsr_index, I* bsr_start) {                                  \
    return convert_csr_bsr<T, I>(control, *m, *block, *stride,                                                        \
                                 {control[ORVO_SPARSE_CONTROL_CSR_BASE], csr_start, csr_index, csr_values},           \
                                 {control[ORVO_SPARSE_CONTROL_OTHER_BASE], bsr_start, bsr_index, bsr_values});        \
  }                                                                                                                   \
  extern "C" ORVO_API I orvo_sparse_##p##_bsrbsr_##w(const orvo_sparse* a, I block, I, I, orvo_sparse** made) {       \
    return reblock<T>(*record_of<I>(a), block, made);                                                                 \
  }
ORVO_SPARSE_FOR_EACH_TYPE(ORVO_EXPORT)

}  // namespace orvo::handles
